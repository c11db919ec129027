#include <algorithm>

#include "common/interlace/comb_repair.h"
#include "imagelib/include/img_deinterlace_kernels.h"

namespace orv {

void ImgDeinterlaceCombRepair_c(const DecFieldPlane& plane) {
    constexpr s32 kMargin = 16;
    RepairCombing(plane.outTop, plane.outStride / 2, plane.width, plane.height / 2 - 2, SumDifferences,
                  [](const CombSums& sums) {
                      return std::min(sums.toNext, sums.aboveToBelow) < std::min(sums.toAbove, sums.toBelow) &&
                             (sums.toNext + sums.aboveToBelow) >> 1 < ((sums.toAbove + sums.toBelow) >> 1) - kMargin;
                  });
}

}  // namespace orv
