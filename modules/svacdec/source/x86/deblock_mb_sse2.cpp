// deblock_mb_simd.h, compiled for SSE2.
#include "svacdec/source/x86/deblock_mb_simd.h"

namespace orv::svacdec {

void SVACDecDeblockMB_sse2(SVACDecSliceContext& context) {
    DeblockMb(context);
}

}  // namespace orv::svacdec
