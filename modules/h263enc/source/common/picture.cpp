// Codes and reconstructs the macroblocks of a picture.
#include "common/base/copy_plane.h"
#include "common/mpeg/half_sample.h"
#include "common/mpegenc/residual.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {
namespace {

// Intra blocks use the same kernels as inter blocks: a row of zeros with stride 0 serves as the
// prediction for all eight rows. Each block is also rebuilt as the decoder will see it, since
// later pictures are predicted from the reconstruction.
void CodeIntraBlocks(H263EncMbRecord& mb, const MacroblockPlace& place) {
    const H263EncKernels& dsp = H263EncDspTable;
    mb.intra = true;
    // Neighbours predict from this vector, and an intra macroblock counts as one without motion.
    mb.vector = kNoMotion;
    mb.pattern = 0;
    for (s32 i = 0; i < 6; ++i) {
        alignas(16) s16 block[64];
        dsp.H263SubDCT8x8Stride(block, place.source.Block(i), kZeroRow, 0, 0);
        // The first block ends up in the highest of six bits: blocks 0 and 5 coded give 33.
        mb.pattern = 2 * mb.pattern + dsp.H263QuantIntra(mb.levels[i], block, mb.qp);
        dsp.H263DequantIntra(block, mb.levels[i], mb.qp, kDcStep);
        dsp.H263AddiDCT8x8Stride(block, place.reconstruction.Block(i), kZeroRow, 0);
    }
}

void CodeInterBlocks(H263EncMbRecord& mb, const MacroblockPlace& place, const Planes& prediction) {
    const H263EncKernels& dsp = H263EncDspTable;
    mb.intra = false;
    mb.pattern = 0;
#pragma GCC unroll 6
    for (s32 i = 0; i < 6; ++i) {
        alignas(16) s16 block[64];
        const Samples pred = prediction.Block(i), rec = place.reconstruction.Block(i);
        // A residual too small for any level skips the quantiser, and the levels then still hold
        // those of an earlier macroblock. The pattern bit is what says whether they count.
        const bool coded =
            dsp.H263SubDCT8x8Stride(block, place.source.Block(i), pred.first, pred.stride, SmallestCodedInter(mb.qp)) &&
            dsp.H263QuantInter(mb.levels[i], block, mb.qp);
        if (coded) {
            dsp.H263DequantInter(block, mb.levels[i], mb.qp);
            dsp.H263AddiDCT8x8Stride(block, rec, pred.first, pred.stride);
        } else {
            // Without a residual the prediction is the reconstruction.
            CopyPlane(pred.first, pred.stride, rec.first, rec.stride, 8, 8);
        }
        mb.pattern = 2 * mb.pattern + coded;
    }
}

Planes Predict(H263EncHandle& encoder, const Planes& reference, const Match& luma) {
    const H263EncKernels& dsp = H263EncDspTable;
    // The chroma vector comes from the final luma vector, so the search must have finished, border
    // correction included.
    const MotionVector chroma =
        mpeg::VectorOf(mpeg::ChromaComponent(luma.vector.x), mpeg::ChromaComponent(luma.vector.y));
    return PredictMacroblock(luma.prediction, reference, chroma,
                             {dsp.H263PixAvgH8x8, dsp.H263PixAvgV8x8, dsp.H263PixAvgC8x8}, encoder.chromaPredictions);
}

// Answers the cost of what it chose.
s32 CodePMacroblock(H263EncHandle& encoder, const MacroblockPlace& place, bool refresh) {
    const Samples cur = place.source.y;
    const auto intraCost = [&] {
        return static_cast<s32>(H263EncDspTable.H263Deviation16x16(cur.first, cur.stride)) + kIntraPenalty;
    };
    // A refresh forces intra coding and saves the search, so that damage from lost pictures does
    // not live on through prediction.
    if (!refresh) {
        const Match match = SearchMacroblock(encoder, place);
        // The intra cost is never below its penalty, so a match that cheap wins without measuring
        // the deviation; the choice is the same.
        if (match.cost <= kIntraPenalty || match.cost <= intraCost()) {
            encoder.mb.vector = match.vector;
            CodeInterBlocks(encoder.mb, place, Predict(encoder, place.reference, match));
            return match.cost;
        }
    }
    const s32 cost = intraCost();  // while the source is still there
    CodeIntraBlocks(encoder.mb, place);
    return cost;
}

// code(place, index) fills the macroblock's record and answers its cost.
template <class Code>
void CodeRows(H263EncHandle& encoder, Code code) {
    const s32 columns = encoder.geometry.MbColumns(), rows = encoder.geometry.MbRows();
    H263EncMbRecord& mb = encoder.mb;
    // Rows may use another quantiser than the one the stream last stated, so the two are kept
    // apart.
    mb.streamQp = encoder.rc.pictureQp;
    s64 rowBits = 0;
    s32 complexity = 0;
    for (s32 row = 0, index = 0; row < rows; ++row) {
        if (row > 0 && row % encoder.gobRows == 0) WriteGobHeader_c(encoder.writer, row / encoder.gobRows, mb.streamQp);
        // Reports the row before this one; for row 0 the two values are ignored. The GOB header is
        // written earlier, so it carries the quantiser in force before this row's choice.
        H263RateControlBeforeRow(encoder.rc, row, rowBits, complexity);
        mb.qp = encoder.rc.rowQp;
        // Taken after the GOB header, whose bits are thus not charged to the row.
        const s64 rowStart = encoder.writer.Position();
        complexity = encoder.key ? kIntraRowComplexity : 0;
        for (s32 column = 0; column < columns; ++column, ++index) {
            complexity += code(MacroblockPlace(encoder.frames, column, row), index);
            WriteMacroblock(encoder.writer, mb, encoder.key);
            // Noted after writing, so the position is the macroblock's end; the packets are cut at
            // these positions.
            encoder.rtpInfo[index] = {static_cast<s32>(encoder.writer.Position()), static_cast<u8>(mb.qp),
                                      static_cast<s8>(mb.predictor.x), static_cast<s8>(mb.predictor.y)};
        }
        rowBits = encoder.writer.Position() - rowStart;
    }
    // No further row follows to report the last one, so its complexity is stored here for the next
    // picture.
    encoder.rc.complexity[rows - 1] = complexity;
}

}  // namespace

void H263EncodeIFrame(H263EncHandle& encoder) {
    // Intra pictures have no vectors, so one reset holds for all macroblocks.
    encoder.mb.predictor = kNoMotion;
    CodeRows(encoder, [&](const MacroblockPlace& place, s32) {
        CodeIntraBlocks(encoder.mb, place);
        return 0;
    });
}

void H263EncodePFrame(H263EncHandle& encoder) {
    // Needs the picture's quantiser, which H263RateControlBeforePicture must have set.
    encoder.costs.SetLambda(kMacroblockLambda[encoder.rc.pictureQp]);
    const RefreshWindow refresh(encoder.counter.delivered, encoder.geometry.Macroblocks());
    CodeRows(encoder, [&](const MacroblockPlace& place, s32 index) {
        const s32 cost = CodePMacroblock(encoder, place, refresh.Holds(index));
        // Stored only now, because the search still needed the vector above in this column.
        encoder.vectors.last = encoder.vectors.columns[place.column] = encoder.mb.vector;
        return cost;
    });
}

}  // namespace orv::h263enc
