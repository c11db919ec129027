#include "h263dec/include/kernels.h"

#include "common/transform/ap922.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::h263dec {
namespace {

using H263Kernels = test::KernelSlots<H263DecKernelsFor>;

TEST_F(H263Kernels, AreEqualAtAllLevels) {
    Compare<&Table::H263DecMemCopy8x8, &Table::H263DecPixAvgC8x8, &Table::H263DecPixAvgH8x8, &Table::H263DecPixAvgV8x8,
            &Table::H263DecMemCopy16x16MC, &Table::H263DecPixAvgC16x16, &Table::H263DecPixAvgH16x16,
            &Table::H263DecPixAvgV16x16>(test::kPredict, 30);
    Compare<&Table::H263DecPutBlock8x8, &Table::H263DecAddBlock8x8>(test::kStoreBlock);
    Compare<&Table::H263DecDequantIntra>(test::DequantiseH263(8));
    Compare<&Table::H263DecDequantInter>(test::DequantiseH263());
    // The portable table has another transform, so the plain form of the same one stands in for it.
    CompareTo(&InverseDctAp922_c, "H263DecIDCT8x8", &Table::H263DecIDCT8x8,
              [](auto kernel, test::KernelRun& run) { kernel(run.Output<s16>(64, -2048, 2047)); });
}

}  // namespace
}  // namespace orv::h263dec
