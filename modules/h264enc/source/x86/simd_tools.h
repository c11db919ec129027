// What the vector kernels share. Every kernel is written once and compiled for SSE2 and for SSSE3.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/pixels/sad_simd.h"
#include "h264enc/include/kernel_parts.h"

namespace orv::h264enc {
namespace {

using simd::Load16;
using simd::Load4;
using simd::Load8;
using simd::LoadAligned16;
using simd::Store16;
using simd::Store8;
using simd::Vector;

// Eight 16-bit numbers with arithmetic operators.
using Words = s16 __attribute__((vector_size(16)));

inline Words AsWords(Vector v) {
    return reinterpret_cast<Words>(v);
}
inline Vector AsVector(Words w) {
    return reinterpret_cast<Vector>(w);
}

inline Vector Magnitudes(Vector words) {
#ifdef __SSSE3__
    return _mm_abs_epi16(words);
#else
    return _mm_max_epi16(words, _mm_sub_epi16(_mm_setzero_si128(), words));
#endif
}

inline bool AllZero(Vector v) {
    return _mm_movemask_epi8(_mm_cmpeq_epi8(v, _mm_setzero_si128())) == 0xFFFF;
}

inline s32 SumOf32(Vector v) {
    v = _mm_add_epi32(v, _mm_shuffle_epi32(v, 0x4E));
    return _mm_cvtsi128_si32(_mm_add_epi32(v, _mm_shuffle_epi32(v, 0xB1)));
}

inline s32 Total(Vector sads) {
    return static_cast<s32>(simd::SadTotal(sads));
}

}  // namespace
}  // namespace orv::h264enc
