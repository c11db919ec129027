// The portable form of every kernel, and the plain routines that no table holds.
#pragma once

#include "h264enc/include/kernels.h"

namespace orv::h264enc {

// Declares the portable kernels by naming a function type from kernels.h and then the functions
// that have it, so one line can settle the signature of a group. They run from costs and search
// through interpolation, transforms, quantising and scans to intra prediction and deblocking. A
// definition has to repeat the parameter types exactly: with others it compiles as an overload,
// and the declared kernel has no body at link time.
CostKernel H264SAD4x4_c, SAD8x8_c, SAD16x16_c;
// The Satd kernels halve a sum over 4x4 transforms, the last one quarters a sum over 8x8
// transforms, so their costs are not on one scale: a constant difference of 1 over 16x16 samples
// gives 128 and 64.
CostKernel PixelSatd_4x4_c, PixelSatd_8x8_c, PixelSatd_16x16_c, H264EncSa8d_16x16_c;
AreaCostKernel PixelSatd_c;
PairCostKernel H264SADUV8x8_c;
DeviationKernel Deviation16x16_c;
AverageKernel PixAvg8x8_c, PixAvg16x16_c;
MedianKernel H264EncGetMedian_c;
CostKernel H264SAD16x16Interleave_c;  // twice the SAD of the even rows
CostKernel H264EncSa8d_8x8_c;         // not scaled
CostKernel PixelSatd16x16DC_c;        // with a second transform of the DC coefficients, as in Intra 16x16

PointsKernel SAD16_4Point_c;
ThreePointKernel SAD16_3Point_c;
SquareKernel H264SquareSAD8Point_c;
HalfPointsKernel H264HalfSAD4Point_c;
QuarterPointsKernel H264QuarterSAD4Point_c;
AverageSadKernel H264PixelAverageSAD16x16_c;
AverageStoreSadKernel PixAvgSad16x16_c;

HalfBlockKernel Intp6TapHalfPel16x16H_c, Intp6TapHalfPel16x16V_c, Intp6TapHalfPel16x16C_c;
HalfBlockKernel Intp6TapHalfPel8x8H_c, Intp6TapHalfPel8x8V_c, Intp6TapHalfPel8x8C_c;
HalfPlanesKernel Intp6TapHalfPelALL18x18HV_c, Intp6TapHalfPelALL18x18_c, Intp2TapHalfPelALL18x18_c;
CentrePlaneKernel Intp6TapHalfPelALL18x18CFinal_c;
void Intp6TapHalfPelALL16x16_c(const u8* src, u8* h, u8* v, u8* c, ptrdiff_t stride);
ChromaKernel McUVEighthPix4x4_c, McUVEighthPix4x8_c, McUVEighthPix8x4_c, McUVEighthPix8x8_c;
ChromaPairKernel H264EncChromaUVMC8x8_c;

ForwardKernel H264SubDCT4x4_c, H264SubDCT8x8_c, H264SubDCT16x16_c, H264EncSUB8x8DCT8_c;
InverseKernel H264AddiDCT4x4_c, H264AddiDCT8x8_c, H264AddiDCT16x16_c, H264EncAddiDCT8x8I8_c, H264AddDC8x8_c;
HadamardKernel IHadamard4x4_c, Hadamard4x4_c, Hadamard2x2_c;
ChromaDcKernel Hadamard2x2UV_c;

// Both have the same type, so the compiler does not notice when one is passed where the other is
// meant.
Quant4x4Kernel H264Quant4x4_c, H264Quant8x8_c;
Quant4x4Kernel H264DCQuant2x2_c, H264DCQuant4x4_c;  // levels end at kMaxDcLevel
Quant8x8Kernel H264Quant8x8I8_c;
Dequant4x4Kernel H264Dequant4x4_c, H264Dequant8x8_c;
Dequant4x4Kernel H264DCDequant2x2_c, H264DCDequant4x4_c;  // behind the inverse Hadamard transform
Dequant8x8Kernel H264Dequant8x8I8_c;

ScanKernel ScanZigzag2x2_c, ScanZigzag4x4_c, ScanZigzag4x4Field_c, ScanZigzag8x8_c, ScanZigzag8x8Field_c;
ScanKernel ScanZigzag8x8DCT8_c, ScanZigzag8x8FieldDCT8_c;
CountKernel ArrayNonZeroCount4_c, ArrayNonZeroCount16_c;
LevelCostKernel H264CoeffCost_c;
AreaLevelsKernel GetResidualCoeffMulti_c;
RunLevelKernel GetResidualCoeff16_c;
ChromaRunLevelKernel GetResidualCoeffUV_c;

OneSideKernel H264IntraPredict16x16Vert_c, H264IntraPredict16x16Horz_c;
OneSideKernel H264IntraPredict16x16DCTop_c, H264IntraPredict16x16DCLeft_c;
OneSideKernel H264IntraPredict8x8Vert_c, H264IntraPredict8x8Horz_c;
OneSideKernel H264IntraPredict8x8DCTop_c, H264IntraPredict8x8DCLeft_c;
TwoSidesKernel H264IntraPredict16x16DC_c, H264IntraPredict8x8DC_c;
PlaneKernel H264IntraPredict16x16Plane_c, H264IntraPredict8x8Plane_c;
// With neither side available H.264 predicts 128 for DC, so no neighbours are passed.
void H264IntraPredict16x16DC128_c(u8* dst, ptrdiff_t stride);
void H264IntraPredict8x8DC128_c(u8* dst, ptrdiff_t stride);
ThreeModesKernel H264IntraPredict16x16HVDC_c;
ReferenceFilterKernel IntraLumaPredict8x8Filter_c;
// A const object at namespace scope is local to its file by default; the file that defines these
// tables needs this declaration in sight, or an extern of its own.
extern const Intra4x4PredTable kPortableIntra4x4;
extern const Intra8x8PredTable kPortableIntra8x8;

StrengthKernel GetStrengthInter_c;
DeblockKernel DeblockMB_c;

}  // namespace orv::h264enc
