#include "mpeg4dec/include/kernels.h"

#include "common/mpeg/block_store.h"
#include "common/transform/ap922.h"
#include "mpeg4dec/include/kernel_forms.h"
#include "support/prediction_slots.h"

namespace orv::mpeg4dec {
namespace {

using test::CompareKernels;
using test::KernelRun;
using Table = Mp4DecKernelTable;

Table TableFor(u32 features) {
    Mp4DecSelectKernels(features);
    const Table table = Mp4DecDspTable;
    Mp4DecSelectKernels(VidCpuDetect());
    return table;
}

TEST(Mpeg4Kernels, PredictionIsEqualAtAllLevels) {
    test::ComparePredictionSlots(
        TableFor(0), TableFor(VID_CPU_SSE2),
        {&Table::Mp4DecPixAvgC8x4, &Table::Mp4DecPixAvgV8x4, &Table::Mp4DecPixAvgH8x4, &Table::Mp4DecCopyBlock8x4,
         &Table::Mp4DecPixAvgC8x8, &Table::Mp4DecPixAvgV8x8, &Table::Mp4DecPixAvgH8x8, &Table::Mp4DecCopyBlock8x8,
         &Table::Mp4DecPixAvgC16x16, &Table::Mp4DecPixAvgV16x16, &Table::Mp4DecPixAvgH16x16,
         &Table::Mp4DecCopyBlock16x16});
}

TEST(Mpeg4Kernels, PostFilterIsEqualAtAllLevels) {
    const Table portable = TableFor(0), faster = TableFor(VID_CPU_SSE2);
    CompareKernels("edge", portable.Mp4DecDeblockHorEdge, faster.Mp4DecDeblockHorEdge, VID_CPU_SSE2,
                   [](auto kernel, KernelRun& run) {
                       u8* rows = run.Output<u8>(6 * 11);
                       kernel(rows + 3 * 11, 11, run.Number(1, 31));
                   });
    for (const auto slot : {&Table::Mp4DecTranspose8x8, &Table::Mp4DecTranspose16x16})
        CompareKernels("transpose", portable.*slot, faster.*slot, VID_CPU_SSE2, [](auto kernel, KernelRun& run) {
            const u8* src = run.Input<u8>(16 * 19);
            kernel(run.Output<u8>(16 * 21), 21, src, 19);
        });
}

// The portable table has another transform, so the plain form of the same one stands in for it.
void AddPlainAp922(s16* block, u8* dst, ptrdiff_t stride) {
    InverseDctAp922_c(block);
    mpeg::Mp4DecAddBlock8x8_c(dst, block, stride);
}

TEST(Mpeg4Kernels, FasterResidualIsThatOfAp922) {
    CompareKernels(
        "macroblock", Mp4DecAddiDCTMB<AddPlainAp922>, TableFor(VID_CPU_SSE2).Mp4DecAddiDCTMB, VID_CPU_SSE2,
        [](auto kernel, KernelRun& run) {
            const s32 range = run.Pick({4, 100, 2047});
            s16* blocks = run.Input<s16>(6 * 64, -range - 1, range);
            const Mp4DecMbContext mb = {run.Output<u8>(16 * 32), run.Output<u8>(8 * 16), run.Output<u8>(8 * 16)};
            const bool fieldDct = run.Number(0, 1);
            kernel(mpeg::BlockPlaces(mb, 32, fieldDct), blocks, static_cast<u32>(run.Number(0, 63)));
        });
}

TEST(Mpeg4Kernels, SeveralBlocksAreTransformedLikeOne) {
    const auto oneByOne = +[](s16* blocks, s32 count) {
        for (s32 i = 0; i < count; ++i)
            InverseDctAp922_c(blocks + 64 * i);
    };
    CompareKernels("blocks", oneByOne, MP4DecIDCT8x8Multi_sse2, VID_CPU_SSE2, [](auto kernel, KernelRun& run) {
        s16* blocks = run.Output<s16>(6 * 64, -300, 300);
        kernel(blocks, run.Number(0, 6));
    });
}

}  // namespace
}  // namespace orv::mpeg4dec
