// Portable inter prediction.
#include "common/h264/motion_compensation.h"

#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Makes inter predictions by handing each block size to the shared H.264 templates and helpers. A
// prediction starts with luma or chroma interpolation from a reference plane; two predictions can
// then be averaged, and weighting works on predictions that are already made. The interpolators
// use only the fraction of the vector, so src must already point at the whole-sample position. For
// luma that is the low two bits: mv.x = -5 gives 3, as -5 is -8 + 3, two samples to the left plus
// three quarters.
void H264DecMcLuma4x4_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateLuma<4>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

void H264DecMcLuma8x8_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateLuma<8>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

void H264DecMcLuma16x16_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateLuma<16>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

// The vertical half-sample case alone, for a fixed 16x16 block. It takes no vector, and the source
// comes before the destination, unlike in the functions above.
void H264DecInterpTwoLine16x16_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfVertical<16>(dst, dstStride, src, srcStride, 16);
}

// Chroma has half the luma resolution, so the same vector counts in eighths of a sample and three
// bits are the fraction: 13 is one sample and 5/8.
void H264DecMcChroma4x4_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateChroma<4>(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, height);
}

void H264DecMcChroma8x8_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateChroma<8>(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, height);
}

// Cb and Cr share the vector and both strides, so the two planes must be laid out alike.
void H264DecMcChromaUV4x4_c(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                            ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    H264DecMcChroma4x4_c(dstU, dstStride, srcU, srcStride, mv, height);
    H264DecMcChroma4x4_c(dstV, dstStride, srcV, srcStride, mv, height);
}

void H264DecMcChromaUV8x8_c(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                            ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    H264DecMcChroma8x8_c(dstU, dstStride, srcU, srcStride, mv, height);
    H264DecMcChroma8x8_c(dstV, dstStride, srcV, srcStride, mv, height);
}

// Each source has its own stride, so a prediction in the picture can be averaged with one in a
// scratch block.
void H264DecPixAvg2x2_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                        s32 height) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 2, height);
}

void H264DecPixAvg4x4_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                        s32 height) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 4, height);
}

void H264DecPixAvg8x8_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                        s32 height) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 8, height);
}

void H264DecPixAvg16x16_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                          s32 height) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 16, height);
}

// Weights in place: dst holds the prediction on entry and the weighted samples on return.
void H264DecWeightedPred_c(u8* dst, ptrdiff_t stride, s32 columns, s32 rows, s32 weight, s32 offset,
                           s32 log2Denominator) {
    h264::WeightBlock(dst, stride, columns, rows, weight, offset, log2Denominator);
}

// The result replaces pred0, while pred1 is only read. Here rows come before columns, the reverse
// of H264DecWeightedPred_c, and the call swaps them for the helper.
void H264DecWeightedBiPred_c(u8* pred0, ptrdiff_t stride0, const u8* pred1, ptrdiff_t stride1, s32 rows, s32 columns,
                             s32 w0, s32 w1, s32 offset, s32 shift) {
    h264::WeightTwoBlocks(pred0, stride0, pred1, stride1, columns, rows, w0, w1, offset, shift);
}

}  // namespace orv::h264dec
