// Chooses the decoder's kernels for the processor.
#include "common/mpeg/block_store.h"
#include "common/mpeg/dequantise.h"
#include "common/transform/chen_wang.h"
#include "mpeg4dec/include/kernel_forms.h"
#include "runtime/include/cpu_features.h"

namespace orv::mpeg4dec {
namespace {

using namespace mpeg;

// Gives the transform and the addition one signature, so that they fit both a table entry and the
// macroblock template. The transform works in place, so block holds residual samples afterwards,
// no longer coefficients.
void Mp4DecAddiDCT8x8Stride_c(s16* block, u8* dst, ptrdiff_t stride) {
    IDCT8x8_c(block);
    Mp4DecAddBlock8x8_c(dst, block, stride);
}

// Each kernel has a portable form here, so the table is complete on a processor without
// extensions. Designated initialisers must follow the order in which the struct declares its
// members.
constexpr Mp4DecKernelTable kPortableKernels = {
    .Mp4DecDeblockHorEdge = Mp4DecDeblockHorEdge_c,
    .Mp4DecTranspose16x16 = Mp4DecTranspose16x16_c,
    .Mp4DecTranspose8x8 = Mp4DecTranspose8x8_c,
    .Mp4DecQpelV8Q3 = Mp4DecQpelV_c<8, 3>,
    .Mp4DecQpelV16Q3 = Mp4DecQpelV_c<16, 3>,
    .Mp4DecQpelV8Q2 = Mp4DecQpelV_c<8, 2>,
    .Mp4DecQpelV16Q2 = Mp4DecQpelV_c<16, 2>,
    .Mp4DecQpelV8Q1 = Mp4DecQpelV_c<8, 1>,
    .Mp4DecQpelV16Q1 = Mp4DecQpelV_c<16, 1>,
    .Mp4DecQpelH8Q3 = Mp4DecQpelH_c<8, 3>,
    .Mp4DecQpelH16Q3 = Mp4DecQpelH_c<16, 3>,
    .Mp4DecQpelH8Q1 = Mp4DecQpelH_c<8, 1>,
    .Mp4DecQpelH16Q1 = Mp4DecQpelH_c<16, 1>,
    .Mp4DecQpelH8Q2 = Mp4DecQpelH_c<8, 2>,
    .Mp4DecQpelH16Q2 = Mp4DecQpelH_c<16, 2>,
    .Mp4DecPixAvgC8x4 = PixAvg<8, 4, HALF_CENTRE>,
    .Mp4DecPixAvgV8x4 = PixAvg<8, 4, HALF_DOWN>,
    .Mp4DecPixAvgH8x4 = PixAvg<8, 4, HALF_RIGHT>,
    .Mp4DecPixAvgC8x8 = PixAvg<8, 8, HALF_CENTRE>,
    .Mp4DecPixAvgV8x8 = PixAvg<8, 8, HALF_DOWN>,
    .Mp4DecPixAvgH8x8 = PixAvg<8, 8, HALF_RIGHT>,
    .Mp4DecPixAvgC16x16 = PixAvg<16, 16, HALF_CENTRE>,
    .Mp4DecPixAvgV16x16 = PixAvg<16, 16, HALF_DOWN>,
    .Mp4DecPixAvgH16x16 = PixAvg<16, 16, HALF_RIGHT>,
    .Mp4DecPutBlock8x8 = Mp4DecPutBlock8x8_c,
    .Mp4DecCopyBlock8x4 = PixAvg<8, 4, WHOLE_SAMPLE>,
    .Mp4DecCopyBlock8x8 = PixAvg<8, 8, WHOLE_SAMPLE>,
    .Mp4DecCopyBlock16x16 = PixAvg<16, 16, WHOLE_SAMPLE>,
    .Mp4DecIQuantNonIntra8x8 = Mp4DecIQuantNonIntra8x8_c,
    .Mp4DecIQuantIntra8x8 = Mp4DecIQuantIntra8x8_c,
    .Mp4DecH263DequantIntra = Mp4DecH263DequantIntra_c,
    .Mp4DecAddiDCTMB = Mp4DecAddiDCTMB<Mp4DecAddiDCT8x8Stride_c>,
    .Mp4DecIDCT8x8 = IDCT8x8_c,
    .Mp4DecAddBlock8x8 = Mp4DecAddBlock8x8_c,
    .Mp4DecH263DequantInter = Mp4DecH263DequantInter_c,
    .Mp4DecAddiDCT8x8Stride = Mp4DecAddiDCT8x8Stride_c,
};

}  // namespace

// Callable even before Mp4DecGlobalInit, since it starts out with the portable kernels.
Mp4DecKernelTable Mp4DecDspTable = kPortableKernels;

// Works on a copy and leaves the shared table alone. Entries that the SSE2 step does not replace
// stay portable.
Mp4DecKernelTable Mp4DecKernelsFor(u32 features) {
    Mp4DecKernelTable table = kPortableKernels;
    if (features & VID_CPU_SSE2) Mp4DecInitSSE2Functions(table);
    return table;
}

void Mp4DecGlobalInit() {
    // The static's initialiser runs once, even if several threads arrive together, and the comma
    // makes it yield true after the assignment. Call this before decoding starts, because the
    // kernels are fetched from the table without a lock.
    [[maybe_unused]] static const bool once = (Mp4DecDspTable = Mp4DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::mpeg4dec
