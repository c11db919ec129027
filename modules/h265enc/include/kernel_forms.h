// The forms of the kernels that are this encoder's own; kernels.h tells what they do.
#pragma once

#include "h265enc/include/kernels.h"

namespace orv::h265enc {

HadamardKernel H265EncCalcHADs8x8_c, CalcHADs8x8_x86;
HadamardKernel H265EncCalcHADs4x4_c, CalcHADs4x4_sse;
SadKernel CalcSad_c, CalcSad_x86;
SquaredErrorKernel H265EncGetSSE_c, GetSSE_sse2;

SaveKernel H265EncSaveBuf_c, H265EncSaveBuf_sse2;
FillKernel H265EncSetMvValue_c, H265EncSetMvValue_sse2;

ResidualKernel H265EncGetResi_c, GetResi_sse2;
ForwardKernel FastForwardDst_c, FastForwardDst_sse2;
ForwardKernel PartialButterfly4_c, PartialButterfly4_sse2;
ForwardKernel PartialButterfly8_c, PartialButterfly8_sse2;
ForwardKernel PartialButterfly16_c, PartialButterfly16_sse2;
ForwardKernel PartialButterfly32_c, PartialButterfly32_sse2;
QuantKernel Quant_c, Quant_sse2;

PlaneKernel<u8, u8> H265EncFrameFilterYMC_c, H265EncFrameFilterYMC_sse3;
PlaneKernel<s16, u8> H265EncFrameFilterYHor_c, H265EncFrameFilterYHor_sse3;
PlaneKernel<u8, s16> H265EncFrameFilterYVer_c, H265EncFrameFilterYVer_sse2;
PlaneKernel<u8, s16> H265EncFrameFilterCopyVer_c, H265EncFrameFilterCopyVer_sse2;

SevenAnglesKernel H265EncPredIntraAngs16_c;

SaoBlockStatsKernel H265EncCalcSAOStatsBlock_c, CalcSAOStatsBlock_x86;
SaoCtuStatsKernel H265EncCalcSaoStatsCUOrg_c, CalcSaoStatsCUOrg_x86;

// Each stores the kernels of its level.
void H265EncInitSSEFunctions(H265EncKernelTable& table);
void H265EncInitSSE2Functions(H265EncKernelTable& table);
void H265EncInitSSSE3Functions(H265EncKernelTable& table);
void H265EncInitSSE4Functions(H265EncKernelTable& table);

// The portable quantiser: writes all levels and returns the sum of their magnitudes.
u32 Quant(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser);

}  // namespace orv::h265enc
