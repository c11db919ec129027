// Codes and reconstructs the macroblocks of a picture.
#include "common/mpeg/dequantise.h"
#include "common/mpeg/half_sample.h"
#include "common/mpeg/quantiser_tables.h"
#include "common/mpegenc/residual.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

// What blocks outside the picture and inter blocks predict.
constexpr s16 kGreyDc = 1024;
constexpr DcEntry kGreyEntry = {{kGreyDc, kGreyDc, kGreyDc, kGreyDc}};

// Above the first row there is nothing but grey.
void MP4MemSet1024(ColumnEntry* columns, s32 count) {
    for (s32 column = 0; column < count; ++column)
        columns[column].lower = kGreyEntry;
}

void PassOnDcs(Mp4EncHandle& encoder, s32 column, const DcEntry& lower, s16 block1) {
    // The entry still describes the row above, and the next column needs it as its diagonal
    // neighbour, so it is saved before being overwritten.
    encoder.aboveLeftDc = encoder.columns[column].lower;
    encoder.columns[column].lower = encoder.leftDc = lower;
    encoder.leftBlock1Dc = block1;
}

// Replaces the DC levels by their differences from the left or the upper block, whichever lies along the edge.
void PredictDcs(Mp4EncHandle& encoder, s32 column, s32 lumaScaler, s32 chromaScaler) {
    // The reconstructed DCs of this macroblock, taken before the levels turn into differences,
    // because later blocks and macroblocks predict from them.
    s16 own[6];
    for (s32 block = 0; block < 6; ++block)
        own[block] = mpeg::SaturateCoefficient(encoder.mb.levels[block][0] * (block < 4 ? lumaScaler : chromaScaler));
    const auto predict = [&](s32 block, s32 left, s32 diagonal, s32 above) {
        // A small change from diagonal to left means that the values vary little downwards, so the
        // upper block is the better guess. With left and diagonal at 1000 and above at 1200, 0 <
        // 200 picks 1200; a tie picks left.
        const s32 predictor = std::abs(left - diagonal) < std::abs(diagonal - above) ? above : left;
        s16& level = encoder.mb.levels[block][0];
        // The predictor is brought to the scale of the levels first: 1024 with a scaler of 8
        // becomes 128, so a level of 130 is sent as 2.
        level = static_cast<s16>(level - DivideRounded(predictor, block < 4 ? lumaScaler : chromaScaler));
    };
    const s16 *left = encoder.leftDc.dc, *diagonal = encoder.aboveLeftDc.dc, *above = encoder.columns[column].lower.dc;
    predict(0, encoder.leftBlock1Dc, diagonal[DcEntry::BLOCK_3], above[DcEntry::BLOCK_2]);
    predict(1, own[0], above[DcEntry::BLOCK_2], above[DcEntry::BLOCK_3]);
    predict(2, left[DcEntry::BLOCK_3], encoder.leftBlock1Dc, own[0]);
    predict(3, own[2], own[0], own[1]);
    predict(4, left[DcEntry::U], diagonal[DcEntry::U], above[DcEntry::U]);
    predict(5, left[DcEntry::V], diagonal[DcEntry::V], above[DcEntry::V]);
    // Comes last, since the pointers above refer to the very entries that it replaces.
    PassOnDcs(encoder, column, {{own[2], own[3], own[4], own[5]}}, own[1]);
}

void TransformMacroblock(Mp4EncHandle& encoder, const MacroblockPlace& place, const Planes& prediction, s32 lumaScaler,
                         s32 chromaScaler) {
    const Mp4EncKernels& dsp = Mp4EncDspTable;
    Mp4EncMbInfo& mb = encoder.mb;
    const Planes &src = place.source, &rec = place.reconstruction;
    const s32 qp = encoder.rc.qp;
    // The pattern has six bits: four for luma on top, then U, then V. Luma coded in full with V
    // but not U gives 60 + 0 + 1 = 61. Luma takes its predictions from the macroblock's record, so
    // the prediction argument serves chroma only.
    mb.pattern = 4 * dsp.Mp4TransformMulti(src.y, mb.predictions, mb.levels, qp, lumaScaler, rec.y);
    mb.pattern += 2 * dsp.MP4Transform(src.u, prediction.u, mb.levels[4], qp, chromaScaler, rec.u);
    mb.pattern += dsp.MP4Transform(src.v, prediction.v, mb.levels[5], qp, chromaScaler, rec.v);
}

void CodeIntraMacroblock(Mp4EncHandle& encoder, const MacroblockPlace& place) {
    const s32 lumaScaler = mpeg::LumaDcScaler(encoder.rc.qp), chromaScaler = mpeg::ChromaDcScaler(encoder.rc.qp);
    TransformMacroblock(encoder, place, {}, lumaScaler, chromaScaler);
    // Must come between the transform, which reconstructs from the true levels, and the writer,
    // which sends the differences.
    PredictDcs(encoder, place.column, lumaScaler, chromaScaler);
    BsWriteMB_Intra(encoder.writer, encoder.mb, encoder.key);
}

Planes PredictChroma(Mp4EncHandle& encoder, const Planes& reference) {
    const Mp4EncKernels& dsp = Mp4EncDspTable;
    const BlockVectors& vectors = encoder.mb.vectors;
    const MotionVector sum = vectors[0] + vectors[1] + vectors[2] + vectors[3];
    const s32 x = mpeg::ChromaOfFour(sum.x), y = mpeg::ChromaOfFour(sum.y);
    // The shift rounds down and the lowest bit selects the half sample: -3 becomes -2 plus a half,
    // that is -1.5.
    const Samples u = reference.u.At(x >> 1, y >> 1), v = reference.v.At(x >> 1, y >> 1);
    u8 *halfU = encoder.chromaPredictions[0], *halfV = encoder.chromaPredictions[1];
    switch (mpeg::HalfSampleOf(x, y)) {
        case mpeg::WHOLE_SAMPLE:
            // No copy is made here; the prediction points straight into the reference picture. The
            // other cases return the encoder's two buffers, which hold only until the next
            // macroblock.
            return {{}, u, v};
        case mpeg::HALF_RIGHT:
            dsp.PixAvgH8x8UV(u.first, v.first, halfU, halfV, u.stride, 8, encoder.rounding);
            break;
        case mpeg::HALF_DOWN:
            dsp.PixAvgV8x8UV(u.first, v.first, halfU, halfV, u.stride, 8, encoder.rounding);
            break;
        case mpeg::HALF_CENTRE:
            dsp.PixAvgC8x8(u.first, u.stride, halfU, 8, encoder.rounding);
            dsp.PixAvgC8x8(v.first, v.stride, halfV, 8, encoder.rounding);
    }
    return {{}, {halfU, 8}, {halfV, 8}};
}

void CodeInterMacroblock(Mp4EncHandle& encoder, const MacroblockPlace& place) {
    TransformMacroblock(encoder, place, PredictChroma(encoder, place.reference), 0, 0);
    // An inter macroblock has no DC to predict from, so it must hand on grey, or a later intra
    // neighbour would use values left by an older one.
    PassOnDcs(encoder, place.column, kGreyEntry, kGreyDc);
    BsWriteMB_Inter(encoder.writer, encoder.mb);
}

template <class Code>
void ForEachMacroblock(Mp4EncHandle& encoder, Code code) {
    const s32 columns = encoder.geometry.MbColumns(), rows = encoder.geometry.MbRows();
    MP4MemSet1024(encoder.columns, columns);
    for (s32 row = 0; row < rows; ++row) {
        // Nothing lies to the left of a row's first macroblock, so the state from the end of the
        // previous row has to go. The entries in columns stay, as they now describe the row above.
        encoder.leftDc = encoder.aboveLeftDc = kGreyEntry;
        encoder.leftBlock1Dc = kGreyDc;
        for (s32 column = 0; column < columns; ++column)
            code(MacroblockPlace(encoder.frames, column, row), row * columns + column);
    }
}

}  // namespace

void MP4EncodeIFrame(Mp4EncHandle& encoder) {
    ForEachMacroblock(encoder, [&](const MacroblockPlace& place, s32) { CodeIntraMacroblock(encoder, place); });
}

void MP4EncodePFrame(Mp4EncHandle& encoder) {
    InitLambdaValue(encoder);
    const RefreshWindow refresh(encoder.counter.delivered, encoder.geometry.Macroblocks());
    Mp4EncMbInfo& mb = encoder.mb;
    ForEachMacroblock(encoder, [&](const MacroblockPlace& place, s32 index) {
        // Macroblocks in the refresh window are coded intra without any search.
        if (refresh.Holds(index))
            mb.type = mpeg::MB_INTRA;
        else
            DecideMacroblock(encoder, place);
        if (mb.type == mpeg::MB_INTRA) {
            // Neighbours predict from these vectors, so an intra macroblock must leave zeros and
            // not what its search had found.
            mb.vectors.fill(kNoMotion);
            CodeIntraMacroblock(encoder, place);
        } else {
            CodeInterMacroblock(encoder, place);
        }
        // Stored only after the decision and the coding, because the search still reads the left
        // neighbour from lastVectors and the row above from this column's entry.
        encoder.lastVectors = mb.vectors;
        encoder.columns[place.column].block2 = mb.vectors[2];
        encoder.columns[place.column].block3 = mb.vectors[3];
    });
}

}  // namespace orv::mpeg4enc
