// Only tests reach this file.
// Brings the picture of a lower spatial layer into the pool.
#include "common/base/copy_plane.h"
#include "svac2dec/include/dpb.h"

namespace orv::svac2dec {

bool SVAC2DecCopyInterLayerPicture(SVAC2DecDpb& dpb, const SVAC2DecSPS& sps, const SVAC2DecPPS& pps,
                                   const SVAC2DecPicPlanes& lower) {
    const SVAC2DecDpbFrame& frame = dpb.atFrame[kInterLayerFrame];
    const SVAC2DecPicPlanes& planes = frame.tPlanes;
    if (!sps.u8SpatialSvc || !pps.u8Inter || !frame.pu8Memory) return false;
    if (planes.l32Width != lower.l32Width || planes.l32Height != lower.l32Height) return false;
    for (s32 plane = 0; plane < kPlanes; ++plane)
        CopyPlane(lower.apu8Plane[plane], lower.aStride[plane], planes.apu8Plane[plane], planes.aStride[plane],
                  planes.Width(plane), planes.Height(plane));
    return true;
}

}  // namespace orv::svac2dec
