// Fills and blends banners with SSE2.
#include "common/simd/vectors.h"
#include "imagelib/include/img_banner_layer.h"

namespace orv {
namespace {

using namespace simd;

Vector Repeated(const u8 (&pattern)[4]) {
    // Spreads the lowest four bytes over all four lanes. As 16 is a multiple of 4, each 16-byte
    // store starts again at pattern[0].
    return _mm_shuffle_epi32(Load4(pattern), 0);
}

}  // namespace

void ImgBannerFill_sse2(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha) {
    const Vector colour = Repeated(pattern);
    s32 x = 0;
    for (; x + 16 <= bytes; x += 16)
        Store16(line + x, colour);
    // x is still a multiple of 4 here, so the remaining 0 to 15 bytes also begin at pattern[0].
    ImgBannerFill_c(line + x, bytes - x, pattern, alpha);
}

void ImgBannerBlend_sse2(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha) {
    // The weights add up to 255, so a sum is at most 255 * 255 = 65025 and fits an unsigned word.
    const Vector added = _mm_mullo_epi16(LowWords(Repeated(pattern)), _mm_set1_epi16(alpha));
    const Vector kept = _mm_set1_epi16(static_cast<s16>(255 - alpha));
    const auto blend = [=](Vector old) { return _mm_srli_epi16(_mm_add_epi16(_mm_mullo_epi16(old, kept), added), 8); };
    s32 x = 0;
    for (; x + 16 <= bytes; x += 16) {
        const Vector old = Load16(line + x);
        Store16(line + x, _mm_packus_epi16(blend(LowWords(old)), blend(HighWords(old))));
    }
    ImgBannerBlend_c(line + x, bytes - x, pattern, alpha);
}

}  // namespace orv
