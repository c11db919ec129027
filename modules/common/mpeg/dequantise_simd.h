// The SSE2 forms of dequantise.h, with the same results for all levels.
#pragma once

#include "common/mpeg/dequantise.h"
#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

inline Vector LevelMagnitudes(Vector levels) {
    // The saturating subtraction turns -32768 into 32767, so a magnitude is never negative in the
    // signed comparisons that follow.
    return _mm_max_epi16(levels, _mm_subs_epi16(_mm_setzero_si128(), levels));
}

// Gives unsigned magnitudes the signs of their levels and the range of coefficients; a level of 0 stays 0.
inline Vector SignedCoefficients(Vector magnitudes, Vector levels) {
    const Vector negative = _mm_srai_epi16(levels, 15);
    // Subtracting the mask of ones adds 1, so the limit is 2048 for negative levels and 2047 for
    // the others.
    const Vector limit = _mm_sub_epi16(_mm_set1_epi16(2047), negative);
    // An unsigned minimum, which SSE2 lacks for words: 3000 - (3000 - 2047) = 2047.
    const Vector limited = _mm_sub_epi16(magnitudes, _mm_subs_epu16(magnitudes, limit));
    // Inverting and then subtracting -1 negates where the mask is set.
    const Vector coefficients = _mm_sub_epi16(_mm_xor_si128(limited, negative), negative);
    return _mm_andnot_si128(_mm_cmpeq_epi16(levels, _mm_setzero_si128()), coefficients);
}

inline Vector H263DequantRow(Vector levels, s32 qp) {
    // 1024 saturates at every quantiser, and its product still fits into 16 bits.
    const Vector magnitudes = _mm_min_epi16(LevelMagnitudes(levels), _mm_set1_epi16(1024));
    // Products are unsigned: at a quantiser of 31 they reach 1024 * 62 = 63488, and adding the
    // offset of 31 still does not wrap.
    const Vector products = _mm_mullo_epi16(magnitudes, _mm_set1_epi16(static_cast<s16>(2 * qp)));
    return SignedCoefficients(_mm_add_epi16(products, _mm_set1_epi16(static_cast<s16>(mpeg::H263Offset(qp)))), levels);
}

inline void Mp4DecH263DequantInter_sse2(s16* dst, const s16* src, s32 qp) {
    for (s32 i = 0; i < 64; i += 8)
        Store16(dst + i, H263DequantRow(Load16(src + i), qp));
}

inline void Mp4DecH263DequantIntra_sse2(s16* dst, const s16* src, s32 qp, s32 dcScaler) {
    // Read before the first store, since dst may be src.
    const s16 dc = mpeg::SaturateCoefficient(src[0] * dcScaler);
    Store16(dst, _mm_insert_epi16(H263DequantRow(Load16(src), qp), dc, 0));
    for (s32 i = 8; i < 64; i += 8)
        Store16(dst + i, H263DequantRow(Load16(src + i), qp));
}

template <bool kIntra>
Vector MatrixDequantRow(Vector levels, Vector steps) {
    Vector factors = LevelMagnitudes(levels);
    if (!kIntra) factors = _mm_add_epi16(_mm_add_epi16(factors, factors), _mm_set1_epi16(1));
    // A product of more than 16 bits saturates in any case.
    const Vector large = _mm_cmpgt_epi16(_mm_mulhi_epu16(factors, steps), _mm_setzero_si128());
    // Shifting magnitudes rounds towards zero, like the division in the scalar form. Inter level
    // -3 with a step of 128 gives 7 * 128 >> 5 = 28, then -28.
    const Vector magnitudes = _mm_srli_epi16(_mm_mullo_epi16(factors, steps), kIntra ? 4 : 5);
    // The mask makes large products 65535, which the limit then cuts. The smallest of them, 65536,
    // is already 2048 after the inter shift.
    return SignedCoefficients(_mm_or_si128(magnitudes, large), levels);
}

template <bool kIntra>
void MatrixDequant(s16* dst, const s16* src, const u16* matrix, s32 scale, s16 dc) {
    const Vector scales = _mm_set1_epi16(static_cast<s16>(scale));
    // Starts at 1, so the gathered lowest bit ends up as 1 exactly when the sum of the block is
    // even.
    Vector row, parity = _mm_cvtsi32_si128(1);
    for (s32 i = 0; i < 64; i += 8) {
        row = MatrixDequantRow<kIntra>(Load16(src + i), _mm_mullo_epi16(Load16(matrix + i), scales));
        // The DC has to be in place before the parity is taken, as it counts towards the sum.
        if (kIntra && i == 0) row = _mm_insert_epi16(row, dc, 0);
        parity = _mm_xor_si128(parity, row);
        Store16(dst + i, row);
    }
    // Mismatch control: all parities meet in the last word.
    parity = _mm_xor_si128(parity, _mm_slli_si128(parity, 8));
    parity = _mm_xor_si128(parity, _mm_slli_epi64(parity, 32));
    parity = _mm_xor_si128(parity, _mm_slli_epi32(parity, 16));
    // Stores the last row again with at most the lowest bit of coefficient 63 flipped. That cannot
    // leave the range: 2047 becomes 2046 and -2048 becomes -2047.
    Store16(dst + 56, _mm_xor_si128(row, _mm_and_si128(parity, _mm_setr_epi16(0, 0, 0, 0, 0, 0, 0, 1))));
}

inline void Mp4DecIQuantIntra8x8_sse2(s16* dst, const s16* src, const u16* matrix, s32 scale, s32 dcScaler) {
    // The DC argument is computed before the call, thus before dst can overwrite src[0].
    MatrixDequant<true>(dst, src, matrix, scale, mpeg::SaturateCoefficient(src[0] * dcScaler));
}

inline void Mp4DecIQuantNonIntra8x8_sse2(s16* dst, const s16* src, const u16* matrix, s32 scale) {
    MatrixDequant<false>(dst, src, matrix, scale, 0);
}

}  // namespace
}  // namespace orv::simd
