// The kernels of the deblocking filter behind the decoder, with SSE2.
#include "common/simd/transpose.h"
#include "mpeg4dec/include/kernel_forms.h"

namespace orv::mpeg4dec {

using namespace simd;

// Smooths a horizontal edge eight samples wide, and transposes blocks of samples. The filter
// measures the step between the rows on either side of the edge once, then moves three rows above
// and three below towards each other by shrinking parts of it.
void Mp4DecDeblockHorEdge_sse2(u8* row0, ptrdiff_t stride, s32 qp) {
    const Vector step = _mm_sub_epi16(LowWords(Load8(row0)), LowWords(Load8(row0 - stride)));
    const Vector size = _mm_max_epi16(step, _mm_sub_epi16(_mm_setzero_si128(), step));
    // Columns whose step is 2 * qp or more get a change of 0 and stay as they are: with qp 5, a
    // step of 9 is filtered and one of 10 is not.
    Vector change = _mm_and_si128(step, _mm_cmplt_epi16(size, _mm_set1_epi16(static_cast<s16>(2 * qp))));
    for (s32 depth = 0; depth < 3; ++depth) {
        u8 *above = row0 - (depth + 1) * stride, *below = row0 + depth * stride;
        // Halving comes before use, so a step of 8 moves the rows by 4, 2 and 1 going outwards.
        change = _mm_srai_epi16(change, 1);
        const Vector both = _mm_packus_epi16(_mm_add_epi16(LowWords(Load8(above)), change),
                                             _mm_sub_epi16(LowWords(Load8(below)), change));
        Store8(above, both);
        StoreHigh8(below, both);
    }
}

void Mp4DecTranspose16x16_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    // The quarter at column x and row y lands at row x and column y. This cannot work in place, as
    // one off-diagonal quarter would be overwritten before it is read.
    for (const s32 x : {0, 8})
        for (const s32 y : {0, 8})
            Mp4DecTranspose8x8_sse2(dst + x * dstStride + y, dstStride, src + y * srcStride + x, srcStride);
}

void Mp4DecTranspose8x8_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    Vector pairs[4];
    TransposeBytes8x8(src, srcStride, pairs);
    for (s32 i = 0; i < 4; ++i) {
        Store8(dst + 2 * i * dstStride, pairs[i]);
        StoreHigh8(dst + (2 * i + 1) * dstStride, pairs[i]);
    }
}

}  // namespace orv::mpeg4dec
