#include "common/interlace/comb_repair.h"
#include "common/simd/vectors.h"
#include "runtime/source/c/dec_color_convert_bgr.h"

namespace orv {

void DecI420ToBGR24_sse2(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    ConvertToBgr24<BgrFactors{74, 129, 25, 52, 102, 6}>(picture, packed, packedStride);
}

void DecCombRepairPlane_sse2(u8* plane, ptrdiff_t stride, s32 width, s32 height) {
    const auto sum = [](const u8* a, const u8* b, s32 count) {
        if (count < 8) return SumDifferences(a, b, count);
        return _mm_cvtsi128_si32(_mm_sad_epu8(simd::Load8(a), simd::Load8(b)));
    };
    RepairCombing(plane, stride, width, height / 2 - 2, sum, [](const CombSums& sums) {
        return std::min(sums.toAbove, sums.toBelow) >= sums.aboveToBelow &&
               (sums.toAbove + sums.toBelow) >> 1 >= (sums.aboveToBelow + sums.toNext) >> 1;
    });
}

}  // namespace orv
