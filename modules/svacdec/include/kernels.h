// The table through which the decoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; SVACDecGlobalInit replaces slots by the fastest form that the processor runs. Every form gives the same
// result.
//
// Strides are bytes from line to line. Predictions are written into the picture, and residuals are added to them there.
// Coefficients stand in raster order, aligned to 16 bytes.
#pragma once

#include "common/picture/copy_picture.h"
#include "svacdec/include/slice_context.h"

namespace orv::svacdec {

using DequantKernel = void(s32* coeff, s32 qp, bool chroma);
using AddResidualKernel = void(const s32* coeff, u8* dst, ptrdiff_t stride);
using WeightedBiPredKernel = void(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32 rows,
                                  s32 columns, s32 w0, s32 w1, s32 offset, s32 shift);
using WeightedPredKernel = void(u8* dst, ptrdiff_t stride, s32 width, s32 height, u8 weight, s8 offset);
using PixAvgKernel = void(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride);
using TwoLineKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride);
using IntraPred4Kernel = void(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb4& around);
using IntraPred8Kernel = void(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb8& around);
using McKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv);
using McUVKernel = void(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV, ptrdiff_t srcStride,
                        SVACDecMv mv);
using MbKernel = void(SVACDecSliceContext& context);
using DecodeMbKernel = u32(SVACDecSliceContext& context);

struct SVACDecKernelTable {
    // Levels become coefficients, in 32 bits that wrap around; qp is that of luma
    DequantKernel* SVACDecDequant8x8;
    DequantKernel* SVACDecDequant4x4;
    // dst = Clip(((dst * weight + 16) >> 5) + offset) over 4, 8 or 16 columns
    WeightedPredKernel* SVACDecWeightedPred;
    // Copies a picture into the host's buffer
    CopyPicture420Kernel* SVACDecCopyPicture420;
    // dst = Clip(dst + inverse 8x8 transform)
    AddResidualKernel* SVACDecAddiDCT8x8;
    // One plane, with a SVACDecChromaMode; in all intra prediction unknown modes write nothing
    IntraPred8Kernel* SVACDecIntraPredChroma;
    // Keeps the unfiltered edge samples of the current macroblock for the intra prediction of later ones
    MbKernel* SVACDecSaveMBNeighbour;
    // dst = Clip(dst + inverse 4x4 transform)
    AddResidualKernel* SVACDecAddiDCT4x4;
    // Deblocks the current macroblock; an outer edge has strength 3 in all its parts or in none
    MbKernel* SVACDecDeblockMB;
    // With a SVACDecLumaMode
    IntraPred8Kernel* SVACDecIntraPred8x8;
    IntraPred4Kernel* SVACDecIntraPred4x4;
    // The borders of the lines that the current macroblock row makes final
    MbKernel* SVACDecExtendBorderRow;
    // Chroma motion compensation; the low three bits of the vector count, src stands at its whole-sample position
    McUVKernel* SVACDecMcChromaUV4x4;
    McUVKernel* SVACDecMcChromaUV8x8;
    // Luma motion compensation; the low two bits count. Two samples before the block and three lines or eight columns
    // behind it must be readable
    McKernel* SVACDecMcLuma8x8;
    McKernel* SVACDecMcLuma16x16;
    // Move to the next macroblock of the slice, in pictures with and without regions
    MbKernel* SVACDecNextMBAddrRoi;
    MbKernel* SVACDecNextMBAddr;
    // Boundary strengths and edge quantisers of the macroblock just parsed
    MbKernel* SVACDecGetStrength;
    // Parses one macroblock, returns 0 or an error code
    DecodeMbKernel* SVACDecDecodeMB;

    // Only tests read these.
    WeightedBiPredKernel* SVACDecWeightedBiPred;  // Clip(((w0 * dst + w1 * other + 2^(shift - 1)) >> shift) + offset)
    PixAvgKernel *SVACDecPixAvg2x2, *SVACDecPixAvg4x4, *SVACDecPixAvg8x8, *SVACDecPixAvg16x16;  // (a + b + 1) >> 1
    TwoLineKernel* SVACDecInterpTwoLine16x16;  // output line r lies between source lines r and r + 1
    McKernel *SVACDecMcChroma4x4, *SVACDecMcChroma8x8;
};

extern SVACDecKernelTable SVACDecDspTable;

// Selects the kernels, once for the process; every Open calls it.
void SVACDecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
SVACDecKernelTable SVACDecKernelsFor(u32 features);

}  // namespace orv::svacdec
