// All forms of the kernels in SVACDecDspTable.
#pragma once

#include "svacdec/include/kernels.h"

namespace orv::svacdec {

DequantKernel SVACDecDequant8x8_c, SVACDecDequant8x8_sse4;
DequantKernel SVACDecDequant4x4_c, SVACDecDequant4x4_sse4;
AddResidualKernel SVACDecAddiDCT8x8_c, SVACDecAddiDCT8x8_sse2;
AddResidualKernel SVACDecAddiDCT4x4_c, SVACDecAddiDCT4x4_sse2;
WeightedBiPredKernel SVACDecWeightedBiPred_c;
WeightedPredKernel SVACDecWeightedPred_c, SVACDecWeightedPred_sse2;
PixAvgKernel SVACDecPixAvg2x2_c, SVACDecPixAvg4x4_c, SVACDecPixAvg8x8_c, SVACDecPixAvg16x16_c;
TwoLineKernel SVACDecInterpTwoLine16x16_c;
IntraPred4Kernel SVACDecIntraPred4x4_c, SVACDecIntraPred4x4_sse2;
IntraPred8Kernel SVACDecIntraPred8x8_c, SVACDecIntraPred8x8_sse2;
IntraPred8Kernel SVACDecIntraPredChroma_c, SVACDecIntraPredChroma_sse2;
McKernel SVACDecMcChroma4x4_c, SVACDecMcChroma8x8_c, SVACDecMcChroma8x8_sse2, SVACDecMcChroma8x8_ssse3;
McUVKernel SVACDecMcChromaUV4x4_c, SVACDecMcChromaUV4x4_sse2, SVACDecMcChromaUV4x4_ssse3;
McUVKernel SVACDecMcChromaUV8x8_c, SVACDecMcChromaUV8x8_sse2, SVACDecMcChromaUV8x8_ssse3;
McKernel SVACDecMcLuma8x8_c, SVACDecMcLuma8x8_sse2, SVACDecMcLuma8x8_ssse3;
McKernel SVACDecMcLuma16x16_c, SVACDecMcLuma16x16_sse2, SVACDecMcLuma16x16_ssse3;
MbKernel SVACDecDeblockMB_c, SVACDecDeblockMB_sse2, SVACDecDeblockMB_ssse3;
MbKernel SVACDecGetStrength_c, SVACDecGetStrength_sse2;
MbKernel SVACDecSaveMBNeighbour_c, SVACDecExtendBorderRow_c, SVACDecNextMBAddrRoi_c, SVACDecNextMBAddr_c;
DecodeMbKernel SVACDecDecodeMB_c;

// These two fit no slot: they take squares of 2, 4, 8 or 16 alone, with weights and offset of 16 bits, and round only
// up to a shift of 8. The first goes by its columns.
WeightedBiPredKernel SVACDecWeightedBiPred_sse2;
void SVACDecWeightedPredSquare_sse2(u8* dst, ptrdiff_t stride, s32 size, s32 weight, s32 offset, s32 shift);

}  // namespace orv::svacdec
