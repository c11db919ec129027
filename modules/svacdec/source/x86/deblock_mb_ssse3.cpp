// deblock_mb_simd.h, compiled for SSSE3.
#include "svacdec/source/x86/deblock_mb_simd.h"

namespace orv::svacdec {

void SVACDecDeblockMB_ssse3(SVACDecSliceContext& context) {
    DeblockMb(context);
}

}  // namespace orv::svacdec
