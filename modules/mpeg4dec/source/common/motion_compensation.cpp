// The prediction of an inter macroblock from the reference picture, and its residual.
#include <cstdlib>

#include "common/mpeg/clamped_fetch.h"
#include "mpeg4dec/include/decoder.h"

namespace orv::mpeg4dec {
namespace {

using Table = Mp4DecKernelTable;

// A size of block with its kernels: those of half samples by mpeg::HalfSample, the others by quarters less 1.
struct BlockShape {
    s32 width, height;
    // Pointers to members of the table, not to functions: the shapes can be constants and still
    // follow the kernels that Mp4DecGlobalInit selects later.
    PixAvgKernel* Table::*half[4];
    // Null for a shape without quarter sample kernels, which must then go through HalfSamples
    // only.
    QpelKernel* Table::*horizontal[3] = {};
    QpelKernel* Table::*vertical[3] = {};
};
// clang-format off
constexpr BlockShape k16x16 = {16, 16,
    {&Table::Mp4DecCopyBlock16x16, &Table::Mp4DecPixAvgH16x16, &Table::Mp4DecPixAvgV16x16, &Table::Mp4DecPixAvgC16x16},
    {&Table::Mp4DecQpelH16Q1, &Table::Mp4DecQpelH16Q2, &Table::Mp4DecQpelH16Q3},
    {&Table::Mp4DecQpelV16Q1, &Table::Mp4DecQpelV16Q2, &Table::Mp4DecQpelV16Q3}};
constexpr BlockShape k8x8 = {8, 8,
    {&Table::Mp4DecCopyBlock8x8, &Table::Mp4DecPixAvgH8x8, &Table::Mp4DecPixAvgV8x8, &Table::Mp4DecPixAvgC8x8},
    {&Table::Mp4DecQpelH8Q1, &Table::Mp4DecQpelH8Q2, &Table::Mp4DecQpelH8Q3},
    {&Table::Mp4DecQpelV8Q1, &Table::Mp4DecQpelV8Q2, &Table::Mp4DecQpelV8Q3}};
// The chroma of one field: every second line of an 8x8 block. Chroma is predicted in half samples
// even when luma uses quarters, so it needs no further kernels.
constexpr BlockShape k8x4 = {8, 4,
    {&Table::Mp4DecCopyBlock8x4, &Table::Mp4DecPixAvgH8x4, &Table::Mp4DecPixAvgV8x4, &Table::Mp4DecPixAvgC8x4}};
// clang-format on

struct Source {
    // Points into the reference picture or into the fetched block; in the latter case it holds
    // only until the next fetch.
    const u8* samples;
    ptrdiff_t stride;
};

// Predicts blocks of one plane. Positions are those of a block's first sample in the reference picture.
class PlanePredictor {
 public:
    // The fetched block is borrowed and must outlive the predictor. Predictors may share it, since
    // each block is finished before the next is fetched.
    PlanePredictor(const mpeg::Plane& reference, s32 border, s32 rounding, mpeg::FetchedBlock& fetched)
        : reference_(reference), border_(border), rounding_(rounding), fetched_(fetched) {}

    // With a lineStep of 2 the block is one of a field, and the vector counts its lines.
    void HalfSamples(const BlockShape& shape, u8* dst, s32 x, s32 y, MotionVector vector, s32 lineStep = 1) const {
        // The shift rounds down, so the fraction is never negative: -3 is -2 whole samples and one
        // half to the right. The whole lines are then multiplied by lineStep, the fraction is not.
        const Source source = SourceAt(shape, x + (vector.x >> 1), y + (vector.y >> 1) * lineStep, lineStep);
        const auto kernel = Mp4DecDspTable.*shape.half[mpeg::HalfSampleOf(vector.x, vector.y)];
        // The destination is stepped with the reference's stride, so both frames must have the
        // same one.
        kernel(dst, reference_.stride * lineStep, source.samples, source.stride, rounding_);
    }

    void MP4DecQpelPredict(const BlockShape& shape, u8* dst, s32 x, s32 y, MotionVector vector,
                           s32 lineStep = 1) const {
        const Table& kernels = Mp4DecDspTable;
        // Whole samples are rounded down here too: -5 becomes -2 and a remainder of 3 quarters, as
        // -8 + 3 = -5.
        const auto [src, srcStride] = SourceAt(shape, x + (vector.x >> 2), y + (vector.y >> 2) * lineStep, lineStep);
        const s32 right = vector.x & 3, down = vector.y & 3, rows = shape.height;
        const ptrdiff_t stride = reference_.stride * lineStep;
        if (right && down) {
            // The horizontal pass makes one line more than the block has, because the vertical
            // pass interpolates towards the line below: 17 lines for a height of 16. The result is
            // rounded to bytes in between, so swapping the passes would change the picture.
            alignas(16) u8 pu8QpelBuf[17 * 16];
            (kernels.*shape.horizontal[right - 1])(pu8QpelBuf, 16, src, srcStride, rows + 1, rounding_);
            (kernels.*shape.vertical[down - 1])(dst, stride, pu8QpelBuf, 16, rows, rounding_);
        } else if (right) {
            (kernels.*shape.horizontal[right - 1])(dst, stride, src, srcStride, rows, rounding_);
        } else if (down) {
            (kernels.*shape.vertical[down - 1])(dst, stride, src, srcStride, rows, rounding_);
        } else {
            (kernels.*shape.half[mpeg::WHOLE_SAMPLE])(dst, stride, src, srcStride, 0);
        }
    }

 private:
    Source SourceAt(const BlockShape& shape, s32 x, s32 y, s32 lineStep) const {
        // The strict comparison on the right and at the bottom leaves room for the extra column
        // and line of interpolation. For example, with a width of 352 and a border of 32, a block
        // of 16 may start at 367 at most: it then reads up to 383, the last sample of the border.
        const bool withinBorders = x >= -border_ && x + shape.width < reference_.width + border_ && y >= -border_ &&
                                   y + shape.height * lineStep < reference_.height + border_;
        if (withinBorders) [[likely]]
            return {reference_.samples + y * reference_.stride + x, reference_.stride * lineStep};
        // The fetch already applies lineStep, so the lines lie one after another in the copy and
        // its stride is returned without the factor.
        mpeg::FetchClamped(fetched_, mpeg::Plane(reference_), x, y, shape.width + 1, shape.height + 1, lineStep);
        return {fetched_.samples, mpeg::FetchedBlock::kStride};
    }

    mpeg::Plane reference_;
    s32 border_, rounding_;
    mpeg::FetchedBlock& fetched_;
};

PlanePredictor LumaPredictor(const MP4DecHandle& decoder, mpeg::FetchedBlock& fetched) {
    const MP4DecFrame& frame = decoder.tRefFrame;
    // The plane is measured in whole macroblocks, so a vector is checked against the coded size,
    // not the size of the host's picture.
    const mpeg::Plane plane = {frame.pu8Y, frame.l32Stride, 16 * frame.l32MbWidth, 16 * frame.l32MbHeight};
    return {plane, mpeg::kLumaBorder, decoder.vop.l32RoundingType, fetched};
}

PlanePredictor ChromaPredictor(const MP4DecHandle& decoder, const u8* samples, mpeg::FetchedBlock& fetched) {
    const MP4DecFrame& frame = decoder.tRefFrame;
    const mpeg::Plane plane = {samples, frame.ChromaStride(), 8 * frame.l32MbWidth, 8 * frame.l32MbHeight};
    return {plane, mpeg::kChromaBorder, decoder.vop.l32RoundingType, fetched};
}

// Expects half samples; quarter sample vectors have to be halved first, as PredictLumaBlock does.
MotionVector ChromaVector(MotionVector luma) {
    return mpeg::VectorOf(mpeg::ChromaComponent(luma.x), mpeg::ChromaComponent(luma.y));
}

// Returns the vector in half samples.
MotionVector PredictLumaBlock(const MP4DecHandle& decoder, const BlockShape& shape, u8* dst, s32 x, s32 y,
                              MotionVector vector, mpeg::FetchedBlock& fetched, s32 lineStep = 1) {
    const PlanePredictor luma = LumaPredictor(decoder, fetched);
    if (!decoder.vol.s16QuarterSample) {
        luma.HalfSamples(shape, dst, x, y, vector, lineStep);
        return vector;
    }
    luma.MP4DecQpelPredict(shape, dst, x, y, vector, lineStep);
    // Division rounds towards zero, unlike the shifts above: -3 quarters become -1 half.
    return mpeg::VectorOf(vector.x / 2, vector.y / 2);
}

// Returns the chroma vector.
MotionVector PredictFrameLuma(const MP4DecHandle& decoder, const MP4DecMacroblock& mb, mpeg::FetchedBlock& fetched) {
    const s32 x = 16 * mb.column, y = 16 * mb.row;
    const MotionVector* vectors = mb.ptMbInfo->al32Mv;
    if (mb.ptMbInfo->s8MbType != mpeg::MB_INTER4V)
        return ChromaVector(PredictLumaBlock(decoder, k16x16, mb.place.pu8MbY, x, y, vectors[0], fetched));
    // The four vectors are summed and rounded once; rounding each for chroma would give a
    // different vector.
    s32 sumX = 0, sumY = 0;
    for (s32 block = 0; block < 4; ++block) {
        const s32 right = 8 * (block & 1), down = 8 * (block >> 1);
        u8* const dst = mb.place.pu8MbY + down * decoder.tCurFrame.l32Stride + right;
        const MotionVector halves = PredictLumaBlock(decoder, k8x8, dst, x + right, y + down, vectors[block], fetched);
        sumX += halves.x;
        sumY += halves.y;
    }
    return mpeg::VectorOf(mpeg::ChromaOfFour(sumX), mpeg::ChromaOfFour(sumY));
}

void PredictFrame(const MP4DecHandle& decoder, const MP4DecMacroblock& mb, mpeg::FetchedBlock& fetched) {
    // Luma goes first because it yields the vector for both chroma planes.
    const MotionVector vector = PredictFrameLuma(decoder, mb, fetched);
    const s32 x = 8 * mb.column, y = 8 * mb.row;
    ChromaPredictor(decoder, decoder.tRefFrame.pu8U, fetched).HalfSamples(k8x8, mb.place.pu8MbU, x, y, vector);
    ChromaPredictor(decoder, decoder.tRefFrame.pu8V, fetched).HalfSamples(k8x8, mb.place.pu8MbV, x, y, vector);
}

void PredictField(const MP4DecHandle& decoder, const MP4DecMacroblock& mb, s32 field, mpeg::FetchedBlock& fetched) {
    constexpr s32 kLineStep = 2;
    const MP4DecFrame& reference = decoder.tRefFrame;
    // The vertical component was stored doubled, so it is even and the shift restores the field's
    // own lines exactly: -10 becomes -5.
    const MotionVector vector = mpeg::VectorOf(mb.fieldVectors[field].x, mb.fieldVectors[field].y >> 1);
    // 0 or 1 is added to the starting line and so picks the reference field. The field written
    // depends on field alone, so one may be predicted from the other.
    const s32 from = mb.s8FieldRef[field];
    MotionVector halves = {};
    // The 16x8 luma of a field is made of two 8x8 blocks side by side. Both use the same vector,
    // so either result will do for chroma.
    for (const s32 right : {0, 8})
        halves = PredictLumaBlock(decoder, k8x8, mb.place.pu8MbY + field * reference.l32Stride + right,
                                  16 * mb.column + right, 16 * mb.row + from, vector, fetched, kLineStep);
    // For -3 quarters this gives -2, where PredictLumaBlock returned -1.
    if (decoder.vol.s16QuarterSample) halves.y = static_cast<s16>(vector.y >> 1);  // only here it is rounded down
    const auto predictChroma = [&](u8* dst, const u8* plane) {
        ChromaPredictor(decoder, plane, fetched)
            .HalfSamples(k8x4, dst + field * reference.ChromaStride(), 8 * mb.column, 8 * mb.row + from,
                         ChromaVector(halves), kLineStep);
    };
    predictChroma(mb.place.pu8MbU, reference.pu8U);
    predictChroma(mb.place.pu8MbV, reference.pu8V);
}

void AddResidual(MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    const Table& kernels = Mp4DecDspTable;
    s16* const blocks = decoder.as16Coef[0];
    if (decoder.vol.s16QuantType) {
        s16* block = blocks;
        // Coded blocks are packed without gaps, so only the number of set bits matters: a pattern
        // of 100100 means two blocks, at 0 and 64. Without matrices the levels were already scaled
        // while being read.
        for (u32 left = mb.u32Cbp; left; left &= left - 1, block += 64)
            kernels.Mp4DecIQuantNonIntra8x8(block, block, decoder.vol.as16InterMatrix.data(), 2 * mb.ptMbInfo->u8Quant);
    }
    kernels.Mp4DecAddiDCTMB(mpeg::BlockPlaces(mb.place, decoder.tCurFrame.l32Stride, mb.s16DctType), blocks, mb.u32Cbp);
}

}  // namespace

// The coefficients must have been read before this call whenever u32Cbp is not zero.
[[gnu::flatten]] void MP4DecMotionCompensate(MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    mpeg::FetchedBlock fetched;
    if (mb.u8FieldPred) {
        // Field 0 writes the even lines and field 1 the odd ones, so together they fill the
        // macroblock.
        for (s32 field = 0; field < 2; ++field)
            PredictField(decoder, mb, field, fetched);
    } else {
        PredictFrame(decoder, mb, fetched);
    }
    // Comes last, since the residual is added to the prediction that now stands in the current
    // frame.
    if (mb.u32Cbp) AddResidual(decoder, mb);
}

}  // namespace orv::mpeg4dec
