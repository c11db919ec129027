// Weighted prediction from one and from two references.
#include "common/simd/vectors.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

// Works in place, and a weight of 32 leaves samples as they are. With weight 40 and offset -3 a
// sample of 100 becomes ((4000 + 16) >> 5) - 3 = 122.
template <s32 kWidth>
void Weight(u8* dst, ptrdiff_t stride, s32 height, u8 weight, s8 offset) {
    const Vector weights = _mm_set1_epi16(weight), offsets = _mm_set1_epi16(offset), half = _mm_set1_epi16(16);
    // The products need all 16 bits, without a sign.
    const auto weighted = [=](Vector words) {
        // The largest sum is 255 * 255 + 16 = 65041, which still fits 16 unsigned bits; an
        // arithmetic shift would take it for a negative number. After the shift at most 2032 is
        // left, so the signed offset can be added without overflow.
        return _mm_add_epi16(_mm_srli_epi16(_mm_add_epi16(_mm_mullo_epi16(words, weights), half), 5), offsets);
    };
    for (s32 y = 0; y < height; ++y, dst += stride) {
        const Vector samples = simd::LoadRow<kWidth>(dst), low = weighted(simd::LowWords(samples));
        simd::StoreRow<kWidth>(dst, _mm_packus_epi16(low, kWidth == 16 ? weighted(simd::HighWords(samples)) : low));
    }
}

// ((a * w0 + b * w1 + rounding) >> shift) + offset in 32 bits, for up to eight samples of each.
class WideWeights {
 public:
    // Both weights must fit 16 signed bits. A shift of 0 has no half to add, and the range check
    // also keeps the shift count of the constant from going negative. With weights 32 and 32 and
    // shift 6, samples 100 and 51 give (4832 + 32) >> 6 = 76.
    WideWeights(s32 w0, s32 w1, s32 offset, s32 shift)
        : weights_(_mm_unpacklo_epi16(_mm_set1_epi16(static_cast<s16>(w0)), _mm_set1_epi16(static_cast<s16>(w1)))),
          rounding_(_mm_set1_epi32(shift >= 1 && shift <= 8 ? 1 << (shift - 1) : 0)),
          shift_(_mm_cvtsi32_si128(shift)),
          offset_(_mm_set1_epi32(offset)) {}

    template <size_t kCount>
    void Apply(u8* dst, const u8* other) const {
        // The copies touch exactly kCount bytes of each row, so narrow blocks neither read nor
        // write past their edge. Both inputs are read before dst is written, which lets `other` be
        // dst itself.
        u8 a[8] = {}, b[8] = {};
        std::memcpy(a, dst, kCount);
        std::memcpy(b, other, kCount);
        const Vector pairs = _mm_unpacklo_epi8(simd::Load8(a), simd::Load8(b));
        const Vector words = _mm_packs_epi32(Sums(simd::LowWords(pairs)), Sums(simd::HighWords(pairs)));
        simd::Store8(a, _mm_packus_epi16(words, words));
        std::memcpy(dst, a, kCount);
    }

 private:
    Vector Sums(Vector pairs) const {
        // Negative weights can make the sum negative, so the shift has to keep the sign.
        return _mm_add_epi32(_mm_sra_epi32(_mm_add_epi32(_mm_madd_epi16(pairs, weights_), rounding_), shift_), offset_);
    }

    Vector weights_, rounding_, shift_, offset_;
};

template <s32 kSize>
void WeightSquare(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, const WideWeights& weights) {
    for (s32 y = 0; y < kSize; ++y, dst += stride, other += otherStride)
        for (s32 x = 0; x < kSize; x += 8)
            weights.Apply<(kSize < 8 ? kSize : 8)>(dst + x, other + x);
}

}  // namespace

void SVACDecWeightedPred_sse2(u8* dst, ptrdiff_t stride, s32 width, s32 height, u8 weight, s8 offset) {
    (width == 16 ? Weight<16> : width == 8 ? Weight<8> : Weight<4>)(dst, stride, height, weight, offset);
}

// The unnamed argument is ignored: blocks are square and `columns` sets both dimensions. A size
// other than 2, 4, 8 or 16 leaves dst unchanged.
void SVACDecWeightedBiPred_sse2(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32, s32 columns,
                                s32 w0, s32 w1, s32 offset, s32 shift) {
    const WideWeights weights(w0, w1, offset, shift);
    switch (columns) {
        case 2:
            return WeightSquare<2>(dst, stride, other, otherStride, weights);
        case 4:
            return WeightSquare<4>(dst, stride, other, otherStride, weights);
        case 8:
            return WeightSquare<8>(dst, stride, other, otherStride, weights);
        case 16:
            return WeightSquare<16>(dst, stride, other, otherStride, weights);
    }
}

void SVACDecWeightedPredSquare_sse2(u8* dst, ptrdiff_t stride, s32 size, s32 weight, s32 offset, s32 shift) {
    // One reference is the case of two with dst as both and a second weight of 0, which adds
    // nothing to the sum.
    SVACDecWeightedBiPred_sse2(dst, stride, dst, stride, size, size, weight, 0, offset, shift);
}

}  // namespace orv::svacdec
