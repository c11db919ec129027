// Chroma prediction, averages and weights: the same as in H.264.
#include "common/h264/motion_compensation.h"

#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {

// Vectors count eighths of a chroma sample here, and only the fraction is used, so `src` must
// already point at the whole-sample position. For -3 the fraction is 5, which goes with a whole
// part of -1, as -8 + 5 = -3.
void SVACDecMcChroma4x4_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    h264::InterpolateChroma<4>(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, 4);
}

void SVACDecMcChroma8x8_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    h264::InterpolateChroma<8>(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, 8);
}

// Both planes share one vector and one pair of strides, so U and V must be laid out alike.
void SVACDecMcChromaUV4x4_c(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                            ptrdiff_t srcStride, SVACDecMv mv) {
    SVACDecMcChroma4x4_c(dstU, dstStride, srcU, srcStride, mv);
    SVACDecMcChroma4x4_c(dstV, dstStride, srcV, srcStride, mv);
}

void SVACDecMcChromaUV8x8_c(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                            ptrdiff_t srcStride, SVACDecMv mv) {
    SVACDecMcChroma8x8_c(dstU, dstStride, srcU, srcStride, mv);
    SVACDecMcChroma8x8_c(dstV, dstStride, srcV, srcStride, mv);
}

// The sources come first and the destination last, unlike in the interpolation functions above.
void SVACDecPixAvg2x2_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 2, 2);
}

void SVACDecPixAvg4x4_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 4, 4);
}

void SVACDecPixAvg8x8_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 8, 8);
}

void SVACDecPixAvg16x16_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst,
                          ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 16, 16);
}

// The source comes first here but second in the helper; both orders have the same types apart from
// const, so take care when changing the call.
void SVACDecInterpTwoLine16x16_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfVertical<16>(dst, dstStride, src, srcStride, 16);
}

// Works in place on a finished prediction. The shift is fixed at 5, while the version for two
// blocks gets its shift from the caller. The types limit the weight to 0 to 255 and the offset to
// -128 to 127.
void SVACDecWeightedPred_c(u8* dst, ptrdiff_t stride, s32 width, s32 height, u8 weight, s8 offset) {
    h264::WeightBlock(dst, stride, width, height, weight, offset, 5);
}

// `dst` is both the first prediction and the result. This signature has rows before columns, but
// the helper takes the width first, like the function above, so the two are swapped in the call.
void SVACDecWeightedBiPred_c(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32 rows, s32 columns,
                             s32 w0, s32 w1, s32 offset, s32 shift) {
    h264::WeightTwoBlocks(dst, stride, other, otherStride, columns, rows, w0, w1, offset, shift);
}

}  // namespace orv::svacdec
