// The forms of interpolation.h: those that read the intermediate for files with SSE2 or later instructions, most that
// read samples for SSSE3. They write the block alone, and read up to 12 elements beyond the last tap of a row.
#pragma once

#include "common/h265/interpolation.h"
#include "common/h265/word_products.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::h265 {
namespace {

// Stores the first 2, 4, 6 or 8 words, as they are or clipped to samples.
template <class Out>
[[gnu::always_inline]] inline void StoreWords(Out* dst, Vector words, s32 count) {
    // Bytes in two elements of the output: 2 for samples, 4 for words. The sizes below follow from
    // it.
    constexpr s32 kPair = 2 * sizeof(Out);
    if constexpr (sizeof(Out) == 1) words = _mm_packus_epi16(words, words);
    if (count == 8) return StoreRow<4 * kPair>(dst, words);
    // A count of 6 stores four elements, shifts them out and leaves the last two at the bottom for
    // the step below.
    if (count & 4) {
        StoreRow<2 * kPair>(dst, words);
        words = _mm_srli_si128(words, 2 * kPair);
    }
    const s32 pair = _mm_cvtsi128_si32(words);
    // Copies just one pair, so nothing beyond the block is written. count & 4 is also the number
    // of elements already stored. An odd count would lose its last column.
    if (count & 2) std::memcpy(dst + (count & 4), &pair, kPair);
}

// Runs down strips of 16 columns, then of 8 and fewer; eight(src) gives eight words.
template <class Out, class In, class Eight>
[[gnu::always_inline]] inline void FilterStrips(Out* dst, ptrdiff_t dstStride, const In* src, ptrdiff_t srcStride,
                                                s32 width, s32 height, Eight eight) {
    // A strip is finished over the full height before the next one starts, so `row` always sees
    // the same columns.
    const auto strip = [&](s32 x, auto row) {
        Out* out = dst + x;
        const In* in = src + x;
        for (s32 y = 0; y < height; ++y, out += dstStride, in += srcStride)
            row(out, in);
    };
    s32 x = 0;
    for (; x + 16 <= width; x += 16)
        strip(x, [&](Out* out, const In* in) {
            // Each call gives the results for the eight positions from its pointer on, though it
            // may read further.
            const Vector left = eight(in), right = eight(in + 8);
            if constexpr (sizeof(Out) == 1) return Store16(out, _mm_packus_epi16(left, right));
            Store16(out, left);
            Store16(out + 8, right);
        });
    // Uses the x that the loop has left. Width 30 becomes 16 columns at 0, 8 at 16 and 6 at 24.
    if (width & 8) strip(x, [&](Out* out, const In* in) { StoreWords(out, eight(in), 8); });
    if (width & 7) strip(width & ~7, [&](Out* out, const In* in) { StoreWords(out, eight(in), width & 7); });
}

inline Vector LessOffset(Vector words) {
    return _mm_sub_epi16(words, _mm_set1_epi16(kIntermediateOffset));
}

inline void H265DecBiMemCopyStride_sse2(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                        s32 height) {
    // Scaling by 64 cannot overflow, as 255 << 6 is 16320.
    FilterStrips(dst, dstStride, src, srcStride, width, height,
                 [](const u8* in) { return LessOffset(_mm_slli_epi16(LowWords(Load8(in)), 6)); });
}

// FilterToIntermediate for chroma, without the byte products of SSSE3.
inline void FilterChromaToIntermediateSse2(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                           s32 height, s32 fraction) {
    Vector factors[kChromaTaps];
    for (s32 k = 0; k < kChromaTaps; ++k)
        factors[k] = _mm_set1_epi16(kChromaFilter[fraction][k]);
    // Starting one sample to the left puts the first tap at in[0], so that tap k reads in + k.
    FilterStrips(dst, dstStride, src - 1, srcStride, width, height, [&](const u8* in) {
        Vector sums = _mm_setzero_si128();
        // Low halves of the products are enough, because the complete sums fit 16 bits.
        for (s32 k = 0; k < kChromaTaps; ++k)
            sums = _mm_add_epi16(sums, _mm_mullo_epi16(LowWords(Load8(in + k)), factors[k]));
        return LessOffset(sums);
    });
}

// Still to be clipped.
inline Vector IntermediateToSamples(Vector words) {
    // The addition saturates, so an intermediate near the top stays positive: 32767 >> 6 is 511,
    // which packing turns into 255. A wrapped sum would become 0 instead.
    return _mm_srai_epi16(_mm_adds_epi16(words, _mm_set1_epi16(kIntermediateOffset + 32)), 6);
}

inline void RoundIntermediateSimd(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                  s32 height) {
    FilterStrips(dst, dstStride, src, srcStride, width, height,
                 [](const s16* in) { return IntermediateToSamples(Load16(in)); });
}

// Runs down strips of 8 columns and fewer. Each row is loaded once and paired with the next once: pair(upper, lower)
// prepares two rows for their taps, and sum(pairs) gives eight words from kTaps / 2 pairs.
template <s32 kTaps, class Out, class In, class Pair, class Sum>
[[gnu::always_inline]] inline void FilterColumns(Out* dst, ptrdiff_t dstStride, const In* src, ptrdiff_t srcStride,
                                                 s32 width, s32 height, Pair pair, Sum sum) {
    constexpr s32 kPairs = kTaps / 2;
    const auto strip = [&](s32 x, s32 count) __attribute__((always_inline)) {
        // Starts at the row of the first tap, three rows above for luma and one for chroma, so
        // callers pass src without stepping back.
        const In* in = src + x - (kPairs - 1) * srcStride;
        Vector last = LoadRow<8 * sizeof(In)>(in);
        // Each call moves down one row and must therefore happen in row order; `last` carries the
        // lower row over as the next upper one.
        const auto nextPair = [&] {
            const Vector upper = last;
            last = LoadRow<8 * sizeof(In)>(in += srcStride);
            return pair(upper, last);
        };
        // Output row 0 with 8 taps needs the row pairs (-3, -2), (-1, 0), (1, 2), (3, 4), and row
        // 1 needs (-2, -1) to (4, 5). Pairs that start on alternate rows thus belong to alternate
        // output rows, and each set moves on by one pair per use.
        decltype(nextPair()) even[kPairs], odd[kPairs];
        // Slot 0 stays unset on purpose: `row` moves the pairs down by one and fills the last slot
        // before summing.
        for (s32 i = 1; i < kPairs; ++i) {
            even[i] = nextPair();
            odd[i] = nextPair();
        }
        Out* out = dst + x;
        const auto row = [&](auto& pairs) {
            for (s32 i = 1; i < kPairs; ++i)
                pairs[i - 1] = pairs[i];
            pairs[kPairs - 1] = nextPair();
            StoreWords(out, sum(pairs), count);
            out += dstStride;
        };
        // Takes two rows per turn, since the sets must alternate. Height 5 gives two turns and one
        // more even row, and no row beyond the last tap is loaded.
        for (s32 y = 1; y < height; y += 2) {
            row(even);
            row(odd);
        }
        if (height & 1) row(even);
    };
    for (s32 x = 0; x + 8 <= width; x += 8)
        strip(x, 8);
    // The rest is loaded eight elements wide too, but only width & 7 of them are stored.
    if (width & 7) strip(width & ~7, width & 7);
}

// The vertical pass over intermediates; finish(words) gets intermediates again.
template <s32 kTaps, class Out, class Finish>
[[gnu::always_inline]] inline void FilterWordColumns(Out* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride,
                                                     s32 width, s32 height, s32 fraction, Finish finish) {
    const s8* const taps = FilterTaps<kTaps>(fraction);
    Vector factors[kTaps / 2];
    // Taps are paired in the order in which the rows are: the even tap belongs to the upper row,
    // the odd one to the lower.
    for (s32 i = 0; i < kTaps / 2; ++i)
        factors[i] = FactorPair(taps[2 * i], taps[2 * i + 1]);
    FilterColumns<kTaps>(
        dst, dstStride, src, srcStride, width, height, [](Vector a, Vector b) { return Wide::Pairs(a, b); },
        [&](const Wide* pairs) {
            // Products of intermediates need more than 16 bits: -8192 * 64 is -524288. The shift
            // by 6 brings the sum back to the scale of an intermediate.
            Wide sum;
            for (s32 i = 0; i < kTaps / 2; ++i)
                sum = sum + pairs[i].Times(factors[i]);
            return finish(sum.Shifted(6));
        });
}

template <s32 kTaps>
void FilterIntermediateSimd(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                            s32 fraction) {
    // Matches the single shift by 12 of FilterIntermediate as long as the first shift does not
    // round, because 64 * (kIntermediateOffset + 32) equals 64 * kIntermediateOffset + 2048.
    FilterWordColumns<kTaps>(dst, dstStride, src, srcStride, width, height, fraction,
                             [](Vector words) { return IntermediateToSamples(words); });
}

#ifdef __SSSE3__

// The sums of eight positions, from a pointer to the first tap; they fit 16 bits.
template <s32 kTaps>
class ByteFilter {
 public:
    explicit ByteFilter(s32 fraction) {
        for (s32 i = 0; i < kTaps / 2; ++i) {
            s16 pair;
            // Two neighbouring signed bytes are copied as one word and repeated, so that every
            // pair of samples meets its two taps in memory order.
            std::memcpy(&pair, FilterTaps<kTaps>(fraction) + 2 * i, sizeof(pair));
            factors_[i] = _mm_set1_epi16(pair);
        }
    }

    Vector Horizontal(const u8* in) const {
        // Entry pairs (0, 1), (1, 2) and so on pick the two samples for a pair of taps at eight
        // positions; adding `tap` moves them on. The highest index is 8 + 6 = 14 for 8 taps, so a
        // single load of 16 bytes is enough.
        const Vector row = Load16(in), neighbours = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
        return Sum([&](s32 tap) { return _mm_shuffle_epi8(row, _mm_add_epi8(neighbours, Bytes(tap))); });
    }

    Vector Vertical(const Vector* pairs) const {
        // The pairs come already interleaved from FilterColumns, one for every two taps.
        return Sum([&](s32 tap) { return pairs[tap / 2]; });
    }

 private:
    template <class PairsAt>
    Vector Sum(PairsAt pairsAt) const {
        Vector sum = _mm_setzero_si128();
        // _mm_maddubs_epi16 takes its first operand as unsigned and its second as signed, so
        // samples and taps must not be swapped.
        for (s32 i = 0; i < kTaps / 2; ++i)
            sum = _mm_add_epi16(sum, _mm_maddubs_epi16(pairsAt(2 * i), factors_[i]));
        return sum;
    }

    Vector factors_[kTaps / 2];
};

// The vertical pass over samples; finish(sums) gives the words to store.
template <s32 kTaps, class Out, class Finish>
[[gnu::always_inline]] inline void FilterByteColumns(Out* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride,
                                                     s32 width, s32 height, s32 fraction, Finish finish) {
    const ByteFilter<kTaps> filter(fraction);
    FilterColumns<kTaps>(
        dst, dstStride, src, srcStride, width, height, [](Vector a, Vector b) { return _mm_unpacklo_epi8(a, b); },
        [&](const Vector* pairs) { return finish(filter.Vertical(pairs)); });
}

template <s32 kTaps>
void FilterSamplesSimd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                       s32 fraction, bool vertical) {
    constexpr s32 kBefore = kTaps / 2 - 1;
    const ByteFilter<kTaps> filter(fraction);
    // The factor is 512, and _mm_mulhrs_epi16 gives (sum * 512 + 2^14) >> 15, which is (sum + 32)
    // >> 6 without adding in 16 bits. The store does the clipping.
    const auto round = [](Vector sums) { return _mm_mulhrs_epi16(sums, _mm_set1_epi16(0x8000 >> 6)); };
    // FilterColumns steps back to the first tap by itself and gets src as it is; the horizontal
    // way has to subtract kBefore.
    if (vertical)
        FilterByteColumns<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, round);
    else
        FilterStrips(dst, dstStride, src - kBefore, srcStride, width, height,
                     [&](const u8* in) { return round(filter.Horizontal(in)); });
}

template <s32 kTaps>
void FilterToIntermediateSimd(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                              s32 fraction) {
    const ByteFilter<kTaps> filter(fraction);
    // ByteFilter expects the first tap, 3 samples to the left for luma and 1 for chroma.
    FilterStrips(dst, dstStride, src - (kTaps / 2 - 1), srcStride, width, height,
                 [&](const u8* in) { return LessOffset(filter.Horizontal(in)); });
}

#endif

}  // namespace
}  // namespace orv::h265
