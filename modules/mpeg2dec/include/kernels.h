// The table through which the decoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; Mpeg2DecGlobalInit puts in the SSE2 forms, which give the same results.
#pragma once

#include <array>

#include "common/mpeg/half_sample.h"

namespace orv::mpeg2dec {

using PredictionKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height);
using PredictionKernels = std::array<PredictionKernel*, 4>;  // by mpeg::HalfSample

struct Mpeg2DecKernelTable {
    // By whether the prediction is averaged with that in dst, and by whether it is 8 columns wide rather than 16
    PredictionKernels Mpeg2DecFormComponentPrediction[2][2];
    // dst = Clip(block + (add ? dst : 128))
    void (*Mpeg2DecAddBlock)(u8* dst, const s16* block, ptrdiff_t stride, bool add);
    // In place. `places` has every bit that is set in the raster position of a coded coefficient; beside these there
    // may be the 1 that mismatch control puts last.
    void (*Mpeg2DecIdct8x8)(s16* block, u32 places);
};

extern Mpeg2DecKernelTable Mpeg2DecDspTable;

// Selects the kernels, once for the process; every Open calls it.
void Mpeg2DecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
Mpeg2DecKernelTable Mpeg2DecKernelsFor(u32 features);

void Mpeg2DecInitSSE2Functions(Mpeg2DecKernelTable& table);

// Intra DC values count from here.
constexpr s32 kIntraZero = 128;

}  // namespace orv::mpeg2dec
