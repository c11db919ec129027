// Repairs the combs of interlaced pictures with SSE2.
#include "common/interlace/comb_repair.h"
#include "common/simd/vectors.h"
#include "imagelib/include/img_deinterlace_kernels.h"

namespace orv {

// What remains of a line after whole pieces of 8 pixels stays as it is.
void ImgDeinterlaceCombRepair_sse2(const DecFieldPlane& plane) {
    const auto sum = [](const u8* a, const u8* b, s32) {
        return _mm_cvtsi128_si32(_mm_sad_epu8(simd::Load8(a), simd::Load8(b)));
    };
    RepairCombing(plane.outTop, plane.outStride / 2, plane.width & ~7, plane.height / 2 - 1, sum,
                  [](const CombSums& sums) { return sums.toAbove + sums.toBelow > sums.aboveToBelow + sums.toNext; });
}

}  // namespace orv
