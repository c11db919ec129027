// The kernels of motion search and prediction that the encoders' tables share. Nothing needs to be aligned.
#pragma once

#include "common/base/types.h"

namespace orv::mpegenc {

using SadKernel = u32(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride);
// The sums one sample to the left, up, to the right and down.
using Sad4PointKernel = void(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad);
using DeviationKernel = u32(const u8* src, ptrdiff_t stride);
// Means of neighbours to the right (H), below (V) or both (C); a rounding of 1 rounds halves down.
using AverageKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding);

SadKernel MP4SAD16x16_c, MP4SAD16x16_sse2;
Sad4PointKernel MP4SAD16_4Point_c, MP4SAD16_4Point_sse2;
DeviationKernel MP4Deviation16x16_c, MP4Deviation16x16_sse2;
AverageKernel PixAvgH17x16_c, PixAvgH17x16_sse2, PixAvgV16x17_c, PixAvgV16x17_sse2;
AverageKernel PixAvgH9x8_c, PixAvgH9x8_sse2, PixAvgV8x9_c, PixAvgV8x9_sse2;
AverageKernel PixAvgH8x8_c, PixAvgH8x8_sse2, PixAvgV8x8_c, PixAvgV8x8_sse2, PixAvgC8x8_c, PixAvgC8x8_sse2;

}  // namespace orv::mpegenc
