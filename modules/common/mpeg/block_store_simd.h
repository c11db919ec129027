// The SSE2 forms of block_store.h, also for a block that a transform has left in registers.
#pragma once

#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

// Always inlined, so that the eight rows can stay in registers between loading and storing.
[[gnu::always_inline]] inline void LoadBlock(const s16* block, Vector (&rows)[8]) {
#pragma GCC unroll 8
    for (s32 y = 0; y < 8; ++y)
        rows[y] = Load16(block + 8 * y);
}

[[gnu::always_inline]] inline void PutRows(u8* dst, ptrdiff_t stride, const Vector (&rows)[8]) {
#pragma GCC unroll 4
    for (s32 y = 0; y < 8; y += 2) {
        // Packing clamps each sum to 0 to 255, so -5 becomes 0 and 300 becomes 255. Row y lands in
        // the low half, row y + 1 in the high half.
        const Vector samples = _mm_packus_epi16(rows[y], rows[y + 1]);
        Store8(dst + y * stride, samples);
        StoreHigh8(dst + (y + 1) * stride, samples);
    }
}

// The prediction may be dst.
[[gnu::always_inline]] inline void AddRows(u8* dst, ptrdiff_t stride, const u8* prediction, ptrdiff_t predictionStride,
                                           const Vector (&rows)[8]) {
    // Collects all eight sums before the first store, which is what lets prediction and dst be the
    // same memory.
    Vector sums[8];
#pragma GCC unroll 8
    for (s32 y = 0; y < 8; ++y)
        sums[y] = _mm_adds_epi16(rows[y], LowWords(Load8(prediction + y * predictionStride)));
    PutRows(dst, stride, sums);
}

inline void Mp4DecPutBlock8x8_sse2(u8* dst, const s16* block, ptrdiff_t stride) {
    Vector rows[8];
    LoadBlock(block, rows);
    PutRows(dst, stride, rows);
}

// Adds the block to what dst holds, by passing dst as its own prediction.
inline void Mp4DecAddBlock8x8_sse2(u8* dst, const s16* block, ptrdiff_t stride) {
    Vector rows[8];
    LoadBlock(block, rows);
    AddRows(dst, stride, dst, stride, rows);
}

}  // namespace
}  // namespace orv::simd
