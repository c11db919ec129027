// The faster kernels of the three encoders against the portable ones.
#include "h263enc/include/kernels.h"
#include "common/mpeg/dequantise.h"
#include "common/mpegenc/residual.h"
#include "common/transform/ap922.h"
#include "mpeg2enc/include/kernels.h"
#include "mpeg4enc/include/kernels.h"
#include "support/kernel_harness.h"

namespace orv::test {
namespace {

using namespace mpegenc;

constexpr s32 kStride = 35;

// A macroblock with a sample to spare on every side.
Samples Area(KernelRun& run, s32 low = 0, s32 high = 255) {
    return Samples{run.Input<u8>(19 * kStride, low, high), kStride}.At(1, 1);
}
Samples Target(KernelRun& run) {
    return {run.Output<u8>(17 * kStride), kStride};
}

// A source and its prediction; their difference is often faint.
std::pair<Samples, Samples> Pair(KernelRun& run) {
    const s32 reach = run.Pick({1, 3, 8, 127});
    const Samples src = Area(run, 127 - reach, 128 + reach);
    return {src, Area(run, 127 - reach, 128 + reach).At(1, 0)};
}

const s16* SparseLevels(KernelRun& run, s32 largest) {
    s16* levels = run.Input<s16>(64, -largest, largest);
    const s32 oneIn = run.Pick({1, 4, 30});
    for (s32 i = 0; i < 64; ++i)
        if (run.Number(1, oneIn) > 1) levels[i] = 0;
    levels[0] = static_cast<s16>(run.Number(1, 127));
    return levels;
}

template <class Table, class Kernel, class Body>
void CompareSlots(Table (*tableFor)(u32), std::initializer_list<Kernel Table::*> slots, Body body) {
    for (const auto& slot : slots) {
        SCOPED_TRACE(testing::Message() << "slot " << &slot - slots.begin());
        const auto plain = tableFor(0).*slot, sse2 = tableFor(VID_CPU_SSE2).*slot;
        const auto ssse3 = tableFor(VID_CPU_SSE2 | VID_CPU_SSSE3).*slot;
        if (sse2 != plain) CompareKernels("encoder kernel", plain, sse2, VID_CPU_SSE2, body, 120);
        if (ssse3 != sse2) CompareKernels("encoder kernel", plain, ssse3, VID_CPU_SSSE3, body, 120);
    }
}

TEST(MpegEncoderKernels, SearchAndPrediction) {
    using K = mpeg4enc::Mp4EncKernels;
    const auto tableFor = mpeg4enc::Mp4EncKernelsFor;
    const auto average = [](auto kernel, KernelRun& run) {
        const Samples src = Area(run), dst = Target(run);
        kernel(src.first, src.stride, dst.first, 20, run.Number(0, 1));
    };
    CompareSlots(tableFor, {&K::PixAvgC8x8, &K::PixAvgV8x9, &K::PixAvgH9x8, &K::PixAvgV16x17, &K::PixAvgH17x16},
                 average);
    CompareSlots(tableFor, {&K::PixAvgV8x8UV, &K::PixAvgH8x8UV}, [](auto kernel, KernelRun& run) {
        const Samples src = Area(run), dst = Target(run);
        kernel(src.first, src.first + 9, dst.first, dst.first + 9, src.stride, 20, run.Number(0, 1));
    });
    using H = h263enc::H263EncKernels;
    CompareSlots(h263enc::H263EncKernelsFor,
                 {&H::H263PixAvgH8x8, &H::H263PixAvgV8x8, &H::H263PixAvgH9x8, &H::H263PixAvgV8x9}, average);
    CompareSlots(tableFor, {&K::MP4EncSAD16x16Intra}, [](auto kernel, KernelRun& run) {
        const auto [cur, ref] = Pair(run);
        s32* sums = run.Output<s32>(2);
        sums[0] = static_cast<s32>(kernel(cur.first, cur.stride, ref.first, ref.stride, sums + 1));
    });
    CompareSlots(tableFor, {&K::MP4EncPixAvgHV}, [](auto kernel, KernelRun& run) {
        const Samples ref = Area(run), planes = Target(run);
        kernel(ref.first, ref.stride, planes.first, kStride, planes.first + 18, kStride, run.Number(0, 1));
    });
    CompareSlots(tableFor, {&K::MP4HalfSAD4Point}, [](auto kernel, KernelRun& run) {
        const Samples cur = Area(run), planes = Area(run);
        kernel(cur.first, cur.stride, planes.first, 20, planes.first + 5, 24, run.Output<s32>(4));
    });
}

TEST(MpegEncoderKernels, EventWriters) {
    using M = mpeg4enc::Mp4EncKernels;
    using H = h263enc::H263EncKernels;
    const auto write = [](KernelRun& run, s32 largest, auto call) {
        BitWriter writer(run.Output<u8>(256), 256);
        call(writer, SparseLevels(run, largest));
        writer.Flush();
    };
    CompareSlots(mpeg4enc::Mp4EncKernelsFor, {&M::MP4EncBsWriteIntraBlockResidual, &M::MP4EncBsWriteInterBlockResidual},
                 [&](auto kernel, KernelRun& run) {
                     write(run, 1024, [&](BitWriter& writer, const s16* levels) { kernel(levels, std::ref(writer)); });
                 });
    CompareSlots(h263enc::H263EncKernelsFor, {&H::CodeCoeffIntra, &H::H263CodeCoeffInter},
                 [&](auto kernel, KernelRun& run) {
                     write(run, 127, [&](BitWriter& writer, const s16* levels) { kernel(std::ref(writer), levels); });
                 });
}

// The portable steps around the transforms of AP-922.
u32 PlainAp922Block(const Samples& src, const Samples& pred, s16* levels, s32 qp, s32 dcScaler, const Samples& rec) {
    const bool intra = dcScaler > 0;
    const u8* prediction = intra ? kZeroRow : pred.first;
    s16 block[64];
    Subtract8x8(block, src.first, src.stride, prediction, intra ? 0 : pred.stride);
    ForwardDctAp922_c(block);
    const bool coded = Quantise(levels, block, intra, qp, intra ? 0 : qp / 2, kAnyLevel);
    if (intra) levels[0] = static_cast<s16>(DivideRounded(block[0], dcScaler));
    intra ? mpeg::Mp4DecH263DequantIntra_c(block, levels, qp, dcScaler)
          : mpeg::Mp4DecH263DequantInter_c(block, levels, qp);
    InverseDctAp922_c(block);
    Reconstruct8x8(block, rec.first, rec.stride, prediction, intra ? 0 : pred.stride);
    return coded;
}

TEST(MpegEncoderKernels, Mpeg4Blocks) {
    const auto body = [](auto kernel, KernelRun& run) {
        const auto [src, pred] = Pair(run);
        const s32 qp = run.Number(1, 31), dcScaler = run.Pick({0, 0, 8, 25});
        s16* levels = run.Output<s16>(64);
        const u32 coded = kernel(src, pred, levels, qp, dcScaler, Target(run));
        if (!coded) std::fill(levels + (dcScaler > 0), levels + 64, 0);
        *run.Output<u32>(1) = coded;
    };
    CompareKernels("block", PlainAp922Block, mpeg4enc::Mp4Transform_sse2, VID_CPU_SSE2, body, 600);
    CompareKernels("block", PlainAp922Block, mpeg4enc::Mp4Transform_ssse3, VID_CPU_SSSE3, body, 600);
}

TEST(MpegEncoderKernels, H263TransformsUndoEachOther) {
    for (const u32 level : {0u, u32{VID_CPU_SSE2}}) {
        const h263enc::H263EncKernels table = h263enc::H263EncKernelsFor(level);
        const auto sample = [](s32 i) { return static_cast<s16>(i * 37 % 200 - 100); };
        s16 block[64];
        for (s32 i = 0; i < 64; ++i)
            block[i] = sample(i);
        table.H263DCT8x8(block);
        table.H263IDCT8x8(block);
        for (s32 i = 0; i < 64; ++i)
            EXPECT_NEAR(block[i], sample(i), 1) << "level " << level;
    }
}

TEST(MpegEncoderKernels, H263Quantisers) {
    using K = h263enc::H263EncKernels;
    CompareSlots(h263enc::H263EncKernelsFor, {&K::H263QuantIntra, &K::H263QuantInter}, [](auto kernel, KernelRun& run) {
        const s32 qp = run.Number(1, 31), largest = run.Pick({2 * qp - 1, 2 * qp, 2 * qp + qp / 2, 2040});
        const s16* block = run.Input<s16>(64, -largest, largest);
        s16* levels = run.Output<s16>(64);
        std::fill_n(levels, 64, 0);
        *run.Output<u8>(1) = kernel(levels, block, qp);
    });
}

TEST(MpegEncoderKernels, Mpeg2Blocks) {
    using namespace mpeg2enc;
    CompareKernels("intra", Mpeg2EncCodeIntraBlock_c, Mpeg2EncCodeIntraBlock_sse2, VID_CPU_SSE2,
                   [](auto kernel, KernelRun& run) {
                       const Samples src = Pair(run).first, rec = Target(run);
                       s16* levels = run.Output<s16>(64);
                       kernel(src, levels, run.Number(1, 31), rec);
                   });
    CompareKernels("inter", Mpeg2EncCodeInterBlock_c, Mpeg2EncCodeInterBlock_sse2, VID_CPU_SSE2,
                   [](auto kernel, KernelRun& run) {
                       const auto [src, pred] = Pair(run);
                       const s32 qp = run.Number(1, 31);
                       s16* levels = run.Output<s16>(64);
                       std::fill_n(levels, 64, 0);
                       const bool coded = kernel(src, pred, levels, qp, Target(run));
                       *run.Output<u8>(1) = coded;
                   });
}

}  // namespace
}  // namespace orv::test
