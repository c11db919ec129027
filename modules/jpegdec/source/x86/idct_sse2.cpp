// The inverse transform with SSE2.
#include "common/transform/ap922_sse2.h"
#include "jpegdec/include/jpeg_idct.h"

namespace orv::jpegdec {
namespace {

constexpr s32 kLastOfUpperRows = 9;  // up to here the coding order stays in rows 0 to 3

// What the whole transform makes of a block with nothing but a DC coefficient.
void StoreFlat(s32 dc, u8* dst, ptrdiff_t stride) {
    const simd::Vector sample = simd::Bytes(JpegDecClampSample((8 * dc + 32) >> 6));
    const simd::Vector middle = simd::Bytes(JpegDecClampSample((8 * dc + 31) >> 6));
    for (s32 y = 0; y < 8; ++y)
        simd::Store8(dst + y * stride, y == 3 || y == 4 ? middle : sample);
}

}  // namespace

void JpegDecIdct_sse2(s16* block, s32 last, u8* dst, ptrdiff_t stride) {
    if (last == 0) {
        StoreFlat(block[0], dst, stride);
        return;
    }
    simd::Vector rows[8];
    Ap922Inverse(block, last > kLastOfUpperRows, rows);
    // Saturating to signed bytes and then moving the zero point equals moving it first and clipping.
    const simd::Vector zeroPoint = _mm_set1_epi8(-128);
    for (s32 y = 0; y < 8; y += 2) {
        const simd::Vector samples = _mm_xor_si128(_mm_packs_epi16(rows[y], rows[y + 1]), zeroPoint);
        simd::Store8(dst + y * stride, samples);
        simd::StoreHigh8(dst + (y + 1) * stride, samples);
    }
}

}  // namespace orv::jpegdec
