// All forms of the kernels in H264DecDspTable.
#pragma once

#include <type_traits>

#include "h264dec/include/kernels.h"

namespace orv::h264dec {

using WeightedBiPredKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecWeightedBiPred)>;
using WeightedPredKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecWeightedPred)>;
using TwoLineKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecInterpTwoLine16x16)>;
using LumaDcKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecLumaDCIHadamard4x4)>;
using SaveNeighbourKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecSaveMBNeighbour)>;
using IntraPred8x8Kernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecIntraPred8x8)>;

WeightedBiPredKernel H264DecWeightedBiPred_c, H264DecWeightedBiPred_sse2;
WeightedPredKernel H264DecWeightedPred_c, H264DecWeightedPred_sse2;
AddResidualKernel H264DecAddiDCT8x8_c, H264DecAddiDCT8x8_sse2;
PixAvgKernel H264DecPixAvg2x2_c;
PixAvgKernel H264DecPixAvg4x4_c, H264DecPixAvg4x4_sse2;
PixAvgKernel H264DecPixAvg8x8_c, H264DecPixAvg8x8_sse2;
PixAvgKernel H264DecPixAvg16x16_c, H264DecPixAvg16x16_sse2;
TwoLineKernel H264DecInterpTwoLine16x16_c, H264DecInterpTwoLine16x16_sse2;
IntraPredKernel H264DecIntraPredChroma_c, H264DecIntraPredChroma_sse2, H264DecIntraPredChroma_ssse3;
IntraPredKernel H264DecIntraPred16x16_c, H264DecIntraPred16x16_sse2, H264DecIntraPred16x16_ssse3;
LumaDcKernel H264DecLumaDCIHadamard4x4_c;
SaveNeighbourKernel H264DecSaveMBNeighbour_c, H264DecSaveMBNeighbour_sse2;
AddResidualKernel H264DecAddiDCT4x4_c, H264DecAddiDCT4x4_sse2;
AddResidualKernel H264DecAddiDCT4x4Quad_c, H264DecAddiDCT4x4Quad_sse2;
MbKernel H264DecDeblockMB_c, H264DecDeblockMB_sse2, H264DecDeblockMB_ssse3;
IntraPred8x8Kernel H264DecIntraPred8x8_c, H264DecIntraPred8x8_sse2, H264DecIntraPred8x8_ssse3;
IntraPredKernel H264DecIntraPred4x4_c, H264DecIntraPred4x4_sse2, H264DecIntraPred4x4_ssse3;
McChromaKernel H264DecMcChroma4x4_c, H264DecMcChroma4x4_sse2, H264DecMcChroma4x4_ssse3;
McChromaKernel H264DecMcChroma8x8_c, H264DecMcChroma8x8_sse2, H264DecMcChroma8x8_ssse3;
McChromaUVKernel H264DecMcChromaUV4x4_c, H264DecMcChromaUV4x4_sse2, H264DecMcChromaUV4x4_ssse3;
McChromaUVKernel H264DecMcChromaUV8x8_c, H264DecMcChromaUV8x8_sse2, H264DecMcChromaUV8x8_ssse3;
McLumaKernel H264DecMcLuma4x4_c, H264DecMcLuma4x4_sse2, H264DecMcLuma4x4_ssse3;
McLumaKernel H264DecMcLuma8x8_c, H264DecMcLuma8x8_sse2, H264DecMcLuma8x8_ssse3;
McLumaKernel H264DecMcLuma16x16_c, H264DecMcLuma16x16_sse2, H264DecMcLuma16x16_ssse3;
MbKernel H264DecGetStrength_c, H264DecGetStrengthB_sse2, H264DecGetStrengthP_sse2;

}  // namespace orv::h264dec
