// Adds inverse transforms to a prediction with SSE2.
#include "common/h264/inverse_transforms_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Adds the inverse transform of one 8x8 block, one 4x4 block or four 4x4 blocks to the prediction
// that already lies in dst.
void H264DecAddiDCT8x8_sse2(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse8x8Simd(coeff, dst, stride);
}

void H264DecAddiDCT4x4_sse2(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse4x4Simd(coeff, dst, stride);
}

void H264DecAddiDCT4x4Quad_sse2(const s16* coeff, u8* dst, ptrdiff_t stride) {
    // Each block has 16 coefficients: blocks 0 and 1 lie side by side, 2 and 3 four rows below.
    h264::AddInverse4x4PairSimd(coeff, coeff + 16, dst, stride);
    h264::AddInverse4x4PairSimd(coeff + 32, coeff + 48, dst + 4 * stride, stride);
}

}  // namespace orv::h264dec
