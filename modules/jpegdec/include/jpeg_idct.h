// The decoder's inverse transform.
#pragma once

#include "common/base/types.h"

namespace orv::jpegdec {

// The transform gives differences from middle grey.
constexpr u8 JpegDecClampSample(s32 difference) {
    return ClipU8(difference + 128);
}

// Turns a block of coefficients into 8x8 samples at dst. The block is in raster order, may be changed, and
// holds only zeros behind the coding position last.
using JpegDecIdctKernel = void (*)(s16* block, s32 last, u8* dst, ptrdiff_t stride);

extern JpegDecIdctKernel JpegDecIdctFunc;

void JpegDecIdct_c(s16* block, s32 last, u8* dst, ptrdiff_t stride);
void JpegDecIdct_sse2(s16* block, s32 last, u8* dst, ptrdiff_t stride);

// The kernel for a processor with these VidCpuFlags.
JpegDecIdctKernel JpegDecKernelFor(u32 features);

// Selects the kernel for this processor, once for the process.
void JpegDecGlobalInit();

}  // namespace orv::jpegdec
