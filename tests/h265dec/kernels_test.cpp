// Every slot that a processor level replaces, against its portable kernel.
#include "h265dec/include/kernels.h"

#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::h265dec {
namespace {

using test::KernelRun;
using H265DecKernels = test::KernelSlots<H265DecKernelsFor, 60>;

constexpr s32 kStride = 96;

// The sizes of prediction units, and planes for them with room for all taps.
struct Unit {
    explicit Unit(KernelRun& run)
        : run(run), width(run.Pick({2, 4, 6, 8, 12, 16, 24, 32, 48, 64})), height(run.Pick({2, 4, 6, 8, 11, 16})) {}

    const u8* Samples() { return run.Input<u8>((height + 8) * kStride) + 3 * kStride + 3; }
    const s16* Words(s32 low, s32 high) { return run.Input<s16>((height + 8) * kStride, low, high) + 3 * kStride; }
    const s16* FirstPass() { return Words(-14312, 14248); }
    const s16* SecondPass() { return Words(-25022, 24958); }
    template <class T>
    T* Result() {
        return run.Output<T>(height * kStride);
    }

    KernelRun& run;
    s32 width, height;
};

template <class Out, s32 kLastFraction>
constexpr auto kOneWay = [](auto kernel, KernelRun& run) {
    Unit unit(run);
    kernel(unit.Result<Out>(), kStride, unit.Samples(), kStride, unit.width, unit.height, run.Number(1, kLastFraction),
           run.Number(0, 1) == 1);
};
template <s32 kLastFraction>
constexpr auto kRows = [](auto kernel, KernelRun& run) {
    Unit unit(run);
    kernel(unit.Result<s16>(), kStride, unit.Samples(), kStride, unit.width, unit.height, run.Number(1, kLastFraction));
};
template <class Out, s32 kLastFraction>
constexpr auto kColumns = [](auto kernel, KernelRun& run) {
    Unit unit(run);
    kernel(unit.Result<Out>(), kStride, unit.FirstPass(), kStride, unit.width, unit.height,
           run.Number(1, kLastFraction));
};
template <class Out>
constexpr auto kCopy = [](auto kernel, KernelRun& run) {
    Unit unit(run);
    kernel(unit.Result<Out>(), kStride, unit.Samples(), kStride, unit.width, unit.height);
};

TEST_F(H265DecKernels, Interpolation) {
    Compare<&Table::H265DecMemCopyStride>(kCopy<u8>);
    Compare<&Table::H265DecBiMemCopyStride>(kCopy<s16>);
    Compare<&Table::H265DecFilterCopyHor>(kCopy<s16>);
    Compare<&Table::H265DecFilterYMC>(kOneWay<u8, 3>);
    Compare<&Table::H265DecFilterCMC>(kOneWay<u8, 7>);
    Compare<&Table::H265DecBiFilterYMC>(kOneWay<s16, 3>);
    Compare<&Table::H265DecBiFilterCMC>(kOneWay<s16, 7>);
    Compare<&Table::H265DecFilterLumaHor, &Table::H265DecBiFilterLumaHor>(kRows<3>);
    Compare<&Table::H265DecFilterCHor, &Table::H265DecBiFilterCHor>(kRows<7>);
    Compare<&Table::H265DecFilterLumaVer>(kColumns<u8, 3>);
    Compare<&Table::H265DecFilterCVer>(kColumns<u8, 7>);
    Compare<&Table::H265DecBiFilterLumaVer>(kColumns<s16, 3>);
    Compare<&Table::H265DecBiFilterCVer>(kColumns<s16, 7>);
    Compare<&Table::H265DecFilterCopyVer>([](auto kernel, KernelRun& run) {
        Unit unit(run);
        kernel(unit.Result<u8>(), kStride, unit.FirstPass(), kStride, unit.width, unit.height);
    });
}

TEST_F(H265DecKernels, Weighting) {
    Compare<&Table::H265DecGetWeightedAverage>([](auto kernel, KernelRun& run) {
        Unit unit(run);
        kernel(unit.Result<u8>(), kStride, unit.SecondPass(), unit.SecondPass(), kStride, unit.width, unit.height);
    });
    const auto weight = [](KernelRun& run) {
        return H265DecWpEntry{static_cast<s16>(run.Number(-128, 255)), static_cast<s16>(run.Number(-128, 127))};
    };
    Compare<&Table::H265DecAddWeightUni>([&](auto kernel, KernelRun& run) {
        Unit unit(run);
        kernel(unit.Result<u8>(), kStride, unit.SecondPass(), kStride, unit.width, unit.height, weight(run),
               run.Number(0, 7));
    });
    Compare<&Table::H265DecAddWeightBi>([&](auto kernel, KernelRun& run) {
        Unit unit(run);
        kernel(unit.Result<u8>(), kStride, unit.SecondPass(), unit.SecondPass(), kStride, unit.width, unit.height,
               weight(run), weight(run), run.Number(0, 7));
    });
}

template <s32 kSize>
constexpr auto kResidual = [](auto kernel, KernelRun& run) {
    const s32 extent = std::min(run.Pick({1, 4, 8, 12, 16, 32}), kSize), largest = run.Pick({60, 2000, 32767});
    s16* const coefficients = run.Input<s16>(kSize * kSize, -largest - 1, largest, 16);
    for (s32 i = 0; i < kSize * kSize; ++i)
        if (i / kSize >= extent || i % kSize >= extent) coefficients[i] = 0;
    kernel(run.Output<u8>(kSize * kStride), kStride, coefficients, extent);
};
template <s32 kSize>
constexpr auto kLevels = [](auto kernel, KernelRun& run) {
    kernel(run.Output<s16>(kSize * kSize), run.Input<s16>(kSize * kSize), run.Number(0, 51));
};

TEST_F(H265DecKernels, Residuals) {
    Compare<&Table::H265DecFastInverseDst>(kResidual<4>);
    Compare<&Table::H265DecPartialButterflyInverse4>(kResidual<4>);
    Compare<&Table::H265DecPartialButterflyInverse8>(kResidual<8>);
    Compare<&Table::H265DecPartialButterflyInverse16>(kResidual<16>);
    Compare<&Table::H265DecPartialButterflyInverse32>(kResidual<32>);
    Compare<&Table::H265DecDeQuant4x4>(kLevels<4>);
    Compare<&Table::H265DecDeQuant8x8>(kLevels<8>);
    Compare<&Table::H265DecDeQuant16x16>(kLevels<16>);
    Compare<&Table::H265DecDeQuant32x32>(kLevels<32>);
    Compare<&Table::H265DecRecognizer>([](auto kernel, KernelRun& run) {
        const s32 size = run.Pick({4, 8, 16, 32});
        kernel(run.Output<u8>(size * kStride), kStride, run.Input<u8>(size * 40), 40, run.Input<s16>(size * size),
               size);
    });
}

h265::IntraReferences& References(u8* bytes) {
    return *reinterpret_cast<h265::IntraReferences*>(bytes);
}

TEST_F(H265DecKernels, IntraPrediction) {
    constexpr size_t kBytes = sizeof(h265::IntraReferences);
    for (s32 log2Size = 2; log2Size <= 5; ++log2Size) {
        const auto predict = [=](auto kernel, KernelRun& run) {
            kernel(run.Output<u8>(32 * 40), 40, References(run.Input<u8>(kBytes)), log2Size);
        };
        CompareEntry<&Table::H265DecIntraPredPlanarTable>(log2Size - 2, predict);
        CompareEntry<&Table::H265DecIntraPredDCTable>(log2Size - 2, predict);
        CompareEntry<&Table::H265DecIntraPredAngTable>(
            log2Size - 2,
            [=](auto kernel, KernelRun& run) {
                kernel(run.Output<u8>(32 * 40), 40, References(run.Input<u8>(kBytes)), log2Size, run.Number(2, 34),
                       run.Number(0, 1) == 1);
            },
            200);
        Compare<&Table::H265DecInitRefLuma>([=](auto kernel, KernelRun& run) {
            h265::IntraReferences& lines = References(run.Input<u8>(kBytes));
            for (u8* line : {lines.above, lines.left})  // straight enough, or just not
                line[32] = ClipU8((line[0] + line[64]) / 2 + run.Number(-4, 4));
            kernel(std::ref(References(run.Output<u8>(kBytes))), lines, log2Size, run.Number(0, 3) > 0);
        });
    }
    Compare<&Table::H265DecIntraPredictTranspose>([](auto kernel, KernelRun& run) {
        kernel(run.Output<u8>(32 * 40), 40, run.Input<u8>(32 * 32), 32, run.Pick({4, 8, 16, 32}));
    });
}

TEST_F(H265DecKernels, EdgeFilters) {
    const auto edge = [](KernelRun& run) {
        const s32 low = run.Pick({0, 120, 245});
        return run.Output<u8>(16 * 16, low, std::min(low + run.Pick({2, 10, 255}), 255)) + 4 * 16 + 4;
    };
    const auto tc = [](KernelRun& run) { return run.Pick({0, 1, 4, 24}); };
    Compare<&Table::H265DecEdgeFilterLumaVer8x8In, &Table::H265DecEdgeFilterLumaHor8x8In>(
        [&](auto kernel, KernelRun& run) { kernel(edge(run), 16, run.Number(0, 64), tc(run), tc(run)); }, 400);
    Compare<&Table::H265DecEdgeFilterChromaVer8x8In, &Table::H265DecEdgeFilterChromaHor8x8In>(
        [&](auto kernel, KernelRun& run) { kernel(edge(run), 16, tc(run), tc(run)); });
    Compare<&Table::H265DecEdgeFilterChromaHor4x4In>(
        [&](auto kernel, KernelRun& run) { kernel(edge(run), 16, tc(run)); });
}

TEST_F(H265DecKernels, SampleOffsets) {
    Compare<&Table::H265DecProcessSAOCUOrg>(
        [](auto kernel, KernelRun& run) {
            h265::SaoOffsets sao = {static_cast<u8>(run.Number(0, 4)), static_cast<u8>(run.Number(0, 31)), {}};
            for (s8& offset : sao.offset)
                offset = static_cast<s8>(run.Number(-7, 7));
            const auto flag = [&] { return run.Number(0, 2) > 0; };
            kernel(sao, H265DecSaoBlock{run.Output<u8>(10 * kStride) + 8,
                                        kStride,
                                        4 * run.Number(1, 16),
                                        run.Pick({4, 8}),
                                        {flag(), flag(), flag(), flag(), flag(), flag(), flag(), flag()},
                                        run.Input<u8>(kStride) + 1,
                                        flag() ? run.Input<u8>(8) : nullptr});
        },
        400);
}

TEST_F(H265DecKernels, CopyOfAPicture) {
    Compare<&Table::H265DecOutputRecImageFunc>(test::kCopyPicture);
}

// The slots that no stream reaches.
TEST_F(H265DecKernels, SmallHelpers) {
    Compare<&Table::H265DecProcessSAOBlock>(test::kSaoBlock, 600);
    Compare<&Table::H265DecClip1>(
        [](auto kernel, KernelRun& run) { *run.Output<s32>(1) = kernel(run.Number(-70000, 70000)); });
    H265DecGlobalInit();
    const Table& table = H265DecDspTable;
    for (const s32 value : {-70000, -1, 0, 77, 255, 256, 70000})
        EXPECT_EQ(table.H265DecClip3(0, 255, value), table.H265DecClip1(value));

    u8 flat[32 * 32], samples[32 * 32];
    s16 coefficients[32 * 32];
    std::ranges::fill(coefficients, s16{-34});
    table.H265DecMemSet(flat, 100, sizeof(flat));
    table.H265DecMemSet(flat, 0, -5);
    const std::pair<ResidualKernel*, s32> skips[] = {
        {table.H265DecITransformSkip8, 98}, {table.H265DecITransformSkip16, 96}, {table.H265DecITransformSkip32, 92}};
    for (s32 size = 8; const auto& [skip, expected] : skips) {
        table.H265DecMemCopy(samples, flat, sizeof(flat));
        skip(samples, 32, coefficients, size);
        EXPECT_EQ(size * size, std::ranges::count(samples, expected));
        size *= 2;
    }
}

}  // namespace
}  // namespace orv::h265dec
