// Chooses the decoder's kernels for the processor.
#include "common/mpeg/block_store.h"
#include "common/mpeg/dequantise.h"
#include "common/transform/chen_wang.h"
#include "h263dec/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::h263dec {
namespace {

using namespace mpeg;

constexpr H263DecKernelTable kPortableKernels = {
    .H263DecPutBlock8x8 = Mp4DecPutBlock8x8_c,
    .H263DecMemCopy8x8 = PixAvg<8, 8, WHOLE_SAMPLE>,
    .H263DecPixAvgC16x16 = PixAvg<16, 16, HALF_CENTRE>,
    .H263DecPixAvgH16x16 = PixAvg<16, 16, HALF_RIGHT>,
    .H263DecPixAvgV16x16 = PixAvg<16, 16, HALF_DOWN>,
    .H263DecMemCopy16x16MC = PixAvg<16, 16, WHOLE_SAMPLE>,
    .H263DecPixAvgC8x8 = PixAvg<8, 8, HALF_CENTRE>,
    .H263DecPixAvgH8x8 = PixAvg<8, 8, HALF_RIGHT>,
    .H263DecPixAvgV8x8 = PixAvg<8, 8, HALF_DOWN>,
    .H263DecDequantInter = Mp4DecH263DequantInter_c,
    .H263DecIDCT8x8 = IDCT8x8_c,
    .H263DecAddBlock8x8 = Mp4DecAddBlock8x8_c,
    .H263DecDequantIntra = Mp4DecH263DequantIntra_c,
};

}  // namespace

// Filled from a constant, so the table can be used even before H263DecGlobalInit runs.
H263DecKernelTable H263DecDspTable = kPortableKernels;

H263DecKernelTable H263DecKernelsFor(u32 features) {
    // Starting from the portable set, each entry that H263DecInitSSE2Functions leaves alone still
    // points to a kernel.
    H263DecKernelTable table = kPortableKernels;
    if (features & VID_CPU_SSE2) H263DecInitSSE2Functions(table);
    return table;
}

void H263DecGlobalInit() {
    // The initialiser of a local static runs once, even when several threads open decoders
    // together; the others wait for it. The comma yields true after the assignment, and later
    // calls leave the table as it is.
    [[maybe_unused]] static const bool once = (H263DecDspTable = H263DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::h263dec
