// Every slot of the kernel table, at every processor level, against the portable one; and what no round trip shows:
// that metrics, forward transforms and the quantiser compute the right thing.
#include <algorithm>
#include <tuple>

#include "h265enc/include/kernel_forms.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::h265enc {
namespace {

using test::KernelRun;
using Table = H265EncKernelTable;
using H265EncKernels = test::KernelSlots<H265EncKernelsFor, 120>;

// Wider than the largest block, 64, and unlike the strides 9, 33, 40 and 65 used beside it, so a
// kernel that mixes up its two strides computes something else.
constexpr s32 kStride = 100;

// Often dark, or flat blocks would never differ from each other.
const u8* Samples(KernelRun& run, s32 rows) {
    // The highest value is picked once for the whole block: 1 gives almost flat dark blocks, and
    // 255 stands twice so that the full range comes up more often.
    return run.Input<u8>(static_cast<size_t>(rows * kStride), 0, run.Pick({1, 40, 255, 255}));
}

// Each lambda draws its input through the run and puts a returned number into an Output block,
// which is how it takes part in the comparison. The odd second strides make rows start at changing
// alignments.
TEST_F(H265EncKernels, Metrics) {
    const auto hadamard = [](auto kernel, KernelRun& run) {
        const u8 *a = Samples(run, 8), *b = Samples(run, 8);
        *run.Output<u32>(1) = kernel(a, kStride, b, 9);
    };
    Compare<&Table::H265EncCalcHADs8x8>(hadamard);
    Compare<&Table::H265EncCalcHADs4x4>(hadamard);
    Compare<&Table::H265EncCalcSad>([](auto kernel, KernelRun& run) {
        const u8 *a = Samples(run, 64), *b = Samples(run, 64);
        const s32 width = run.Pick({4, 8, 12, 16, 16, 24, 32, 48, 64}), height = run.Pick({4, 12, 16, 16, 64});
        *run.Output<u32>(1) = kernel(a, kStride, b, 65, width, height);
    });
    Compare<&Table::H265EncGetSSE>([](auto kernel, KernelRun& run) {
        const u8 *a = Samples(run, 64), *b = Samples(run, 64);
        const s32 size = 4 << run.Number(0, 4);
        *run.Output<u32>(1) = kernel(a, kStride, b, 65, size);
    });
}

TEST_F(H265EncKernels, CopiesResidualsAndFills) {
    Compare<&Table::H265EncSaveBuf>([](auto kernel, KernelRun& run) {
        const ConstPlane from = {Samples(run, 32), kStride};
        // A stride of 33 leaves a spare column beside a block of 32 and more beside smaller ones,
        // so a write beyond the block still lands in the Output.
        const Plane to = {run.Output<u8>(32 * 33), 33};
        kernel(to, from, 4 << run.Number(0, 3));
    });
    Compare<&Table::H265EncGetResi>([](auto kernel, KernelRun& run) {
        const ConstPlane source = {Samples(run, 32), kStride}, prediction = {Samples(run, 32), 33};
        const s32 size = 4 << run.Number(0, 3);
        kernel(run.Output<s16>(1024), source, prediction, size);
    });
    Compare<&Table::H265EncRecognizer>([](auto kernel, KernelRun& run) {
        const s32 size = 4 << run.Number(0, 3), limit = run.Pick({100, 14896});
        const u8* prediction = Samples(run, 32);
        const s16* residual = run.Input<s16>(1024, -limit, limit);
        kernel(run.Output<u8>(32 * 33), 33, prediction, kStride, residual, size);
    });
    Compare<&Table::H265EncSetMvValue>([](auto kernel, KernelRun& run) {
        const s32 columns = run.Number(1, 16), rows = run.Number(1, 16);
        // The map starts out zero and is copied out whole, so entries written outside the drawn
        // columns and rows show up too.
        H265EncPartition map[16 * 17] = {};
        kernel(PlaneOf<H265EncPartition>{map, 17}, columns, rows, H265EncPartition{{-300, 7}, kSkip, 2, 51, 4});
        std::memcpy(run.Output<u8>(sizeof(map)), map, sizeof(map));
    });
}

// One transform with the table slots of its two directions, held as pointers to members so that
// the same test can pick them from the table of any processor level.
struct Transforms {
    const char* name;
    s32 size;
    ForwardKernel* Table::*forward;
    h265::InverseTransformKernel* Table::*inverse;
};
constexpr Transforms kTransforms[] = {
    {"DST", 4, &Table::H265EncFastForwardDst, &Table::H265EncFastInverseDst},
    {"DCT 4", 4, &Table::H265EncPartialButterfly4, &Table::H265EncPartialButterflyInverse4},
    {"DCT 8", 8, &Table::H265EncPartialButterfly8, &Table::H265EncPartialButterflyInverse8},
    {"DCT 16", 16, &Table::H265EncPartialButterfly16, &Table::H265EncPartialButterflyInverse16},
    {"DCT 32", 32, &Table::H265EncPartialButterfly32, &Table::H265EncPartialButterflyInverse32}};

TEST_F(H265EncKernels, Transforms) {
    for (const Transforms& transform : kTransforms) {
        const s32 size = transform.size;
        const size_t count = static_cast<size_t>(size * size);
        Compare(transform.name, transform.forward, [&](auto kernel, KernelRun& run) {
            const u8 *source = Samples(run, size), *prediction = Samples(run, size);
            kernel(run.Output<s16>(count), ConstPlane{source, kStride}, ConstPlane{prediction, 33});
        });
        Compare(transform.name, transform.inverse, [&](auto kernel, KernelRun& run) {
            // Coefficients outside the picked columns and rows are cleared. 8 and 9 try both sides
            // of half a 16x16 block: 8 columns by 9 rows leave its top left 72 coefficients.
            // Blocks up to 8x8 stay whole. The lower limit of -limit - 1 lets -32768 occur as
            // well.
            const s32 limit = run.Pick({50, 32767}), columns = run.Pick({8, 9, 32}), rows = run.Pick({8, 9, 32});
            s16* const coefficients = run.Input<s16>(count, -limit - 1, limit);
            for (s32 i = 0; i < size * size; ++i)
                if (i % size >= columns || i / size >= rows) coefficients[i] = 0;
            const u8* prediction = Samples(run, size);
            kernel(run.Output<u8>(32 * 40), 40, prediction, kStride, coefficients);
        });
    }
}

TEST_F(H265EncKernels, Quantisers) {
    Compare<&Table::H265EncQuant>([](auto kernel, KernelRun& run) {
        const s32 log2Size = run.Number(2, 5), limit = run.Pick({20, 500, 32767});
        const H265EncQuantiser quantiser = {run.Number(0, 51), run.Number(0, 1) == 1, run.Number(0, 1)};
        const s16* coefficients = run.Input<s16>(1024, -limit, limit);
        s16* const levels = run.Output<s16>(1024);
        const bool coded = kernel(levels, coefficients, log2Size, quantiser);
        // When nothing is coded, the levels a kernel leaves behind do not matter and may differ
        // between versions, so they are cleared before the comparison. For a log2Size of 3 that is
        // 1 << 6 = 64 levels.
        if (!coded) std::fill_n(levels, 1 << 2 * log2Size, 0);
        *run.Output<u8>(1) = coded;
    });
    Compare<&Table::H265EncDeQuant>([](auto kernel, KernelRun& run) {
        const s32 log2Size = run.Number(2, 5), qp = run.Number(0, 51), limit = run.Pick({3, 32767});
        const s16* levels = run.Input<s16>(1024, -limit - 1, limit);
        kernel(run.Output<s16>(1024), levels, log2Size, qp);
    });
}

// Of samples, or of the horizontal filter's sums.
template <class In>
constexpr s32 kLowest = sizeof(In) == 1 ? 0 : -14312;
// The half-sample luma filter has positive weights of 88 in total and negative ones of 24. With
// 8192 taken off its sums, the limits are 88 * 255 - 8192 = 14248 and -24 * 255 - 8192 = -14312.
template <class In>
constexpr s32 kHighest = sizeof(In) == 1 ? 255 : 14248;

// Calls the kernel with a block of any even width, then with what `more` draws.
template <class Out, class In>
auto Interpolation(auto more) {
    return [=](auto kernel, KernelRun& run) {
        const s32 width = 2 * run.Number(1, 33), height = run.Pick({1, 2, 7, 16});
        // The pointer skips three rows and three columns, because an 8-tap filter reads three
        // samples before a position and four after it. At the largest block that takes 3 + 16 + 4
        // = 23 of the 24 rows and 3 + 66 + 4 = 73 of the 100 columns.
        const In* src = run.Input<In>(24 * kStride, kLowest<In>, kHighest<In>) + 3 * kStride + 3;
        Out* const dst = run.Output<Out>(16 * 70);
        // The extra arguments come as a tuple and are unpacked behind the common ones; an empty
        // tuple serves the kernels that take no fraction.
        std::apply([&](auto... rest) { kernel(dst, 70, src, kStride, width, height, rest...); }, more(run));
    };
}

TEST_F(H265EncKernels, Interpolation) {
    const auto fraction = [](s32 last) { return [=](KernelRun& run) { return std::tuple{run.Number(0, last)}; }; };
    const auto nothing = [](KernelRun&) { return std::tuple{}; };
    const auto eitherWay = [](s32 last) {
        return [=](KernelRun& run) { return std::tuple{run.Number(0, last), run.Number(0, 1) == 1}; };
    };
    Compare<&Table::H265EncFilterYMC>(Interpolation<u8, u8>(eitherWay(3)));
    Compare<&Table::H265EncFilterCMC>(Interpolation<u8, u8>(eitherWay(7)));
    Compare<&Table::H265EncFilterYHor>(Interpolation<s16, u8>(fraction(3)));
    Compare<&Table::H265EncFilterCHor>(Interpolation<s16, u8>(fraction(7)));
    Compare<&Table::H265EncFilterYVer>(Interpolation<u8, s16>(fraction(3)));
    Compare<&Table::H265EncFilterCVer>(Interpolation<u8, s16>(fraction(7)));
    Compare<&Table::H265EncFilterCopyVer>(Interpolation<u8, s16>(nothing));
    Compare<&Table::H265EncFilterCopyHor>(Interpolation<s16, u8>(nothing));
}

template <class Out, class In>
constexpr auto kPlane = [](auto kernel, KernelRun& run) {
    const s32 stride = run.Pick({16, 80}), rows = run.Pick({1, 2, 16});
    // Three rows above are needed again, but no columns are skipped: to the left of a row lie the
    // samples of the row before it. The buffers are sized for the wider stride.
    const In* src = run.Input<In>(24 * 80, kLowest<In>, kHighest<In>) + 3 * stride;
    kernel(run.Output<Out>(16 * 80), src, stride, rows);
};

TEST_F(H265EncKernels, HalfSamplePlanes) {
    Compare<&Table::H265EncFrameFilterYMC>(kPlane<u8, u8>);
    Compare<&Table::H265EncFrameFilterYHor>(kPlane<s16, u8>);
    Compare<&Table::H265EncFrameFilterYVer, &Table::H265EncFrameFilterCopyVer>(kPlane<u8, s16>);
}

template <class References = h265::IntraReferences>
References DrawReferences(KernelRun& run, s32 lowest = 0, s32 highest = 255) {
    References references;
    std::memcpy(&references, run.Input<u8>(sizeof(references), lowest, highest), sizeof(references));
    return references;
}

TEST_F(H265EncKernels, IntraPredictionBySize) {
    for (s32 log2Size = 2; log2Size <= 6; ++log2Size) {
        // The tables start at 4x4, so 64x64 is entry 4. The last argument is true below 32x32, the
        // sizes for which H.265 smooths the borders of a predicted block.
        CompareEntry<&Table::H265EncIntraPredAngTable>(log2Size - 2, [=](auto kernel, KernelRun& run) {
            const auto references = DrawReferences(run);
            const s32 mode = run.Number(2, 34);
            kernel(run.Output<u8>(64 * 65), 65, references, log2Size, mode, log2Size < 5);
        });
        if (log2Size == 6) continue;
        const auto withoutAngle = [=](auto kernel, KernelRun& run) {
            const auto references = DrawReferences(run);
            kernel(run.Output<u8>(32 * 33), 33, references, log2Size);
        };
        CompareEntry<&Table::H265EncIntraPredPlanarTable>(log2Size - 2, withoutAngle);
        CompareEntry<&Table::H265EncIntraPredDCTable>(log2Size - 2, withoutAngle);
    }
}

TEST_F(H265EncKernels, IntraPrediction) {
    Compare<&Table::H265EncIntraPred3tapFilter>([](auto kernel, KernelRun& run) {
        auto in = DrawReferences(run, 90, run.Pick({96, 255}));  // the first are nearly straight
        // Both lines begin with the corner sample, so the two copies have to agree.
        in.left[0] = in.above[0];
        h265::IntraReferences out;
        const s32 log2Size = run.Number(3, 5);
        kernel(std::ref(out), in, log2Size, true);
        // The corner and twice the size are copied: 17 samples for 8x8, and 65 for 32x32, which
        // just fills the Output. Since out starts uninitialised, what lies behind them is left out
        // for smaller blocks.
        for (const u8* line : {out.above, out.left})
            std::copy_n(line, 1 + (2 << log2Size), run.Output<u8>(65));
    });
    Compare<&Table::H265EncPredIntraAngs16>([](auto kernel, KernelRun& run) {
        const auto references = DrawReferences<H265EncLumaReferences>(run);
        kernel(run.Output<u8>(7 * 256), references);
    });
    Compare<&Table::IntraPredAng_NoTranspose>([](auto kernel, KernelRun& run) {
        const auto references = DrawReferences(run);
        const s32 log2Size = run.Number(2, 6), mode = run.Number(2, 34);
        kernel(run.Output<u8>(64 * 65), 65, references, log2Size, mode, log2Size < 5);
    });
    Compare<&Table::H265EncTranspose>([](auto kernel, KernelRun& run) {
        const s32 size = 4 << run.Number(0, 4);
        const u8* src = Samples(run, size);
        kernel(run.Output<u8>(64 * 65), 65, src, kStride, size);
    });
}

TEST_F(H265EncKernels, LoopFilters) {
    const auto luma = [](auto kernel, KernelRun& run) {
        // The filter works in place, so the Output starts with drawn samples. Spreads of 2, 6 and
        // 15 let the smoothness checks against beta go either way, and 240 + 15 just fits a byte.
        // The offset leaves four samples before the edge, as many as the luma filter reads.
        const s32 lowest = run.Pick({0, 120, 240}), beta = run.Number(0, 64), tc0 = run.Number(0, 24),
                  tc1 = run.Number(0, 2);
        kernel(run.Output<u8>(16 * 16, lowest, lowest + run.Pick({2, 6, 15})) + 4 * 16 + 4, 16, beta, tc0, tc1);
    };
    Compare<&Table::H265EncEdgeFilterLumaV>(luma);
    Compare<&Table::H265EncEdgeFilterLumaH>(luma);
    Compare<&Table::H265EncEdgeFilterChromaH>([](auto kernel, KernelRun& run) {
        const s32 tc0 = run.Number(0, 24), tc1 = run.Number(0, 24);
        u8* const samples = run.Output<u8>(4 * 16);
        // Two planes share the rows, the second one 8 samples to the right. The edge lies at row 2
        // of 4, which leaves the two rows on either side that a chroma edge needs.
        kernel(samples + 2 * 16, samples + 2 * 16 + 8, 16, tc0, tc1);
    });
}

TEST_F(H265EncKernels, SampleOffsets) {
    Compare<&Table::H265EncSaoBlock>(test::kSaoBlock, 600);
    const auto statistics = [](auto... chroma) {
        return [=](auto kernel, KernelRun& run) {
            // The deblocked block starts one row and one column in, so its outer samples have
            // neighbours: at size 64 that takes 66 of the 67 rows.
            const ConstPlane deblocked = {Samples(run, 67) + kStride + 1, kStride}, source = {Samples(run, 64), 65};
            const s32 size = 8 << run.Number(0, 3), sides = run.Number(0, 15);
            const H265EncNDBFBlock open = {(sides & 1) != 0, (sides & 2) != 0, (sides & 4) != 0, (sides & 8) != 0};
            const H265EncSaoStats stats = kernel(deblocked, source, size, open, chroma...);
            std::memcpy(run.Output<u8>(sizeof(stats)), &stats, sizeof(stats));
        };
    };
    Compare<&Table::H265EncCalcSAOStatsBlock>(statistics());
    for (const bool chroma : {false, true})
        Compare<&Table::H265EncCalcSaoStatsCUOrg>(statistics(chroma));
}

TEST_F(H265EncKernels, MetricsOfKnownBlocks) {
    // The difference is 255 throughout, so the SAD is 4096 * 255. A flat block has one nonzero
    // Hadamard coefficient: 64 * 255 = 16320 for 8x8, which is divided by 4, and 16 * 255 = 4080
    // for 4x4, which is divided by 2.
    std::vector<u8> white(64 * 64, 255), black(64 * 64, 0);
    EXPECT_EQ(1044480u, CalcSad_c(white.data(), 64, black.data(), 64, 64, 64));
    EXPECT_EQ(266342400u, H265EncGetSSE_c(white.data(), 64, black.data(), 64, 64));
    EXPECT_EQ(4080u, H265EncCalcHADs8x8_c(white.data(), 64, black.data(), 64));
    EXPECT_EQ(2040u, H265EncCalcHADs4x4_c(white.data(), 64, black.data(), 64));
    // One sample spreads over all coefficients.
    black[64 + 2] = 255;
    // All 64 coefficients are 255 or -255 here. The second block is a part of the same picture
    // that is still black, 32 columns on.
    EXPECT_EQ(64u * 255 / 4, H265EncCalcHADs8x8_c(black.data(), 64, black.data() + 32, 64));
}

// The inverse half is proven by every round trip; at QP 4 a step is one sample value.
TEST_F(H265EncKernels, ForwardTransformAndQuantiserAreUndoneByTheirInverses) {
    const Table kernels = H265EncKernelsFor(0);
    KernelRun run(0);
    const u8 *source = run.Input<u8>(1024, 100, 160), *prediction = run.Input<u8>(1024, 100, 160);
    for (const Transforms& transform : kTransforms) {
        const s32 size = transform.size, log2Size = std::countr_zero(static_cast<u32>(size));
        s16 coefficients[1024], levels[1024];
        u8 result[1024];
        (kernels.*transform.forward)(coefficients, {source, size}, {prediction, size});
        ASSERT_TRUE(kernels.H265EncQuant(levels, coefficients, log2Size, {4, true, 0}));
        kernels.H265EncDeQuant(coefficients, levels, log2Size, 4);
        (kernels.*transform.inverse)(result, size, prediction, size, coefficients);
        // The mean squared error must stay under a half: the limit is 8 for a 4x4 block and 512
        // for 32x32.
        EXPECT_LT(H265EncGetSSE_c(source, size, result, size, size), static_cast<u32>(size * size / 2))
            << transform.name;
    }
}

TEST_F(H265EncKernels, DeadZoneDependsOnSliceTypeAndThreshold) {
    const s16 coefficients[16] = {13, 14, -16, -17, 100};
    const auto levelsWith = [&](const H265EncQuantiser& quantiser, u32 sum) {
        std::vector<s16> levels(16);
        // The sum is that of the absolute levels, 1 + 1 + 1 + 5 = 8 in the first case.
        EXPECT_EQ(sum, Quant(levels.data(), coefficients, 2, quantiser));
        levels.resize(5);
        return levels;
    };
    // At QP 0 a level is worth 20 in a 4x4 block, so 14 is 0.7 of one and 17 is 0.85. With the
    // flag set about a third is added before rounding down, and 14 reaches 1 while 13 does not;
    // otherwise it is a sixth, and 17 is the first to pass. A threshold of 1 removes the levels of
    // 1 too.
    EXPECT_EQ((std::vector<s16>{0, 1, -1, -1, 5}), levelsWith({0, true, 0}, 8));
    EXPECT_EQ((std::vector<s16>{0, 0, 0, -1, 5}), levelsWith({0, false, 0}, 6));
    EXPECT_EQ((std::vector<s16>{0, 0, 0, 0, 5}), levelsWith({0, true, 1}, 5));
}

}  // namespace
}  // namespace orv::h265enc
