// From samples to quantised coefficients: the encoder's pixel work.
#pragma once

#include "common/base/types.h"

namespace orv::jpegenc {

// Quantisers of a component, in raster order, and what the rounded division by them takes in 16-bit steps:
// (|coefficient| * scale + round) * reciprocal >> 20.
struct JpegQuantizer {
    alignas(16) u16 scale[64];
    alignas(16) u16 round[64];
    alignas(16) u16 reciprocal[64];
    u8 values[64];

    void Set(s32 position, s32 value);
};

// Transforms and quantises 8x8 samples. The levels are written in raster order; bit i of the answer is set when
// levels[i] is not 0.
using JpegEncBlockKernel = u64 (*)(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels);

extern JpegEncBlockKernel JpegEncBlockFunc;

u64 JpegEncBlock_c(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels);
u64 JpegEncBlock_sse2(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels);

// The first and the last step of the portable kernel.
void JpegEncLoadBlock_c(s16* block, const u8* samples, ptrdiff_t stride);
u64 JpegEncQuantize(s16* block, const JpegQuantizer& quantizer);

// The kernel for a processor with these VidCpuFlags.
JpegEncBlockKernel JpegEncKernelFor(u32 features);

// Selects the kernel for this processor, once for the process.
void JpegEncGlobalInit();

}  // namespace orv::jpegenc
