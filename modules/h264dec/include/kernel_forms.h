// All forms of the kernels in H264DecDspTable.
#pragma once

#include <type_traits>

#include "h264dec/include/kernels.h"

namespace orv::h264dec {

using WeightedBiPredKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecWeightedBiPred)>;
using WeightedPredKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecWeightedPred)>;
using CopyPictureKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecCopyPicture420)>;
using TwoLineKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecInterpTwoLine16x16)>;
using LumaDcKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecLumaDCIHadamard4x4)>;
using SaveNeighbourKernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecSaveMBNeighbour)>;
using IntraPred8x8Kernel = std::remove_pointer_t<decltype(H264DecKernelTable::H264DecIntraPred8x8)>;

WeightedBiPredKernel H264DecWeightedBiPred_c;
WeightedPredKernel H264DecWeightedPred_c;
CopyPictureKernel H264DecCopyPicture420_c;
AddResidualKernel H264DecAddiDCT8x8_c;
PixAvgKernel H264DecPixAvg2x2_c, H264DecPixAvg4x4_c, H264DecPixAvg8x8_c, H264DecPixAvg16x16_c;
TwoLineKernel H264DecInterpTwoLine16x16_c;
IntraPredKernel H264DecIntraPredChroma_c, H264DecIntraPred16x16_c;
LumaDcKernel H264DecLumaDCIHadamard4x4_c;
SaveNeighbourKernel H264DecSaveMBNeighbour_c;
AddResidualKernel H264DecAddiDCT4x4_c, H264DecAddiDCT4x4Quad_c;
MbKernel H264DecDeblockMB_c, H264DecDeblockMB_sse2, H264DecDeblockMB_ssse3;
IntraPred8x8Kernel H264DecIntraPred8x8_c;
IntraPredKernel H264DecIntraPred4x4_c;
McChromaKernel H264DecMcChroma4x4_c, H264DecMcChroma8x8_c;
McChromaUVKernel H264DecMcChromaUV4x4_c, H264DecMcChromaUV8x8_c;
McLumaKernel H264DecMcLuma4x4_c, H264DecMcLuma8x8_c, H264DecMcLuma16x16_c;
McLumaKernel H264DecMcLuma4x4_sse2, H264DecMcLuma8x8_sse2, H264DecMcLuma16x16_sse2;
McLumaKernel H264DecMcLuma4x4_ssse3, H264DecMcLuma8x8_ssse3, H264DecMcLuma16x16_ssse3;
MbKernel H264DecGetStrength_c;

}  // namespace orv::h264dec
