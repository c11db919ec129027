// Luma and chroma interpolation, compiled for SSE2.
#include "common/h264/chroma_interpolation_simd.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/source/x86/luma_interpolation_simd.h"

namespace orv::svacdec {

// Binds the shared SIMD templates for luma and chroma prediction to fixed block sizes. Luma passes
// the whole vector on, chroma only its fraction.
void SVACDecMcLuma8x8_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    PredictLuma<8>(dst, dstStride, src, srcStride, mv);
}

void SVACDecMcLuma16x16_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    PredictLuma<16>(dst, dstStride, src, srcStride, mv);
}

void SVACDecMcChroma8x8_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    // The low three bits are eighths of a sample, so `src` must already include the whole samples.
    // The mask rounds down for negative vectors: -3 gives 5, which is one sample back plus 5/8.
    h264::InterpolateChroma8Simd(dst, dstStride, src, srcStride, mv.x & 7, mv.y & 7, 8);
}

void SVACDecMcChromaUV4x4_sse2(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                               ptrdiff_t srcStride, SVACDecMv mv) {
    h264::InterpolateChromaPair4Simd(dstU, dstV, dstStride, srcU, srcV, srcStride, mv.x & 7, mv.y & 7, 4);
}

// At this size each plane fills its own call, whereas the 4x4 form handles both planes together.
void SVACDecMcChromaUV8x8_sse2(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                               ptrdiff_t srcStride, SVACDecMv mv) {
    SVACDecMcChroma8x8_sse2(dstU, dstStride, srcU, srcStride, mv);
    SVACDecMcChroma8x8_sse2(dstV, dstStride, srcV, srcStride, mv);
}

}  // namespace orv::svacdec
