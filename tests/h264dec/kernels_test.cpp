// Every faster form of a kernel against its portable one.
#include "h264dec/include/kernel_forms.h"
#include "support/kernel_harness.h"

namespace orv::h264dec {
namespace {

using test::CompareKernels;
using test::KernelRun;

constexpr u32 kSse2 = VID_CPU_SSE2, kSsse3 = VID_CPU_SSSE3;

// Samples with room for everything that interpolation reads around a block. Some hold the extremes of the filter's
// centre samples.
const u8* Reference(KernelRun& run, s32 stride) {
    constexpr bool kPositiveTap[6] = {true, false, true, true, false, true};
    constexpr s32 kLines = 24;
    u8* const samples = run.Input<u8>(static_cast<size_t>(kLines * stride));
    if (const s32 high = run.Pick({0, 0, 0, 1, 2}))
        for (s32 i = 0; i < kLines * stride; ++i)
            samples[i] = kPositiveTap[i / stride % 6] == (kPositiveTap[i % stride % 6] == (high == 1)) ? 255 : 0;
    return samples + 2 * stride + 8;
}

template <s32 kWidth>
constexpr auto kLuma = [](auto kernel, KernelRun& run) {
    const s32 stride = run.Pick({40, 48, 64}), dstStride = run.Pick({16, 24, 64});
    const s32 height = run.Pick({kWidth, kWidth == 16 ? 8 : 2 * kWidth, kWidth == 8 ? 4 : kWidth});
    const u8* const src = Reference(run, stride);
    for (s16 y = -1; y < 3; ++y)
        for (s16 x = -1; x < 3; ++x)
            kernel(run.Output<u8>(16 * 64), dstStride, src, stride, H264DecMv{x, y}, height);
};

// A whole macroblock of a picture with its neighbours' samples, and strengths as they occur: 4 fills an outer edge.
constexpr auto kDeblock = [](auto kernel, KernelRun& run) {
    auto context = std::make_unique<H264DecSliceContext>();
    auto mb = std::make_unique<H264DecMBInfo>();
    context->ptMBInfo = mb.get();
    context->tPic.l32YStride = 48;
    context->tPic.l32UVStride = 32;
    context->tPic.u8DeblockChroma = run.Pick({1, 1, 0});
    context->tSlice.s8FilterOffsetA = static_cast<s8>(run.Number(-12, 12));
    context->tSlice.s8FilterOffsetB = static_cast<s8>(run.Number(-12, 12));
    const s32 base = run.Number(0, 255), spread = run.Pick({2, 6, 20, 255});  // smooth areas are filtered most
    const auto plane = [&](s32 stride, s32 lines) {
        return run.Output<u8>(static_cast<size_t>(stride * lines), std::max(0, base - spread),
                              std::min(255, base + spread), 16);
    };
    context->tRecon.pu8MbY = plane(48, 20) + 4 * 48 + 16;
    context->tRecon.pu8MbU = plane(32, 10) + 2 * 32 + 8;
    context->tRecon.pu8MbV = plane(32, 10) + 2 * 32 + 8;
    for (u8* strengths : {mb->au8BsHor, mb->au8BsVer}) {
        for (s32 i = 0; i < 16; ++i)
            strengths[i] = static_cast<u8>(run.Pick({0, 1, 2, 3}));
        for (s32 edge = 0; edge < 4; ++edge)
            if (const s32 all = run.Pick({-1, -1, 0, 3, 4}); all >= 0)
                std::memset(strengths + 4 * edge, edge ? all & 3 : all, 4);
    }
    for (u8* qp : {&mb->u8QpY, &mb->u8QpCb, &mb->u8QpCr, &mb->u8QpAvgTop, &mb->u8QpAvgLeft, &mb->u8QpcAvgTopCb,
                   &mb->u8QpcAvgTopCr, &mb->u8QpcAvgLeftCb, &mb->u8QpcAvgLeftCr})
        *qp = static_cast<u8>(run.Number(10, 51));
    kernel(*context);
};

TEST(H264DecKernels, FasterFormsEqualThePortableOnes) {
    CompareKernels("luma 4", H264DecMcLuma4x4_c, H264DecMcLuma4x4_sse2, kSse2, kLuma<4>);
    CompareKernels("luma 8", H264DecMcLuma8x8_c, H264DecMcLuma8x8_sse2, kSse2, kLuma<8>);
    CompareKernels("luma 16", H264DecMcLuma16x16_c, H264DecMcLuma16x16_sse2, kSse2, kLuma<16>);
    CompareKernels("luma 4, SSSE3", H264DecMcLuma4x4_c, H264DecMcLuma4x4_ssse3, kSsse3, kLuma<4>);
    CompareKernels("luma 8, SSSE3", H264DecMcLuma8x8_c, H264DecMcLuma8x8_ssse3, kSsse3, kLuma<8>);
    CompareKernels("luma 16, SSSE3", H264DecMcLuma16x16_c, H264DecMcLuma16x16_ssse3, kSsse3, kLuma<16>);
    CompareKernels("deblocking", H264DecDeblockMB_c, H264DecDeblockMB_sse2, kSse2, kDeblock, 3000);
    CompareKernels("deblocking, SSSE3", H264DecDeblockMB_c, H264DecDeblockMB_ssse3, kSsse3, kDeblock, 3000);
}

}  // namespace
}  // namespace orv::h264dec
