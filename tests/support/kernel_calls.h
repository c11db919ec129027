// How to call the kernels that several modules' tables have in common.
#pragma once

#include "common/h265/sao_block.h"
#include "common/picture/copy_picture.h"
#include "support/kernel_harness.h"

namespace orv::test {

inline constexpr auto kCopyPicture = [](auto kernel, KernelRun& run) {
    const s32 width = run.Pick({16, 48, 96, 100}), height = run.Pick({2, 14}), stride = run.Pick({128, 160});
    const u8* const y = run.Input<u8>(14 * 160);
    const u8 *const u = run.Input<u8>(7 * 80), *const v = run.Input<u8>(7 * 80);
    u8* const out = run.Output<u8>(14 * 100 * 3 / 2, 0, 0, static_cast<u32>(run.Pick({1, 16})));
    kernel(Picture420{y, u, v, stride, stride / 2, width, height}, out);
};

inline constexpr auto kSaoBlock = [](auto kernel, KernelRun& run) {
    const s32 width = run.Number(1, 132), height = run.Number(1, 9), stride = width + 24;
    const u8* const src = run.Input<u8>(static_cast<size_t>(stride * (height + 9))) + 4 * stride + 4;
    u8* const dst = run.Output<u8>(static_cast<size_t>((width + 5) * height));
    h265::SaoOffsets sao = {static_cast<u8>(run.Number(0, h265::kSaoBand)), static_cast<u8>(run.Number(0, 31)), {}};
    for (s8& offset : sao.offset)
        offset = static_cast<s8>(sao.type == h265::kSaoBand ? run.Number(-128, 127) : run.Number(-6, 6));
    kernel(sao, src, stride, dst, width + 5, width, height);
};

// Half-sample prediction of up to 16x16
inline constexpr auto kPredict = [](auto kernel, KernelRun& run) {
    const u8* src = run.Input<u8>(17 * 19);
    kernel(run.Output<u8>(16 * 20), 20, src, 19, run.Number(0, 1));
};

// A transformed block that becomes samples, or is added to them
inline constexpr auto kStoreBlock = [](auto kernel, KernelRun& run) {
    const s16* block = run.Input<s16>(64, -512, 511);
    kernel(run.Output<u8>(8 * 11), block, 11);
};

// Inverse quantisation as in H.263; `scalers` stands for the DC scaler of intra blocks.
template <class... Scalers>
constexpr auto DequantiseH263(Scalers... scalers) {
    return [=](auto kernel, KernelRun& run) {
        s16* block = run.Output<s16>(64, -1024, 1023);
        kernel(block, block, run.Number(1, 31), scalers...);
    };
}

}  // namespace orv::test
