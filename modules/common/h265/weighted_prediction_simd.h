// The forms of weighted_prediction.h for files with SSE2 or later instructions; that which filters samples for SSSE3.
#pragma once

#include "common/h265/interpolation_simd.h"
#include "common/h265/weighted_prediction.h"

namespace orv::h265 {
namespace {

// An intermediate is 64 times the sample less this offset, so whatever combines intermediates must
// add the offset back, once per reference and times its weight, as WeightBias does.
inline Vector LessOffset(Vector words) {
    return _mm_sub_epi16(words, _mm_set1_epi16(kIntermediateOffset));
}

inline void ScaleSamplesSimd(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height) {
    FilterStrips(dst, dstStride, src, srcStride, width, height,
                 [](const u8* in) { return LessOffset(_mm_slli_epi16(LowWords(Load8(in)), 6)); });
}

// The source words already lack the offset. The taps of a fraction add up to 64 and the portable
// form shifts by 6, so the offset passes through unchanged and the words need no LessOffset.
template <s32 kTaps>
void RefilterSimd(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                  s32 fraction) {
    FilterWordColumns<kTaps>(dst, dstStride, src, srcStride, width, height, fraction,
                             [](Vector words) { return words; });
}

// Where the sums saturate, the sample is clipped anyway.
inline void AverageSimd(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                        s32 height) {
    FilterStrips(dst, dstStride, a, srcStride, width, height, [a, b](const s16* in) {
        const Vector sum = _mm_adds_epi16(Load16(in), Load16(b + (in - a)));
        // The constant is WeightBias for two weights of 1. Samples 100 and 101 give 6400 + 6464 +
        // 64 = 12928 once the offsets cancel, and 12928 >> 7 is 101.
        return _mm_srai_epi16(_mm_adds_epi16(sum, _mm_set1_epi16(2 * kIntermediateOffset + 64)), 7);
    });
}

inline void WeighSimd(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                      s32 height, Weight ofA, Weight ofB, s32 log2Denominator) {
    const Vector factors = FactorPair(ofA.weight, ofB.weight);
    const Vector bias = _mm_set1_epi32(WeightBias(ofA, ofB, log2Denominator));
    FilterStrips(dst, dstStride, a, srcStride, width, height, [=](const s16* in) {
        // Interleaving puts each word of a beside its partner in b, so one multiply-add yields a *
        // ofA.weight + b * ofB.weight in 32 bits, where 16 would overflow.
        const Wide products = Wide::Pairs(Load16(in), Load16(b + (in - a))).Times(factors);
        return (products + Wide{bias, bias}).Shifted(log2Denominator + 7);
    });
}

#ifdef __SSSE3__

template <s32 kTaps>
void FilterPreciselySimd(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                         s32 fraction, bool vertical) {
    if (!vertical) return FilterToIntermediateSimd<kTaps>(dst, dstStride, src, srcStride, width, height, fraction);
    // Positive taps add up to 88 at most, and 88 * 255 = 22440 still fits a signed word before the
    // offset is taken out.
    FilterByteColumns<kTaps>(dst, dstStride, src, srcStride, width, height, fraction,
                             [](Vector sums) { return LessOffset(sums); });
}

#endif

}  // namespace
}  // namespace orv::h265
