#include "mpeg4dec/include/kernels.h"

#include "common/mpeg/block_store.h"
#include "common/transform/ap922.h"
#include "mpeg4dec/include/kernel_forms.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::mpeg4dec {
namespace {

using test::KernelRun;
using Mpeg4Kernels = test::KernelSlots<Mp4DecKernelsFor>;

TEST_F(Mpeg4Kernels, Prediction) {
    Compare<&Table::Mp4DecPixAvgC8x4, &Table::Mp4DecPixAvgV8x4, &Table::Mp4DecPixAvgH8x4, &Table::Mp4DecCopyBlock8x4,
            &Table::Mp4DecPixAvgC8x8, &Table::Mp4DecPixAvgV8x8, &Table::Mp4DecPixAvgH8x8, &Table::Mp4DecCopyBlock8x8,
            &Table::Mp4DecPixAvgC16x16, &Table::Mp4DecPixAvgV16x16, &Table::Mp4DecPixAvgH16x16,
            &Table::Mp4DecCopyBlock16x16>(test::kPredict, 30);
}

TEST_F(Mpeg4Kernels, PostFilter) {
    Compare<&Table::Mp4DecDeblockHorEdge>([](auto kernel, KernelRun& run) {
        u8* rows = run.Output<u8>(6 * 11);
        kernel(rows + 3 * 11, 11, run.Number(1, 31));
    });
    Compare<&Table::Mp4DecTranspose8x8, &Table::Mp4DecTranspose16x16>([](auto kernel, KernelRun& run) {
        const u8* src = run.Input<u8>(16 * 19);
        kernel(run.Output<u8>(16 * 21), 21, src, 19);
    });
}

TEST_F(Mpeg4Kernels, InverseQuantisation) {
    Compare<&Table::Mp4DecH263DequantIntra>(test::DequantiseH263(8));
    Compare<&Table::Mp4DecH263DequantInter>(test::DequantiseH263());
    const auto withMatrix = [](auto... scaler) {
        return [=](auto kernel, KernelRun& run) {
            const u16* matrix = run.Input<u16>(64, 1, 255, 16);
            const s32 largest = run.Pick({3, 2047});
            s16* block = run.Output<s16>(64, -largest, largest, 16);
            kernel(block, block, matrix, 2 * run.Number(1, 31), scaler...);
        };
    };
    Compare<&Table::Mp4DecIQuantIntra8x8>(withMatrix(8));
    Compare<&Table::Mp4DecIQuantNonIntra8x8>(withMatrix());
}

// The portable table has another transform, so the plain form of the same one stands in for it.
void AddPlainAp922(s16* block, u8* dst, ptrdiff_t stride) {
    InverseDctAp922_c(block);
    mpeg::Mp4DecAddBlock8x8_c(dst, block, stride);
}

TEST_F(Mpeg4Kernels, Residual) {
    Compare<&Table::Mp4DecPutBlock8x8, &Table::Mp4DecAddBlock8x8>(test::kStoreBlock);
    CompareTo(&InverseDctAp922_c, "Mp4DecIDCT8x8", &Table::Mp4DecIDCT8x8,
              [](auto kernel, KernelRun& run) { kernel(run.Output<s16>(64, -2048, 2047)); });
    CompareTo(&AddPlainAp922, "Mp4DecAddiDCT8x8Stride", &Table::Mp4DecAddiDCT8x8Stride,
              [](auto kernel, KernelRun& run) {
                  s16* block = run.Input<s16>(64, -2048, 2047);
                  kernel(block, run.Output<u8>(8 * 11), 11);
              });
    CompareTo(&Mp4DecAddiDCTMB<AddPlainAp922>, "Mp4DecAddiDCTMB", &Table::Mp4DecAddiDCTMB,
              [](auto kernel, KernelRun& run) {
                  const s32 range = run.Pick({4, 100, 2047});
                  s16* blocks = run.Input<s16>(6 * 64, -range - 1, range);
                  const Mp4DecMbContext mb = {run.Output<u8>(16 * 32), run.Output<u8>(8 * 16), run.Output<u8>(8 * 16)};
                  const bool fieldDct = run.Number(0, 1);
                  kernel(mpeg::BlockPlaces(mb, 32, fieldDct), blocks, static_cast<u32>(run.Number(0, 63)));
              });
}

TEST_F(Mpeg4Kernels, SeveralBlocksAreTransformedLikeOne) {
    const auto oneByOne = +[](s16* blocks, s32 count) {
        for (s32 i = 0; i < count; ++i)
            InverseDctAp922_c(blocks + 64 * i);
    };
    test::CompareKernels("blocks", oneByOne, MP4DecIDCT8x8Multi_sse2, VID_CPU_SSE2, [](auto kernel, KernelRun& run) {
        s16* blocks = run.Output<s16>(6 * 64, -300, 300);
        kernel(blocks, run.Number(0, 6));
    });
}

}  // namespace
}  // namespace orv::mpeg4dec
