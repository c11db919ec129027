// Turns rows into columns, for files with SSE2 or later instructions.
#pragma once

#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

// Eight rows of eight 16-bit words
inline void Transpose8x8(Vector (&m)[8]) {
    Vector a[8];
    for (s32 step = 0; step < 3; ++step) {
        for (s32 i = 0; i < 4; ++i) {
            a[2 * i] = _mm_unpacklo_epi16(m[i], m[i + 4]);
            a[2 * i + 1] = _mm_unpackhi_epi16(m[i], m[i + 4]);
        }
        for (s32 i = 0; i < 8; ++i)
            m[i] = a[i];
    }
}

// One of the three steps of a transposition: the bytes of vectors i and i + 4 in turn.
[[gnu::always_inline]] inline void InterleaveBytes(const Vector (&from)[8], Vector (&to)[8]) {
    for (s32 i = 0; i < 4; ++i) {
        to[2 * i] = _mm_unpacklo_epi8(from[i], from[i + 4]);
        to[2 * i + 1] = _mm_unpackhi_epi8(from[i], from[i + 4]);
    }
}

// Sixteen rows of eight bytes become eight rows of sixteen.
inline void TransposeIn(const u8* const (&rows)[2], ptrdiff_t stride, Vector (&columns)[8]) {
    Vector a[8], b[8];  // rows i and i + 8 side by side, then interleaved step by step
    for (s32 i = 0; i < 8; ++i)
        a[i] = _mm_unpacklo_epi8(Load8(rows[0] + i * stride), Load8(rows[1] + i * stride));
    InterleaveBytes(a, b);
    InterleaveBytes(b, a);
    InterleaveBytes(a, columns);
}

inline void TransposeOut(const Vector (&columns)[8], u8* const (&rows)[2], ptrdiff_t stride) {
    Vector a[8], b[8];
    InterleaveBytes(columns, a);
    InterleaveBytes(a, b);
    InterleaveBytes(b, a);
    for (s32 i = 0; i < 4; ++i) {
        Store8(rows[0] + 2 * i * stride, a[i]);
        StoreHigh8(rows[0] + (2 * i + 1) * stride, a[i]);
        Store8(rows[1] + 2 * i * stride, a[i + 4]);
        StoreHigh8(rows[1] + (2 * i + 1) * stride, a[i + 4]);
    }
}

// Eight rows of eight bytes; columns 2i and 2i + 1 are the halves of pairs[i].
inline void TransposeBytes8x8(const u8* rows, ptrdiff_t stride, Vector (&pairs)[4]) {
    for (s32 i = 0; i < 4; ++i)
        pairs[i] = _mm_unpacklo_epi8(Load8(rows + i * stride), Load8(rows + (i + 4) * stride));
    for (s32 step = 0; step < 2; ++step) {
        const Vector a = pairs[0], b = pairs[1];
        pairs[0] = _mm_unpacklo_epi8(a, pairs[2]);
        pairs[1] = _mm_unpackhi_epi8(a, pairs[2]);
        pairs[2] = _mm_unpacklo_epi8(b, pairs[3]);
        pairs[3] = _mm_unpackhi_epi8(b, pairs[3]);
    }
}

}  // namespace
}  // namespace orv::simd
