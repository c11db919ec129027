// Chooses the encoder's kernels for the processor.
#include "mpeg4enc/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::mpeg4enc {
namespace {

// The base that the other tables are laid over. An entry that no overlay replaces stays in plain
// C, as MP4EncSAD16x16Intra does on a processor with SSE2 but no SSSE3.
constexpr Mp4EncKernels kPortableKernels = {
    .MP4EncBsWriteIntraBlockResidual = MP4EncBsWriteIntraBlockResidual_c,
    .MP4EncBsWriteInterBlockResidual = MP4EncBsWriteInterBlockResidual_c,
    .MP4EncSAD16x16Intra = MP4EncSAD16x16Intra_c,
    .MP4EncPixAvgHV = MP4EncPixAvgHV_c,
    .MP4HalfSAD4Point = MP4HalfSAD4Point_c,
    .PixAvgC8x8 = PixAvgC8x8_c,
    .PixAvgV8x8UV = PixAvgV8x8UV_c,
    .PixAvgH8x8UV = PixAvgH8x8UV_c,
    .PixAvgV8x9 = PixAvgV8x9_c,
    .PixAvgH9x8 = PixAvgH9x8_c,
    .MP4SAD16x16 = MP4SAD16x16_c,
    .MP4Deviation16x16 = MP4Deviation16x16_c,
    .MP4SAD16_4Point = MP4SAD16_4Point_c,
    .MP4SAD8x8 = MP4SAD8x8_c,
    .MP4SAD8_4Point = MP4SAD8_4Point_c,
    .Mp4TransformMulti = Mp4TransformMulti_c,
    .MP4Transform = MP4Transform_c,
    .PixAvgV16x17 = PixAvgV16x17_c,
    .PixAvgH17x16 = PixAvgH17x16_c,
};

void MP4EncInitSSE2Functions(Mp4EncKernels& table) {
    table.MP4EncBsWriteIntraBlockResidual = MP4EncBsWriteIntraBlockResidual_sse2;
    table.MP4EncBsWriteInterBlockResidual = MP4EncBsWriteInterBlockResidual_sse2;
    table.MP4EncPixAvgHV = MP4EncPixAvgHV_sse2;
    table.MP4HalfSAD4Point = MP4HalfSAD4Point_sse2;
    table.PixAvgC8x8 = PixAvgC8x8_sse2;
    table.PixAvgV8x8UV = PixAvgV8x8UV_sse2;
    table.PixAvgH8x8UV = PixAvgH8x8UV_sse2;
    table.PixAvgV8x9 = PixAvgV8x9_sse2;
    table.PixAvgH9x8 = PixAvgH9x8_sse2;
    table.PixAvgV16x17 = PixAvgV16x17_sse2;
    table.PixAvgH17x16 = PixAvgH17x16_sse2;
    table.MP4SAD16x16 = MP4SAD16x16_sse2;
    table.MP4Deviation16x16 = MP4Deviation16x16_sse2;
    table.MP4SAD16_4Point = MP4SAD16_4Point_sse2;
    table.MP4SAD8x8 = MP4SAD8x8_sse2;
    table.MP4SAD8_4Point = MP4SAD8_4Point_sse2;
    table.Mp4TransformMulti = Mp4TransformMulti_sse2;
    table.MP4Transform = Mp4Transform_sse2;
}

// Replaces just four entries and relies on the SSE2 overlay for the rest.
void MP4EncInitSSSE3Functions(Mp4EncKernels& table) {
    table.MP4EncBsWriteInterBlockResidual = MP4EncBsWriteInterBlockResidual_ssse3;
    table.MP4EncSAD16x16Intra = MP4EncSAD16x16Intra_ssse3;
    table.Mp4TransformMulti = Mp4TransformMulti_ssse3;
    table.MP4Transform = Mp4Transform_ssse3;
}

}  // namespace

// Starts with the portable kernels, so a call through the table works even before MP4EncGlobalInit
// has run.
Mp4EncKernels Mp4EncDspTable = kPortableKernels;

// Builds a table for the given flags without touching the global one; flags of 0 give the portable
// kernels.
Mp4EncKernels Mp4EncKernelsFor(u32 cpuFlags) {
    Mp4EncKernels table = kPortableKernels;
    // The order matters: both overlays set the inter residual writer and the two transforms, and
    // the later one wins.
    if (cpuFlags & VID_CPU_SSE2) MP4EncInitSSE2Functions(table);
    if (cpuFlags & VID_CPU_SSSE3) MP4EncInitSSSE3Functions(table);
    return table;
}

void MP4EncGlobalInit() {
    // The initialiser of a local static runs once, even if several threads arrive together, and
    // the others wait for it. The comma expression fills the table and yields the value for the
    // flag. Kernel calls read the table without a lock, so this belongs before any encoding.
    [[maybe_unused]] static const bool once = (Mp4EncDspTable = Mp4EncKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::mpeg4enc
