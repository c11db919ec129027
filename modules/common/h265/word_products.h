// Sums of products of 16-bit words in 32 bits, for files with SSE2 or later instructions.
#pragma once

#include "common/simd/vectors.h"

namespace orv::h265 {
namespace {

using namespace simd;

// Two factors, four times over.
inline Vector FactorPair(s32 first, s32 second) {
    return _mm_set1_epi32(static_cast<s32>(static_cast<u32>(second) << 16 | (static_cast<u32>(first) & 0xFFFF)));
}

// Eight lanes of 32 bits: sums, or pairs of words that wait for their factors.
struct Wide {
    Vector low = _mm_setzero_si128(), high = _mm_setzero_si128();

    static Wide Pairs(Vector first, Vector second) {
        return {_mm_unpacklo_epi16(first, second), _mm_unpackhi_epi16(first, second)};
    }
    Wide Times(Vector factors) const { return {_mm_madd_epi16(low, factors), _mm_madd_epi16(high, factors)}; }
    Wide operator+(const Wide& other) const { return {_mm_add_epi32(low, other.low), _mm_add_epi32(high, other.high)}; }
    Wide operator-(const Wide& other) const { return {_mm_sub_epi32(low, other.low), _mm_sub_epi32(high, other.high)}; }

    static Wide Half(s32 shift) { return {_mm_set1_epi32(1 << (shift - 1)), _mm_set1_epi32(1 << (shift - 1))}; }
    Vector Shifted(s32 shift) const { return _mm_packs_epi32(_mm_srai_epi32(low, shift), _mm_srai_epi32(high, shift)); }
    Vector Rounded(s32 shift) const { return (*this + Half(shift)).Shifted(shift); }
};

}  // namespace
}  // namespace orv::h265
