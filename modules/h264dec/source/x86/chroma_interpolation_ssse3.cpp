// Chroma interpolation with SSSE3.
#include "common/h264/chroma_interpolation_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Passes chroma motion compensation to the shared vector interpolators, for one plane or for U and
// V together with one vector and common strides. The vector's low three bits are the fraction in
// eighths of a sample. Its whole part is dropped here, so the source must already point at the
// whole sample.
void H264DecMcChroma4x4_ssse3(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv,
                              s32 height) {
    h264::InterpolateChroma4Simd(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, height);
}

void H264DecMcChroma8x8_ssse3(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv,
                              s32 height) {
    h264::InterpolateChroma8Simd(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, height);
}

void H264DecMcChromaUV4x4_ssse3(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                                ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    // The mask also suits negative vectors: -3 & 7 is 5, as -3 is one sample back plus five
    // eighths.
    h264::InterpolateChromaPair4Simd(dstU, dstV, dstStride, srcU, srcV, srcStride, mv.x & 7, mv.y & 7, height);
}

void H264DecMcChromaUV8x8_ssse3(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                                ptrdiff_t srcStride, H264DecMv mv, s32 height) {
    h264::InterpolateChromaPair8Simd(dstU, dstV, dstStride, srcU, srcV, srcStride, mv.x & 7, mv.y & 7, height);
}

}  // namespace orv::h264dec
