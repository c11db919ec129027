// The steps of H264DecReconMB.
#pragma once

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// Predict the macroblock into the picture. Intra 4x4 and 8x8 also add the luma residual, because each block is
// predicted from the one before.
void H264DecReconIntra4x4(H264DecSliceContext& context);
void H264DecReconIntra8x8(H264DecSliceContext& context);
void H264DecReconIntra16x16(H264DecSliceContext& context);
u32 H264DecReconInter(H264DecSliceContext& context);  // 0 or an error code

// Fetches a macroblock's share of the cache lines to the right of its samples: scattered lines defeat the processor's
// own guesses. Always inlined, or the compiler takes the call for one without effect.
[[gnu::always_inline]] inline void PrefetchAhead(const u8* y, const u8* u, const u8* v, ptrdiff_t strideY,
                                                 ptrdiff_t strideUV, u32 mbX) {
    constexpr s32 kLine = 64;  // bytes: four macroblocks of luma, eight of chroma
    const u8* const luma = y + ptrdiff_t{4} * static_cast<s32>(mbX % 4) * strideY + kLine;
    for (s32 i = 0; i < 4; ++i)
        __builtin_prefetch(luma + i * strideY);
    const ptrdiff_t chroma = static_cast<s32>(mbX % 8) * strideUV + kLine;
    __builtin_prefetch(u + chroma);
    __builtin_prefetch(v + chroma);
}

// Prolongs the edge samples of the lines that are final after macroblock row `mbRow` into the borders, and the rows of
// the validity map.
void H264DecExtendMBBorder(const H264DecPictureState& picture, s32 mbRow);

}  // namespace orv::h264dec
