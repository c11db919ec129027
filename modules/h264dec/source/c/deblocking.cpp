// Portable deblocking of a macroblock.
#include "common/h264/edge_filters.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

void H264DecDeblockMB_c(H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecReconState& recon = context.tRecon;
    const auto limits = [&](s32 qp) {
        return h264::EdgeThresholds(qp, context.tSlice.s8FilterOffsetA, context.tSlice.s8FilterOffsetB);
    };

    const ptrdiff_t lumaStride = context.tPic.l32YStride;
    for (s32 edge = 0; edge < 4; ++edge)
        h264::FilterEdge<true>(recon.pu8MbY + 4 * edge, 1, lumaStride, mb.au8BsVer + 4 * edge,
                               limits(edge ? mb.u8QpY : mb.u8QpAvgLeft));
    for (s32 edge = 0; edge < 4; ++edge)
        h264::FilterEdge<true>(recon.pu8MbY + 4 * edge * lumaStride, lumaStride, 1, mb.au8BsHor + 4 * edge,
                               limits(edge ? mb.u8QpY : mb.u8QpAvgTop));
    if (!context.tPic.u8DeblockChroma) return;

    const ptrdiff_t stride = context.tPic.l32UVStride;
    const auto filterPlane = [&](u8* plane, s32 qp, s32 qpLeft, s32 qpTop) {
        h264::FilterEdge<false>(plane, 1, stride, mb.au8BsVer, limits(qpLeft));
        h264::FilterEdge<false>(plane + 4, 1, stride, mb.au8BsVer + 8, limits(qp));
        h264::FilterEdge<false>(plane, stride, 1, mb.au8BsHor, limits(qpTop));
        h264::FilterEdge<false>(plane + 4 * stride, stride, 1, mb.au8BsHor + 8, limits(qp));
    };
    filterPlane(recon.pu8MbU, mb.u8QpCb, mb.u8QpcAvgLeftCb, mb.u8QpcAvgTopCb);
    filterPlane(recon.pu8MbV, mb.u8QpCr, mb.u8QpcAvgLeftCr, mb.u8QpcAvgTopCr);
}

}  // namespace orv::h264dec
