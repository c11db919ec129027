// Repairs the combs of interlaced pictures, in plain C++.
#include "common/interlace/comb_repair.h"
#include "imagelib/include/img_deinterlace_kernels.h"

namespace orv {

void ImgDeinterlaceCombRepair_c(const DecFieldPlane& plane) {
    RepairCombing(plane.outTop, plane.outStride / 2, plane.width, plane.height / 2 - 2, SumDifferences, ClearlyCombed);
}

}  // namespace orv
