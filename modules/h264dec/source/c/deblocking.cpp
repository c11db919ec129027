// Portable deblocking of a macroblock.
#include "common/h264/edge_filters.h"
#include "h264dec/include/deblocking_edges.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Deblocks the current macroblock in place, at the plane pointers held in the reconstruction
// state. Luma and chroma share one set of edges; chroma is left alone when l32DeblockChroma is 0.
void H264DecDeblockMB_c(H264DecSliceContext& context) {
    const h264::MacroblockEdges edges = EdgesOf(context);
    const H264DecReconState& recon = context.tRecon;
    h264::FilterMacroblockLuma(recon.pu8MbY, context.tPic.l32YStride, edges);
    if (context.tPic.l32DeblockChroma)
        h264::FilterMacroblockChroma(recon.pu8MbU, recon.pu8MbV, context.tPic.l32UVStride, edges);
}

}  // namespace orv::h264dec
