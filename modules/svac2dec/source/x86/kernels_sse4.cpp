// Sample adaptive offset, compiled for SSE4.1.
#include "common/h265/sao_block_simd.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {

void SVAC2DecSaoOnBlock_sse4(const h265::SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* dst,
                             ptrdiff_t dstStride, s32 width, s32 height) {
    h265::SaoBlockSimd(sao, src, srcStride, dst, dstStride, width, height);
}

}  // namespace orv::svac2dec
