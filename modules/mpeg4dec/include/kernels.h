// The table through which the decoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; Mp4DecGlobalInit puts in the SSE2 forms. They give the same results but for the inverse DCT: the portable
// one is Chen and Wang's, the other that of AP-922, and their samples may differ by 1.
#pragma once

#include "common/mpeg/decoded_frame.h"
#include "common/mpeg/half_sample.h"

namespace orv::mpeg4dec {

using Mp4DecMbContext = mpeg::MacroblockPlace;

using mpeg::PixAvgKernel;
using TransposeKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride);
using QpelKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rows, s32 rounding);
using BlockStoreKernel = void(u8* dst, const s16* block, ptrdiff_t stride);

struct Mp4DecKernelTable {
    // Smooths 8 columns across the edge above row0, three samples deep, where the step is less than 2 * qp
    void (*Mp4DecDeblockHorEdge)(u8* row0, ptrdiff_t stride, s32 qp);
    TransposeKernel *Mp4DecTranspose16x16, *Mp4DecTranspose8x8;
    // One direction of quarter-sample prediction, 8 or 16 wide, at 1/4, 1/2 or 3/4. The vertical ones make
    // as many rows as columns.
    QpelKernel *Mp4DecQpelV8Q3, *Mp4DecQpelV16Q3, *Mp4DecQpelV8Q2, *Mp4DecQpelV16Q2, *Mp4DecQpelV8Q1, *Mp4DecQpelV16Q1;
    QpelKernel *Mp4DecQpelH8Q3, *Mp4DecQpelH16Q3, *Mp4DecQpelH8Q1, *Mp4DecQpelH16Q1, *Mp4DecQpelH8Q2, *Mp4DecQpelH16Q2;
    // Half-sample prediction in the centre, vertically and horizontally
    PixAvgKernel *Mp4DecPixAvgC8x4, *Mp4DecPixAvgV8x4, *Mp4DecPixAvgH8x4;
    PixAvgKernel *Mp4DecPixAvgC8x8, *Mp4DecPixAvgV8x8, *Mp4DecPixAvgH8x8;
    PixAvgKernel *Mp4DecPixAvgC16x16, *Mp4DecPixAvgV16x16, *Mp4DecPixAvgH16x16;
    BlockStoreKernel* Mp4DecPutBlock8x8;
    // Prediction at whole samples
    PixAvgKernel *Mp4DecCopyBlock8x4, *Mp4DecCopyBlock8x8, *Mp4DecCopyBlock16x16;
    // Inverse quantisation with matrices; the scale is twice the quantiser
    void (*Mp4DecIQuantNonIntra8x8)(s16* dst, const s16* src, const u16* matrix, s32 scale);
    void (*Mp4DecIQuantIntra8x8)(s16* dst, const s16* src, const u16* matrix, s32 scale, s32 dcScaler);
    // Inverse quantisation as in H.263
    void (*Mp4DecH263DequantIntra)(s16* dst, const s16* src, s32 qp, s32 dcScaler);
    // Transforms the coded blocks of a macroblock, which lie one behind the other, and adds them to its prediction; may
    // spoil the coefficients
    void (*Mp4DecAddiDCTMB)(const mpeg::BlockPlaces& places, s16* blocks, u32 cbp);
    // In place
    void (*Mp4DecIDCT8x8)(s16* block);

    // Only tests read these.
    BlockStoreKernel* Mp4DecAddBlock8x8;
    void (*Mp4DecH263DequantInter)(s16* dst, const s16* src, s32 qp);
    void (*Mp4DecAddiDCT8x8Stride)(s16* block, u8* dst, ptrdiff_t stride);  // Mp4DecAddiDCTMB for one block
};

extern Mp4DecKernelTable Mp4DecDspTable;

// Selects the kernels, once for the process; every Open calls it.
void Mp4DecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
Mp4DecKernelTable Mp4DecKernelsFor(u32 features);

}  // namespace orv::mpeg4dec
