// The adaptive loop filter, for files with SSE2 or later instructions.
//
// The sums of a filter with modest weights span less than 16 bits. They are formed with wrapping additions, from a bias
// that keeps the result from being negative. Other filters, which no useful stream has, go to the portable form.
#pragma once

#include <cstdlib>

#include "common/simd/vectors.h"
#include "svac2dec/include/kernel_forms.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::svac2dec {
namespace {

using namespace simd;

// A symmetric filter: each weight applies to two samples at opposite places around the centre. The
// constructor prepares weights and bias and decides whether 16 bits suffice; Strip may be used
// only if Fits() says so.
class NarrowAlf {
 public:
    NarrowAlf(const s16* weights, ptrdiff_t stride) : centre_(_mm_set1_epi16(weights[kAlfPairs])) {
        // Span adds up the sizes of the weights, and negative those of the weights below zero. A
        // pair counts twice in both, as it weighs two samples.
        s32 span = std::abs(weights[kAlfPairs]), negative = weights[kAlfPairs] < 0 ? span : 0;
        for (s32 k = 0; k < kAlfPairs; ++k) {
            if (weights[k] == 0) continue;
            // The place is an offset in bytes that contains the stride, so Strip has to be called
            // with this same stride. Pairs without weight cost nothing later.
            pairs_[count_++] = {Spread(weights[k]), kAlfPlaces[k].row * stride + kAlfPlaces[k].column};
            span += 2 * std::abs(weights[k]);
            negative += weights[k] < 0 ? -2 * weights[k] : 0;
            // With 64 the two products reach 2 * 255 * 64 = 32640, just below the limit of 32767;
            // 65 could exceed it.
            fits_ &= std::abs(weights[k]) <= 64;  // the two products of a pair are added with saturation
        }
        // The sums then span at most 255 * 256 = 65280, which leaves 255 for the rounding within
        // the bias.
        fits_ &= span <= 256;
        // Rounded up to whole samples, so that it can be taken away exactly after the shift.
        const s32 biasSamples = (255 * negative + (1 << kAlfBits) - 1) >> kAlfBits;
        biasSamples_ = _mm_set1_epi16(static_cast<s16>(biasSamples));
        bias_ = _mm_set1_epi16(static_cast<s16>((biasSamples << kAlfBits) + (1 << (kAlfBits - 1))));
    }

    bool Fits() const { return fits_; }

    // Filters kVectors times sixteen samples of each row.
    template <s32 kVectors>
    void Strip(const u8* src, ptrdiff_t srcStride, u8* __restrict dst, ptrdiff_t dstStride, s32 height) const {
        // Rows above and below are read from the source while the output is written, so the two
        // must not overlap.
        for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride) {
            Vector low[kVectors], high[kVectors];
            for (s32 i = 0; i < kVectors; ++i) {
                const Vector samples = Load16(src + 16 * i);
                low[i] = _mm_add_epi16(bias_, _mm_mullo_epi16(LowWords(samples), centre_));
                high[i] = _mm_add_epi16(bias_, _mm_mullo_epi16(HighWords(samples), centre_));
            }
            for (const Pair* pair = pairs_; pair < pairs_ + count_; ++pair)
                for (s32 i = 0; i < kVectors; ++i)
                    AddPair(Load16(src + 16 * i - pair->place), Load16(src + 16 * i + pair->place), pair->weight,
                            low[i], high[i]);
            // Packing clamps the results to 0 to 255.
            for (s32 i = 0; i < kVectors; ++i)
                Store16(dst + 16 * i, _mm_packus_epi16(Unbiased(low[i]), Unbiased(high[i])));
        }
    }

 private:
    struct Pair {
        Vector weight;
        ptrdiff_t place;
    };

#ifdef __SSSE3__
    static Vector Spread(s16 weight) {
        return Bytes(weight);
    }
    // Interleaving puts both samples of a pair side by side, so one instruction weighs and adds
    // them.
    static void AddPair(Vector a, Vector b, Vector weight, Vector& low, Vector& high) {
        low = _mm_add_epi16(low, _mm_maddubs_epi16(_mm_unpacklo_epi8(a, b), weight));
        high = _mm_add_epi16(high, _mm_maddubs_epi16(_mm_unpackhi_epi8(a, b), weight));
    }
#else
    static Vector Spread(s16 weight) {
        return _mm_set1_epi16(weight);
    }
    static void AddPair(Vector a, Vector b, Vector weight, Vector& low, Vector& high) {
        // The two samples are added first, at most 510, and the product may wrap: modulo 65536 the
        // total is the same as in the other form.
        low = _mm_add_epi16(low, _mm_mullo_epi16(_mm_add_epi16(LowWords(a), LowWords(b)), weight));
        high = _mm_add_epi16(high, _mm_mullo_epi16(_mm_add_epi16(HighWords(a), HighWords(b)), weight));
    }
#endif

    Vector Unbiased(Vector sum) const {
        // The shift has to be a logical one and come first, because the biased sum can exceed
        // 32767.
        return _mm_sub_epi16(_mm_srli_epi16(sum, kAlfBits), biasSamples_);
    }

    Pair pairs_[kAlfPairs];  // those with a weight
    s32 count_ = 0;
    bool fits_ = true;
    Vector centre_, bias_, biasSamples_;
};

inline void SVAC2DecFilterCompRegion_simd(const s16* weights, const u8* src, ptrdiff_t srcStride, u8* dst,
                                          ptrdiff_t dstStride, s32 width, s32 height) {
    const NarrowAlf filter(weights, srcStride);
    if (!filter.Fits()) return SVAC2DecFilterCompRegion_c(weights, src, srcStride, dst, dstStride, width, height);
    s32 x = 0;
    // The widest strips come first: a width of 112 is split into 64, 32 and 16.
    for (; x + 64 <= width; x += 64)
        filter.Strip<4>(src + x, srcStride, dst + x, dstStride, height);
    for (; x + 32 <= width; x += 32)
        filter.Strip<2>(src + x, srcStride, dst + x, dstStride, height);
    if (x < width) filter.Strip<1>(src + x, srcStride, dst + x, dstStride, height);
}

}  // namespace
}  // namespace orv::svac2dec
