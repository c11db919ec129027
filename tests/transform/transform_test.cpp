/*
 * Checks 8x8 DCT kernels in two ways: the SSE2 forms against the plain C ones, and the C ones
 * against a double-precision transform built from a cosine table. The kernels overwrite their
 * block of 64 values, so the exact result has to be computed first, from the same input. Accuracy
 * is judged by the largest error of any single value.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "common/transform/ap922.h"
#include "common/transform/forward_dct.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

TEST(Transform, SimdFormsGiveTheResultsOfThePlainOnes) {
    // Coefficients of any size, and a range in which nothing saturates.
    for (const s64 limit : {32767, 2047})
        test::CompareKernels(
            "inverse AP-922", InverseDctAp922_c, InverseDctAp922_sse2, VID_CPU_SSE2,
            [limit](auto kernel, test::KernelRun& run) { kernel(run.Output<s16>(64, -limit - 1, limit)); });
    for (const s64 limit : {32767, 255})
        test::CompareKernels(
            "forward AP-922", ForwardDctAp922_c, ForwardDctAp922_sse2, VID_CPU_SSE2,
            [limit](auto kernel, test::KernelRun& run) { kernel(run.Output<s16>(64, -limit - 1, limit)); });
}

// The exact transform: basis[frequency][position].
const auto& Basis() {
    // The scale of 0.5, or sqrt(1/8) for k = 0, makes the rows orthonormal, so one table serves
    // both directions. A flat block of 8s gives a first coefficient of 64 * 8 / 8 = 64.
    static const auto basis = [] {
        std::array<std::array<double, 8>, 8> values;
        for (s32 k = 0; k < 8; ++k)
            for (s32 i = 0; i < 8; ++i)
                values[k][i] = (k ? 0.5 : std::sqrt(0.125)) * std::cos((2 * i + 1) * k * std::numbers::pi / 16);
        return values;
    }();
    return basis;
}

void ExactForward(const s16* samples, double* coefficients) {
    for (s32 v = 0; v < 8; ++v)
        for (s32 u = 0; u < 8; ++u) {
            double sum = 0;
            for (s32 i = 0; i < 64; ++i)
                sum += samples[i] * Basis()[u][i % 8] * Basis()[v][i / 8];
            coefficients[8 * v + u] = sum;
        }
}

void ExactInverse(const s16* coefficients, double* samples) {
    for (s32 i = 0; i < 64; ++i) {
        samples[i] = 0;
        for (s32 k = 0; k < 64; ++k)
            samples[i] += coefficients[k] * Basis()[k % 8][i % 8] * Basis()[k / 8][i / 8];
    }
}

TEST(Transform, StaysCloseToTheExactOne) {
    const struct {
        const char* name;
        void (*transform)(s16*);
        void (*exact)(const s16*, double*);
    } kCases[] = {{"AP-922 forward", ForwardDctAp922_c, ExactForward},
                  {"portable forward", DCT8x8_c, ExactForward},
                  {"AP-922 inverse", InverseDctAp922_c, ExactInverse}};
    for (const auto& test : kCases) {
        // Seeded anew for each case, so all cases draw the same samples and a failure repeats.
        std::mt19937 random(1);
        double worst = 0;
        for (s32 run = 0; run < 400; ++run) {
            // Noise of all strengths; coefficients are those of such a block.
            s16 block[64];
            double exact[64];
            // Amplitudes run from 1 (samples -1 to 0) to 128 (samples -128 to 127).
            const s32 amplitude = 1 << (run % 8);
            for (s16& sample : block)
                sample = static_cast<s16>(static_cast<s32>(random() % (2u * amplitude)) - amplitude);
            // Both inverses start from these already rounded coefficients, so the error of the
            // forward transform does not count.
            if (test.exact == ExactInverse) DCT8x8_c(block);
            test.exact(block, exact);
            test.transform(block);
            for (s32 i = 0; i < 64; ++i)
                worst = std::max(worst, std::abs(block[i] - exact[i]));
        }
        // The exact values stay unrounded, so rounding to the nearest integer alone can cost 0.5;
        // about 0.3 is left for the kernel's arithmetic.
        EXPECT_LT(worst, 0.8) << test.name;
    }
}

}  // namespace
}  // namespace orv
