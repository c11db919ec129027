// Luma interpolation with SSE2.
#include "common/h264/luma_interpolation_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Passes luma motion compensation to one template, instantiated by block width. The low two bits
// of each vector component choose the quarter-sample position; the caller must have added the
// whole part to src.
void H264DecMcLuma4x4_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateLumaSimd<4>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

void H264DecMcLuma8x8_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateLumaSimd<8>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

void H264DecMcLuma16x16_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv,
                             s32 height) {
    h264::InterpolateLumaSimd<16>(dst, dstStride, src, srcStride, mv.x & 3, mv.y & 3, height);
}

void H264DecInterpTwoLine16x16_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    // Fraction (0, 2) is the half sample between two rows, here for 16 rows. This function takes
    // its source first, the template its destination.
    h264::InterpolateLumaSimd<16>(dst, dstStride, src, srcStride, 0, 2, 16);
}

}  // namespace orv::h264dec
