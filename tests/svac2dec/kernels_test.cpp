// Every slot of the kernel table at every processor level, against its portable form.
#include "svac2dec/include/kernels.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::svac2dec {
namespace {

using test::KernelRun;
using Svac2Kernels = test::KernelSlots<SVAC2DecKernelsFor, 200>;

// A few large coefficients or many small ones in a corner of the block, so that no sum leaves 16 bits
const s16* Coefficients(KernelRun& run, s32 side, s32 corner) {
    s16* const coefs = run.Input<s16>(static_cast<size_t>(side * side), -1, 1, 16);
    std::fill_n(coefs, side * side, 0);
    const s32 count = run.Pick({1, 3, 20, 200}), rows = run.Number(1, corner), columns = run.Number(1, corner);
    for (s32 i = 0; i < count; ++i) {
        const s32 row = run.Number(0, rows - 1);
        s16& coefficient = coefs[row * side + run.Number(0, columns - 1)];
        coefficient = static_cast<s16>(run.Number(-12000, 12000) / count);
    }
    return coefs;
}

TEST_F(Svac2Kernels, Transforms) {
    const auto transform = [](s32 side, s32 corner) {
        return [=](auto kernel, KernelRun& run) {
            const s16* coefs = Coefficients(run, side, corner);
            kernel(coefs, run.Output<u8>(40 * side), 40);
        };
    };
    Compare<&Table::SVAC2DecIDct32x321024Add, &Table::SVAC2DecIDct32x3234Add>(transform(32, 32));
    Compare<&Table::SVAC2DecIDct32x321Add>(transform(32, 2));
    Compare<&Table::SVAC2DecIDct16x16256Add>(transform(16, 16));
    Compare<&Table::SVAC2DecIDct16x1610Add>(transform(16, 4));
    Compare<&Table::SVAC2DecIDct16x161Add>(transform(16, 2));
    Compare<&Table::SVAC2DecIDct8x864Add>(transform(8, 8));
    Compare<&Table::SVAC2DecIDct8x812Add>(transform(8, 4));
    Compare<&Table::SVAC2DecIDct8x81Add>(transform(8, 2));
    Compare<&Table::SVAC2DecIDct4x416Add>(transform(4, 4));
    Compare<&Table::SVAC2DecIDct4x41Add>(transform(4, 2));
    const auto hybrid = [](s32 side) {
        return [=](auto kernel, KernelRun& run) {
            const s16* coefs = Coefficients(run, side, side);
            u8* dst = run.Output<u8>(24 * side);
            kernel(coefs, dst, 24, static_cast<SVAC2DecTxType>(run.Number(0, 3)));
        };
    };
    Compare<&Table::SVAC2DecIHt16x16256Add>(hybrid(16));
    Compare<&Table::SVAC2DecIHt8x864Add>(hybrid(8));
    Compare<&Table::SVAC2DecIHt4x416Add>(hybrid(4));
}

TEST_F(Svac2Kernels, OverflowWrapsInPortableTransformsAndSaturatesInOthers) {
    alignas(16) const s16 coefs[64] = {32767, 0, 32767};
    const auto firstRow = [&](u32 features) {
        std::vector<u8> samples(64, 128);
        SVAC2DecKernelsFor(features).SVAC2DecIDct8x864Add(coefs, samples.data(), 8);
        samples.resize(8);
        return samples;
    };
    EXPECT_EQ((std::vector<u8>{0, 0, 255, 0, 0, 255, 0, 0}), firstRow(0));
    EXPECT_EQ((std::vector<u8>{255, 255, 255, 0, 0, 255, 255, 255}), firstRow(VID_CPU_SSE2));
}

TEST_F(Svac2Kernels, Dequantisers) {
    const auto dequantise = [](s32 side) {
        return [=](auto kernel, KernelRun& run) {
            const s16* steps = run.Input<s16>(2, 4, 300);
            kernel(run.Output<s16>(side * side, -2000, 2000, 16), steps, side == 32);
        };
    };
    Compare<&Table::SVAC2DecDeQuant32x32>(dequantise(32), 30);
    Compare<&Table::SVAC2DecDeQuant16x16>(dequantise(16), 30);
    Compare<&Table::SVAC2DecDeQuant8x8>(dequantise(8), 30);
    Compare<&Table::SVAC2DecDeQuant4x4>(dequantise(4), 30);
}

TEST_F(Svac2Kernels, IntraPredictors) {
    for (s32 txSize = 0; txSize < kTxSizes; ++txSize) {
        const s32 side = 4 << txSize;
        const auto withEdges = [side](auto call) {
            return [=](auto kernel, KernelRun& run) {
                const u8* above = run.Input<u8>(1 + 2 * side) + 1;
                const u8* left = run.Input<u8>(2 * side);
                call(kernel, run, run.Output<u8>(40 * side), above, left);
            };
        };
        const auto plain = withEdges([=](auto kernel, KernelRun&, u8* dst, const u8* above, const u8* left) {
            kernel(dst, 40, side, above, left);
        });
        Compare<&Table::SVAC2DecPredIntraHorAdi, &Table::SVAC2DecPredIntraVertAdi>(plain, 12);
        CompareEntry<&Table::SVAC2DecPredIntraTmTable>(txSize, plain, 30);
        CompareEntry<&Table::SVAC2DecPredIntraPlaneTable>(txSize, plain);
        Compare<&Table::SVAC2DecIntraPredDC>(
            withEdges([=](auto kernel, KernelRun& run, u8* dst, const u8* above, const u8* left) {
                const s32 edges = run.Number(0, 3);
                kernel(dst, 40, txSize, above, left, edges & 1, edges & 2);
            }),
            60);
        for (s32 mode = kFirstAngularMode; mode <= kLastAngularMode; ++mode) {
            if (mode == kModeVertical || mode == kModeHorizontal) continue;
            CompareEntry<&Table::SVAC2DecPredIntraAngTable>(
                txSize, withEdges([=](auto kernel, KernelRun&, u8* dst, const u8* above, const u8* left) {
                    kernel(dst, 40, mode, side, above, left);
                }),
                12);
        }
    }
}

// A block with room around its source for the taps and for whole vectors
struct Block {
    Block(KernelRun& run, s32 blockWidth, s32 blockHeight, s32 scale = 1)
        : width(blockWidth),
          height(blockHeight),
          srcStride(scale * width + 24),
          dstStride(width + 5),
          src(run.Input<u8>(srcStride * (scale * height + 9)) + 4 * srcStride + 4),
          dst(run.Output<u8>(dstStride * height)) {}

    s32 width, height, srcStride, dstStride;
    const u8* src;
    u8* dst;
};

Block PredictedBlock(KernelRun& run, s32 scale = 1) {
    const s32 width = run.Pick({4, 8, 16, 32, 48, 64, 128});
    return {run, width, run.Pick({4, 8, 12, width == 16 ? 128 : 16}), scale};
}

ConvolveAxis AnyAxis(KernelRun& run, s32 step = kPhases) {
    return {&kInterpFilters[run.Number(0, 3)], run.Number(1, 15), step};
}

TEST_F(Svac2Kernels, Interpolation) {
    Compare<&Table::SVAC2DecConvolveAvg, &Table::SVAC2DecConvolveCopy>(
        [](auto kernel, KernelRun& run) {
            const Block b = PredictedBlock(run);
            kernel(b.src, b.srcStride, b.dst, b.dstStride, b.width, b.height);
        },
        40);
    Compare<&Table::SVAC2DecConvolve8Horiz, &Table::SVAC2DecConvolve8AvgHoriz, &Table::SVAC2DecConvolve8Vert,
            &Table::SVAC2DecConvolve8AvgVert>([](auto kernel, KernelRun& run) {
        const Block b = PredictedBlock(run);
        kernel(b.src, b.srcStride, b.dst, b.dstStride, AnyAxis(run), b.width, b.height);
    });
    Compare<&Table::SVAC2DecConvolve8, &Table::SVAC2DecConvolve8Avg>(
        [](auto kernel, KernelRun& run) {
            const s32 step = run.Pick({16, 16, 16, 16, 20, 32});
            const Block b = PredictedBlock(run, step > 16 ? 2 : 1);
            const ConvolveAxis x = AnyAxis(run, step), y = AnyAxis(run, run.Pick({16, step}));
            kernel(b.src, b.srcStride, b.dst, b.dstStride, x, y, b.width, b.height);
        },
        400);
}

TEST_F(Svac2Kernels, SampleOffsetsAndCopy) {
    Compare<&Table::SVAC2DecSaoOnBlock>(test::kSaoBlock, 600);
    Compare<&Table::SVAC2DecOutputRecImage>(test::kCopyPicture);
}

TEST_F(Svac2Kernels, AdaptiveLoopFilter) {
    Compare<&Table::SVAC2DecFilterCompRegion>(
        [](auto kernel, KernelRun& run) {
            const Block b(run, 16 * run.Number(1, 8), 6);
            // Around the limits of what fits 16 bits, and far beyond
            const s32 largest = run.Pick({3, 10, 20, 70, 127});
            AlfWeights weights;
            for (s16& weight : weights)
                weight = static_cast<s16>(run.Number(0, largest > 20 ? 4 : 1) <= 1 ? run.Number(-largest, largest) : 0);
            weights[kAlfPairs] = static_cast<s16>(run.Number(-30, 100));
            kernel(weights, b.src, b.srcStride, b.dst, b.dstStride, b.width, b.height);
        },
        600);
}

SVAC2DecLoopFilterThresh AnyLimits(KernelRun& run) {
    SVAC2DecLoopFilterThresh limits;
    std::memset(limits.u8EdgeLimit, run.Number(5, 193), 16);
    std::memset(limits.u8InnerLimit, run.Number(1, 63), 16);
    std::memset(limits.u8HevThresh, run.Number(0, 3), 16);
    return limits;
}

// The corner of four patches of 16x16 samples: flat or rough, with steps between them, also at the ends of the range
u8* Patches(KernelRun& run) {
    u8* const samples = run.Output<u8>(32 * 32);
    const s32 base = run.Pick({0, 128, 255}), step = run.Number(-70, 70) / run.Pick({1, 8}),
              roughness = run.Pick({1, 1, 2, 6, 50});
    for (s32 i = 0; i < 32 * 32; ++i)
        samples[i] = ClipU8(base + (i % 32 / 16 == i / 512 ? step : 0) + run.Number(0, roughness));
    return samples + 16 * 32 + 16;
}

TEST_F(Svac2Kernels, EdgeFilters) {
    Compare<&Table::SVAC2DecLPFHorizontal4, &Table::SVAC2DecLPFHorizontal8, &Table::SVAC2DecLPFVertical4,
            &Table::SVAC2DecLPFVertical8, &Table::SVAC2DecLPFVertical16, &Table::SVAC2DecLPFVertical16Dual>(
        [](auto kernel, KernelRun& run) {
            u8* const edge = Patches(run);
            kernel(edge, 32, AnyLimits(run));
        });
    Compare<&Table::SVAC2DecLPFHorizontal4Dual, &Table::SVAC2DecLPFHorizontal8Dual, &Table::SVAC2DecLPFVertical4Dual,
            &Table::SVAC2DecLPFVertical8Dual>([](auto kernel, KernelRun& run) {
        const SVAC2DecLoopFilterThresh first = AnyLimits(run), second = AnyLimits(run);
        kernel(Patches(run), 32, first, second);
    });
    Compare<&Table::SVAC2DecLPFHorizontal16>([](auto kernel, KernelRun& run) {
        const SVAC2DecLoopFilterThresh limits = AnyLimits(run);
        u8* const edge = Patches(run);
        kernel(edge, 32, limits, run.Number(1, 2));
    });
}

}  // namespace
}  // namespace orv::svac2dec
