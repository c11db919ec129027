// The AP-922 transforms on eight registers, for SSE2 kernels that go on with the rows. Same results as the plain forms.
#pragma once

#include "common/simd/vectors.h"
#include "common/transform/ap922.h"

namespace orv {
namespace {

// The factors of a row as the multiply-adds need them: four pairs for each pair of inputs.
struct Ap922RowTable {
    alignas(16) s16 pairs[4][8];
};

// Pair k of each line serves output k: the third pairs of the first two lines, c4, -c6 and -c4,
// c2, are the factors of a[2] in the plain InverseRow.
constexpr Ap922RowTable Ap922InverseTable(const Ap922Factors& f) {
    const auto n = [](s16 factor) { return static_cast<s16>(-factor); };
    return {{{f.c4, f.c2, f.c4, f.c6, f.c4, n(f.c6), f.c4, n(f.c2)},        // x0, x2
             {f.c4, f.c6, n(f.c4), n(f.c2), n(f.c4), f.c2, f.c4, n(f.c6)},  // x4, x6
             {f.c1, f.c3, f.c3, n(f.c7), f.c5, n(f.c1), f.c7, n(f.c5)},     // x1, x3
             {f.c5, f.c7, n(f.c1), n(f.c5), f.c7, f.c3, f.c3, n(f.c1)}}};   // x5, x7
}

// Even outputs come from sums and odd ones from differences, so in each line the first and third
// pairs multiply s, the second and fourth d.
constexpr Ap922RowTable Ap922ForwardTable(const Ap922Factors& f) {
    const auto n = [](s16 factor) { return static_cast<s16>(-factor); };
    return {{{f.c4, f.c4, f.c1, f.c3, f.c2, f.c6, f.c3, n(f.c7)},           // s0, s1, d0, d1 for outputs 0 to 3
             {f.c4, f.c4, f.c5, f.c7, n(f.c6), n(f.c2), n(f.c1), n(f.c5)},  // s2, s3, d2, d3
             {f.c4, n(f.c4), f.c5, n(f.c1), f.c6, n(f.c2), f.c7, n(f.c5)},  // s0, s1, d0, d1 for outputs 4 to 7
             {n(f.c4), f.c4, f.c7, f.c3, f.c2, n(f.c6), f.c3, n(f.c1)}}};   // s2, s3, d2, d3
}

// One table for each set of factors, built at compile time; rows that share a set, such as 1 and
// 7, share the table.
template <const Ap922Factors& factors>
inline constexpr Ap922RowTable kAp922InverseTable = Ap922InverseTable(factors);
template <const Ap922Factors& factors>
inline constexpr Ap922RowTable kAp922ForwardTable = Ap922ForwardTable(factors);

// Adds neighbouring products to four 32-bit sums, which cannot overflow as no factor is -32768.
// The factors must be 16-byte aligned, hence the alignas of the tables.
inline simd::Vector MultiplyPairs(simd::Vector pairs, const s16* factors) {
    return _mm_madd_epi16(pairs, simd::LoadAligned16(factors));
}

// The same sums as in the plain InverseRow, four outputs at a time. The rounder goes into the even
// part, so that it reaches both even + odd and even - odd.
template <const Ap922Factors& factors>
inline simd::Vector Ap922InverseRow(simd::Vector row, s32 rounder) {
    const auto& table = kAp922InverseTable<factors>.pairs;
    row = _mm_shufflehi_epi16(_mm_shufflelo_epi16(row, 0xD8), 0xD8);  // x0 x2, x1 x3, x4 x6, x5 x7
    // 0x00 and 0xAA copy x0 x2 and x4 x6 to all four lanes, so that each lane computes one output.
    const simd::Vector even = _mm_add_epi32(_mm_add_epi32(MultiplyPairs(_mm_shuffle_epi32(row, 0x00), table[0]),
                                                          MultiplyPairs(_mm_shuffle_epi32(row, 0xAA), table[1])),
                                            _mm_set1_epi32(rounder));
    const simd::Vector odd = _mm_add_epi32(MultiplyPairs(_mm_shuffle_epi32(row, 0x55), table[2]),
                                           MultiplyPairs(_mm_shuffle_epi32(row, 0xFF), table[3]));
    const simd::Vector first = _mm_srai_epi32(_mm_add_epi32(even, odd), kAp922InverseShift);
    const simd::Vector last = _mm_srai_epi32(_mm_sub_epi32(even, odd), kAp922InverseShift);
    // The lanes of last are outputs 7, 6, 5, 4, so 0x1B turns the upper four words round. The
    // packing saturates as ClipS16 does in the plain form.
    return _mm_shufflehi_epi16(_mm_packs_epi32(first, last), 0x1B);
}

// Eight columns at once: r[y] is row y and each lane a column. Saturation makes the order of the
// sums part of the result, so any change has to be made in InverseColumn as well.
inline void Ap922InverseColumns(simd::Vector (&r)[8]) {
    const auto times = [](simd::Vector value, s16 factor) { return _mm_mulhi_epi16(value, _mm_set1_epi16(factor)); };
    const simd::Vector a = _mm_adds_epi16(r[1], times(r[7], kAp922Tan1));
    const simd::Vector b = _mm_subs_epi16(times(r[1], kAp922Tan1), r[7]);
    const simd::Vector m = _mm_adds_epi16(r[3], _mm_adds_epi16(r[5], times(r[5], kAp922Tan3Less1)));
    const simd::Vector n = _mm_subs_epi16(_mm_adds_epi16(r[3], times(r[3], kAp922Tan3Less1)), r[5]);
    const simd::Vector p = _mm_subs_epi16(a, m), q = _mm_adds_epi16(n, b);
    // Half the cosine, as the whole, about 46341, does not fit in s16; odd takes each product
    // twice.
    const simd::Vector o1 = times(_mm_adds_epi16(q, p), kAp922Cos4), o2 = times(_mm_subs_epi16(p, q), kAp922Cos4);
    const simd::Vector odd[4] = {_mm_adds_epi16(a, m), _mm_adds_epi16(o1, o1), _mm_adds_epi16(o2, o2),
                                 _mm_subs_epi16(b, n)};

    const simd::Vector e2 = _mm_adds_epi16(r[2], times(r[6], kAp922Tan2));
    const simd::Vector e3 = _mm_subs_epi16(times(r[2], kAp922Tan2), r[6]);
    const simd::Vector sum = _mm_adds_epi16(r[0], r[4]), difference = _mm_subs_epi16(r[0], r[4]);
    const simd::Vector even[4] = {_mm_adds_epi16(sum, e2), _mm_adds_epi16(e3, difference),
                                  _mm_subs_epi16(difference, e3), _mm_subs_epi16(sum, e2)};
    for (s32 k = 0; k < 4; ++k) {
        // The half for this shift, 32, came in with the rounder of row 0.
        r[k] = _mm_srai_epi16(_mm_adds_epi16(odd[k], even[k]), 6);
        r[7 - k] = _mm_srai_epi16(_mm_subs_epi16(even[k], odd[k]), 6);
    }
}

// The rows of a block in raster order, as samples. Rows from 4 on are not read when they are known to be 0.
inline void Ap922Inverse(const s16* block, bool lowerRows, simd::Vector (&rows)[8]) {
    const auto in = [block](s32 row) { return simd::Load16(block + 8 * row); };
    constexpr auto& rounder = kAp922InverseRounders;
    // Rows 0 to 3 are transformed even if they are zero, since some rounders survive the shift:
    // 65536, 3597 and 2260 become 32, 1 and 1.
    rows[0] = Ap922InverseRow<kAp922Row04>(in(0), rounder[0]);
    rows[1] = Ap922InverseRow<kAp922Row17>(in(1), rounder[1]);
    rows[2] = Ap922InverseRow<kAp922Row26>(in(2), rounder[2]);
    rows[3] = Ap922InverseRow<kAp922Row35>(in(3), rounder[3]);
    if (lowerRows) {
        rows[4] = Ap922InverseRow<kAp922Row04>(in(4), rounder[4]);
        // Row 8 - k has the factors of row k but its own rounder: 120 here, 1203 in row 3.
        rows[5] = Ap922InverseRow<kAp922Row35>(in(5), rounder[5]);
        rows[6] = Ap922InverseRow<kAp922Row26>(in(6), rounder[6]);
        rows[7] = Ap922InverseRow<kAp922Row17>(in(7), rounder[7]);
    } else {
        // The rounders of these rows vanish in the shift.
        rows[4] = rows[5] = rows[6] = rows[7] = _mm_setzero_si128();
    }
    Ap922InverseColumns(rows);
}

// Sums saturate but scale wraps, as in Lane, so the samples must stay small: a flat block of 255
// gives 8 * 255 * 8 = 16320 in r[0].
inline void Ap922ForwardColumns(simd::Vector (&r)[8]) {
    const auto times = [](simd::Vector value, s16 factor) { return _mm_mulhi_epi16(value, _mm_set1_epi16(factor)); };
    const auto scale = [](simd::Vector value, s32 bits) { return _mm_slli_epi16(value, bits); };
    const simd::Vector one = _mm_set1_epi16(1);
    const simd::Vector t0 = _mm_adds_epi16(r[0], r[7]), t7 = scale(_mm_subs_epi16(r[0], r[7]), 3);
    const simd::Vector t1 = _mm_adds_epi16(r[1], r[6]), t6 = scale(_mm_subs_epi16(r[1], r[6]), 4);
    const simd::Vector t2 = _mm_adds_epi16(r[2], r[5]), t5 = scale(_mm_subs_epi16(r[2], r[5]), 4);
    const simd::Vector t3 = _mm_adds_epi16(r[3], r[4]), t4 = scale(_mm_subs_epi16(r[3], r[4]), 3);

    const simd::Vector p03 = scale(_mm_adds_epi16(t0, t3), 3), m03 = scale(_mm_subs_epi16(t0, t3), 3);
    const simd::Vector p12 = scale(_mm_adds_epi16(t1, t2), 3), m12 = scale(_mm_subs_epi16(t1, t2), 3);
    // From here on r is overwritten; t0 to t7 have already taken in all eight rows.
    r[0] = _mm_adds_epi16(p03, p12);
    r[4] = _mm_subs_epi16(p03, p12);
    r[2] = _mm_or_si128(_mm_adds_epi16(m03, times(m12, kAp922Tan2)), one);
    r[6] = _mm_or_si128(_mm_subs_epi16(times(m03, kAp922Tan2), m12), one);

    const simd::Vector u = _mm_or_si128(times(_mm_adds_epi16(t6, t5), kAp922Cos4), one);
    const simd::Vector v = times(_mm_subs_epi16(t6, t5), kAp922Cos4);
    const simd::Vector a = _mm_subs_epi16(t7, u), b = _mm_subs_epi16(t4, v);
    const simd::Vector e = _mm_adds_epi16(t7, u), g = _mm_adds_epi16(t4, v);
    r[1] = _mm_adds_epi16(e, times(g, kAp922Tan1));
    r[7] = _mm_subs_epi16(times(e, kAp922Tan1), g);
    r[3] = _mm_subs_epi16(a, _mm_adds_epi16(b, times(b, kAp922Tan3Less1)));
    r[5] = _mm_adds_epi16(b, _mm_adds_epi16(a, times(a, kAp922Tan3Less1)));
}

template <const Ap922Factors& factors>
inline simd::Vector Ap922ForwardRow(simd::Vector row, const s16* rounders) {
    const auto& table = kAp922ForwardTable<factors>.pairs;
    // 0x1B reverses each half and 0x4E swaps the halves, giving x7 to x0.
    const simd::Vector reversed = _mm_shuffle_epi32(_mm_shufflehi_epi16(_mm_shufflelo_epi16(row, 0x1B), 0x1B), 0x4E);
    const simd::Vector sums = _mm_adds_epi16(row, reversed), differences = _mm_subs_epi16(row, reversed);
    // The upper halves only repeat the lower in reverse, the differences negated, so the lower
    // ones suffice.
    const simd::Vector both = _mm_unpacklo_epi32(sums, differences);  // s0 s1, d0 d1, s2 s3, d2 d3
    const simd::Vector outer = _mm_shuffle_epi32(both, 0x44), inner = _mm_shuffle_epi32(both, 0xEE);
    const simd::Vector first = _mm_add_epi32(MultiplyPairs(outer, table[0]), MultiplyPairs(inner, table[1]));
    const simd::Vector last = _mm_add_epi32(MultiplyPairs(outer, table[2]), MultiplyPairs(inner, table[3]));
    // A 32-bit sum shifted by 16 fits in 16 bits, so this packing does not saturate; the outputs
    // are already in order, 0 to 7.
    const simd::Vector high = _mm_packs_epi32(_mm_srai_epi32(first, 16), _mm_srai_epi32(last, 16));
    // The load needs 16-byte alignment, which each row of kAp922ForwardRounders has. Most rounders
    // are 8, half of the 16 that the shift divides by.
    return _mm_srai_epi16(_mm_adds_epi16(high, simd::LoadAligned16(rounders)), 4);
}

// Turns the rows of a block of samples into rows of coefficients.
inline void Ap922Forward(simd::Vector (&rows)[8]) {
    // Columns go first, the reverse of Ap922Inverse: the row factors include the scale that this
    // pass leaves.
    Ap922ForwardColumns(rows);
    constexpr auto& rounders = kAp922ForwardRounders;
    rows[0] = Ap922ForwardRow<kAp922Row04>(rows[0], rounders[0]);
    rows[1] = Ap922ForwardRow<kAp922Row17>(rows[1], rounders[1]);
    rows[2] = Ap922ForwardRow<kAp922Row26>(rows[2], rounders[2]);
    rows[3] = Ap922ForwardRow<kAp922Row35>(rows[3], rounders[3]);
    rows[4] = Ap922ForwardRow<kAp922Row04>(rows[4], rounders[4]);
    rows[5] = Ap922ForwardRow<kAp922Row35>(rows[5], rounders[5]);
    rows[6] = Ap922ForwardRow<kAp922Row26>(rows[6], rounders[6]);
    rows[7] = Ap922ForwardRow<kAp922Row17>(rows[7], rounders[7]);
}

}  // namespace
}  // namespace orv
