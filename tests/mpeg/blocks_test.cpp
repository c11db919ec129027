// What the H.263, MPEG-2 and MPEG-4 modules share: dequantisers, inverse transforms and half-sample prediction.
#include <gtest/gtest.h>

#include <array>

#include "common/mpeg/block_store.h"
#include "common/mpeg/block_store_simd.h"
#include "common/mpeg/dequantise_simd.h"
#include "common/mpeg/half_sample_simd.h"
#include "common/mpeg/mpeg2_codes.h"
#include "common/mpeg/mpeg4_codes.h"
#include "common/mpeg/quantiser_tables.h"
#include "common/mpeg/saturating_lanes.h"
#include "common/transform/chen_wang.h"
#include "common/transform/q15_idct_sse2.h"
#include "support/kernel_harness.h"

namespace orv::test {
namespace {

using Block = std::array<s16, 64>;

TEST(MpegBlocks, DequantisersGiveKnownCoefficients) {
    Block block = {100, 1, -1, 600, -600};
    // An AC level becomes quantiser * (2 * |level| + 1), less 1 where the quantiser is even: at 4
    // a level of 1 gives 4 * 3 - 1 = 11. The DC is multiplied by its scaler, 100 * 8 = 800. A
    // level of 600 would give 4803, so it stops at 2047, or at -2048 when negative.
    mpeg::Mp4DecH263DequantIntra_c(block.data(), block.data(), 4, 8);
    EXPECT_EQ((Block{800, 11, -11, 2047, -2048}), block);

    // Mismatch control makes the sum of the coefficients odd. Scale 2 gives 3, which is odd
    // already, so block[63] stays 0; scale 4 gives 6, so the lowest bit of block[63] is set and
    // the sum becomes 7.
    for (const auto [scale, coefficient, mismatch] : {std::array<s16, 3>{2, 3, 0}, {4, 6, 1}}) {
        block = {1};
        mpeg::Mp4DecIQuantNonIntra8x8_c(block.data(), block.data(), mpeg::Mp4DecDefaultInterMatrix.data(), scale);
        EXPECT_EQ(coefficient, block[0]);
        EXPECT_EQ(mismatch, block[63]);
    }
}

TEST(MpegBlocks, InverseTransformsGiveKnownSamples) {
    for (const auto transform : {IDCT8x8_c, InverseDctQ15_c}) {
        Block block = {0, 100};
        transform(block.data());
        // Only the first horizontal frequency is set, so the eight rows hold the same cosine. Its
        // first sample is 100 * cos(pi / 16) / (4 * sqrt(2)) = 17.3, rounded to 17. A transposed
        // result would fail, as i % 8 is the column.
        constexpr s16 kRow[8] = {17, 15, 10, 3, -3, -10, -15, -17};
        for (size_t i = 0; i < 64; ++i)
            EXPECT_EQ(kRow[i % 8], block[i]);
    }
}

TEST(MpegBlocks, ButterfliesSaturate) {
    // The lanes reach both limits and also stop just short of them: 30000 + 30000 becomes 32767,
    // while -5 + 32768 = 32763 still fits and must come out unclipped.
    const mpeg::Lanes a = {32767, -32768, 30000, -5}, b = {1, 1, -30000, -32768};
    EXPECT_EQ((mpeg::Lanes{32767, -32767, 0, -32768}), mpeg::Mp4DecAddSat16x4_c(a, b));
    EXPECT_EQ((mpeg::Lanes{32766, -32768, 32767, 32763}), mpeg::Mp4DecSubSat16x4_c(a, b));
}

TEST(MpegBlocks, FasterDequantisersAreExact) {
    const auto levels = [](KernelRun& run, s32 most) {
        // Small ranges leave results unclipped, where a wrong product shows; large levels run into
        // the limits and would hide it. The low end lies one further from zero, so the widest
        // range includes -32768, whose magnitude does not fit in s16.
        const s32 range = run.Pick({3, 60, 600, most});
        return run.Output<s16>(64, -range - 1, range);
    };
    CompareKernels("H.263 intra", mpeg::Mp4DecH263DequantIntra_c, simd::Mp4DecH263DequantIntra_sse2, VID_CPU_SSE2,
                   [&](auto kernel, KernelRun& run) {
                       s16* block = levels(run, 32767);
                       const s32 qp = run.Number(1, 31);
                       kernel(block, block, qp, mpeg::LumaDcScaler(qp));
                   });
    CompareKernels("H.263 inter", mpeg::Mp4DecH263DequantInter_c, simd::Mp4DecH263DequantInter_sse2, VID_CPU_SSE2,
                   [&](auto kernel, KernelRun& run) {
                       s16* block = levels(run, 32767);
                       kernel(block, block, run.Number(1, 31));
                   });
    CompareKernels("matrix intra", mpeg::Mp4DecIQuantIntra8x8_c, simd::Mp4DecIQuantIntra8x8_sse2, VID_CPU_SSE2,
                   [&](auto kernel, KernelRun& run) {
                       s16* block = levels(run, 32767);
                       const u16* matrix = run.Input<u16>(64, 0, 255);
                       kernel(block, block, matrix, run.Number(1, 112), 9);
                   });
    CompareKernels("matrix inter", mpeg::Mp4DecIQuantNonIntra8x8_c, simd::Mp4DecIQuantNonIntra8x8_sse2, VID_CPU_SSE2,
                   [&](auto kernel, KernelRun& run) {
                       // Levels stay between -2048 and 2047 here, while the other three
                       // dequantisers are compared over the whole range of s16.
                       s16* block = levels(run, 2047);
                       const u16* matrix = run.Input<u16>(64, 0, 255);
                       kernel(block, block, matrix, run.Number(1, 112));
                   });
}

TEST(MpegBlocks, FasterTransformAndStoresAreExact) {
    const auto transform = [](auto kernel, KernelRun& run) {
        const s32 range = run.Pick({2, 30, 300, 2047});
        kernel(run.Output<s16>(64, -range - 1, range));
    };
    CompareKernels("Q15 inverse DCT", InverseDctQ15_c, InverseDctQ15_sse2, VID_CPU_SSE2, transform, 3000);

    const auto store = [](auto kernel, KernelRun& run) {
        // With 300, results fall on both sides of the limits 0 and 255. With 32767, adding a
        // sample to the block value can leave the range of s16, so the sum has to saturate as
        // well.
        const s32 range = run.Pick({300, 32767});
        const s16* block = run.Input<s16>(64, -range - 1, range);
        kernel(run.Output<u8>(8 * 24), block, 24);
    };
    CompareKernels("put", mpeg::Mp4DecPutBlock8x8_c, simd::Mp4DecPutBlock8x8_sse2, VID_CPU_SSE2, store);
    CompareKernels("add", mpeg::Mp4DecAddBlock8x8_c, simd::Mp4DecAddBlock8x8_sse2, VID_CPU_SSE2, store);
}

template <s32 kWidth, bool kAverage>
void CompareInterpolation() {
    CompareKernels(
        "half samples", mpeg::InterpolateAt<kWidth, kAverage>,
        +[](mpeg::HalfSample position, u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height,
            s32 rounding) {
            simd::InterpolateAt<kWidth, kAverage>(position, dst, dstStride, src, srcStride, height, rounding);
        },
        VID_CPU_SSE2,
        [](auto kernel, KernelRun& run) {
            const auto position = static_cast<mpeg::HalfSample>(run.Number(0, 3));
            const s32 height = run.Pick({4, 8, 16}), rounding = run.Number(0, 1);
            // A half-sample position also reads the sample to the right and the row below, so
            // 16x16 needs 17 rows of 17 samples. The strides 21 and 24 differ, so mixing them up
            // changes the result.
            const u8* src = run.Input<u8>(17 * 21);
            kernel(position, run.Output<u8>(16 * 24), 24, src, 21, height, rounding);
        });
}

TEST(MpegBlocks, FasterInterpolationIsExact) {
    CompareInterpolation<8, false>();
    CompareInterpolation<8, true>();
    CompareInterpolation<16, false>();
    CompareInterpolation<16, true>();
}

}  // namespace
}  // namespace orv::test
