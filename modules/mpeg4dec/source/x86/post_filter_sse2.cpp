#include "common/simd/vectors.h"
#include "mpeg4dec/include/kernel_forms.h"

namespace orv::mpeg4dec {
namespace {

using namespace simd;

// Interleaves the first half of the rows with the second, byte by byte. That rotates the bits of every byte's index by
// one, so as many rounds as the row number has bits exchange rows and columns.
template <s32 kRows>
[[gnu::always_inline]] inline void Interleave(Vector (&rows)[kRows]) {
    Vector mixed[kRows];
    for (s32 i = 0; i < kRows / 2; ++i) {
        mixed[2 * i] = _mm_unpacklo_epi8(rows[i], rows[i + kRows / 2]);
        mixed[2 * i + 1] = _mm_unpackhi_epi8(rows[i], rows[i + kRows / 2]);
    }
    for (s32 i = 0; i < kRows; ++i)
        rows[i] = mixed[i];
}

}  // namespace

void Mp4DecDeblockHorEdge_sse2(u8* row0, ptrdiff_t stride, s32 qp) {
    const Vector step = _mm_sub_epi16(LowWords(Load8(row0)), LowWords(Load8(row0 - stride)));
    const Vector size = _mm_max_epi16(step, _mm_sub_epi16(_mm_setzero_si128(), step));
    Vector change = _mm_and_si128(step, _mm_cmplt_epi16(size, _mm_set1_epi16(static_cast<s16>(2 * qp))));
    for (s32 depth = 0; depth < 3; ++depth) {
        u8 *above = row0 - (depth + 1) * stride, *below = row0 + depth * stride;
        change = _mm_srai_epi16(change, 1);
        const Vector both = _mm_packus_epi16(_mm_add_epi16(LowWords(Load8(above)), change),
                                             _mm_sub_epi16(LowWords(Load8(below)), change));
        Store8(above, both);
        StoreHigh8(below, both);
    }
}

void Mp4DecTranspose16x16_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    Vector rows[16];
    for (s32 y = 0; y < 16; ++y)
        rows[y] = Load16(src + y * srcStride);
#pragma GCC unroll 4
    for (s32 round = 0; round < 4; ++round)
        Interleave(rows);
    for (s32 y = 0; y < 16; ++y)
        Store16(dst + y * dstStride, rows[y]);
}

void Mp4DecTranspose8x8_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    Vector pairs[4];  // the loads make the first round
    for (s32 i = 0; i < 4; ++i)
        pairs[i] = _mm_unpacklo_epi8(Load8(src + i * srcStride), Load8(src + (i + 4) * srcStride));
    Interleave(pairs);
    Interleave(pairs);
    for (s32 i = 0; i < 4; ++i) {
        Store8(dst + 2 * i * dstStride, pairs[i]);
        StoreHigh8(dst + (2 * i + 1) * dstStride, pairs[i]);
    }
}

}  // namespace orv::mpeg4dec
