#include "h263dec/include/kernels.h"

#include "support/prediction_slots.h"

namespace orv::h263dec {
namespace {

TEST(H263Kernels, AllButTheTransformAreEqualAtAllLevels) {
    using Table = H263DecKernelTable;
    H263DecSelectKernels(0);
    const Table portable = H263DecDspTable;
    H263DecSelectKernels(VidCpuDetect());
    const Table faster = H263DecDspTable;
    test::ComparePredictionSlots(portable, faster,
                                 {&Table::H263DecMemCopy8x8, &Table::H263DecPixAvgC8x8, &Table::H263DecPixAvgH8x8,
                                  &Table::H263DecPixAvgV8x8, &Table::H263DecMemCopy16x16MC, &Table::H263DecPixAvgC16x16,
                                  &Table::H263DecPixAvgH16x16, &Table::H263DecPixAvgV16x16});
    test::CompareKernels("intra", portable.H263DecDequantIntra, faster.H263DecDequantIntra, VID_CPU_SSE2,
                         [](auto kernel, test::KernelRun& run) {
                             s16* block = run.Output<s16>(64, -1024, 1023);
                             kernel(block, block, run.Number(1, 31), 8);
                         });
}

}  // namespace
}  // namespace orv::h263dec
