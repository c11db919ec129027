// Only tests reach this file.
#include "common/transform/ap922.h"

#include "common/base/arithmetic.h"

namespace orv {
namespace {

// The high half of the product, rounded down rather than towards zero: -1 * 13036 gives -1.
// _mm_mulhi_epi16 does the same, so both forms agree.
s16 MulHigh(s16 a, s16 b) {
    return static_cast<s16>(a * b >> 16);
}

// A 16-bit number that saturates in every sum.
struct Lane {
    s16 value;
    Lane operator+(Lane other) const { return {ClipS16(value + other.value)}; }
    Lane operator-(Lane other) const { return {ClipS16(value - other.value)}; }
    Lane Times(s16 factor) const { return {MulHigh(value, factor)}; }
    Lane operator|(s16 bits) const { return {static_cast<s16>(value | bits)}; }
    Lane operator<<(s32 bits) const { return {static_cast<s16>(value * (1 << bits))}; }
};

// Sums of four products wrap around in 32 bits.
u32 Dot(const s16 (&x)[4], s32 a, s32 b, s32 c, s32 d) {
    const auto product = [](s32 value, s32 factor) { return static_cast<u32>(value * factor); };
    return product(x[0], a) + product(x[1], b) + product(x[2], c) + product(x[3], d);
}

// Output 7 - k shares the even part of output k and takes its odd part negated. A DC of 8 in row 0
// gives (8 * 16384 + 65536) >> 11 = 96 in all eight places.
void InverseRow(s16* row, const Ap922Factors& f, s32 rounder) {
    const s16 even[4] = {row[0], row[2], row[4], row[6]}, odd[4] = {row[1], row[3], row[5], row[7]};
    const u32 a[4] = {Dot(even, f.c4, f.c2, f.c4, f.c6), Dot(even, f.c4, f.c6, -f.c4, -f.c2),
                      Dot(even, f.c4, -f.c6, -f.c4, f.c2), Dot(even, f.c4, -f.c2, f.c4, -f.c6)};
    const u32 b[4] = {Dot(odd, f.c1, f.c3, f.c5, f.c7), Dot(odd, f.c3, -f.c7, -f.c1, -f.c5),
                      Dot(odd, f.c5, -f.c1, f.c7, f.c3), Dot(odd, f.c7, -f.c5, f.c3, -f.c1)};
    for (s32 k = 0; k < 4; ++k) {
        const u32 sum = a[k] + static_cast<u32>(rounder);
        row[k] = ClipS16(static_cast<s32>(sum + b[k]) >> kAp922InverseShift);
        row[7 - k] = ClipS16(static_cast<s32>(sum - b[k]) >> kAp922InverseShift);
    }
}

// The sums saturate, so regrouping their terms could change results; Ap922InverseColumns keeps the
// same order.
void InverseColumn(s16* column) {
    Lane r[8];
    for (s32 i = 0; i < 8; ++i)
        r[i] = {column[8 * i]};
    const Lane a = r[1] + r[7].Times(kAp922Tan1), b = r[1].Times(kAp922Tan1) - r[7];
    // In 16 bits tan(3 * pi / 16) is 43790, too large for s16; the factor is that less 65536, and
    // adding the operand makes up for it.
    const Lane m = r[3] + (r[5] + r[5].Times(kAp922Tan3Less1)), n = (r[3] + r[3].Times(kAp922Tan3Less1)) - r[5];
    const Lane p = a - m, q = n + b;
    const Lane o1 = (q + p).Times(kAp922Cos4), o2 = (p - q).Times(kAp922Cos4);
    const Lane odd[4] = {a + m, o1 + o1, o2 + o2, b - n};

    const Lane e2 = r[2] + r[6].Times(kAp922Tan2), e3 = r[2].Times(kAp922Tan2) - r[6];
    const Lane sum = r[0] + r[4], difference = r[0] - r[4];
    const Lane even[4] = {sum + e2, e3 + difference, difference - e3, sum - e2};
    for (s32 k = 0; k < 4; ++k) {
        // The rounding is already in r[0]: the rounder of row 0 left 65536 >> 11 = 32 there, half
        // of 64, and r[0] enters each output with a plus. So 96 becomes 1.
        column[8 * k] = static_cast<s16>((odd[k] + even[k]).value >> 6);
        column[8 * (7 - k)] = static_cast<s16>((even[k] - odd[k]).value >> 6);
    }
}

void ForwardColumn(s16* column) {
    Lane r[8];
    for (s32 i = 0; i < 8; ++i)
        r[i] = {column[8 * i]};
    const Lane t0 = r[0] + r[7], t1 = r[1] + r[6], t2 = r[2] + r[5], t3 = r[3] + r[4];
    // t5 and t6 get one bit more than t4 and t7, since kAp922Cos4 below is only half the cosine.
    const Lane t4 = (r[3] - r[4]) << 3, t5 = (r[2] - r[5]) << 4, t6 = (r[1] - r[6]) << 4, t7 = (r[0] - r[7]) << 3;

    const Lane p03 = (t0 + t3) << 3, m03 = (t0 - t3) << 3, p12 = (t1 + t2) << 3, m12 = (t1 - t2) << 3;
    column[8 * 0] = (p03 + p12).value;
    column[8 * 4] = (p03 - p12).value;
    // Times rounds down; the set bit raises an even result by 1. Columns of zeros thus leave a row
    // of ones here, which ForwardRow shifts out: 8 * 21407 >> 16 is 2, and (2 + 8) >> 4 is 0.
    column[8 * 2] = ((m03 + m12.Times(kAp922Tan2)) | 1).value;
    column[8 * 6] = ((m03.Times(kAp922Tan2) - m12) | 1).value;

    const Lane u = (t6 + t5).Times(kAp922Cos4) | 1, v = (t6 - t5).Times(kAp922Cos4);
    const Lane a = t7 - u, b = t4 - v, e = t7 + u, g = t4 + v;
    column[8 * 1] = (e + g.Times(kAp922Tan1)).value;
    column[8 * 7] = (e.Times(kAp922Tan1) - g).value;
    column[8 * 3] = (a - (b + b.Times(kAp922Tan3Less1))).value;
    column[8 * 5] = (b + (a + a.Times(kAp922Tan3Less1))).value;
}

// A flat block of 255 arrives as 16320 in row 0, its sums are 32640, and four products with 16384
// make 2139095040, just below 2^31.
void ForwardRow(s16* row, const Ap922Factors& f, const s16* rounders) {
    s16 sum[4], difference[4];
    for (s32 k = 0; k < 4; ++k) {
        sum[k] = (Lane{row[k]} + Lane{row[7 - k]}).value;
        difference[k] = (Lane{row[k]} - Lane{row[7 - k]}).value;
    }
    const u32 results[8] = {Dot(sum, f.c4, f.c4, f.c4, f.c4),   Dot(difference, f.c1, f.c3, f.c5, f.c7),
                            Dot(sum, f.c2, f.c6, -f.c6, -f.c2), Dot(difference, f.c3, -f.c7, -f.c1, -f.c5),
                            Dot(sum, f.c4, -f.c4, -f.c4, f.c4), Dot(difference, f.c5, -f.c1, f.c7, f.c3),
                            Dot(sum, f.c6, -f.c2, f.c2, -f.c6), Dot(difference, f.c7, -f.c5, f.c3, -f.c1)};
    for (s32 k = 0; k < 8; ++k)
        row[k] = static_cast<s16>((Lane{ClipS16(static_cast<s32>(results[k]) >> 16)} + Lane{rounders[k]}).value >> 4);
}

}  // namespace

// The rows must come first, as their factors and the rounder of row 0 prepare the scale and the
// rounding of the column pass.
void InverseDctAp922_c(s16* block) {
    for (s32 row = 0; row < 8; ++row)
        InverseRow(block + 8 * row, kAp922Factors[row], kAp922InverseRounders[row]);
    for (s32 column = 0; column < 8; ++column)
        InverseColumn(block + column);
}

void ForwardDctAp922_c(s16* block) {
    for (s32 column = 0; column < 8; ++column)
        ForwardColumn(block + column);
    for (s32 row = 0; row < 8; ++row)
        ForwardRow(block + 8 * row, kAp922Factors[row], kAp922ForwardRounders[row]);
}

}  // namespace orv
