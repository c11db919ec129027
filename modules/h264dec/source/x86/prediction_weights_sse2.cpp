// Averages and weights predictions with SSE2.
#include "common/h264/motion_compensation.h"
#include "common/h264/prediction_weights_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Averages two predictions, or applies explicit weights to one or two of them. Averaging has a
// function for each width, while the weighting functions choose the vector width at run time.
// Widths or weights that the vector forms do not take go to the general routines, which get the
// plain numbers instead of a WeightedSum.
void H264DecPixAvg4x4_sse2(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                           s32 height) {
    h264::AverageBlocksSimd<4>(a, strideA, b, strideB, dst, dstStride, height);
}

void H264DecPixAvg8x8_sse2(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                           s32 height) {
    h264::AverageBlocksSimd<8>(a, strideA, b, strideB, dst, dstStride, height);
}

void H264DecPixAvg16x16_sse2(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst,
                             ptrdiff_t dstStride, s32 height) {
    h264::AverageBlocksSimd<16>(a, strideA, b, strideB, dst, dstStride, height);
}

void H264DecWeightedPred_sse2(u8* dst, ptrdiff_t stride, s32 columns, s32 rows, s32 weight, s32 offset,
                              s32 log2Denominator) {
    // One prediction is treated as a weighted sum whose second weight is 0.
    const h264::WeightedSum sum(weight, 0, offset, log2Denominator);
    if (columns == 16)
        h264::WeightBlockSimd<16>(dst, stride, rows, sum);
    else if (columns == 8)
        h264::WeightBlockSimd<8>(dst, stride, rows, sum);
    else if (columns == 4)
        h264::WeightBlockSimd<4>(dst, stride, rows, sum);
    else
        h264::WeightBlock(dst, stride, columns, rows, weight, offset, log2Denominator);
}

// The result replaces pred0, as there is no other destination. Rows come before columns here,
// unlike in H264DecWeightedPred.
void H264DecWeightedBiPred_sse2(u8* pred0, ptrdiff_t stride0, const u8* pred1, ptrdiff_t stride1, s32 rows, s32 columns,
                                s32 w0, s32 w1, s32 offset, s32 shift) {
    // Used only by the vector branches below, after Fits has accepted the weights.
    const h264::WeightedSum sum(w0, w1, offset, shift);
    // Must come first: the last branch takes every remaining width as 4, so a block 2 wide would
    // be written too far.
    if (columns == 2 || !h264::WeightedSum::Fits(w0, w1, shift))
        h264::WeightTwoBlocks(pred0, stride0, pred1, stride1, columns, rows, w0, w1, offset, shift);
    else if (columns == 16)
        h264::WeightTwoBlocksSimd<16>(pred0, stride0, pred1, stride1, rows, sum);
    else if (columns == 8)
        h264::WeightTwoBlocksSimd<8>(pred0, stride0, pred1, stride1, rows, sum);
    else
        h264::WeightTwoBlocksSimd<4>(pred0, stride0, pred1, stride1, rows, sum);
}

}  // namespace orv::h264dec
