// The inverse transforms of H.264 for files with SSE2 instructions: rows and columns of eight 16-bit words.
#pragma once

#include "common/simd/transpose.h"

namespace orv::h264 {
namespace {

using simd::Transpose8x8;
using simd::Vector;

// Lanes wrap modulo 2^16 here and in Minus, like the casts to s16 in the scalar transforms;
// saturating forms would give other results for large coefficients.
inline Vector Plus(Vector a, Vector b) {
    return _mm_add_epi16(a, b);
}
inline Vector Minus(Vector a, Vector b) {
    return _mm_sub_epi16(a, b);
}
// The shift keeps the sign and rounds down, as >> does on an s16: -3 becomes -2.
inline Vector Half(Vector a) {
    return _mm_srai_epi16(a, 1);
}
inline Vector Quarter(Vector a) {
    return _mm_srai_epi16(a, 2);
}

// Runs eight independent transforms in place, one per lane, with d[k] holding input k of each. All
// four sums are formed before d is overwritten.
inline void InverseTransform4Simd(Vector (&d)[4]) {
    const Vector e0 = Plus(d[0], d[2]), e1 = Minus(d[0], d[2]);
    const Vector e2 = Minus(Half(d[1]), d[3]), e3 = Plus(d[1], Half(d[3]));
    d[0] = Plus(e0, e3);
    d[1] = Plus(e1, e2);
    d[2] = Minus(e1, e2);
    d[3] = Minus(e0, e3);
}

inline void InverseTransform8Simd(Vector (&d)[8]) {
    const Vector e0 = Plus(d[0], d[4]), e2 = Minus(d[0], d[4]);
    const Vector e4 = Minus(Half(d[2]), d[6]), e6 = Plus(d[2], Half(d[6]));
    // The scalar code sums in 32 bits and narrows once, while this wraps at each step. The low 16
    // bits agree because only inputs are halved here, not partial sums.
    const Vector e1 = Minus(Minus(Minus(d[5], d[3]), d[7]), Half(d[7]));
    const Vector e3 = Minus(Minus(Plus(d[1], d[7]), d[3]), Half(d[3]));
    const Vector e5 = Plus(Plus(Minus(d[7], d[1]), d[5]), Half(d[5]));
    const Vector e7 = Plus(Plus(Plus(d[3], d[5]), d[1]), Half(d[1]));
    const Vector g0 = Plus(e0, e6), g2 = Plus(e2, e4), g4 = Minus(e2, e4), g6 = Minus(e0, e6);
    const Vector g1 = Plus(e1, Quarter(e7)), g3 = Plus(e3, Quarter(e5));
    const Vector g5 = Minus(Quarter(e3), e5), g7 = Minus(e7, Quarter(e1));
    d[0] = Plus(g0, g7);
    d[7] = Minus(g0, g7);
    d[1] = Plus(g2, g5);
    d[6] = Minus(g2, g5);
    d[2] = Plus(g4, g3);
    d[5] = Minus(g4, g3);
    d[3] = Plus(g6, g1);
    d[4] = Minus(g6, g1);
}

// Adds (sums + 32) >> 6 to eight samples.
inline void AddRow8(u8* dst, Vector sums) {
    const Vector residual = _mm_srai_epi16(Plus(sums, _mm_set1_epi16(32)), 6);
    // The residual lies in -512 to 511, so adding a sample of 0 to 255 cannot overflow a word; the
    // unsigned pack then clips to 0 to 255.
    const Vector samples = Plus(simd::LowWords(simd::Load8(dst)), residual);
    simd::Store8(dst, _mm_packus_epi16(samples, samples));
}

// Two blocks side by side, the second one in the high halves of the vectors.
inline void InverseTransformPair(const s16* left, const s16* right, Vector (&rows)[4]) {
    // Four coefficients in a row share u, so vector u has v along its lanes, and the first pass
    // runs over u as in AddInverse4x4.
    for (s32 u = 0; u < 4; ++u)
        rows[u] = _mm_unpacklo_epi64(simd::Load8(left + 4 * u), simd::Load8(right + 4 * u));
    InverseTransform4Simd(rows);
    // Each half holds columns; turn them into rows.
    const Vector a = _mm_unpacklo_epi16(rows[0], rows[1]), b = _mm_unpacklo_epi16(rows[2], rows[3]);
    const Vector c = _mm_unpackhi_epi16(rows[0], rows[1]), d = _mm_unpackhi_epi16(rows[2], rows[3]);
    const Vector left01 = _mm_unpacklo_epi32(a, b), left23 = _mm_unpackhi_epi32(a, b);
    const Vector right01 = _mm_unpacklo_epi32(c, d), right23 = _mm_unpackhi_epi32(c, d);
    rows[0] = _mm_unpacklo_epi64(left01, right01);
    rows[1] = _mm_unpackhi_epi64(left01, right01);
    rows[2] = _mm_unpacklo_epi64(left23, right23);
    rows[3] = _mm_unpackhi_epi64(left23, right23);
    // Vector v now has x along its lanes, so this pass runs over v and leaves finished lines,
    // which need no second transpose.
    InverseTransform4Simd(rows);
}

inline void AddInverse4x4Simd(const s16* coeff, u8* dst, ptrdiff_t stride) {
    Vector rows[4];
    // The block fills both halves; only the low four words of each line are used below.
    InverseTransformPair(coeff, coeff, rows);
    for (s32 y = 0; y < 4; ++y, dst += stride) {
        const Vector residual = _mm_srai_epi16(Plus(rows[y], _mm_set1_epi16(32)), 6);
        const Vector samples = Plus(simd::LowWords(simd::Load4(dst)), residual);
        simd::Store4(dst, _mm_packus_epi16(samples, samples));
    }
}

// Blocks `left` and `right` of an 8x4 area.
inline void AddInverse4x4PairSimd(const s16* left, const s16* right, u8* dst, ptrdiff_t stride) {
    Vector rows[4];
    InverseTransformPair(left, right, rows);
    for (s32 y = 0; y < 4; ++y)
        AddRow8(dst + y * stride, rows[y]);
}

inline void AddInverse8x8Simd(const s16* coeff, u8* dst, ptrdiff_t stride) {
    Vector rows[8];
    for (s32 u = 0; u < 8; ++u)
        rows[u] = simd::Load16(coeff + 8 * u);
    InverseTransform8Simd(rows);
    // The first pass leaves vector x with v along its lanes; the second needs vector v with x
    // along them.
    Transpose8x8(rows);
    InverseTransform8Simd(rows);
    for (s32 y = 0; y < 8; ++y)
        AddRow8(dst + y * stride, rows[y]);
}

}  // namespace
}  // namespace orv::h264
