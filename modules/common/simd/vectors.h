// Loads, stores and small tools of 16-byte vectors, for files with SSE2 or later instructions.
#pragma once

#include <emmintrin.h>

#include <cstring>

#include "common/base/types.h"

namespace orv::simd {
namespace {

using Vector = __m128i;

inline Vector Load16(const void* p) {
    return _mm_loadu_si128(static_cast<const __m128i*>(p));
}
// From tables of our own, whose alignment lets the load be part of another instruction.
inline Vector LoadAligned16(const void* p) {
    return _mm_load_si128(static_cast<const __m128i*>(p));
}
inline Vector Load8(const void* p) {
    return _mm_loadl_epi64(static_cast<const __m128i*>(p));
}
inline Vector Load4(const void* p) {
    s32 value;
    std::memcpy(&value, p, sizeof(value));
    return _mm_cvtsi32_si128(value);
}
inline void Store16(void* p, Vector v) {
    _mm_storeu_si128(static_cast<__m128i*>(p), v);
}
inline void Store8(void* p, Vector v) {
    _mm_storel_epi64(static_cast<__m128i*>(p), v);
}
inline void Store4(void* p, Vector v) {
    const s32 value = _mm_cvtsi128_si32(v);
    std::memcpy(p, &value, sizeof(value));
}
inline void StoreHigh8(void* p, Vector v) {
    double high;
    _mm_storeh_pd(&high, _mm_castsi128_pd(v));
    std::memcpy(p, &high, sizeof(high));
}

// Rows of 16, 8 or 4 bytes.
template <s32 kWidth>
Vector LoadRow(const void* p) {
    if constexpr (kWidth == 16)
        return Load16(p);
    else if constexpr (kWidth == 8)
        return Load8(p);
    else
        return Load4(p);
}
template <s32 kWidth>
void StoreRow(void* p, Vector v) {
    if constexpr (kWidth == 16)
        Store16(p, v);
    else if constexpr (kWidth == 8)
        Store8(p, v);
    else
        Store4(p, v);
}

// The low and high eight bytes as 16-bit words.
inline Vector LowWords(Vector bytes) {
    return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}
inline Vector HighWords(Vector bytes) {
    return _mm_unpackhi_epi8(bytes, _mm_setzero_si128());
}

inline Vector Bytes(s32 value) {
    return _mm_set1_epi8(static_cast<s8>(value));
}

// |a - b| of unsigned bytes.
inline Vector Difference(Vector a, Vector b) {
    return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}

// The bits of yes where the mask is set, else those of no.
inline Vector Choose(Vector mask, Vector yes, Vector no) {
    return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

}  // namespace
}  // namespace orv::simd
