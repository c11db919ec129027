// Every faster form of a kernel against its portable one, and the kernels that no stream reaches.
#include <algorithm>

#include "support/kernel_calls.h"
#include "support/kernel_slots.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

using test::CompareKernels;
using test::KernelRun;

using Kernels = test::KernelSlots<SVACDecKernelsFor>;

// Samples with room for what interpolation reads around a block. Some follow the signs of the half and quarter filters
// and so give the largest or the smallest sums.
const u8* Reference(KernelRun& run, s32 stride) {
    // A 16-line block needs 2 lines above it and 3 below: 2 + 16 + 3 = 21.
    constexpr s32 kLines = 21;
    u8* const samples = run.Input<u8>(static_cast<size_t>(kLines * stride));
    // 0 keeps the random samples. With 1, a sample is 255 where row and column are both among the
    // first two of their group of five, or both among the last three: row 0 holds 255 in columns 0
    // and 1, and 0 in columns 2 to 4. 2 swaps the two values.
    if (const s32 extreme = run.Pick({0, 0, 1, 2}))
        for (s32 i = 0; i < kLines * stride; ++i)
            samples[i] = (i / stride % 5 < 2) == ((i % stride % 5 < 2) == (extreme == 1)) ? 255 : 0;
    // The returned pointer is two lines down and two samples in, so kernels may read at negative
    // offsets that far without leaving the buffer.
    return samples + 2 * stride + 2;
}

TEST_F(Kernels, MotionCompensation) {
    const auto luma = [](auto kernel, KernelRun& run) {
        const s32 stride = run.Pick({32, 48}), dstStride = run.Pick({16, 24});
        const u8* const src = Reference(run, stride);
        // From -1 to 2 each remainder of four occurs once, -1 counting as 3, so the 16 vectors
        // meet every pair of quarter positions. Each vector writes to an output of its own, sized
        // for 16 lines at the wider stride.
        for (s16 y = -1; y < 3; ++y)
            for (s16 x = -1; x < 3; ++x)
                kernel(run.Output<u8>(16 * 24), dstStride, src, stride, SVACDecMv{x, y});
    };
    Compare<&Table::SVACDecMcLuma8x8, &Table::SVACDecMcLuma16x16>(luma, 60);

    const auto chroma = [](auto kernel, KernelRun& run) {
        const SVACDecMv mv = {static_cast<s16>(run.Number(-8, 8)), static_cast<s16>(run.Number(-8, 8))};
        const u8 *const u = Reference(run, 16), *const v = Reference(run, 16);
        // Eight lines at the wider stride of 24 fit. U and V get separate outputs, so a mix-up of
        // the planes shows.
        u8 *const dstU = run.Output<u8>(8 * 24), *const dstV = run.Output<u8>(8 * 24);
        kernel(dstU, dstV, run.Pick({8, 24}), u, v, 16, mv);
    };
    Compare<&Table::SVACDecMcChromaUV4x4, &Table::SVACDecMcChromaUV8x8>(chroma);

    Compare<&Table::SVACDecWeightedPred>([](auto kernel, KernelRun& run) {
        const s32 size = run.Pick({4, 8, 16});
        // The two ends of the 8-bit range are listed on their own because the random part stops at
        // 64.
        const auto weight = static_cast<u8>(run.Pick({0, 255, run.Number(0, 64)}));
        kernel(run.Output<u8>(16 * 24), 24, size, size, weight, static_cast<s8>(run.Number(-128, 127)));
    });
}

TEST_F(Kernels, WeightsOfSquares) {
    const auto two = [](auto kernel, KernelRun& run) {
        // The largest limit gives sums far beyond 16 bits, 2 * 255 * 32767 = 16711170 before the
        // offset, which still fit in 32. The smaller limits keep more results off the clipping
        // bounds.
        const s32 size = run.Pick({2, 4, 8, 16}), limit = run.Pick({64, 256, INT16_MAX});
        const s32 w0 = run.Number(-limit, limit), w1 = run.Number(-limit, limit), offset = run.Number(-limit, limit);
        const u8* const other = run.Input<u8>(16 * 17);
        kernel(run.Output<u8>(16 * 24), 24, other, 17, size, size, w0, w1, offset, run.Number(1, 8));
    };
    CompareKernels("two weights", SVACDecWeightedBiPred_c, SVACDecWeightedBiPred_sse2, VID_CPU_SSE2, two);

    // Adapts the square kernel to the signature of the portable one. It drops one of the two
    // sizes, so callers must pass equal ones, and fixes the shift at 5, where a weight of 32
    // leaves a sample as it was. The lambda captures nothing, which lets it become a plain
    // function pointer.
    WeightedPredKernel* const square = [](u8* dst, ptrdiff_t stride, s32 size, s32, u8 weight, s8 offset) {
        SVACDecWeightedPredSquare_sse2(dst, stride, size, weight, offset, 5);
    };
    CompareKernels("one weight", SVACDecWeightedPred_c, square, VID_CPU_SSE2, [](auto kernel, KernelRun& run) {
        const s32 size = run.Pick({2, 4, 8, 16});
        const auto weight = static_cast<u8>(run.Number(0, 255));
        kernel(run.Output<u8>(16 * 24), 24, size, size, weight, static_cast<s8>(run.Number(-128, 127)));
    });

    // Three halves are rounded up to a shift of 8, and cut from there on.
    for (const auto& [shift, result] : {std::pair(8, 2), std::pair(9, 1)}) {
        u8 block[4] = {3, 3, 3, 3};
        // The weight is half of 1 << shift. At 8 the sum is 3 * 128 + 128 = 512, and 512 >> 8 = 2.
        // At 9 nothing is added, and 768 >> 9 = 1.
        SVACDecWeightedPredSquare_sse2(block, 2, 2, 1 << (shift - 1), 0, shift);
        EXPECT_EQ(result, block[3]);
    }
}

TEST_F(Kernels, Residual) {
    const auto dequantise = [](auto kernel, KernelRun& run) {
        // The coefficients are scaled in place, so they are requested as output with random
        // contents. The upper bound of 32768 is one more than 16 signed bits hold.
        kernel(run.Output<s32>(64, -32768, 32768, 16), run.Number(0, kMaxQp), run.Number(0, 1) == 1);
    };
    Compare<&Table::SVACDecDequant8x8, &Table::SVACDecDequant4x4>(dequantise);

    // Below, around and far above what 16 bits take
    const auto transform = [](auto kernel, KernelRun& run) {
        const s32 limit = run.Pick({300, 2000, 4500, 12000});
        s32* const coeff = run.Input<s32>(64, -limit, limit, 16);
        // One coefficient is replaced by zero or an outlier. 32766 and -32767 still fit in 16
        // bits, the last three values do not, so a form that narrows its input must give the
        // portable result for these too. The index stays below 16 to lie among the coefficients of
        // a 4x4 block as well.
        coeff[run.Number(0, 15)] = run.Pick({0, 0, 0, 32766, -32767, 32768, -70000, INT32_MAX});
        kernel(coeff, run.Output<u8>(8 * 24), run.Pick({8, 24}));
    };
    Compare<&Table::SVACDecAddiDCT8x8, &Table::SVACDecAddiDCT4x4>(transform, 1500);
}

template <s32 kSize>
constexpr auto kAllModes = [](auto kernel, KernelRun& run) {
    SVACDecIntraNb<kSize> around;
    // Random bytes are copied over the whole structure, so all its members vary without being
    // named here.
    std::memcpy(&around, run.Input<u8>(sizeof around), sizeof around);
    // The loop goes one past kLumaDc128, so the forms must also agree on the mode number after it.
    // Each mode gets a fresh output.
    for (u32 mode = 0; mode <= kLumaDc128 + 1; ++mode)
        kernel(mode, run.Output<u8>(8 * 12), 12, around);
};

TEST_F(Kernels, IntraPrediction) {
    Compare<&Table::SVACDecIntraPred4x4>(kAllModes<4>);
    Compare<&Table::SVACDecIntraPred8x8, &Table::SVACDecIntraPredChroma>(kAllModes<8>);
}

u8 RandomQp(KernelRun& run) {
    // Values from 30 up can come from both random ranges and so turn up more often; 1 to 9 are not
    // drawn.
    return static_cast<u8>(run.Pick({0, kMaxQp, run.Number(10, kMaxQp), run.Number(30, kMaxQp)}));
}

TEST_F(Kernels, Deblocking) {
    // The context is shared by all runs, so each run has to set again every field it varies.
    const auto context = std::make_unique<SVACDecSliceContext>();
    const auto deblock = [&](auto kernel, KernelRun& run) {
        SVACDecMBInfo mb = {};
        for (u8* const strengths : {mb.u8BsVer, mb.u8BsHor}) {
            const bool strong = run.Number(0, 1);
            // Only the first four strengths of a direction can be kStrongEdge, and then all four
            // are. The others stay between 0 and kResidualEdge.
            for (s32 i = 0; i < 16; ++i)
                strengths[i] = static_cast<u8>(strong && i < 4 ? kStrongEdge : run.Number(0, kResidualEdge));
        }
        for (u8* const qp :
             {&mb.u8Qp, &mb.u8QpEdgeLeft, &mb.u8QpEdgeTop, &mb.u8QpChromaEdgeLeft, &mb.u8QpChromaEdgeTop})
            *qp = RandomQp(run);
        for (s8* const offset : {&context->tSliceState.s8AlphaOffset, &context->tSliceState.s8BetaOffset})
            *offset = static_cast<s8>(run.Number(-kMaxFilterOffset, kMaxFilterOffset));
        // Narrow ranges give small steps between samples, wide ones large steps. The range sits at
        // the bottom, top or middle of the scale: 40 gives a low of 0, 215 or 107, and low + range
        // never exceeds 255.
        const s32 range = run.Pick({6, 14, 40, 255}), low = run.Pick({0, 255 - range, (255 - range) / 2});
        // Four lines above and four samples to the left belong to the neighbours. A 16x16 block
        // from there ends exactly at the edge of the 20x20 plane.
        constexpr s32 kStride = 20, kOrigin = 4 * kStride + 4;
        for (u8** const plane : {&context->pu8MbY, &context->pu8MbU, &context->pu8MbV})
            *plane = run.Output<u8>(kStride * kStride, low, low + range) + kOrigin;
        context->tCurPic.l32YStride = context->tCurPic.l32UVStride = kStride;
        context->ptMBInfo = &mb;
        kernel(std::ref(*context));
    };
    Compare<&Table::SVACDecDeblockMB>(deblock, 1500);
}

SVACDecMbNbInfo RandomRecord(KernelRun& run) {
    SVACDecMbNbInfo record = {};
    record.u8MbType = static_cast<u8>(run.Pick({kMbP8x8, kMbP8x8, kMbP8x8, kMbIntra4x4, kMbIntra8x8}));
    record.u8Cbp = static_cast<u8>(run.Pick({0, run.Number(0, 63)}));
    record.u8Qp = RandomQp(run);
    // Zeros are frequent so that vectors often match, and small values give small differences.
    // INT16_MAX - INT16_MIN is 65535, which overflows a 16-bit subtraction.
    const auto component = [&] { return static_cast<s16>(run.Pick({0, 0, 0, 1, 3, -1, INT16_MIN, INT16_MAX})); };
    for (s32 block = 0; block < 4; ++block) {
        record.tMotion.atList[0].atMv[block] = {component(), component()};
        record.tMotion.atList[0].as8Ref[block] = static_cast<s8>(run.Pick({0, 0, 0, 1}));
    }
    return record;
}

TEST_F(Kernels, BoundaryStrengths) {
    const auto context = std::make_unique<SVACDecSliceContext>();
    const auto strengths = [&](auto kernel, KernelRun& run) {
        SVACDecMbNbInfo own = RandomRecord(run), left = RandomRecord(run), top = RandomRecord(run);
        SVACDecMBInfo mb = {};
        context->u8NbAvail = static_cast<u8>(run.Number(0, kNbLeft | kNbTop));
        context->ptCurMbNb = &own;
        // The pointers must agree with the availability bits: a neighbour without its bit is
        // replaced by kMissingNeighbour, not left pointing at a random record.
        context->ptLeftMbNb = context->u8NbAvail & kNbLeft ? &left : &kMissingNeighbour;
        context->ptTopMbNb = context->u8NbAvail & kNbTop ? &top : &kMissingNeighbour;
        context->ptMBInfo = &mb;
        kernel(std::ref(*context));
        // The kernel writes its strengths into the local macroblock, so they are copied to outputs
        // of the run to be compared.
        std::memcpy(run.Output<u8>(16), mb.u8BsVer, 16);
        std::memcpy(run.Output<u8>(16), mb.u8BsHor, 16);
    };
    Compare<&Table::SVACDecGetStrength>(strengths, 2000);
}

TEST_F(Kernels, CopyOfAPicture) {
    Compare<&Table::SVACDecCopyPicture420>(test::kCopyPicture);
}

TEST_F(Kernels, ThoseForBPicturesAndHalfLines) {
    constexpr s32 kStride = 17;
    const SVACDecKernelTable& table = SVACDecDspTable;
    // 10 and 21 have an odd sum, so rounding shows: (10 + 21 + 1) / 2 = 16, where cutting would
    // give 15.
    const std::vector<u8> dark(kStride * kStride, 10), light(kStride * kStride, 21);
    const std::pair<PixAvgKernel*, s32> averages[] = {{table.SVACDecPixAvg2x2, 2},
                                                      {table.SVACDecPixAvg4x4, 4},
                                                      {table.SVACDecPixAvg8x8, 8},
                                                      {table.SVACDecPixAvg16x16, 16}};
    for (const auto& [average, size] : averages) {
        std::vector<u8> block(kStride * kStride);
        average(dark.data(), kStride, light.data(), kStride, block.data(), kStride);
        // The count also fails if samples outside the square become 16, as the rest of the block
        // starts at 0.
        EXPECT_EQ(size * size, std::ranges::count(block, 16));
    }

    std::vector<u8> block = dark;
    table.SVACDecWeightedBiPred(block.data(), kStride, light.data(), kStride, 2, 3, 1, 3, -4, 2);
    EXPECT_EQ(6, std::ranges::count(block, 14));  // (10 + 63 + 2) / 4 - 4
    // Second line, third sample: the last of two lines of three. With width and height swapped it
    // would keep its 10.
    EXPECT_EQ(14, block[kStride + 2]);

    std::vector<u8> step(21 * kStride, 255);
    std::fill_n(step.begin(), 3 * kStride, 0);
    table.SVACDecInterpTwoLine16x16(&step[2 * kStride], kStride, block.data(), kStride);
    EXPECT_EQ(128, block[15]);
    EXPECT_EQ(255, block[kStride]);
}

}  // namespace
}  // namespace orv::svacdec
