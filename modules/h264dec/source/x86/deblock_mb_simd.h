// Deblocking of a macroblock for files with SSE2 or SSSE3 instructions.
#pragma once

#include "common/h264/macroblock_filter_simd.h"
#include "h264dec/include/deblocking_edges.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {
namespace {

inline void DeblockMb(const H264DecSliceContext& context) {
    if (!h264::HasStrengths(context.ptMBInfo->au8BsVer, context.ptMBInfo->au8BsHor)) return;
    const h264::MacroblockEdges edges = EdgesOf(context);
    const H264DecReconState& recon = context.tRecon;
    h264::FilterMacroblockLumaSimd(recon.pu8MbY, context.tPic.l32YStride, edges);
    if (context.tPic.l32DeblockChroma)
        h264::FilterMacroblockChromaSimd(recon.pu8MbU, recon.pu8MbV, context.tPic.l32UVStride, edges);
}

}  // namespace
}  // namespace orv::h264dec
