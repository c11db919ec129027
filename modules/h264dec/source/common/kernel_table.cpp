// Chooses the decoder's kernels for the processor.
#include "h264dec/include/kernel_forms.h"
#include "h264dec/include/macroblock_layer.h"
#include "runtime/include/cpu_features.h"

namespace orv::h264dec {

namespace {

// Baseline with an entry for each kernel, from which H264DecKernelsFor starts, so a slot that no
// processor-specific step replaces still has a working function. Both MBAdvance slots share one
// function, and so do both GetStrength slots, since the portable code does not tell the two cases
// apart.
constexpr H264DecKernelTable kPortableKernels = {
    .H264DecWeightedBiPred = H264DecWeightedBiPred_c,
    .H264DecWeightedPred = H264DecWeightedPred_c,
    .H264DecCopyPicture420 = CopyPicture420_c,
    .H264DecAddiDCT8x8 = H264DecAddiDCT8x8_c,
    .H264DecCabacMBAdvance = H264DecMBAdvance_c,
    .H264DecCabacDecodeMB = H264DecCabacDecodeMB_c,
    .H264DecPixAvg2x2 = H264DecPixAvg2x2_c,
    .H264DecPixAvg4x4 = H264DecPixAvg4x4_c,
    .H264DecPixAvg8x8 = H264DecPixAvg8x8_c,
    .H264DecPixAvg16x16 = H264DecPixAvg16x16_c,
    .H264DecInterpTwoLine16x16 = H264DecInterpTwoLine16x16_c,
    .H264DecIntraPredChroma = H264DecIntraPredChroma_c,
    .H264DecIntraPred16x16 = H264DecIntraPred16x16_c,
    .H264DecSaveMBNeighbour = H264DecSaveMBNeighbour_c,
    .H264DecAddiDCT4x4 = H264DecAddiDCT4x4_c,
    .H264DecAddiDCT4x4Quad = H264DecAddiDCT4x4Quad_c,
    .H264DecDeblockMB = H264DecDeblockMB_c,
    .H264DecIntraPred8x8 = H264DecIntraPred8x8_c,
    .H264DecIntraPred4x4 = H264DecIntraPred4x4_c,
    .H264DecMcChromaUV4x4 = H264DecMcChromaUV4x4_c,
    .H264DecMcChromaUV8x8 = H264DecMcChromaUV8x8_c,
    .H264DecMcLuma4x4 = H264DecMcLuma4x4_c,
    .H264DecMcLuma8x8 = H264DecMcLuma8x8_c,
    .H264DecMcLuma16x16 = H264DecMcLuma16x16_c,
    .H264DecCavlcMBAdvance = H264DecMBAdvance_c,
    .H264DecGetStrengthB = H264DecGetStrength_c,
    .H264DecGetStrengthP = H264DecGetStrength_c,
    .H264DecCavlcDecodeMB = H264DecCavlcDecodeMB_c,
    .H264DecMcChroma4x4 = H264DecMcChroma4x4_c,
    .H264DecMcChroma8x8 = H264DecMcChroma8x8_c,
    .H264DecLumaDCIHadamard4x4 = H264DecLumaDCIHadamard4x4_c,
};

// Overwrites 25 of the 31 slots and leaves the rest as found. Macroblock parsing and advancing,
// the 2x2 average and the luma DC Hadamard transform keep their portable forms.
void H264DecInitSSE2Functions(H264DecKernelTable& table) {
    table.H264DecWeightedBiPred = H264DecWeightedBiPred_sse2;
    table.H264DecWeightedPred = H264DecWeightedPred_sse2;
    table.H264DecCopyPicture420 = CopyPicture420_sse2;
    table.H264DecAddiDCT8x8 = H264DecAddiDCT8x8_sse2;
    table.H264DecPixAvg4x4 = H264DecPixAvg4x4_sse2;
    table.H264DecPixAvg8x8 = H264DecPixAvg8x8_sse2;
    table.H264DecPixAvg16x16 = H264DecPixAvg16x16_sse2;
    table.H264DecInterpTwoLine16x16 = H264DecInterpTwoLine16x16_sse2;
    table.H264DecSaveMBNeighbour = H264DecSaveMBNeighbour_sse2;
    table.H264DecAddiDCT4x4 = H264DecAddiDCT4x4_sse2;
    table.H264DecAddiDCT4x4Quad = H264DecAddiDCT4x4Quad_sse2;
    table.H264DecIntraPredChroma = H264DecIntraPredChroma_sse2;
    table.H264DecIntraPred16x16 = H264DecIntraPred16x16_sse2;
    table.H264DecIntraPred8x8 = H264DecIntraPred8x8_sse2;
    table.H264DecIntraPred4x4 = H264DecIntraPred4x4_sse2;
    table.H264DecDeblockMB = H264DecDeblockMB_sse2;
    table.H264DecMcChroma4x4 = H264DecMcChroma4x4_sse2;
    table.H264DecMcChroma8x8 = H264DecMcChroma8x8_sse2;
    table.H264DecMcChromaUV4x4 = H264DecMcChromaUV4x4_sse2;
    table.H264DecMcChromaUV8x8 = H264DecMcChromaUV8x8_sse2;
    table.H264DecMcLuma4x4 = H264DecMcLuma4x4_sse2;
    table.H264DecMcLuma8x8 = H264DecMcLuma8x8_sse2;
    table.H264DecMcLuma16x16 = H264DecMcLuma16x16_sse2;
    table.H264DecGetStrengthB = H264DecGetStrengthB_sse2;
    table.H264DecGetStrengthP = H264DecGetStrengthP_sse2;
}

// Replaces only intra prediction, deblocking and motion compensation. Each of these slots also has
// an SSE2 form, so this has to run after H264DecInitSSE2Functions or its choices would be
// overwritten.
void H264DecInitSSSE3Functions(H264DecKernelTable& table) {
    table.H264DecIntraPredChroma = H264DecIntraPredChroma_ssse3;
    table.H264DecIntraPred16x16 = H264DecIntraPred16x16_ssse3;
    table.H264DecIntraPred8x8 = H264DecIntraPred8x8_ssse3;
    table.H264DecIntraPred4x4 = H264DecIntraPred4x4_ssse3;
    table.H264DecDeblockMB = H264DecDeblockMB_ssse3;
    table.H264DecMcChroma4x4 = H264DecMcChroma4x4_ssse3;
    table.H264DecMcChroma8x8 = H264DecMcChroma8x8_ssse3;
    table.H264DecMcChromaUV4x4 = H264DecMcChromaUV4x4_ssse3;
    table.H264DecMcChromaUV8x8 = H264DecMcChromaUV8x8_ssse3;
    table.H264DecMcLuma4x4 = H264DecMcLuma4x4_ssse3;
    table.H264DecMcLuma8x8 = H264DecMcLuma8x8_ssse3;
    table.H264DecMcLuma16x16 = H264DecMcLuma16x16_ssse3;
}

}  // namespace

// Holds the portable kernels until H264DecGlobalInit replaces the whole table, so its pointers can
// be called even before that.
H264DecKernelTable H264DecDspTable = kPortableKernels;

// Builds a table by value and leaves H264DecDspTable alone, so a caller can get the kernels of a
// chosen feature set; 0 gives the portable ones.
H264DecKernelTable H264DecKernelsFor(u32 features) {
    H264DecKernelTable table = kPortableKernels;
    // From the general to the special: where several forms exist, the last assignment wins, so
    // with both bits set McLuma16x16 ends as SSSE3 while WeightedPred stays SSE2.
    if (features & VID_CPU_SSE2) H264DecInitSSE2Functions(table);
    if (features & VID_CPU_SSSE3) H264DecInitSSSE3Functions(table);
    return table;
}

// The initialiser of a function-local static runs once, even when several threads arrive together,
// and later calls do nothing. Code that reads the table takes no lock, so this belongs before
// decoding starts.
void H264DecGlobalInit() {
    [[maybe_unused]] static const bool once = (H264DecDspTable = H264DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::h264dec
