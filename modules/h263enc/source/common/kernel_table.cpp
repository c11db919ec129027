// Chooses the encoder's kernels for the processor.
#include "common/transform/ap922.h"
#include "common/transform/chen_wang.h"
#include "common/transform/forward_dct.h"
#include "h263enc/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::h263enc {
namespace {

// Every kernel the SSE2 function replaces has a portable entry here, so a table is complete before
// any replacement. Designated initialisers must follow the order of the members in H263EncKernels,
// or the build fails.
constexpr H263EncKernels kPortableKernels = {
    .H263SubDCT8x8Stride = H263SubDCT8x8Stride_c,
    .H263AddiDCT8x8Stride = H263AddiDCT8x8Stride_c,
    .H263QuantIntra = H263QuantIntra_c,
    .H263QuantInter = H263QuantInter_c,
    .H263DequantIntra = H263DequantIntra_c,
    .H263DequantInter = H263DequantInter_c,
    .H263SAD16 = MP4SAD16x16_c,
    .H263Deviation16x16 = MP4Deviation16x16_c,
    .H263PixAvgH8x8 = PixAvgH8x8_c,
    .H263PixAvgH17x16 = PixAvgH17x16_c,
    .H263PixAvgV8x8 = PixAvgV8x8_c,
    .H263PixAvgV16x17 = PixAvgV16x17_c,
    .H263PixAvgC8x8 = PixAvgC8x8_c,
    .H263CodeCoeffInter = H263CodeCoeffInter_c,
    .CodeCoeffIntra = CodeCoeffIntra_c,
    .H263SAD16_4Point = MP4SAD16_4Point_c,
    .H263DCT8x8 = DCT8x8_c,
    .H263IDCT8x8 = IDCT8x8_c,
    .H263PixAvgH9x8 = PixAvgH9x8_c,
    .H263PixAvgV8x9 = PixAvgV8x9_c,
};

// Replaces all entries of the portable table. It may run only for a processor with SSE2, since
// calling these kernels on another would stop at an illegal instruction.
void H263EncInitSSE2Functions_x86(H263EncKernels& table) {
    table.H263DCT8x8 = ForwardDctAp922_sse2;
    table.H263IDCT8x8 = InverseDctAp922_sse2;
    table.H263SubDCT8x8Stride = H263SubDCT8x8Stride_sse2;
    table.H263AddiDCT8x8Stride = H263AddiDCT8x8Stride_sse2;
    table.H263QuantIntra = H263QuantIntra_sse2;
    table.H263QuantInter = H263QuantInter_sse2;
    table.H263DequantIntra = H263DequantIntra_sse2;
    table.H263DequantInter = H263DequantInter_sse2;
    table.H263SAD16 = MP4SAD16x16_sse2;
    table.H263Deviation16x16 = MP4Deviation16x16_sse2;
    table.H263PixAvgH8x8 = PixAvgH8x8_sse2;
    table.H263PixAvgH17x16 = PixAvgH17x16_sse2;
    table.H263PixAvgH9x8 = PixAvgH9x8_sse2;
    table.H263PixAvgV8x8 = PixAvgV8x8_sse2;
    table.H263PixAvgV16x17 = PixAvgV16x17_sse2;
    table.H263PixAvgV8x9 = PixAvgV8x9_sse2;
    table.H263PixAvgC8x8 = PixAvgC8x8_sse2;
    table.H263CodeCoeffInter = H263CodeCoeffInter_sse2;
    table.CodeCoeffIntra = CodeCoeffIntra_sse2;
    table.H263SAD16_4Point = MP4SAD16_4Point_sse2;
}

}  // namespace

// Starts as the portable table, so a call made before H263EncGlobalInit still finds working
// kernels, just slower ones.
H263EncKernels H263EncDspTable = kPortableKernels;

// Builds a fresh table and leaves the global one alone, so tables for different flags can exist
// side by side; flags of zero give the portable kernels.
H263EncKernels H263EncKernelsFor(u32 cpuFlags) {
    H263EncKernels table = kPortableKernels;
    if (cpuFlags & VID_CPU_SSE2) H263EncInitSSE2Functions_x86(table);
    return table;
}

void H263EncGlobalInit() {
    // The initialiser of a local static runs once, and threads that arrive meanwhile wait for it.
    // The comma expression stores the table and yields true. Coding reads the table without a
    // lock, so this call has to come before any picture is coded.
    [[maybe_unused]] static const bool once = (H263EncDspTable = H263EncKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::h263enc
