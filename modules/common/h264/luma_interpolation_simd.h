// Luma interpolation of H.264 for files with SSE2 or SSSE3 instructions, each in the form that suits it. Works on units
// of eight columns, whose filter sums fill a vector of 16-bit words.
#pragma once

#include <utility>

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

inline Vector Add(Vector a, Vector b) {
    return _mm_add_epi16(a, b);
}

#ifdef __SSSE3__

// (sum + 16) >> 5, not yet clipped.
inline Vector RoundHalf(Vector sums) {
    return _mm_mulhrs_epi16(sums, _mm_set1_epi16(1 << 10));
}

// The six taps in pairs, for vectors that hold two samples in each word: (1, -5), (20, 20) and (-5, 1).
inline Vector FirstTaps(Vector pairs) {
    return _mm_maddubs_epi16(pairs, _mm_set1_epi16(static_cast<s16>(0xFB01)));
}
inline Vector MiddleTaps(Vector pairs) {
    return _mm_maddubs_epi16(pairs, _mm_set1_epi16(0x1414));
}
inline Vector LastTaps(Vector pairs) {
    return _mm_maddubs_epi16(pairs, _mm_set1_epi16(0x01FB));
}

inline Vector ApplyTaps(Vector first, Vector middle, Vector last) {
    return Add(Add(FirstTaps(first), LastTaps(last)), MiddleTaps(middle));
}

// The filter along a row, for the eight columns from `src` on.
inline Vector RowSums(const u8* src) {
    const Vector bytes = simd::Load16(src - 2);
    const Vector pairs = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
    const Vector two = _mm_set1_epi8(2);
    const Vector pairs2 = _mm_add_epi8(pairs, two), pairs4 = _mm_add_epi8(pairs2, two);
    return ApplyTaps(_mm_shuffle_epi8(bytes, pairs), _mm_shuffle_epi8(bytes, pairs2), _mm_shuffle_epi8(bytes, pairs4));
}

// Sixteen columns are the even ones and the odd ones, whose samples lie in pairs as they are loaded.
inline Vector WideRowSums(const u8* src, s32 unit) {
    return ApplyTaps(simd::Load16(src + unit - 2), simd::Load16(src + unit), simd::Load16(src + unit + 2));
}
inline Vector PackWideRow(Vector even, Vector odd) {
    const Vector inTurn = _mm_setr_epi8(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15);
    return _mm_shuffle_epi8(_mm_packus_epi16(even, odd), inTurn);
}

// The left (0) or right eight columns of two rows.
inline Vector PairRows(Vector upper, Vector lower, s32 unit) {
    return unit == 0 ? _mm_unpacklo_epi8(upper, lower) : _mm_unpackhi_epi8(upper, lower);
}

#else

inline Vector RoundHalf(Vector sums) {
    return _mm_srai_epi16(Add(sums, _mm_set1_epi16(16)), 5);
}

// outer - 5 * middle + 20 * inner
inline Vector ApplyTaps(Vector outer, Vector middle, Vector inner) {
    const Vector sum = _mm_sub_epi16(_mm_slli_epi16(inner, 2), middle);
    return Add(outer, Add(sum, _mm_slli_epi16(sum, 2)));
}

inline Vector RowSums(const u8* src) {
    const auto words = [&](s32 column) { return simd::LowWords(simd::Load8(src + column)); };
    return ApplyTaps(Add(words(-2), words(3)), Add(words(-1), words(2)), Add(words(0), words(1)));
}

// Sixteen columns are the left and the right eight.
inline Vector WideRowSums(const u8* src, s32 unit) {
    return RowSums(src + 8 * unit);
}
inline Vector PackWideRow(Vector left, Vector right) {
    return _mm_packus_epi16(left, right);
}

struct RowPair {
    Vector upper, lower;
};
inline RowPair PairRows(Vector upper, Vector lower, s32 unit) {
    const auto words = unit == 0 ? simd::LowWords : simd::HighWords;
    return {words(upper), words(lower)};
}
inline Vector FirstTaps(const RowPair& rows) {
    return Add(rows.upper, _mm_mullo_epi16(rows.lower, _mm_set1_epi16(-5)));
}
inline Vector MiddleTaps(const RowPair& rows) {
    return _mm_mullo_epi16(Add(rows.upper, rows.lower), _mm_set1_epi16(20));
}
inline Vector LastTaps(const RowPair& rows) {
    return FirstTaps({rows.lower, rows.upper});
}

#endif

template <s32 kWidth>
constexpr s32 kUnits = kWidth == 16 ? 2 : 1;

template <s32 kWidth>
Vector UnitRowSums(const u8* src, s32 unit) {
    return kWidth == 16 ? WideRowSums(src, unit) : RowSums(src);
}

// The samples of a row, from words(unit) in the order of UnitRowSums.
template <s32 kWidth, class Words>
[[gnu::always_inline]] inline Vector PackRow(Words words) {
    const Vector first = words(0);
    return kWidth == 16 ? PackWideRow(first, words(1)) : _mm_packus_epi16(first, first);
}

template <s32 kWidth>
[[gnu::always_inline]] inline Vector HalfRow(const u8* src) {
    return PackRow<kWidth>([&](s32 unit) { return RoundHalf(UnitRowSums<kWidth>(src, unit)); });
}

// The filter down the columns, for every second line. Each pair of rows ends one sum, carries on the next one and
// begins a third; the first two results mean nothing.
template <s32 kWidth>
class ColumnFilter {
 public:
    [[gnu::always_inline]] Vector Push(Vector upper, Vector lower) {
        const auto half = [&](s32 unit) {
            const auto rows = PairRows(upper, lower, unit);
            const Vector sums = Add(fourRows_[unit], LastTaps(rows));
            fourRows_[unit] = Add(twoRows_[unit], MiddleTaps(rows));
            twoRows_[unit] = FirstTaps(rows);
            return RoundHalf(sums);
        };
        const Vector left = half(0);
        return _mm_packus_epi16(left, kWidth == 16 ? half(1) : left);
    }

 private:
    Vector twoRows_[2] = {}, fourRows_[2] = {};
};

// Calls emit(line, samples) with the half samples below each of `height` lines, an even number.
template <s32 kWidth, class Emit>
[[gnu::always_inline]] inline void HalfColumns(const u8* src, ptrdiff_t stride, s32 height, Emit emit) {
    ColumnFilter<kWidth> even, odd;
    const u8* row = src - 2 * stride;
    Vector last = simd::LoadRow<kWidth>(row);
    const auto push = [&](ColumnFilter<kWidth> & filter) __attribute__((always_inline)) {
        const Vector upper = std::exchange(last, simd::LoadRow<kWidth>(row += stride));
        return filter.Push(upper, last);
    };
    push(even);
    push(odd);
    push(even);
    push(odd);
    for (s32 y = 0; y < height; y += 2) {
        emit(y, push(even));
        emit(y + 1, push(odd));
    }
}

// Samples between four neighbours, not yet clipped, from the sums of six rows. These are kept in 16 bits, and so is the
// second filter: dividing between its steps gives (a - 5b + 20c + 512) >> 10 exactly, and where the middle sum
// saturates, the sample is clipped anyway.
template <class Row>
[[gnu::always_inline]] inline Vector CentreOfRowSums(Row row) {
    const Vector a = Add(row(0), row(5)), b = Add(row(1), row(4)), c = Add(row(2), row(3));
    const Vector inner = _mm_adds_epi16(_mm_sub_epi16(_mm_srai_epi16(_mm_sub_epi16(a, b), 2), b), c);
    return _mm_srai_epi16(Add(Add(_mm_srai_epi16(inner, 2), c), _mm_set1_epi16(32)), 6);
}

// Calls emit(line, centre, row) with the samples between four neighbours and the horizontal half samples of
// line y + `rowOffset`.
template <s32 kWidth, class Emit>
void HalfCentres(const u8* src, ptrdiff_t stride, s32 height, s32 rowOffset, Emit emit) {
    constexpr s32 kCount = kUnits<kWidth>;
    alignas(16) s16 sums[21][8 * kCount];
    for (s32 y = 0; y < height + 5; ++y)
        for (s32 unit = 0; unit < kCount; ++unit)
            _mm_store_si128(reinterpret_cast<Vector*>(sums[y] + 8 * unit),
                            UnitRowSums<kWidth>(src + (y - 2) * stride, unit));
    const auto row = [&](s32 y, s32 unit) { return *reinterpret_cast<const Vector*>(sums[y] + 8 * unit); };
    for (s32 y = 0; y < height; ++y) {
        const auto centre = [&](s32 unit) { return CentreOfRowSums([&](s32 i) { return row(y + i, unit); }); };
        const auto half = [&](s32 unit) { return RoundHalf(row(y + 2 + rowOffset, unit)); };
        emit(y, PackRow<kWidth>(centre), PackRow<kWidth>(half));
    }
}

// As InterpolateLuma of the portable kernels, for even heights. Blocks of 4 columns read up to 8 more to the right.
template <s32 kWidth>
[[gnu::flatten]] void InterpolateLumaSimd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 xFrac,
                                          s32 yFrac, s32 height) {
    const u8* const nearestColumn = src + (xFrac == 3);
    const u8* const nearestRow = yFrac == 3 ? src + srcStride : src;
    const auto store = [&](s32 y, Vector samples) { simd::StoreRow<kWidth>(dst + y * dstStride, samples); };
    const auto whole = [&](const u8* from, s32 y) { return simd::LoadRow<kWidth>(from + y * srcStride); };

    switch (4 * yFrac + xFrac) {
        case 0:
            for (s32 y = 0; y < height; y += 2) {
                store(y, whole(src, y));
                store(y + 1, whole(src, y + 1));
            }
            return;
        case 2:
            for (s32 y = 0; y < height; ++y)
                store(y, HalfRow<kWidth>(src + y * srcStride));
            return;
        case 1:
        case 3:
            for (s32 y = 0; y < height; ++y)
                store(y, _mm_avg_epu8(HalfRow<kWidth>(src + y * srcStride), whole(nearestColumn, y)));
            return;
        case 8:
            return HalfColumns<kWidth>(src, srcStride, height, store);
        case 4:
        case 12:
            return HalfColumns<kWidth>(src, srcStride, height,
                                       [&](s32 y, Vector half) { store(y, _mm_avg_epu8(half, whole(nearestRow, y))); });
        case 10:
            return HalfCentres<kWidth>(src, srcStride, height, 0,
                                       [&](s32 y, Vector centre, Vector) { store(y, centre); });
        case 6:
        case 14:
            return HalfCentres<kWidth>(src, srcStride, height, yFrac == 3, [&](s32 y, Vector centre, Vector half) {
                store(y, _mm_avg_epu8(centre, half));
            });
        case 9:
        case 11:
            HalfCentres<kWidth>(src, srcStride, height, 0, [&](s32 y, Vector centre, Vector) { store(y, centre); });
            return HalfColumns<kWidth>(nearestColumn, srcStride, height, [&](s32 y, Vector half) {
                store(y, _mm_avg_epu8(half, simd::LoadRow<kWidth>(dst + y * dstStride)));
            });
        default:
            return HalfColumns<kWidth>(nearestColumn, srcStride, height, [&](s32 y, Vector half) {
                store(y, _mm_avg_epu8(half, HalfRow<kWidth>(nearestRow + y * srcStride)));
            });
    }
}

}  // namespace
}  // namespace orv::h264
