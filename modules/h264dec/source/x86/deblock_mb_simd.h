// Deblocking of a macroblock for files with SSE2 or SSSE3 instructions.
#pragma once

#include "common/h264/macroblock_filter_simd.h"
#include "h264dec/include/deblocking_edges.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {
namespace {

[[gnu::flatten]] inline void DeblockMb(const H264DecSliceContext& context) {
    const h264::MacroblockEdges edges = EdgesOf(context);
    const H264DecReconState& recon = context.tRecon;
    const H264DecPictureState& picture = context.tPic;
    // The planes take turns, so that the stores of one direction have settled before the other one loads.
    h264::FilterLumaVertical(recon.pu8MbY, picture.l32YStride, edges);
    if (picture.l32DeblockChroma) h264::FilterChromaVertical(recon.pu8MbU, recon.pu8MbV, picture.l32UVStride, edges);
    h264::FilterLumaHorizontal(recon.pu8MbY, picture.l32YStride, edges);
    if (picture.l32DeblockChroma) h264::FilterChromaHorizontal(recon.pu8MbU, recon.pu8MbV, picture.l32UVStride, edges);
}

}  // namespace
}  // namespace orv::h264dec
