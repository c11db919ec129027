// Luma prediction for files with SSE2 or SSSE3 instructions, eight columns at a time and all in 16 bits.
//
// The half filter is (-1, 5, 5, -1). The quarter filter (-1, -2, 96, 42, -7) is mirrored for three quarters; its sums
// leave 16 bits, so they are divided by 32 on the way, which loses only bits that the last shift would drop.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include <array>
#include <utility>

#include "common/simd/vectors.h"
#include "svacdec/include/macroblock.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

inline Vector Times(Vector words, s16 factor) {
    // Hidden from the compiler, which would spend up to four shifts and sums on one multiplication.
    Vector factors = _mm_set1_epi16(factor);
    asm("" : "+x"(factors));
    return _mm_mullo_epi16(words, factors);
}

// (sum + 2^(kBits - 1)) >> kBits
template <s32 kBits>
Vector Round(Vector sum) {
#ifdef __SSSE3__
    return _mm_mulhrs_epi16(sum, _mm_set1_epi16(1 << (15 - kBits)));
#else
    return _mm_srai_epi16(_mm_add_epi16(sum, _mm_set1_epi16(1 << (kBits - 1))), kBits);
#endif
}

// The samples that a filter reads, counted from the whole-sample position, and the bits that its result has gained.
constexpr s32 kFirstTap[4] = {0, -2, -1, -1}, kLastTap[4] = {0, 2, 2, 3}, kGainBits[4] = {0, 2, 3, 2};

// at(i) gives the words at distance i: samples, or half sums of the other direction.
template <s32 kFraction, class At>
[[gnu::always_inline]] inline Vector Filter(At at) {
    if constexpr (kFraction == 2) {
        return _mm_sub_epi16(Times(_mm_add_epi16(at(0), at(1)), 5), _mm_add_epi16(at(-1), at(2)));
    } else {
        const auto tap = [&](s32 i) { return at(kFraction == 1 ? i : 1 - i); };
        const Vector outer = _mm_add_epi16(_mm_add_epi16(tap(-1), tap(-1)), tap(-2));
        const Vector small = _mm_sub_epi16(_mm_sub_epi16(Times(tap(1), 10), Times(tap(2), 7)), outer);
        return _mm_add_epi16(_mm_add_epi16(Times(tap(0), 3), tap(1)), _mm_srai_epi16(small, 5));
    }
}

inline Vector LoadWords(const u8* src) {
    return simd::LowWords(simd::Load8(src));
}

#ifdef __SSSE3__

// a * line[x + kA] + b * line[x + kB]
template <s8 kA, s8 kB>
Vector TwoTaps(Vector line, s32 a, s32 b) {
    const Vector pairs = _mm_setr_epi8(kA, kB, kA + 1, kB + 1, kA + 2, kB + 2, kA + 3, kB + 3, kA + 4, kB + 4, kA + 5,
                                       kB + 5, kA + 6, kB + 6, kA + 7, kB + 7);
    return _mm_maddubs_epi16(_mm_shuffle_epi8(line, pairs), _mm_set1_epi16(static_cast<s16>(b * 256 + (a & 255))));
}

template <s32 kFraction>
Vector FilterAcross(const u8* src) {
    const Vector line = simd::Load16(src + kFirstTap[kFraction]);
    if constexpr (kFraction == 2) return _mm_add_epi16(TwoTaps<0, 1>(line, -1, 5), TwoTaps<2, 3>(line, 5, -1));
    // The tap of 96 is a multiple of 32 and needs no division.
    const Vector others = kFraction == 1 ? _mm_add_epi16(TwoTaps<0, 1>(line, -1, -2), TwoTaps<3, 4>(line, 42, -7))
                                         : _mm_add_epi16(TwoTaps<0, 1>(line, -7, 42), TwoTaps<3, 4>(line, -2, -1));
    return _mm_add_epi16(_mm_srai_epi16(others, 5), TwoTaps<2, 2>(line, 3, 0));
}

#else

template <s32 kFraction>
Vector FilterAcross(const u8* src) {
    return Filter<kFraction>([=](s32 x) { return LoadWords(src + x); });
}

#endif

// Filters down kRows rows of what line(y) gives, fetching each line once, and hands the sums to use(y, sums).
template <s32 kFraction, s32 kRows, class Line, class Use>
[[gnu::always_inline]] inline void FilterDown(Line line, Use use) {
    constexpr s32 kFirst = kFirstTap[kFraction], kLast = kLastTap[kFraction];
    Vector window[kLast - kFirst + 1];
    for (s32 i = kFirst; i < kLast; ++i)
        window[i - kFirst + 1] = line(i);
#pragma GCC unroll 16
    for (s32 y = 0; y < kRows; ++y) {
        for (s32 i = 0; i < kLast - kFirst; ++i)
            window[i] = window[i + 1];
        window[kLast - kFirst] = line(y + kLast);
        use(y, Filter<kFraction>([&](s32 i) { return window[i - kFirst]; }));
    }
}

inline void StoreSamples(u8* dst, Vector words) {
    simd::Store8(dst, _mm_packus_epi16(words, words));
}

// Eight columns of a position with a vertical fraction.
template <s32 kRows, s32 kDx, s32 kDy>
[[gnu::noinline]] void PredictColumns(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    const auto line = [=](s32 y) {
        return kDx ? FilterAcross<2>(src + y * srcStride) : LoadWords(src + y * srcStride);
    };
    if constexpr (kDx % 2 == 0) {
        FilterDown<kDy, kRows>(line, [=](s32 y, Vector sums) {
            StoreSamples(dst + y * dstStride, Round<kGainBits[kDx] + kGainBits[kDy]>(sums));
        });
    } else {
        // Halfway between the centre and the nearest whole sample
        const u8* const nearest = src + kDy / 2 * srcStride + kDx / 2;
        FilterDown<2, kRows>(line, [=](s32 y, Vector centre) {
            const Vector sum = _mm_add_epi16(_mm_srai_epi16(centre, 6), LoadWords(nearest + y * srcStride));
            StoreSamples(dst + y * dstStride, Round<1>(sum));
        });
    }
}

// A quarter across and a half down: the half filter has to come first.
template <s32 kSize, s32 kDx>
void PredictBetweenRows(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    alignas(16) s16 halves[kSize][kSize + 8];
    for (s32 x = 0; x < kSize + 8; x += 8)
        FilterDown<2, kSize>([=](s32 y) { return LoadWords(src + y * srcStride + x - 2); },
                             [&](s32 y, Vector sums) { simd::Store16(&halves[y][x], sums); });
    for (s32 y = 0; y < kSize; ++y, dst += dstStride)
        for (s32 x = 0; x < kSize; x += 8) {
            const Vector sums = Filter<kDx>([&](s32 i) { return simd::Load16(&halves[y][x + 2 + i]); });
            StoreSamples(dst + x, Round<kGainBits[kDx] + kGainBits[2]>(sums));
        }
}

template <s32 kSize, s32 kDx, s32 kDy>
void SVACDecMcLumaPos(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    if constexpr (kDx == 0 && kDy == 0) {
        for (s32 y = 0; y < kSize; ++y, dst += dstStride, src += srcStride)
            simd::StoreRow<kSize>(dst, simd::LoadRow<kSize>(src));
    } else if constexpr (kDy == 0) {
        for (s32 y = 0; y < kSize; ++y, dst += dstStride, src += srcStride) {
            const Vector low = Round<kGainBits[kDx]>(FilterAcross<kDx>(src));
            const Vector high = kSize == 16 ? Round<kGainBits[kDx]>(FilterAcross<kDx>(src + 8)) : low;
            simd::StoreRow<kSize>(dst, _mm_packus_epi16(low, high));
        }
    } else if constexpr (kDx % 2 == 1 && kDy == 2) {
        PredictBetweenRows<kSize, kDx>(dst, dstStride, src, srcStride);
    } else {
        for (s32 x = 0; x < kSize; x += 8)
            PredictColumns<kSize, kDx, kDy>(dst + x, dstStride, src + x, srcStride);
    }
}

// By 4 * vertical fraction + horizontal fraction
template <s32 kSize, s32... kIndex>
constexpr auto AllPositions(std::integer_sequence<s32, kIndex...>) {
    return std::array{SVACDecMcLumaPos<kSize, kIndex % 4, kIndex / 4>...};
}

template <s32 kSize>
void PredictLuma(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    static constexpr auto kPositions = AllPositions<kSize>(std::make_integer_sequence<s32, 16>());
    kPositions[(mv.y & 3) * 4 + (mv.x & 3)](dst, dstStride, src, srcStride);
}

}  // namespace
}  // namespace orv::svacdec
