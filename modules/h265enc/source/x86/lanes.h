// Small steps on vectors of 16-bit words that several of the encoder's kernels take.
#pragma once

#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

inline void Butterfly(Vector& a, Vector& b) {
    const Vector sum = _mm_add_epi16(a, b);
    b = _mm_sub_epi16(a, b);
    a = sum;
}

// The even doublewords of both vectors go to the first, the odd ones to the second.
inline void SeparateDoublewords(Vector& a, Vector& b) {
    const __m128 first = _mm_castsi128_ps(a), second = _mm_castsi128_ps(b);
    a = _mm_castps_si128(_mm_shuffle_ps(first, second, 0x88));
    b = _mm_castps_si128(_mm_shuffle_ps(first, second, 0xDD));
}

inline Vector Magnitudes(Vector words) {
    return _mm_max_epi16(words, _mm_sub_epi16(_mm_setzero_si128(), words));
}

// In every even word the larger of it and its neighbour.
inline Vector LargerOfPairs(Vector words) {
    return _mm_max_epi16(words, _mm_srli_epi32(words, 16));
}

inline Vector EvenWords(Vector words) {
    return _mm_and_si128(words, _mm_set1_epi32(0xFFFF));
}

inline bool AnyWordAbove(Vector words, s32 limit) {
    return _mm_movemask_epi8(_mm_cmpgt_epi16(words, _mm_set1_epi16(static_cast<s16>(limit)))) != 0;
}

inline s32 SumOfDoublewords(Vector values) {
    values = _mm_add_epi32(values, _mm_shuffle_epi32(values, 0xEE));
    return _mm_cvtsi128_si32(_mm_add_epi32(values, _mm_shuffle_epi32(values, 0x55)));
}

}  // namespace
}  // namespace orv::simd
