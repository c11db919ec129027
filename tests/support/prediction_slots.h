// Compares slots of the H.263 and MPEG-4 decoders' kernel tables between two processor levels.
#pragma once

#include "common/mpeg/half_sample.h"
#include "support/kernel_harness.h"

namespace orv::test {

template <class Table>
void ComparePredictionSlots(const Table& portable, const Table& faster,
                            std::initializer_list<mpeg::PixAvgKernel * Table::*> slots) {
    for (const auto slot : slots)
        CompareKernels(
            "prediction", portable.*slot, faster.*slot, VID_CPU_SSE2,
            [](auto kernel, KernelRun& run) {
                const u8* src = run.Input<u8>(17 * 19);
                kernel(run.Output<u8>(16 * 20), 20, src, 19, run.Number(0, 1));
            },
            30);
}

}  // namespace orv::test
