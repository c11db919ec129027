/*
 * Runs each kernel of the MPEG-2 table on the same generated input at the available processor
 * levels and expects equal output, down to the unused bytes between rows.
 */
#include "mpeg2dec/include/kernels.h"

#include "support/kernel_slots.h"

namespace orv::mpeg2dec {
namespace {

using test::KernelRun;
using Mpeg2Kernels = test::KernelSlots<Mpeg2DecKernelsFor>;

TEST_F(Mpeg2Kernels, AreEqualAtAllLevels) {
    const auto predict = [](auto kernel, KernelRun& run) {
        const u8* src = run.Input<u8>(17 * 19);
        kernel(run.Output<u8>(16 * 20), 20, src, 19, run.Pick({4, 8, 16}));
    };
    // The number of the form is split into the three table indices: 13 becomes [1][1][1], and 0 to
    // 15 reach each entry once.
    for (s32 form = 0; form < 16; ++form)
        Compare(
            "prediction " + std::to_string(form),
            [form](const Table& table) -> auto& {
                return table.Mpeg2DecFormComponentPrediction[form / 8][form / 4 % 2][form % 4];
            },
            predict, 30);

    Compare<&Table::Mpeg2DecAddBlock>([](auto kernel, KernelRun& run) {
        const s16* block = run.Input<s16>(64, -512, 511);
        kernel(run.Output<u8>(8 * 11), block, 11, run.Number(0, 1) == 1);
    });

    const auto transform = [](auto kernel, KernelRun& run) {
        const s32 range = run.Pick({4, 100, 2047}), coded = run.Pick({1, 1, 32, 64});
        s16* block = run.Output<s16>(64, -range - 1, range);
        // The kernel is told the last position that may be filled, so the rest is cleared.
        // Position 63 can still be odd, as mismatch control may set it behind that position.
        std::fill(block + coded, block + 64, 0);
        block[63] = static_cast<s16>(block[63] ^ run.Number(0, 1));
        kernel(block, static_cast<u32>(coded - 1));
    };
    Compare<&Table::Mpeg2DecIdct8x8>(transform, 3000);
}

}  // namespace
}  // namespace orv::mpeg2dec
