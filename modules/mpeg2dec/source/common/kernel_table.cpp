// The portable kernels, their table, and the choice of faster ones for the processor.
#include "common/transform/q15_idct.h"
#include "mpeg2dec/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::mpeg2dec {
namespace {

using enum mpeg::HalfSample;

// Width, averaging and half-sample position are template arguments, so every combination is a
// plain function that fits the table.
template <s32 kWidth, bool kAverage, mpeg::HalfSample kPosition>
void Mpeg2DecFormComponentPrediction_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height) {
    mpeg::Interpolate<kWidth, kPosition, kAverage>(dst, dstStride, src, srcStride, height, 0);
}

// The order must match the values of HalfSampleOf, with which PredictPlanes picks the kernel.
template <s32 kWidth, bool kAverage>
constexpr PredictionKernels kPredictions = {Mpeg2DecFormComponentPrediction_c<kWidth, kAverage, WHOLE_SAMPLE>,
                                            Mpeg2DecFormComponentPrediction_c<kWidth, kAverage, HALF_RIGHT>,
                                            Mpeg2DecFormComponentPrediction_c<kWidth, kAverage, HALF_DOWN>,
                                            Mpeg2DecFormComponentPrediction_c<kWidth, kAverage, HALF_CENTRE>};

// A block is eight rows of eight without gaps, while dst moves by its own stride. Sums are
// clipped: -20 on a sample of 10 gives 0.
void Mpeg2DecAddBlock_c(u8* dst, const s16* block, ptrdiff_t stride, bool add) {
    for (s32 y = 0; y < 8; ++y, dst += stride, block += 8)
        for (s32 x = 0; x < 8; ++x)
            dst[x] = ClipU8(block[x] + (add ? dst[x] : kIntraZero));
}

// Works in place and ignores the second argument, the places that AddBlocks passes.
void Mpeg2DecIdct8x8_c(s16* block, u32) {
    InverseDctQ15_c(block);
}

// The first index is averaging, the second the horizontal chroma shift, so 4:4:4 chroma uses the
// 16 wide kernels.
constexpr Mpeg2DecKernelTable kPortableKernels = {
    .Mpeg2DecFormComponentPrediction = {{kPredictions<16, false>, kPredictions<8, false>},
                                        {kPredictions<16, true>, kPredictions<8, true>}},
    .Mpeg2DecAddBlock = Mpeg2DecAddBlock_c,
    .Mpeg2DecIdct8x8 = Mpeg2DecIdct8x8_c,
};

}  // namespace

Mpeg2DecKernelTable Mpeg2DecDspTable = kPortableKernels;

Mpeg2DecKernelTable Mpeg2DecKernelsFor(u32 features) {
    Mpeg2DecKernelTable table = kPortableKernels;
    // Entries that this leaves alone stay portable.
    if (features & VID_CPU_SSE2) Mpeg2DecInitSSE2Functions(table);
    return table;
}

void Mpeg2DecGlobalInit() {
    // A static local is initialised once, even when several threads call this together.
    [[maybe_unused]] static const bool once = (Mpeg2DecDspTable = Mpeg2DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::mpeg2dec
