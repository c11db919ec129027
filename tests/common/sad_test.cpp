/*
 * Puts the plain and the SIMD forms of the block sums through the same calls, for blocks of 16x16,
 * 8x8 and 4x4, and does the same with the 16x16 deviation.
 */
#include "common/pixels/sad.h"

#include "common/pixels/sad_simd.h"
#include "support/kernel_harness.h"

namespace orv::test {
namespace {

template <s32 kWidth, s32 kHeight>
void CompareSums() {
    constexpr s32 kStride = 37;
    // Starting one row and one column in leaves a margin for the neighbours: a 16x16 block moved
    // up or down by one touches rows -1 to 16, which are the 18 rows of the input.
    const auto block = [](KernelRun& run) { return run.Input<u8>(18 * kStride) + kStride + 1; };
    CompareKernels("SAD", pixels::Sad<kWidth, kHeight>, simd::Sad<kWidth, kHeight>, VID_CPU_SSE2,
                   [&](auto kernel, KernelRun& run) {
                       // The strides differ, 21 and 37, so a kernel that mixed them up would read
                       // other samples.
                       const u8* cur = block(run);
                       const u8* ref = block(run);
                       *run.Output<u32>(1) = kernel(cur, 21, ref, kStride);
                   });
    CompareKernels("SAD at four neighbours", pixels::SadAround<kWidth, kHeight>, simd::SadAround<kWidth, kHeight>,
                   VID_CPU_SSE2, [&](auto kernel, KernelRun& run) {
                       const u8* cur = block(run);
                       const u8* ref = block(run);
                       kernel(cur, 21, ref, kStride, run.Output<s32>(4));
                   });
}

TEST(Sad, FastFormsEqualThePlainOnes) {
    CompareSums<16, 16>();
    CompareSums<8, 8>();
    CompareSums<4, 4>();
    CompareKernels("deviation", pixels::Deviation16x16, simd::Deviation16x16, VID_CPU_SSE2,
                   [](auto kernel, KernelRun& run) {
                       const u8* src = run.Input<u8>(16 * 19);
                       *run.Output<u32>(1) = kernel(src, 19);
                   });
}

}  // namespace
}  // namespace orv::test
