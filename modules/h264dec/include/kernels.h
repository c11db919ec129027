// The table through which the decoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; H264DecGlobalInit replaces slots by the fastest form that the processor runs. Every form gives the same
// result.
//
// Strides are bytes from line to line. Predictions are written into the picture, and residuals are added to them there.
#pragma once

#include "common/picture/copy_picture.h"
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

using AddResidualKernel = void(const s16* coeff, u8* dst, ptrdiff_t stride);
using IntraPredKernel = void(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner);
using PixAvgKernel = void(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                          s32 height);
using McLumaKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height);
using McChromaKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, H264DecMv mv, s32 height);
using McChromaUVKernel = void(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                              ptrdiff_t srcStride, H264DecMv mv, s32 height);
using MbAdvanceKernel = void(H264DecSliceContext& context);
using DecodeMbKernel = u32(H264DecSliceContext& context);
using MbKernel = void(H264DecSliceContext& context);

struct H264DecKernelTable {
    // pred0 = Clip1(((w0 * pred0 + w1 * pred1 + 2^(shift - 1)) >> shift) + offset); shift = log2 denominator + 1
    void (*H264DecWeightedBiPred)(u8* pred0, ptrdiff_t stride0, const u8* pred1, ptrdiff_t stride1, s32 rows,
                                  s32 columns, s32 w0, s32 w1, s32 offset, s32 shift);
    // dst = Clip1(((dst * weight + 2^(d - 1)) >> d) + offset), without rounding for d = 0
    void (*H264DecWeightedPred)(u8* dst, ptrdiff_t stride, s32 columns, s32 rows, s32 weight, s32 offset,
                                s32 log2Denominator);
    // Copies a picture into the host's buffer
    CopyPicture420Kernel* H264DecCopyPicture420;
    // dst = Clip1(dst + inverse 8x8 transform)
    AddResidualKernel* H264DecAddiDCT8x8;
    // CABAC: moves to the next macroblock; parses one macroblock, returns 0 or an error code
    MbAdvanceKernel* H264DecCabacMBAdvance;
    DecodeMbKernel* H264DecCabacDecodeMB;
    // dst = (a + b + 1) >> 1 over 2, 4, 8 or 16 columns; dst may be a
    PixAvgKernel* H264DecPixAvg2x2;
    PixAvgKernel* H264DecPixAvg4x4;
    PixAvgKernel* H264DecPixAvg8x8;
    PixAvgKernel* H264DecPixAvg16x16;
    // Half-sample lines: output line r lies between source lines r and r + 1
    void (*H264DecInterpTwoLine16x16)(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride);
    // Intra prediction, modes as in H264DecIntraModes; 8 chroma or 16 luma samples above and to the left
    IntraPredKernel* H264DecIntraPredChroma;
    IntraPredKernel* H264DecIntraPred16x16;
    // Keeps the unfiltered edge samples of the current macroblock for the intra prediction of later ones
    void (*H264DecSaveMBNeighbour)(H264DecSliceContext& context, s32 nextMbType);
    // dst = Clip1(dst + inverse 4x4 transform)
    AddResidualKernel* H264DecAddiDCT4x4;
    // Four 4x4 transforms of an 8x8 area
    AddResidualKernel* H264DecAddiDCT4x4Quad;
    // Deblocks the current macroblock
    MbKernel* H264DecDeblockMB;
    // 8x8 luma prediction with filtered neighbours; 16 samples above, 8 to the left. flags: 8 the corner exists,
    // 4 the samples above right exist
    void (*H264DecIntraPred8x8)(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner,
                                s32 flags);
    // 4x4 luma prediction; 8 samples above, 4 to the left
    IntraPredKernel* H264DecIntraPred4x4;
    // Chroma motion compensation of 4 or 8 columns; the low three bits of the vector count, src stands at its
    // whole-sample position
    McChromaUVKernel* H264DecMcChromaUV4x4;
    McChromaUVKernel* H264DecMcChromaUV8x8;
    // Luma motion compensation of 4, 8 or 16 columns; the low two bits of the vector count
    McLumaKernel* H264DecMcLuma4x4;
    McLumaKernel* H264DecMcLuma8x8;
    McLumaKernel* H264DecMcLuma16x16;
    // CAVLC: moves to the next macroblock
    MbAdvanceKernel* H264DecCavlcMBAdvance;
    // Boundary strengths and edge quantisers of the macroblock just parsed, in B slices and in the others
    MbKernel* H264DecGetStrengthB;
    MbKernel* H264DecGetStrengthP;
    // CAVLC: parses one macroblock, returns 0 or an error code
    DecodeMbKernel* H264DecCavlcDecodeMB;

    // Only tests read these.
    McChromaKernel *H264DecMcChroma4x4, *H264DecMcChroma8x8;
    // Inverse Hadamard and scaling of the Intra 16x16 DC values
    void (*H264DecLumaDCIHadamard4x4)(s16* dc, s32 scale, s32 qpDiv6);
};

extern H264DecKernelTable H264DecDspTable;

// Selects the kernels, once for the process; every Open calls it.
void H264DecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
H264DecKernelTable H264DecKernelsFor(u32 features);

}  // namespace orv::h264dec
