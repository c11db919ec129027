// Deblocks a macroblock with SSE2.
#include "h264dec/source/x86/deblock_mb_simd.h"

namespace orv::h264dec {

void H264DecDeblockMB_sse2(H264DecSliceContext& context) {
    DeblockMb(context);
}

}  // namespace orv::h264dec
