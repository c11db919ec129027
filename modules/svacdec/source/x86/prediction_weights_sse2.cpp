#include "common/simd/vectors.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

template <s32 kWidth>
void Weight(u8* dst, ptrdiff_t stride, s32 height, u8 weight, s8 offset) {
    const Vector weights = _mm_set1_epi16(weight), offsets = _mm_set1_epi16(offset), half = _mm_set1_epi16(16);
    // The products need all 16 bits, without a sign.
    const auto weighted = [=](Vector words) {
        return _mm_add_epi16(_mm_srli_epi16(_mm_add_epi16(_mm_mullo_epi16(words, weights), half), 5), offsets);
    };
    for (s32 y = 0; y < height; ++y, dst += stride) {
        const Vector samples = simd::LoadRow<kWidth>(dst), low = weighted(simd::LowWords(samples));
        simd::StoreRow<kWidth>(dst, _mm_packus_epi16(low, kWidth == 16 ? weighted(simd::HighWords(samples)) : low));
    }
}

}  // namespace

void SVACDecWeightedPred_sse2(u8* dst, ptrdiff_t stride, s32 width, s32 height, u8 weight, s8 offset) {
    (width == 16 ? Weight<16> : width == 8 ? Weight<8> : Weight<4>)(dst, stride, height, weight, offset);
}

}  // namespace orv::svacdec
