// Deblocks a macroblock with SSSE3.
#include "h264dec/source/x86/deblock_mb_simd.h"

namespace orv::h264dec {

void H264DecDeblockMB_ssse3(H264DecSliceContext& context) {
    DeblockMb(context);
}

}  // namespace orv::h264dec
