// The forms of intra_prediction.h that beat the compiler's: the transposition for files with SSE2 or later
// instructions, the angular modes for SSSE3.
#pragma once

#include "common/h265/intra_prediction.h"
#include "common/pixels/sad_simd.h"
#include "common/simd/transpose.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::h265 {
namespace {

using namespace simd;

inline void TransposeBlockSimd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 size) {
    if (size == 4) {
        Vector rows = LoadRows<4>(src, srcStride);
        for (s32 step = 0; step < 2; ++step)
            rows = _mm_unpacklo_epi8(rows, _mm_srli_si128(rows, 8));
        for (s32 y = 0; y < 4; ++y, rows = _mm_srli_si128(rows, 4))
            Store4(dst + y * dstStride, rows);
        return;
    }
    for (s32 y = 0; y < size; y += 8)
        for (s32 x = 0; x < size; x += 8) {
            Vector pairs[4];
            TransposeBytes8x8(src + x * srcStride + y, srcStride, pairs);
            for (s32 i = 0; i < 4; ++i) {
                Store8(dst + (y + 2 * i) * dstStride + x, pairs[i]);
                StoreHigh8(dst + (y + 2 * i + 1) * dstStride + x, pairs[i]);
            }
        }
}

#ifdef __SSSE3__

template <s32 kSize>
[[gnu::always_inline]] inline void AngularRowSimd(u8* row, const u8* samples, s32 fraction) {
    constexpr s32 kWidth = kSize < 16 ? kSize : 16;
    const Vector weights = _mm_set1_epi16(static_cast<s16>(fraction << 8 | (32 - fraction)));
    const auto blend = [&](Vector pairs) {
        return _mm_mulhrs_epi16(_mm_maddubs_epi16(pairs, weights), _mm_set1_epi16(0x8000 >> 5));
    };
    for (s32 x = 0; x < kSize; x += kWidth) {
        const Vector near = LoadRow<kWidth>(samples + x), far = LoadRow<kWidth>(samples + x + 1);
        const Vector low = blend(_mm_unpacklo_epi8(near, far));
        StoreRow<kWidth>(row + x, _mm_packus_epi16(low, kWidth == 16 ? blend(_mm_unpackhi_epi8(near, far)) : low));
    }
}

inline void IntraAngularSimd(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size, s32 mode,
                             bool edgeFilter) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        AngularRows<1 << kLog2Size>(
            dst, stride, references, mode, edgeFilter,
            [](u8* row, const u8* samples, s32 fraction) { AngularRowSimd<1 << kLog2Size>(row, samples, fraction); });
    });
}

#endif

}  // namespace
}  // namespace orv::h265
