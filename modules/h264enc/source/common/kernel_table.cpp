// The kernel table and its selection.
#include "h264enc/include/portable_kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::h264enc {
namespace {

// Every entry is a portable function, so whatever a processor-specific set leaves alone can still
// be called. Designated initialisers must follow the order in which the members are declared, and
// an entry left out would compile without an error unless warnings catch it, so a new kernel needs
// a line here.
constexpr H264EncKernelTable kPortableKernels = {
    .H264SAD4x4 = H264SAD4x4_c,
    .SAD8x8 = SAD8x8_c,
    .SAD16x16 = SAD16x16_c,
    .PixelSatd_4x4 = PixelSatd_4x4_c,
    .PixelSatd_8x8 = PixelSatd_8x8_c,
    .PixelSatd_16x16 = PixelSatd_16x16_c,
    .H264EncSa8d_16x16 = H264EncSa8d_16x16_c,
    .H264SADUV8x8 = H264SADUV8x8_c,
    .Deviation16x16 = Deviation16x16_c,
    .PixAvg8x8 = PixAvg8x8_c,
    .PixAvg16x16 = PixAvg16x16_c,
    .H264EncGetMedian = H264EncGetMedian_c,
    .SAD16_3Point = SAD16_3Point_c,
    .H264SquareSAD8Point = H264SquareSAD8Point_c,
    .H264HalfSAD4Point = H264HalfSAD4Point_c,
    .H264QuarterSAD4Point = H264QuarterSAD4Point_c,
    .H264PixelAverageSAD16x16 = H264PixelAverageSAD16x16_c,
    .Intp6TapHalfPel16x16H = Intp6TapHalfPel16x16H_c,
    .Intp6TapHalfPel16x16V = Intp6TapHalfPel16x16V_c,
    .Intp6TapHalfPel16x16C = Intp6TapHalfPel16x16C_c,
    .Intp6TapHalfPel8x8H = Intp6TapHalfPel8x8H_c,
    .Intp6TapHalfPel8x8V = Intp6TapHalfPel8x8V_c,
    .Intp6TapHalfPel8x8C = Intp6TapHalfPel8x8C_c,
    .Intp6TapHalfPelALL18x18HV = Intp6TapHalfPelALL18x18HV_c,
    .Intp6TapHalfPelALL18x18CFinal = Intp6TapHalfPelALL18x18CFinal_c,
    .Intp2TapHalfPelALL18x18 = Intp2TapHalfPelALL18x18_c,
    .McUVEighthPix4x4 = McUVEighthPix4x4_c,
    .McUVEighthPix4x8 = McUVEighthPix4x8_c,
    .McUVEighthPix8x4 = McUVEighthPix8x4_c,
    .H264EncChromaUVMC8x8 = H264EncChromaUVMC8x8_c,
    .H264SubDCT4x4 = H264SubDCT4x4_c,
    .H264SubDCT8x8 = H264SubDCT8x8_c,
    .H264SubDCT16x16 = H264SubDCT16x16_c,
    .H264EncSUB8x8DCT8 = H264EncSUB8x8DCT8_c,
    .H264AddiDCT4x4 = H264AddiDCT4x4_c,
    .H264AddiDCT8x8 = H264AddiDCT8x8_c,
    .H264EncAddiDCT8x8I8 = H264EncAddiDCT8x8I8_c,
    .H264AddDC8x8 = H264AddDC8x8_c,
    .IHadamard4x4 = IHadamard4x4_c,
    .Hadamard4x4 = Hadamard4x4_c,
    .Hadamard2x2 = Hadamard2x2_c,
    .Hadamard2x2UV = Hadamard2x2UV_c,
    .H264Quant4x4 = H264Quant4x4_c,
    .H264Quant8x8 = H264Quant8x8_c,
    .H264DCQuant2x2 = H264DCQuant2x2_c,
    .H264Quant8x8I8 = H264Quant8x8I8_c,
    .H264Dequant4x4 = H264Dequant4x4_c,
    .H264Dequant8x8 = H264Dequant8x8_c,
    .H264Dequant8x8I8 = H264Dequant8x8I8_c,
    .ScanZigzag2x2 = ScanZigzag2x2_c,
    .ScanZigzag4x4 = ScanZigzag4x4_c,
    .ScanZigzag4x4Field = ScanZigzag4x4Field_c,
    .ScanZigzag8x8 = ScanZigzag8x8_c,
    .ScanZigzag8x8Field = ScanZigzag8x8Field_c,
    .ScanZigzag8x8DCT8 = ScanZigzag8x8DCT8_c,
    .ScanZigzag8x8FieldDCT8 = ScanZigzag8x8FieldDCT8_c,
    .GetResidualCoeffMulti = GetResidualCoeffMulti_c,
    .GetResidualCoeff16 = GetResidualCoeff16_c,
    .GetResidualCoeffUV = GetResidualCoeffUV_c,
    .H264IntraPredict8x8Vert = H264IntraPredict8x8Vert_c,
    .H264IntraPredict8x8Horz = H264IntraPredict8x8Horz_c,
    .H264IntraPredict16x16Vert = H264IntraPredict16x16Vert_c,
    .H264IntraPredict16x16Horz = H264IntraPredict16x16Horz_c,
    .H264IntraPredict16x16Plane = H264IntraPredict16x16Plane_c,
    .H264IntraPredict16x16HVDC = H264IntraPredict16x16HVDC_c,
    .IntraLumaPredict8x8Filter = IntraLumaPredict8x8Filter_c,
    .GetStrengthInter = GetStrengthInter_c,
    .DeblockMB = DeblockMB_c,
    .PixelSatd = PixelSatd_c,
    .SAD16_4Point = SAD16_4Point_c,
    .PixAvgSad16x16 = PixAvgSad16x16_c,
    .Intp6TapHalfPelALL18x18 = Intp6TapHalfPelALL18x18_c,
    .McUVEighthPix8x8 = McUVEighthPix8x8_c,
    .H264AddiDCT16x16 = H264AddiDCT16x16_c,
    .ArrayNonZeroCount4 = ArrayNonZeroCount4_c,
    .ArrayNonZeroCount16 = ArrayNonZeroCount16_c,
    .H264CoeffCost = H264CoeffCost_c,
    .H264IntraPredict16x16DC = H264IntraPredict16x16DC_c,
};

}  // namespace

// constinit makes the table valid before any dynamic initialiser runs. Until H264EncGlobalInit
// replaces them, calls reach the portable kernels.
constinit H264EncKernelTable H264EncDspTable = kPortableKernels;

// Builds a complete set for a given feature mask without touching the global tables, so sets for
// different masks can exist side by side. A mask of 0 gives the purely portable one.
H264EncKernels H264EncKernelsFor(u32 features) {
    H264EncKernels kernels = {kPortableKernels, kPortableIntra4x4, kPortableIntra8x8};
    // The order matters: each step writes over what is already there. With both bits set, a kernel
    // that both steps supply ends up as the SSSE3 one, while one that only SSE2 supplies is kept.
    // The two bits are tested independently.
    if (features & VID_CPU_SSE2) H264EncInitSSE2Functions(kernels);
    if (features & VID_CPU_SSSE3) H264EncInitSSSE3Functions(kernels);
    return kernels;
}

// Safe to call repeatedly and from several threads: the language runs the initialiser of a local
// static once and makes concurrent callers wait for it. Code that merely reads the tables does not
// wait, so this call has to be finished before encoding starts.
void H264EncGlobalInit() {
    [[maybe_unused]] static const bool once = [] {
        // The set is completed in a local object first, so the global tables never hold a
        // half-chosen mixture of portable and replaced entries from the steps above.
        const H264EncKernels kernels = H264EncKernelsFor(VidCpuDetect());
        // Takes just the H264EncKernelTable part of the set. The intra prediction tables are
        // globals of their own and need the two assignments that follow.
        H264EncDspTable = kernels;
        H264EncIntra4x4PredTable = kernels.intra4x4;
        H264EncIntra8x8PredTable = kernels.intra8x8;
        // The value only gives the static something to hold; the work is in the side effects.
        return true;
    }();
}

}  // namespace orv::h264enc
