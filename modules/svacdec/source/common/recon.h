// Turns parsed macroblocks into samples. Unless said otherwise, these work on the context's current macroblock.
#pragma once

#include "svacdec/include/kernels.h"

namespace orv::svacdec {

// Prediction, residual and deblocking. The first also finishes rows while the picture has no gap.
void SVACDecReconMB(SVACDecSliceContext& context);
void SVACDecReconMBRoi(SVACDecSliceContext& context);

// Prediction and residual.
void SVACDecReconIntra4x4(SVACDecSliceContext& context);
void SVACDecReconIntra8x8(SVACDecSliceContext& context);
void SVACDecReconInter16x16(SVACDecSliceContext& context);
void SVACDecReconInter8x8(SVACDecSliceContext& context);

// Fills the square at sample (x, y) from the same place of the first reference, or with grey when there is none.
void SVACDecCopyBlock(const SVACDecSliceContext& context, s32 x, s32 y, s32 size);

// Returns when the first `lines` lines of all references are final.
void SVACDecWaitRefRows(const SVACDecSliceContext& context, s32 lines);

// Gives the lines up to `end` their borders; tells the pictures that wait for them.
void SVACDecExtendPictureBorder(SVACDecSliceContext& context, s32 end);
void SVACDecPublishRowProgress(const SVACDecSliceContext& context);

// Adds the residual of a coded 8x8 block and moves on to the levels of the next.
inline void AddResidual8x8(s32*& levels, s32 qp, bool chroma, u8* dst, ptrdiff_t stride) {
    SVACDecDspTable.SVACDecDequant8x8(levels, qp, chroma);
    SVACDecDspTable.SVACDecAddiDCT8x8(levels, dst, stride);
    levels += 64;
}

inline void AddChromaResidual(const SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    s32* levels = mb.l32ChromaCoeff;
    if (mb.u8Cbp & kCbpCb) AddResidual8x8(levels, mb.u8Qp, true, context.pu8MbU, context.tCurPic.l32UVStride);
    if (mb.u8Cbp & kCbpCr) AddResidual8x8(levels, mb.u8Qp, true, context.pu8MbV, context.tCurPic.l32UVStride);
}

}  // namespace orv::svacdec
