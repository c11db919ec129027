// The faster kernels of the three encoders against the portable ones.
#include "h263enc/include/kernels.h"
#include "common/mpeg/dequantise.h"
#include "common/mpegenc/residual.h"
#include "common/transform/ap922.h"
#include "mpeg2enc/include/kernels.h"
#include "mpeg4enc/include/kernels.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::test {
namespace {

using namespace mpegenc;

using Mpeg4EncKernels = KernelSlots<mpeg4enc::Mp4EncKernelsFor, 120>;
using H263EncKernels = KernelSlots<h263enc::H263EncKernelsFor, 120>;
using Mpeg2EncKernels = KernelSlots<mpeg2enc::Mpeg2EncKernelsFor, 120>;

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

constexpr auto kAverage = [](auto kernel, KernelRun& run) {
    const Samples src = Area(run), dst = Target(run);
    kernel(src.first, src.stride, dst.first, 20, run.Number(0, 1));
};
constexpr auto kSad = [](auto kernel, KernelRun& run) {
    const auto [cur, ref] = Pair(run);
    *run.Output<u32>(1) = static_cast<u32>(kernel(cur.first, cur.stride, ref.first, ref.stride));
};
constexpr auto kSad4Point = [](auto kernel, KernelRun& run) {
    const auto [cur, ref] = Pair(run);
    kernel(cur.first, cur.stride, ref.first, ref.stride, run.Output<s32>(4));
};
constexpr auto kDeviation = [](auto kernel, KernelRun& run) {
    const Samples cur = Area(run);
    *run.Output<u32>(1) = static_cast<u32>(kernel(cur.first, cur.stride));
};

TEST_F(Mpeg4EncKernels, SearchAndPrediction) {
    Compare<&Table::PixAvgC8x8, &Table::PixAvgV8x9, &Table::PixAvgH9x8, &Table::PixAvgV16x17, &Table::PixAvgH17x16>(
        kAverage);
    Compare<&Table::PixAvgV8x8UV, &Table::PixAvgH8x8UV>([](auto kernel, KernelRun& run) {
        const Samples src = Area(run), dst = Target(run);
        kernel(src.first, src.first + 9, dst.first, dst.first + 9, src.stride, 20, run.Number(0, 1));
    });
    Compare<&Table::MP4SAD16x16, &Table::MP4SAD8x8>(kSad);
    Compare<&Table::MP4SAD16_4Point, &Table::MP4SAD8_4Point>(kSad4Point);
    Compare<&Table::MP4Deviation16x16>(kDeviation);
    Compare<&Table::MP4EncSAD16x16Intra>([](auto kernel, KernelRun& run) {
        const auto [cur, ref] = Pair(run);
        s32* sums = run.Output<s32>(2);
        sums[0] = static_cast<s32>(kernel(cur.first, cur.stride, ref.first, ref.stride, sums + 1));
    });
    Compare<&Table::MP4EncPixAvgHV>([](auto kernel, KernelRun& run) {
        const Samples ref = Area(run), planes = Target(run);
        kernel(ref.first, ref.stride, planes.first, kStride, planes.first + 18, kStride, run.Number(0, 1));
    });
    Compare<&Table::MP4HalfSAD4Point>([](auto kernel, KernelRun& run) {
        const Samples cur = Area(run), planes = Area(run);
        kernel(cur.first, cur.stride, planes.first, 20, planes.first + 5, 24, run.Output<s32>(4));
    });
}

TEST_F(H263EncKernels, SearchAndPrediction) {
    Compare<&Table::H263PixAvgH8x8, &Table::H263PixAvgV8x8, &Table::H263PixAvgC8x8, &Table::H263PixAvgH9x8,
            &Table::H263PixAvgV8x9, &Table::H263PixAvgH17x16, &Table::H263PixAvgV16x17>(kAverage);
    Compare<&Table::H263SAD16>(kSad);
    Compare<&Table::H263SAD16_4Point>(kSad4Point);
    Compare<&Table::H263Deviation16x16>(kDeviation);
}

TEST_F(Mpeg2EncKernels, SearchAndPrediction) {
    Compare<&Table::Mpeg2EncPixAvgH, &Table::Mpeg2EncPixAvgV, &Table::Mpeg2EncPixAvgC, &Table::PixAvgH17x16,
            &Table::PixAvgV16x17>(kAverage);
    Compare<&Table::Mpeg2EncSAD16>(kSad);
    Compare<&Table::MP4SAD16_4Point>(kSad4Point);
    Compare<&Table::MP4Deviation16x16>(kDeviation);
}

void WriteEvents(KernelRun& run, s32 largest, auto write) {
    BitWriter writer(run.Output<u8>(256), 256);
    write(writer, SparseLevels(run, largest));
    writer.Flush();
}

TEST_F(Mpeg4EncKernels, EventWriters) {
    Compare<&Table::MP4EncBsWriteIntraBlockResidual, &Table::MP4EncBsWriteInterBlockResidual>(
        [](auto kernel, KernelRun& run) {
            WriteEvents(run, 1024, [&](BitWriter& writer, const s16* levels) { kernel(levels, std::ref(writer)); });
        });
}

TEST_F(H263EncKernels, EventWriters) {
    Compare<&Table::CodeCoeffIntra, &Table::H263CodeCoeffInter>([](auto kernel, KernelRun& run) {
        WriteEvents(run, 127, [&](BitWriter& writer, const s16* levels) { kernel(std::ref(writer), levels); });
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

TEST_F(Mpeg4EncKernels, Blocks) {
    CompareTo(
        &PlainAp922Block, "MP4Transform", &Table::MP4Transform,
        [](auto kernel, KernelRun& run) {
            const auto [src, pred] = Pair(run);
            const s32 qp = run.Number(1, 31), dcScaler = run.Pick({0, 0, 8, 25});
            s16* levels = run.Output<s16>(64);
            const u32 coded = kernel(src, pred, levels, qp, dcScaler, Target(run));
            if (!coded) std::fill(levels + (dcScaler > 0), levels + 64, 0);
            *run.Output<u32>(1) = coded;
        },
        600);
    CompareTo(&mpeg4enc::TransformLumaBlocks<PlainAp922Block>, "Mp4TransformMulti", &Table::Mp4TransformMulti,
              [](auto kernel, KernelRun& run) {
                  const auto [src, area] = Pair(run);
                  const Samples pred[4] = {area.Quarter(0), area.Quarter(1), area.Quarter(2), area.Quarter(3)};
                  const s32 qp = run.Number(1, 31), dcScaler = run.Pick({0, 8});
                  auto* const levels = reinterpret_cast<s16(*)[64]>(run.Output<s16>(4 * 64));
                  const u32 pattern = kernel(src, pred, levels, qp, dcScaler, Target(run));
                  for (s32 block = 0; block < 4; ++block)
                      if (!(pattern & 8 >> block)) std::fill(levels[block] + (dcScaler > 0), levels[block] + 64, 0);
                  *run.Output<u32>(1) = pattern;
              });
}

TEST_F(H263EncKernels, TransformsUndoEachOther) {
    for (const u32 level : {0u, u32{VID_CPU_SSE2}}) {
        const Table table = h263enc::H263EncKernelsFor(level);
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

// The coefficients of AP-922 that leave a level; a faster form need not tell the others.
bool PlainAp922Coefficients(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride, s32) {
    Subtract8x8(block, cur.first, cur.stride, pred, predStride);
    ForwardDctAp922_c(block);
    return true;
}
void PlainAp922Samples(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    InverseDctAp922_c(block);
    Reconstruct8x8(block, rec.first, rec.stride, pred, predStride);
}

TEST_F(H263EncKernels, Transforms) {
    const auto inPlace = [](auto kernel, KernelRun& run) { kernel(run.Output<s16>(64, -2048, 2047)); };
    CompareTo(&ForwardDctAp922_c, "H263DCT8x8", &Table::H263DCT8x8, inPlace);
    CompareTo(&InverseDctAp922_c, "H263IDCT8x8", &Table::H263IDCT8x8, inPlace);
    CompareTo(&PlainAp922Coefficients, "H263SubDCT8x8Stride", &Table::H263SubDCT8x8Stride,
              [](auto kernel, KernelRun& run) {
                  const auto [cur, pred] = Pair(run);
                  const s32 smallestCoded = SmallestCodedInter(run.Number(1, 31));
                  s16* block = run.Output<s16>(64);
                  const bool told = kernel(block, cur, pred.first, pred.stride, smallestCoded);
                  for (s32 i = 0; i < 64; ++i)
                      if (!told || std::abs(block[i]) < smallestCoded) block[i] = 0;
              });
    CompareTo(&PlainAp922Samples, "H263AddiDCT8x8Stride", &Table::H263AddiDCT8x8Stride,
              [](auto kernel, KernelRun& run) {
                  const Samples pred = Area(run);
                  kernel(run.Input<s16>(64, -2048, 2047), Target(run), pred.first, pred.stride);
              });
}

TEST_F(H263EncKernels, Quantisers) {
    Compare<&Table::H263QuantIntra, &Table::H263QuantInter>([](auto kernel, KernelRun& run) {
        const s32 qp = run.Number(1, 31), largest = run.Pick({2 * qp - 1, 2 * qp, 2 * qp + qp / 2, 2040});
        const s16* block = run.Input<s16>(64, -largest, largest);
        s16* levels = run.Output<s16>(64);
        std::fill_n(levels, 64, 0);
        *run.Output<u8>(1) = kernel(levels, block, qp);
    });
    Compare<&Table::H263DequantIntra>(DequantiseH263(8));
    Compare<&Table::H263DequantInter>(DequantiseH263());
}

TEST_F(Mpeg2EncKernels, Blocks) {
    Compare<&Table::CodeIntraBlock>(
        [](auto kernel, KernelRun& run) {
            const Samples src = Pair(run).first, rec = Target(run);
            s16* levels = run.Output<s16>(64);
            kernel(src, levels, run.Number(1, 31), rec);
        },
        300);
    Compare<&Table::CodeInterBlock>(
        [](auto kernel, KernelRun& run) {
            const auto [src, pred] = Pair(run);
            const s32 qp = run.Number(1, 31);
            s16* levels = run.Output<s16>(64);
            std::fill_n(levels, 64, 0);
            const bool coded = kernel(src, pred, levels, qp, Target(run));
            *run.Output<u8>(1) = coded;
        },
        300);
    Compare<&Table::ScanMask>([](auto kernel, KernelRun& run) {
        const u64 mask = kernel(SparseLevels(run, 127));
        std::memcpy(run.Output<u8>(8), &mask, 8);
    });
}

}  // namespace
}  // namespace orv::test
