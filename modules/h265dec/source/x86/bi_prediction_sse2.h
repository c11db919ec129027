// The SSE2 forms of bi_prediction.h.
#pragma once

#include <functional>

#include "common/h265/interpolation_simd.h"
#include "h265dec/source/c/bi_prediction.h"

namespace orv::h265dec {
namespace {

// Predicts from 16-bit intermediates with SSE2: the vertical filters go from words to words, and
// the other functions round one or two sets of intermediates to samples. They supply the
// arithmetic for a vector of words, while FilterWordColumns and FilterStrips walk the block.
inline void H265DecBiFilterLumaVer_sse2(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                        s32 height, s32 fraction) {
    FilterWordColumns<kLumaTaps>(dst, dstStride, src, srcStride, width, height, fraction, std::identity());
}

inline void H265DecBiFilterCVer_sse2(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                     s32 height, s32 fraction) {
    FilterWordColumns<kChromaTaps>(dst, dstStride, src, srcStride, width, height, fraction, std::identity());
}

// Where the sums saturate, the sample is clipped anyway.
inline void H265DecGetWeightedAverage_sse2(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b,
                                           ptrdiff_t srcStride, s32 width, s32 height) {
    // The walk moves through `a` alone. The same distance from the start leads to the matching
    // place in `b`, which holds because both have one stride.
    FilterStrips(dst, dstStride, a, srcStride, width, height, [a, b](const s16* in) {
        const Vector sum = _mm_adds_epi16(Load16(in), Load16(b + (in - a)));
        // Gives back the offset that both intermediates lack, and adds 64, half of the divisor
        // 128, to round.
        return _mm_srai_epi16(_mm_adds_epi16(sum, _mm_set1_epi16(2 * kIntermediateOffset + 64)), 7);
    });
}

inline void H265DecAddWeightBi_sse2(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride,
                                    s32 width, s32 height, H265DecWpEntry ofA, H265DecWpEntry ofB,
                                    s32 log2Denominator) {
    const Vector factors = FactorPair(ofA.weight, ofB.weight);
    const Vector bias = _mm_set1_epi32(WeightBias(ofA, ofB, log2Denominator));
    FilterStrips(dst, dstStride, a, srcStride, width, height, [=](const s16* in) {
        const Wide products = Wide::Pairs(Load16(in), Load16(b + (in - a))).Times(factors);
        // The products are 32 bits wide. With a denominator of 0 and weights of 1 the shift is 7,
        // as in the plain average.
        return (products + Wide{bias, bias}).Shifted(log2Denominator + 7);
    });
}

// Each intermediate is paired with what it lacks, and both get the weight.
inline void H265DecAddWeightUni_sse2(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                     s32 height, H265DecWpEntry entry, s32 log2Denominator) {
    const Vector factors = _mm_set1_epi16(entry.weight), offset = _mm_set1_epi16(entry.offset);
    FilterStrips(dst, dstStride, src, srcStride, width, height, [=](const s16* in) {
        const Wide products = Wide::Pairs(Load16(in), _mm_set1_epi16(kIntermediateOffset)).Times(factors);
        // The offset is in units of samples, so it is added after the shift.
        return _mm_adds_epi16(products.Rounded(log2Denominator + 6), offset);
    });
}

}  // namespace
}  // namespace orv::h265dec
