// The kernels of the deblocking filter behind the decoder, in plain C++.
#include <cstdlib>

#include "mpeg4dec/include/kernel_forms.h"

namespace orv::mpeg4dec {
namespace {

void Transpose(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 size) {
    for (s32 y = 0; y < size; ++y)
        for (s32 x = 0; x < size; ++x)
            dst[y * dstStride + x] = src[x * srcStride + y];
}

}  // namespace

void Mp4DecDeblockHorEdge_c(u8* row0, ptrdiff_t stride, s32 qp) {
    for (s32 x = 0; x < 8; ++x) {
        // Taken once per column, before the loop, because depth 0 overwrites both samples it comes
        // from.
        const s32 step = row0[x] - row0[x - stride];
        // With a qp of 4 a step of 7 is smoothed and one of 8 stays as a real edge; a qp of 0
        // changes nothing.
        if (std::abs(step) >= 2 * qp) continue;
        // The shares halve with distance from the edge: a step of 8 moves the three samples on
        // each side by 4, 2 and 1, so 100 and 108 beside the edge both become 104.
        for (s32 depth = 0; depth < 3; ++depth) {
            u8 &above = row0[x - (depth + 1) * stride], &below = row0[x + depth * stride];
            above = ClipU8(above + (step >> (depth + 1)));
            below = ClipU8(below - (step >> (depth + 1)));
        }
    }
}

void Mp4DecTranspose16x16_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    Transpose(dst, dstStride, src, srcStride, 16);
}

void Mp4DecTranspose8x8_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    Transpose(dst, dstStride, src, srcStride, 8);
}

}  // namespace orv::mpeg4dec
