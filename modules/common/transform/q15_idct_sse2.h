// The inverse DCT of q15_idct.h on eight registers, for SSE2 kernels that go on with the rows. Same results.
#pragma once

#include <array>

#include "common/simd/vectors.h"
#include "common/transform/q15_idct.h"

namespace orv {
namespace {

template <s32 kShift>
simd::Vector Q15Round(simd::Vector sums) {
    const simd::Vector isOdd = _mm_and_si128(_mm_srli_epi32(sums, kShift), _mm_set1_epi32(1));
    return _mm_srai_epi32(_mm_add_epi32(_mm_add_epi32(sums, _mm_set1_epi32((1 << (kShift - 1)) - 1)), isOdd), kShift);
}

// What two pairs of inputs, each in all lanes, give to the first four outputs of a row.
[[gnu::always_inline]] inline simd::Vector Q15RowPart(simd::Vector first, simd::Vector second, const s16 (&f)[4][4]) {
    const simd::Vector ofFirst = _mm_setr_epi16(f[0][0], f[0][1], f[1][0], f[1][1], f[2][0], f[2][1], f[3][0], f[3][1]);
    const simd::Vector ofSecond =
        _mm_setr_epi16(f[0][2], f[0][3], f[1][2], f[1][3], f[2][2], f[2][3], f[3][2], f[3][3]);
    return Q15Round<kQ15RowShift>(_mm_add_epi32(_mm_madd_epi16(first, ofFirst), _mm_madd_epi16(second, ofSecond)));
}

// Two transformed rows, interleaved as the column pass multiplies them.
struct Q15RowPair {
    simd::Vector left;   // columns 0 to 3
    simd::Vector right;  // columns 4 to 7
};

[[gnu::always_inline]] inline Q15RowPair Q15Rows(const s16* block, s32 first, s32 second) {
    simd::Vector even[2], odd[2];
#pragma GCC unroll 2
    for (s32 i = 0; i < 2; ++i) {
        simd::Vector row = simd::Load16(block + 8 * (i ? second : first));
        row = _mm_shufflehi_epi16(_mm_shufflelo_epi16(row, 0xD8), 0xD8);  // x0 x2, x1 x3, x4 x6, x5 x7
        even[i] = Q15RowPart(_mm_shuffle_epi32(row, 0x00), _mm_shuffle_epi32(row, 0xAA), kQ15Even);
        odd[i] = Q15RowPart(_mm_shuffle_epi32(row, 0x55), _mm_shuffle_epi32(row, 0xFF), kQ15Odd);
    }
    const simd::Vector a = _mm_packs_epi32(even[0], odd[0]), b = _mm_packs_epi32(even[1], odd[1]);
    const simd::Vector evens = _mm_unpacklo_epi16(a, b), odds = _mm_unpackhi_epi16(a, b);
    return {_mm_adds_epi16(evens, odds), _mm_shuffle_epi32(_mm_subs_epi16(evens, odds), 0x1B)};
}

[[gnu::always_inline]] inline simd::Vector Q15Products(simd::Vector pairs, s16 first, s16 second) {
    return _mm_madd_epi16(pairs, _mm_setr_epi16(first, second, first, second, first, second, first, second));
}

// The even or odd part of one output row, from the upper two and the lower two of its input rows.
template <bool kLowerRows>
[[gnu::always_inline]] inline simd::Vector Q15ColumnPart(const Q15RowPair& upper, const Q15RowPair& lower,
                                                         const s16 (&f)[4]) {
    simd::Vector left = Q15Products(upper.left, f[0], f[1]), right = Q15Products(upper.right, f[0], f[1]);
    if (kLowerRows) {
        left = _mm_add_epi32(left, Q15Products(lower.left, f[2], f[3]));
        right = _mm_add_epi32(right, Q15Products(lower.right, f[2], f[3]));
    }
    return _mm_packs_epi32(Q15Round<kQ15ColumnShift>(left), Q15Round<kQ15ColumnShift>(right));
}

inline simd::Vector Q15Samples(simd::Vector sums) {
    const simd::Vector isOdd = _mm_and_si128(_mm_srli_epi16(sums, kQ15SampleShift), _mm_set1_epi16(1));
    const simd::Vector rounder = _mm_add_epi16(isOdd, _mm_set1_epi16((1 << (kQ15SampleShift - 1)) - 1));
    return _mm_srai_epi16(_mm_adds_epi16(sums, rounder), kQ15SampleShift);
}

// What a last coefficient of 1 makes of row 7, and then of the odd parts of the output rows. No tie occurs in them.
constexpr s16 Q15MismatchRow(s32 x) {
    const s32 part = (kQ15Odd[x < 4 ? x : 7 - x][3] + (1 << (kQ15RowShift - 1))) >> kQ15RowShift;
    return static_cast<s16>(x < 4 ? part : -part);
}
constexpr auto kQ15MismatchSums = [] {
    std::array<std::array<s16, 8>, 4> sums = {};
    for (s32 k = 0; k < 4; ++k)
        for (s32 x = 0; x < 8; ++x)
            sums[k][x] =
                static_cast<s16>((Q15MismatchRow(x) * kQ15Odd[k][3] + (1 << (kQ15ColumnShift - 1))) >> kQ15ColumnShift);
    return sums;
}();

// Rows 5 and 7 of a block in which they hold nothing but a last coefficient of 0 or 1.
inline Q15RowPair Q15MismatchRows(s16 last) {
    const auto pairs = [last](s32 x) {
        const simd::Vector row7 = _mm_setr_epi16(0, Q15MismatchRow(x), 0, Q15MismatchRow(x + 1), 0,
                                                 Q15MismatchRow(x + 2), 0, Q15MismatchRow(x + 3));
        return _mm_mullo_epi16(_mm_set1_epi16(last), row7);
    };
    return {pairs(0), pairs(4)};
}

// The rows of a block in raster order, as samples. Without kLowerRows, rows 4 to 7 are known to hold at most the 1 that
// mismatch control puts last.
template <bool kLowerRows = true>
[[gnu::always_inline]] inline void Q15Inverse(const s16* block, simd::Vector (&rows)[8]) {
    const Q15RowPair rows02 = Q15Rows(block, 0, 2), rows13 = Q15Rows(block, 1, 3);
    const Q15RowPair rows46 = kLowerRows ? Q15Rows(block, 4, 6) : Q15RowPair{};
    const Q15RowPair rows57 = kLowerRows ? Q15Rows(block, 5, 7) : Q15MismatchRows(block[63]);
#pragma GCC unroll 4
    for (s32 k = 0; k < 4; ++k) {
        const simd::Vector even = Q15ColumnPart<kLowerRows>(rows02, rows46, kQ15Even[k]);
        const simd::Vector odd = Q15ColumnPart<true>(rows13, rows57, kQ15Odd[k]);
        rows[k] = Q15Samples(_mm_adds_epi16(even, odd));
        rows[7 - k] = Q15Samples(_mm_subs_epi16(even, odd));
    }
}

// The same for a block of nothing but a DC and that last 1.
inline void Q15InverseOfDc(s16 dc, s16 last, simd::Vector (&rows)[8]) {
    const simd::Vector row = Q15Round<kQ15RowShift>(_mm_set1_epi32(dc * kQ15Cos4));
    const simd::Vector column = Q15Round<kQ15ColumnShift>(Q15Products(_mm_packs_epi32(row, row), kQ15Cos4, 0));
    const simd::Vector even = _mm_packs_epi32(column, column);
    const simd::Vector present = _mm_set1_epi16(static_cast<s16>(-last));
    for (s32 k = 0; k < 4; ++k) {
        const simd::Vector odd = _mm_and_si128(simd::Load16(kQ15MismatchSums[k].data()), present);
        rows[k] = Q15Samples(_mm_adds_epi16(even, odd));
        rows[7 - k] = Q15Samples(_mm_subs_epi16(even, odd));
    }
}

inline void InverseDctQ15_sse2(s16* block) {
    simd::Vector rows[8];
    Q15Inverse(block, rows);
    for (s32 y = 0; y < 8; ++y)
        simd::Store16(block + 8 * y, rows[y]);
}

}  // namespace
}  // namespace orv
