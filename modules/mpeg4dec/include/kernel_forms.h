// What the files of kernels offer to the table.
#pragma once

#include "common/mpeg/syntax_reader.h"
#include "mpeg4dec/include/kernels.h"

namespace orv::mpeg4dec {

void Mp4DecDeblockHorEdge_c(u8* row0, ptrdiff_t stride, s32 qp);
void Mp4DecDeblockHorEdge_sse2(u8* row0, ptrdiff_t stride, s32 qp);
TransposeKernel Mp4DecTranspose16x16_c, Mp4DecTranspose8x8_c, Mp4DecTranspose16x16_sse2, Mp4DecTranspose8x8_sse2;

// Exist for sizes 8 and 16 and for 1 to 3 quarters.
template <s32 kSize, s32 kQuarters>
void Mp4DecQpelH_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rows, s32 rounding);
template <s32 kSize, s32 kQuarters>
void Mp4DecQpelV_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rows, s32 rounding);

// Mp4DecIDCT8x8 for blocks that lie one behind the other. Only tests call it.
void MP4DecIDCT8x8Multi_sse2(s16* blocks, s32 count);

void Mp4DecInitSSE2Functions(Mp4DecKernelTable& table);

// Mp4DecAddiDCTMB from a form of Mp4DecAddiDCT8x8Stride.
template <auto kAddBlock>
void Mp4DecAddiDCTMB(const mpeg::BlockPlaces& places, s16* blocks, u32 cbp) {
    for (; cbp; blocks += 64) {
        const s32 block = mpeg::TakeCodedBlock(cbp);
        kAddBlock(blocks, places.samples[block], places.Stride(block));
    }
}

}  // namespace orv::mpeg4dec
