// Chooses the encoder's kernels for the processor.
#include "mpeg2enc/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::mpeg2enc {
namespace {

constexpr Mpeg2EncKernels kPortableKernels = {
    .CodeIntraBlock = Mpeg2EncCodeIntraBlock_c,
    .CodeInterBlock = Mpeg2EncCodeInterBlock_c,
    .ScanMask = Mpeg2EncScanMask_c,
    .Mpeg2EncSAD16 = MP4SAD16x16_c,
    .MP4SAD16_4Point = MP4SAD16_4Point_c,
    .MP4Deviation16x16 = MP4Deviation16x16_c,
    .PixAvgH17x16 = PixAvgH17x16_c,
    .PixAvgV16x17 = PixAvgV16x17_c,
    .Mpeg2EncPixAvgH = PixAvgH8x8_c,
    .Mpeg2EncPixAvgV = PixAvgV8x8_c,
    .Mpeg2EncPixAvgC = PixAvgC8x8_c,
};

// Fills the same members as the portable table, so callers can go through either without asking
// which one is in use.
constexpr Mpeg2EncKernels kSse2Kernels = {
    .CodeIntraBlock = Mpeg2EncCodeIntraBlock_sse2,
    .CodeInterBlock = Mpeg2EncCodeInterBlock_sse2,
    .ScanMask = Mpeg2EncScanMask_sse2,
    .Mpeg2EncSAD16 = MP4SAD16x16_sse2,
    .MP4SAD16_4Point = MP4SAD16_4Point_sse2,
    .MP4Deviation16x16 = MP4Deviation16x16_sse2,
    .PixAvgH17x16 = PixAvgH17x16_sse2,
    .PixAvgV16x17 = PixAvgV16x17_sse2,
    .Mpeg2EncPixAvgH = PixAvgH8x8_sse2,
    .Mpeg2EncPixAvgV = PixAvgV8x8_sse2,
    .Mpeg2EncPixAvgC = PixAvgC8x8_sse2,
};

}  // namespace

// Holds the portable kernels until Mpeg2EncGlobalInit has run, so a call through it works at any
// time.
Mpeg2EncKernels Mpeg2EncDspTable = kPortableKernels;

// Only answers with a table and leaves Mpeg2EncDspTable alone, so either set can be had for given
// flags.
Mpeg2EncKernels Mpeg2EncKernelsFor(u32 cpuFlags) {
    return cpuFlags & VID_CPU_SSE2 ? kSse2Kernels : kPortableKernels;
}

// The initialiser of a local static runs once, even if several threads open encoders together; the
// others wait until it is done. The comma expression stores the table and yields the value for the
// flag.
void Mpeg2EncGlobalInit() {
    [[maybe_unused]] static const bool once = (Mpeg2EncDspTable = Mpeg2EncKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::mpeg2enc
