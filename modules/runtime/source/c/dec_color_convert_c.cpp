// Only tests reach this file.
// Conversion of decoded pictures to BGR, and the repair of combs, in plain C++.
#include "common/interlace/comb_repair.h"
#include "runtime/source/c/dec_color_convert_bgr.h"

namespace orv {

void DecI420ToBGR24_c(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    ConvertToBgr<BgrFactors{9535, 16531, 3203, 6660, 13074, 13}>(picture, packed, packedStride);
}

void DecCombRepair8_c(u8* plane, ptrdiff_t stride, s32 width, s32 height) {
    RepairCombing(plane, stride, width, height / 2 - 2, SumDifferences, ClearlyCombed);
}

}  // namespace orv
