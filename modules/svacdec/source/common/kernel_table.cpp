// The table of portable kernels, and the choice of faster ones for the processor.
#include "runtime/include/cpu_features.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

// The base of every selection: SVACDecKernelsFor copies it and replaces single entries. An entry
// left out here would be a null pointer, and the compiler need not complain. The names have to
// follow the order of the members in the struct.
constexpr SVACDecKernelTable kPortableKernels = {
    .SVACDecDequant8x8 = SVACDecDequant8x8_c,
    .SVACDecDequant4x4 = SVACDecDequant4x4_c,
    .SVACDecWeightedPred = SVACDecWeightedPred_c,
    .SVACDecCopyPicture420 = CopyPicture420_c,
    .SVACDecAddiDCT8x8 = SVACDecAddiDCT8x8_c,
    .SVACDecIntraPredChroma = SVACDecIntraPredChroma_c,
    .SVACDecSaveMBNeighbour = SVACDecSaveMBNeighbour_c,
    .SVACDecAddiDCT4x4 = SVACDecAddiDCT4x4_c,
    .SVACDecDeblockMB = SVACDecDeblockMB_c,
    .SVACDecIntraPred8x8 = SVACDecIntraPred8x8_c,
    .SVACDecIntraPred4x4 = SVACDecIntraPred4x4_c,
    .SVACDecExtendBorderRow = SVACDecExtendBorderRow_c,
    .SVACDecMcChromaUV4x4 = SVACDecMcChromaUV4x4_c,
    .SVACDecMcChromaUV8x8 = SVACDecMcChromaUV8x8_c,
    .SVACDecMcLuma8x8 = SVACDecMcLuma8x8_c,
    .SVACDecMcLuma16x16 = SVACDecMcLuma16x16_c,
    .SVACDecNextMBAddrRoi = SVACDecNextMBAddrRoi_c,
    .SVACDecNextMBAddr = SVACDecNextMBAddr_c,
    .SVACDecGetStrength = SVACDecGetStrength_c,
    .SVACDecDecodeMB = SVACDecDecodeMB_c,
    .SVACDecWeightedBiPred = SVACDecWeightedBiPred_c,
    .SVACDecPixAvg2x2 = SVACDecPixAvg2x2_c,
    .SVACDecPixAvg4x4 = SVACDecPixAvg4x4_c,
    .SVACDecPixAvg8x8 = SVACDecPixAvg8x8_c,
    .SVACDecPixAvg16x16 = SVACDecPixAvg16x16_c,
    .SVACDecInterpTwoLine16x16 = SVACDecInterpTwoLine16x16_c,
    .SVACDecMcChroma4x4 = SVACDecMcChroma4x4_c,
    .SVACDecMcChroma8x8 = SVACDecMcChroma8x8_c,
};

// Replaces only what is listed; the others, such as the pixel averages and SVACDecSaveMBNeighbour,
// stay portable.
void SVACDecInitSSE2Functions(SVACDecKernelTable& table) {
    table.SVACDecWeightedPred = SVACDecWeightedPred_sse2;
    table.SVACDecCopyPicture420 = CopyPicture420_sse2;
    table.SVACDecAddiDCT8x8 = SVACDecAddiDCT8x8_sse2;
    table.SVACDecIntraPredChroma = SVACDecIntraPredChroma_sse2;
    table.SVACDecAddiDCT4x4 = SVACDecAddiDCT4x4_sse2;
    table.SVACDecDeblockMB = SVACDecDeblockMB_sse2;
    table.SVACDecIntraPred8x8 = SVACDecIntraPred8x8_sse2;
    table.SVACDecIntraPred4x4 = SVACDecIntraPred4x4_sse2;
    table.SVACDecMcChromaUV4x4 = SVACDecMcChromaUV4x4_sse2;
    table.SVACDecMcChromaUV8x8 = SVACDecMcChromaUV8x8_sse2;
    table.SVACDecMcLuma8x8 = SVACDecMcLuma8x8_sse2;
    table.SVACDecMcLuma16x16 = SVACDecMcLuma16x16_sse2;
    table.SVACDecGetStrength = SVACDecGetStrength_sse2;
}

// All five entries are also set by the SSE2 function, so this one has to run after it, or the
// older kernels would win.
void SVACDecInitSSSE3Functions(SVACDecKernelTable& table) {
    table.SVACDecDeblockMB = SVACDecDeblockMB_ssse3;
    table.SVACDecMcChromaUV4x4 = SVACDecMcChromaUV4x4_ssse3;
    table.SVACDecMcChromaUV8x8 = SVACDecMcChromaUV8x8_ssse3;
    table.SVACDecMcLuma8x8 = SVACDecMcLuma8x8_ssse3;
    table.SVACDecMcLuma16x16 = SVACDecMcLuma16x16_ssse3;
}

// Touches two entries that neither of the other functions sets.
void SVACDecInitSSE41Functions(SVACDecKernelTable& table) {
    table.SVACDecDequant8x8 = SVACDecDequant8x8_sse4;
    table.SVACDecDequant4x4 = SVACDecDequant4x4_sse4;
}

}  // namespace

// Starts with the portable kernels, so calls through the table work even before SVACDecGlobalInit.
SVACDecKernelTable SVACDecDspTable = kPortableKernels;

// Each feature bit is tested by itself, from the oldest to the newest. With SSE2 and SSSE3 but no
// SSE4.1, luma motion compensation takes the SSSE3 form, weighted prediction the SSE2 form and
// dequantisation the portable one. With no bits set the result is the portable table.
SVACDecKernelTable SVACDecKernelsFor(u32 features) {
    SVACDecKernelTable table = kPortableKernels;
    if (features & VID_CPU_SSE2) SVACDecInitSSE2Functions(table);
    if (features & VID_CPU_SSSE3) SVACDecInitSSSE3Functions(table);
    if (features & VID_CPU_SSE41) SVACDecInitSSE41Functions(table);
    return table;
}

void SVACDecGlobalInit() {
    // The language runs the initialiser of a local static once, and threads that arrive meanwhile
    // wait for it. The comma expression does the assignment and gives the flag its value. The
    // table itself has no lock, so this call should come before any thread decodes.
    [[maybe_unused]] static const bool SVACDecGlobalInitFlag =
        (SVACDecDspTable = SVACDecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::svacdec
