// The encoder's kernels. The SSE2 transforms are those of AP-922, so their results differ a little from the portable
// ones; all other forms give equal results.
#pragma once

#include "common/bits/bit_writer.h"
#include "common/mpegenc/frames.h"
#include "common/mpegenc/pixel_kernels.h"

namespace orv::h263enc {

using namespace mpegenc;

constexpr s32 kDcStep = 8, kLargestLevel = 127;

using DctKernel = void(s16* block);  // in place
// The coefficients of cur - pred. A form may answer false and leave them out when all lie below `smallestCoded`.
using SubDctKernel = bool(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride, s32 smallestCoded);
using AddIdctKernel = void(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride);
// Whether a level other than an intra DC is left; an inter block without any need not be stored.
using QuantKernel = bool(s16* levels, const s16* block, s32 qp);
using DequantIntraKernel = void(s16* block, const s16* levels, s32 qp, s32 dcScaler);
using DequantInterKernel = void(s16* block, const s16* levels, s32 qp);
using BlockWriter = void(BitWriter& writer, const s16* levels);

struct H263EncKernels {
    SubDctKernel* H263SubDCT8x8Stride;
    AddIdctKernel* H263AddiDCT8x8Stride;
    QuantKernel* H263QuantIntra;
    QuantKernel* H263QuantInter;
    DequantIntraKernel* H263DequantIntra;
    DequantInterKernel* H263DequantInter;
    SadKernel* H263SAD16;
    DeviationKernel* H263Deviation16x16;
    AverageKernel* H263PixAvgH8x8;
    AverageKernel* H263PixAvgH17x16;
    AverageKernel* H263PixAvgV8x8;
    AverageKernel* H263PixAvgV16x17;
    AverageKernel* H263PixAvgC8x8;
    BlockWriter* H263CodeCoeffInter;
    BlockWriter* CodeCoeffIntra;
    Sad4PointKernel* H263SAD16_4Point;

    // Only tests read these.
    DctKernel *H263DCT8x8, *H263IDCT8x8;
    AverageKernel *H263PixAvgH9x8, *H263PixAvgV8x9;
};

extern H263EncKernels H263EncDspTable;

H263EncKernels H263EncKernelsFor(u32 cpuFlags);
// Selects the kernels, once for the process.
void H263EncGlobalInit();

SubDctKernel H263SubDCT8x8Stride_c, H263SubDCT8x8Stride_sse2;
AddIdctKernel H263AddiDCT8x8Stride_c, H263AddiDCT8x8Stride_sse2;
QuantKernel H263QuantIntra_c, H263QuantIntra_sse2, H263QuantInter_c, H263QuantInter_sse2;
DequantIntraKernel H263DequantIntra_c, H263DequantIntra_sse2;
DequantInterKernel H263DequantInter_c, H263DequantInter_sse2;
BlockWriter H263CodeCoeffInter_c, H263CodeCoeffInter_sse2, CodeCoeffIntra_c, CodeCoeffIntra_sse2;

// The stream has no code for 0 or 255.
constexpr s16 IntraDcLevel(s32 dc) {
    return static_cast<s16>(Clip3(1, 254, (dc + kDcStep / 2) / kDcStep));
}

}  // namespace orv::h263enc
