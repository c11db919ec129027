// The steps of residual.h on a block in eight registers, with SSE2, or with SSSE3 where the including file has it.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/mpeg/block_store_simd.h"
#include "common/mpeg/dequantise_simd.h"
#include "common/mpegenc/residual.h"

namespace orv::simd {
namespace {

// Samples are widened to words first, so differences from -255 to 255 keep their sign.
[[gnu::always_inline]] inline void SubtractRows(Vector (&rows)[8], const u8* cur, ptrdiff_t curStride, const u8* pred,
                                                ptrdiff_t predStride) {
    for (s32 y = 0; y < 8; ++y)
        rows[y] = _mm_sub_epi16(LowWords(Load8(cur + y * curStride)), LowWords(Load8(pred + y * predStride)));
}

[[gnu::always_inline]] inline void StoreBlock(s16* block, const Vector (&rows)[8]) {
    for (s32 y = 0; y < 8; ++y)
        Store16(block + 8 * y, rows[y]);
}

// The sum of the 64 squares, the figure that FaintEnergy bounds. Multiplying a row by itself
// squares the words and adds them in pairs, which leaves four partial sums.
[[gnu::always_inline]] inline s32 Energy(const Vector (&rows)[8]) {
    Vector sums = _mm_setzero_si128();
    for (const Vector& row : rows)
        sums = _mm_add_epi32(sums, _mm_madd_epi16(row, row));
    // Swapping the halves, then the neighbours, gathers the four sums in the lowest lane.
    sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0x4E));
    return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0xB1)));
}

#ifdef __SSSE3__
inline Vector Magnitudes(Vector values) {
    return _mm_abs_epi16(values);
}
// Gives zero where the value is zero; the magnitude is zero there anyway, so both variants agree
// in QuantiseRows.
inline Vector WithSigns(Vector magnitudes, Vector values) {
    return _mm_sign_epi16(magnitudes, values);
}
#else
inline Vector Magnitudes(Vector values) {
    return LevelMagnitudes(values);
}
inline Vector WithSigns(Vector magnitudes, Vector values) {
    const Vector negative = _mm_srai_epi16(values, 15);
    // The mask is -1 for negatives: 5 becomes -6 by the exclusive or, and -5 after the
    // subtraction.
    return _mm_sub_epi16(_mm_xor_si128(magnitudes, negative), negative);
}
#endif

// As Quantise from place 0 on. When no level is left, none is stored.
template <s32 kLargestLevel = mpegenc::kAnyLevel>
[[gnu::always_inline]] inline bool QuantiseRows(s16* levels, const Vector (&rows)[8], s32 qp, s32 deadZone) {
    Vector peak = _mm_setzero_si128();
    for (const Vector& row : rows)
        peak = _mm_max_epi16(peak, Magnitudes(row));
    // The least magnitude that leaves a level is 2 * qp + deadZone. With qp 4 and a dead zone of
    // 2, 10 gives 8 * 8193 >> 16 = 1, but 9 gives 0.
    if (!_mm_movemask_epi8(_mm_cmpgt_epi16(peak, _mm_set1_epi16(static_cast<s16>(2 * qp + deadZone - 1)))))
        return false;

    const Vector zone = _mm_set1_epi16(static_cast<s16>(deadZone));
    // For qp 1 this is 32769, negative as s16; the unsigned multiplication below reads the same
    // bits rightly.
    const Vector reciprocal = _mm_set1_epi16(static_cast<s16>(mpegenc::Mp4EncQuantRecipTable[qp]));
    for (s32 y = 0; y < 8; ++y) {
        Vector magnitudes = _mm_mulhi_epu16(_mm_subs_epu16(Magnitudes(rows[y]), zone), reciprocal);
        // With the default limit no minimum is taken, so the range of the levels follows from the
        // coefficients and qp alone.
        if (kLargestLevel != mpegenc::kAnyLevel) magnitudes = _mm_min_epi16(magnitudes, _mm_set1_epi16(kLargestLevel));
        Store16(levels + 8 * y, WithSigns(magnitudes, rows[y]));
    }
    return true;
}

// Takes the DC out of the rows and answers it.
[[gnu::always_inline]] inline s32 TakeDc(Vector (&rows)[8]) {
    const s16 dc = static_cast<s16>(_mm_cvtsi128_si32(rows[0]));
    // With zero here QuantiseRows stores a 0 in place 0 whenever it stores levels, so a DC level
    // has to be written after it.
    rows[0] = _mm_insert_epi16(rows[0], 0, 0);
    return dc;
}

}  // namespace
}  // namespace orv::simd
