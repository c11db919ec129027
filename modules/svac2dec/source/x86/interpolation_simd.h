// Interpolation at the step of one sample, for files with SSE2 or later instructions.
//
// The sum of one direction lies between -14280 and 46920. That is a range of 16 bits, so it is formed with wrapping
// additions, and a bias brings it to where it can be read as unsigned or signed.
#pragma once

#include "common/simd/vectors.h"
#include "svac2dec/include/kernel_forms.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::svac2dec {
namespace {

using namespace simd;

// Taps 2k and 2k + 1 in every pair of words
inline void SpreadTapPairs(const ConvolveAxis& axis, Vector (&pairs)[4]) {
    // The eight taps of a phase are words, so a shuffle of 32-bit lanes repeats two neighbouring
    // taps over the whole vector.
    const Vector taps = LoadAligned16((*axis.filter)[axis.phase]);
    pairs[0] = _mm_shuffle_epi32(taps, 0x00);
    pairs[1] = _mm_shuffle_epi32(taps, 0x55);
    pairs[2] = _mm_shuffle_epi32(taps, 0xAA);
    pairs[3] = _mm_shuffle_epi32(taps, 0xFF);
}

// The two halves of sixteen lanes. The second pass also uses it for interleaved rows and for its
// 32-bit sums.
struct SixteenSums {
    Vector low, high;
};

// The sums for the samples from `src` on, plus `bias`.
#ifdef __SSSE3__
class Taps {
 public:
    // Only phase 0 has a tap that does not fit a signed byte.
    explicit Taps(const ConvolveAxis& axis) {
        // The taps are narrowed to signed bytes, two to a word, as the multiplication of unsigned
        // samples by signed bytes needs them.
        SpreadTapPairs(axis, pairs_);
        for (Vector& pair : pairs_)
            pair = _mm_packs_epi16(pair, pair);
    }

    Vector Across(const u8* src, Vector bias) const {
        // One load serves all eight sums: sum i takes samples i to i + 7, and the highest index
        // used is 8 + 6 = 14.
        const Vector samples = Load16(src - kTapsBefore);
        const Vector neighbours = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
        for (s32 k = 0; k < 4; ++k)
            bias = _mm_add_epi16(
                bias, _mm_maddubs_epi16(_mm_shuffle_epi8(samples, _mm_add_epi8(neighbours, Bytes(2 * k))), pairs_[k]));
        return bias;
    }

    SixteenSums Down(const u8* src, ptrdiff_t stride, Vector bias) const {
        SixteenSums sums = {bias, bias};
        src -= kTapsBefore * stride;
        // Two rows are interleaved for each pair of taps, so that a sample and the one below it
        // meet their two taps in one product.
        for (s32 k = 0; k < 4; ++k, src += 2 * stride) {
            const Vector upper = Load16(src), lower = Load16(src + stride);
            sums.low = _mm_add_epi16(sums.low, _mm_maddubs_epi16(_mm_unpacklo_epi8(upper, lower), pairs_[k]));
            sums.high = _mm_add_epi16(sums.high, _mm_maddubs_epi16(_mm_unpackhi_epi8(upper, lower), pairs_[k]));
        }
        return sums;
    }

 private:
    Vector pairs_[4];
};
#else
class Taps {
 public:
    // Here the taps stay words, so the narrowing limit of the other form does not apply.
    explicit Taps(const ConvolveAxis& axis) {
        for (s32 k = 0; k < kFilterTaps; ++k)
            taps_[k] = _mm_set1_epi16((*axis.filter)[axis.phase][k]);
    }

    // The pitch alone sets the direction: 1 takes the samples of a row, the stride those of a
    // column.
    Vector Across(const u8* src, Vector bias) const { return Weigh(src, 1, bias); }
    SixteenSums Down(const u8* src, ptrdiff_t stride, Vector bias) const {
        return {Weigh(src, stride, bias), Weigh(src + 8, stride, bias)};
    }

 private:
    Vector Weigh(const u8* src, ptrdiff_t pitch, Vector sum) const {
        // Products and sums may wrap, since the final sum with its bias fits 16 bits.
        for (s32 k = 0; k < kFilterTaps; ++k)
            sum = _mm_add_epi16(sum, _mm_mullo_epi16(LowWords(Load8(src + (k - kTapsBefore) * pitch)), taps_[k]));
        return sum;
    }

    Vector taps_[kFilterTaps];
};
#endif

template <s32 kWidth, bool kAverage>
[[gnu::always_inline]] inline void Put(u8* dst, Vector samples) {
    // The average rounds up: 10 and 13 give 12.
    StoreRow<kWidth>(dst, kAverage ? _mm_avg_epu8(samples, LoadRow<kWidth>(dst)) : samples);
}

// Writes what samplesAt(source) gives for each piece of each row. Of narrow blocks the unused lanes are never computed,
// since all of this is inlined.
template <bool kAverage, class Samples>
[[gnu::always_inline]] inline void PutBlock(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width,
                                            s32 height, Samples samplesAt) {
    // The lambda advances the captured source and destination itself, so it can run once per call
    // of PutBlock.
    const auto rows = [&]<s32 kWidth>(s32 pieces) __attribute__((always_inline)) {
        for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride)
            for (s32 x = 0; x < pieces * kWidth; x += kWidth)
                Put<kWidth, kAverage>(dst + x, samplesAt(src + x, kWidth > 8));
    };
    // The constant counts equal width / 16 where the width is 16 or more; as constants they let
    // the inner loop be unrolled. Widths 4 and 8 have their own forms, so that no sample beside
    // the block is written.
    if (width == 4)
        rows.template operator()<4>(1);
    else if (width == 8)
        rows.template operator()<8>(1);
    else if (width == 16)
        rows.template operator()<16>(1);
    else if (width == 32)
        rows.template operator()<16>(2);
    else if (width == 64)
        rows.template operator()<16>(4);
    else
        rows.template operator()<16>(width / 16);
}

template <bool kAverage>
void SVAC2DecConvolveCopy_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width,
                               s32 height) {
    // Narrow blocks load eight bytes, so the source is not read sixteen wide for them.
    PutBlock<kAverage>(src, srcStride, dst, dstStride, width, height,
                       [](const u8* at, bool wide) { return wide ? Load16(at) : Load8(at); });
}

// One direction: the bias makes the sums unsigned, and rounds them.
constexpr s16 kBiasSamples = 112;
inline Vector UnsignedBias() {
    // 112 samples are 112 * 128 = 14336, just above the 14280 that a sum can lie below zero. With
    // the rounding term 64 the largest sum becomes 46920 + 14400 = 61320, which still fits 16
    // unsigned bits.
    return _mm_set1_epi16((kBiasSamples << kFilterBits) + (1 << (kFilterBits - 1)));
}
inline Vector SamplesOf(const SixteenSums& sums, bool wide) {
    const auto unbiased = [](Vector sum) {
        // The logical shift reads the sum as unsigned, and the bias goes afterwards. What is then
        // below 0 or above 255 is clamped by the packing.
        return _mm_sub_epi16(_mm_srli_epi16(sum, kFilterBits), _mm_set1_epi16(kBiasSamples));
    };
    return _mm_packus_epi16(unbiased(sums.low), unbiased(wide ? sums.high : sums.low));
}

template <bool kAverage>
void SVAC2DecConvolve8Horiz_simd(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                                 const ConvolveAxis& axis, s32 width, s32 height) {
    const Taps taps(axis);
    PutBlock<kAverage>(
        src, srcStride, dst, dstStride, width, height, [&](const u8* at, bool wide) __attribute__((always_inline)) {
            // Across gives eight sums, so a wide piece needs a second call eight samples further
            // on.
            return SamplesOf({taps.Across(at, UnsignedBias()), wide ? taps.Across(at + 8, UnsignedBias()) : Vector{}},
                             wide);
        });
}

template <bool kAverage>
void SVAC2DecConvolve8Vert_simd(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                                const ConvolveAxis& axis, s32 width, s32 height) {
    const Taps taps(axis);
    PutBlock<kAverage>(
        src, srcStride, dst, dstStride, width, height, [&](const u8* at, bool wide) __attribute__((always_inline)) {
            // Down gives all sixteen sums at once; `wide` only decides whether the upper ones are
            // used.
            return SamplesOf(taps.Down(at, srcStride, UnsignedBias()), wide);
        });
}

// Both directions, in strips of eight columns. The first pass makes its sums signed and interleaves each row with the
// next, as the products of the second need them.
constexpr s16 kSignedBias = 16384;
using RowPairs = SixteenSums[kMaxBlockSide + kFilterTaps];

inline void SVAC2DecConvolveHorizTmp_sse2(const u8* src, ptrdiff_t stride, const Taps& taps, s32 height,
                                          RowPairs& pairs) {
    // Moves the sums to between -30664 and 30536, so that the signed products of the second pass
    // can take them without rounding or clamping in between.
    const Vector bias = _mm_set1_epi16(-kSignedBias);
    src -= kTapsBefore * stride;
    Vector upper = taps.Across(src, bias);
    // The second pass needs three rows above the block and four below, which is height + 7 rows
    // and therefore height + 6 pairs of neighbours.
    for (s32 y = 0; y < height + kFilterTaps - 2; ++y) {
        const Vector lower = taps.Across(src += stride, bias);
        pairs[y] = {_mm_unpacklo_epi16(upper, lower), _mm_unpackhi_epi16(upper, lower)};
        upper = lower;
    }
}

template <s32 kWidth, bool kAverage>
void SVAC2DecConvolveVertFrac_sse2(const RowPairs& pairs, const Vector (&taps)[4], u8* dst, ptrdiff_t stride,
                                   s32 height) {
    // The taps add up to 128, so the bias of the first pass arrives as -16384 * 128, and this
    // cancels it. The other term rounds the shift of both passes together.
    const Vector start = _mm_set1_epi32((kSignedBias << kFilterBits) + (1 << (2 * kFilterBits - 1)));
    const auto row = [&](s32 y) {
        SixteenSums sums = {start, start};
        for (s32 k = 0; k < 4; ++k) {
            // Entry y + 2k holds rows y + 2k and y + 2k + 1, just those that taps 2k and 2k + 1
            // weigh. That is why every row is stored in two pairs.
            sums.low = _mm_add_epi32(sums.low, _mm_madd_epi16(pairs[y + 2 * k].low, taps[k]));
            sums.high = _mm_add_epi32(sums.high, _mm_madd_epi16(pairs[y + 2 * k].high, taps[k]));
        }
        // For four columns the upper sums are not needed, so the lower ones are packed twice.
        return _mm_packs_epi32(_mm_srai_epi32(sums.low, 2 * kFilterBits),
                               _mm_srai_epi32(kWidth > 4 ? sums.high : sums.low, 2 * kFilterBits));
    };
    // Two rows are packed into one vector and stored from its halves, so the height has to be
    // even.
    for (s32 y = 0; y < height; y += 2, dst += 2 * stride) {
        const Vector samples = _mm_packus_epi16(row(y), row(y + 1));
        Put<kWidth, kAverage>(dst, samples);
        Put<kWidth, kAverage>(dst + stride, _mm_unpackhi_epi64(samples, samples));
    }
}

template <bool kAverage>
void SVAC2DecConvolve8_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& x,
                            const ConvolveAxis& y, s32 width, s32 height) {
    // Phase 0 across goes to the portable form too, because its large tap would be cut when
    // narrowed to a byte. Phase 0 down can stay, as the second pass multiplies words.
    if (x.step != kPhases || y.step != kPhases || x.phase == 0)  // a scaled reference
        return (kAverage ? SVAC2DecConvolve8Avg_c : SVAC2DecConvolve8_c)(src, srcStride, dst, dstStride, x, y, width,
                                                                         height);
    const Taps across(x);
    Vector down[4];
    SpreadTapPairs(y, down);
    RowPairs pairs;
    // The pairs are overwritten by each strip, so both passes finish eight columns before the next
    // begin. Width 4 has its own form, which stores four samples of a row.
    for (s32 left = 0; left < width; left += 8) {
        SVAC2DecConvolveHorizTmp_sse2(src + left, srcStride, across, height, pairs);
        if (width == 4)
            SVAC2DecConvolveVertFrac_sse2<4, kAverage>(pairs, down, dst, dstStride, height);
        else
            SVAC2DecConvolveVertFrac_sse2<8, kAverage>(pairs, down, dst + left, dstStride, height);
    }
}

inline void InstallInterpolation(SVAC2DecKernelTable& table) {
    table.SVAC2DecConvolve8Avg = SVAC2DecConvolve8_sse2<true>;
    table.SVAC2DecConvolve8 = SVAC2DecConvolve8_sse2<false>;
    table.SVAC2DecConvolve8AvgHoriz = SVAC2DecConvolve8Horiz_simd<true>;
    table.SVAC2DecConvolve8Horiz = SVAC2DecConvolve8Horiz_simd<false>;
    table.SVAC2DecConvolve8AvgVert = SVAC2DecConvolve8Vert_simd<true>;
    table.SVAC2DecConvolve8Vert = SVAC2DecConvolve8Vert_simd<false>;
    table.SVAC2DecConvolveAvg = SVAC2DecConvolveCopy_sse2<true>;
    table.SVAC2DecConvolveCopy = SVAC2DecConvolveCopy_sse2<false>;
}

}  // namespace
}  // namespace orv::svac2dec
