#include "common/interlace/comb_repair.h"
#include "common/simd/vectors.h"
#include "runtime/source/c/dec_color_convert_bgr.h"

namespace orv {
namespace {

using simd::Vector;

constexpr BgrFactors kFactors = kCoarseBgrFactors;

Vector Times(Vector words, s32 factor) {
    return _mm_mullo_epi16(words, _mm_set1_epi16(static_cast<s16>(factor)));
}

Vector Centred(Vector bytes, s16 centre) {
    return _mm_sub_epi16(_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_set1_epi16(centre));
}

// Converts 8 pixels and writes one byte behind them. A sum that saturates would be clipped anyway.
void ConvertEight(const u8* y, const u8* u, const u8* v, u8* out) {
    const auto chroma = [](const u8* p) { return Centred(_mm_unpacklo_epi8(simd::Load4(p), simd::Load4(p)), 128); };
    const Vector light = Times(Centred(simd::Load8(y), 16), kFactors.luma), cb = chroma(u), cr = chroma(v);
    const auto colour = [&](Vector difference) {
        const Vector words = _mm_srai_epi16(_mm_adds_epi16(light, difference), kFactors.shift);
        return _mm_packus_epi16(words, words);
    };
    const Vector green = colour(_mm_add_epi16(Times(cb, -kFactors.greenU), Times(cr, -kFactors.greenV)));
    const Vector blueGreen = _mm_unpacklo_epi8(colour(Times(cb, kFactors.blueU)), green);
    const Vector red = _mm_unpacklo_epi8(colour(Times(cr, kFactors.redV)), _mm_setzero_si128());
    for (Vector pixels : {_mm_unpacklo_epi16(blueGreen, red), _mm_unpackhi_epi16(blueGreen, red)})
        for (s32 i = 0; i < 4; ++i, out += 3, pixels = _mm_srli_si128(pixels, 4))
            simd::Store4(out, pixels);
}

}  // namespace

void DecI420ToBGR24_sse2(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    const s32 fast = (picture.width - 1) & ~7;  // the rest overwrites the byte behind
    for (s32 row = 0; row < picture.height; ++row) {
        const u8* const y = picture.y + row * picture.lumaStride;
        const ptrdiff_t chroma = row / 2 * picture.chromaStride;
        for (s32 x = 0; x < fast; x += 8)
            ConvertEight(y + x, picture.u + chroma + x / 2, picture.v + chroma + x / 2,
                         packed + row * packedStride + 3 * x);
    }
    const Picture420 rest = {picture.y + fast,     picture.u + fast / 2, picture.v + fast / 2, picture.lumaStride,
                             picture.chromaStride, picture.width - fast, picture.height};
    ConvertToBgr<kFactors>(rest, packed + 3 * fast, packedStride);
}

void DecCombRepairPlane_sse2(u8* plane, ptrdiff_t stride, s32 width, s32 height) {
    const auto sum = [](const u8* a, const u8* b, s32 count) {
        if (count < 8) return SumDifferences(a, b, count);
        return _mm_cvtsi128_si32(_mm_sad_epu8(simd::Load8(a), simd::Load8(b)));
    };
    RepairCombing(plane, stride, width, height / 2 - 2, sum, [](const CombSums& sums) {
        return std::min(sums.toAbove, sums.toBelow) >= sums.aboveToBelow &&
               (sums.toAbove + sums.toBelow) >> 1 >= (sums.aboveToBelow + sums.toNext) >> 1;
    });
}

}  // namespace orv
