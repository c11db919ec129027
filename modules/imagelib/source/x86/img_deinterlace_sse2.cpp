#include <emmintrin.h>

#include "common/interlace/comb_repair.h"
#include "imagelib/include/img_deinterlace_kernels.h"

namespace orv {

// What remains of a line after whole pieces of 8 pixels stays as it is.
void ImgDeinterlaceCombRepair_sse2(const DecFieldPlane& plane) {
    const auto load = [](const u8* p) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)); };
    const auto sum = [=](const u8* a, const u8* b, s32) { return _mm_cvtsi128_si32(_mm_sad_epu8(load(a), load(b))); };
    RepairCombing(plane.outTop, plane.outStride / 2, plane.width & ~7, plane.height / 2 - 1, sum,
                  [](const CombSums& sums) { return sums.toAbove + sums.toBelow > sums.aboveToBelow + sums.toNext; });
}

}  // namespace orv
