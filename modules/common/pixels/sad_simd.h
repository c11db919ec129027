// The sums of sad.h with SSE2, for blocks 16, 8 or 4 samples wide. Nothing needs to be aligned.
#pragma once

#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

// As many rows as fill a vector.
template <s32 kWidth>
[[gnu::always_inline]] inline Vector LoadRows(const u8* p, ptrdiff_t stride) {
    if constexpr (kWidth == 16)
        return Load16(p);
    else if constexpr (kWidth == 8)
        return _mm_unpacklo_epi64(Load8(p), Load8(p + stride));
    else
        return _mm_unpacklo_epi64(_mm_unpacklo_epi32(Load4(p), Load4(p + stride)),
                                  _mm_unpacklo_epi32(Load4(p + 2 * stride), Load4(p + 3 * stride)));
}

// Adds the differences of 16 samples to the two running sums of a vector; SadTotal joins these.
inline Vector AddSad(Vector sums, Vector a, Vector b) {
    return _mm_add_epi32(sums, _mm_sad_epu8(a, b));
}
inline u32 SadTotal(Vector sums) {
    return static_cast<u32>(_mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0xEE))));
}
inline void StoreSadTotals(s32* sad, const Vector (&sums)[4]) {
    const Vector first = _mm_or_si128(sums[0], _mm_slli_epi64(sums[1], 32));
    const Vector second = _mm_or_si128(sums[2], _mm_slli_epi64(sums[3], 32));
    Store16(sad, _mm_add_epi32(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second)));
}

template <s32 kWidth, s32 kHeight>
u32 Sad(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    constexpr s32 kRows = 16 / kWidth;
    Vector sums = _mm_setzero_si128();
    for (s32 y = 0; y < kHeight; y += kRows, cur += kRows * curStride, ref += kRows * refStride)
        sums = AddSad(sums, LoadRows<kWidth>(cur, curStride), LoadRows<kWidth>(ref, refStride));
    return SadTotal(sums);
}

template <s32 kWidth, s32 kHeight>
void SadAround(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    constexpr s32 kRows = 16 / kWidth;
    Vector sums[4] = {};
#pragma GCC unroll 2  // more, and the compiler keeps every partial sum on the stack
    for (s32 y = 0; y < kHeight; y += kRows, cur += kRows * curStride, ref += kRows * refStride) {
        const Vector rows = LoadRows<kWidth>(cur, curStride);
        sums[0] = AddSad(sums[0], LoadRows<kWidth>(ref - 1, refStride), rows);
        sums[1] = AddSad(sums[1], LoadRows<kWidth>(ref - refStride, refStride), rows);
        sums[2] = AddSad(sums[2], LoadRows<kWidth>(ref + 1, refStride), rows);
        sums[3] = AddSad(sums[3], LoadRows<kWidth>(ref + refStride, refStride), rows);
    }
    StoreSadTotals(sad, sums);
}

inline u32 Deviation16x16(const u8* src, ptrdiff_t stride) {
    const auto distanceFrom = [&](Vector flat) {
        Vector sums = _mm_setzero_si128();
        for (s32 y = 0; y < 16; ++y)
            sums = AddSad(sums, Load16(src + y * stride), flat);
        return SadTotal(sums);
    };
    return distanceFrom(Bytes(static_cast<s32>(distanceFrom(_mm_setzero_si128()) >> 8)));
}

}  // namespace
}  // namespace orv::simd
