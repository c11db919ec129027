/*
 * Checks the JPEG block kernels: the decoder's inverse transform and the encoder's load, forward
 * transform and quantisation. The kernels chosen for SSE2 must match references that
 * InverseByParts and ForwardByParts put together from single portable steps. The portable kernels
 * of the codecs transform in another way and are held to a tolerance instead. Quantisation is also
 * checked against plain integer division.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "common/scans/zigzag.h"
#include "common/transform/ap922.h"
#include "jpegdec/include/jpeg_idct.h"
#include "jpegenc/include/jpeg_block.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

// Ignores the index of the last coefficient and transforms the whole block, so it shows what a
// kernel that takes a short cut must still produce. The transform works in place and destroys the
// coefficients; 128 is added before clipping because JPEG codes samples around zero.
void InverseByParts(s16* block, s32, u8* dst, ptrdiff_t stride) {
    InverseDctAp922_c(block);
    for (s32 i = 0; i < 64; ++i)
        dst[i / 8 * stride + i % 8] = ClipU8(block[i] + 128);
}

TEST(JpegKernels, InverseTransformWithItsShortCuts) {
    // The full 16-bit range, -32768 to 32767, and then -1024 to 1023.
    for (const s64 limit : {32767, 1023})
        test::CompareKernels("inverse transform and store", &InverseByParts, jpegdec::JpegDecKernelFor(VID_CPU_SSE2),
                             VID_CPU_SSE2, [limit](auto kernel, test::KernelRun& run) {
                                 const s32 last = run.Pick({0, 1, 9, 10, 63}), stride = run.Pick({8, 9, 64});
                                 s16* block = run.Input<s16>(64, -limit - 1, limit);
                                 // `last` promises that the coefficients behind it in zigzag order
                                 // are zero. With 9, the first ten may be set, which are the first
                                 // four diagonals.
                                 for (s32 i = last + 1; i < 64; ++i)
                                     block[kZigzag8x8[i]] = 0;
                                 kernel(block, last, run.Output<u8>(static_cast<size_t>(8 * stride)), stride);
                             });
    // A DC of every value: the only case in which the rows may differ although nothing tells them apart.
    for (s32 dc = -1100; dc <= 1100; ++dc) {
        s16 block[64] = {static_cast<s16>(dc)};
        u8 fast[64], plain[64], portable[64];
        jpegdec::JpegDecIdct_sse2(block, 0, fast, 8);
        InverseByParts(block, 0, plain, 8);
        ASSERT_EQ(0, std::memcmp(plain, fast, 64)) << dc;

        // InverseByParts has overwritten the block, so the lone DC must be set again.
        std::fill(block, block + 64, s16{0});
        block[0] = static_cast<s16>(dc);
        jpegdec::JpegDecIdct_c(block, 0, portable, 8);
        // A lone DC gives every sample dc / 8 + 128. The tolerance grows where clipping sets in:
        // for 1100 the formula gives 265.5, the sample is at most 255, and 0.6 + 10.5 allows for
        // that.
        ASSERT_NEAR(dc / 8.0 + 128, portable[0], 0.6 + std::max(0.0, std::abs(dc) / 8.0 - 127)) << dc;
    }
}

jpegenc::JpegQuantizer Quantizer(test::KernelRun& run) {
    jpegenc::JpegQuantizer quantizer;
    // Each coefficient draws its own upper limit, so small and large divisors mix within a block.
    for (s32 i = 0; i < 64; ++i)
        quantizer.Set(i, run.Number(1, run.Pick({1, 20, 255})));
    return quantizer;
}

// `levels` is the work space of all three steps: samples are loaded into it, then transformed and
// quantised in place. The result is the mask that JpegEncQuantize returns.
u64 ForwardByParts(const u8* samples, ptrdiff_t stride, const jpegenc::JpegQuantizer& quantizer, s16* levels) {
    jpegenc::JpegEncLoadBlock_c(levels, samples, stride);
    ForwardDctAp922_c(levels);
    return jpegenc::JpegEncQuantize(levels, quantizer);
}

TEST(JpegKernels, ForwardTransformAndQuantisation) {
    test::CompareKernels("load, forward transform, quantise", &ForwardByParts, jpegenc::JpegEncKernelFor(VID_CPU_SSE2),
                         VID_CPU_SSE2, [](auto kernel, test::KernelRun& run) {
                             const jpegenc::JpegQuantizer quantizer = Quantizer(run);
                             const s32 stride = run.Pick({8, 9, 64});
                             const u8* samples = run.Input<u8>(static_cast<size_t>(8 * stride));
                             s16* levels = run.Output<s16>(64);
                             const u64 nonzero = kernel(samples, stride, quantizer, levels);
                             // Puts the mask into an output block so that it is compared like the
                             // levels.
                             std::memcpy(run.Output<u8>(8), &nonzero, 8);
                         });
}

// The portable kernels transform by other methods: a sample or a level may differ by one.
TEST(JpegKernels, PortableFormsStayWithinOne) {
    for (u32 seed = 0; seed < 300; ++seed) {
        test::KernelRun run(seed);
        jpegenc::JpegQuantizer quantizer;
        // Dividing by one loses the least, so differences between the transforms are not hidden by
        // coarse levels.
        for (s32 i = 0; i < 64; ++i)
            quantizer.Set(i, 1);
        const u8* samples = run.Input<u8>(64);
        s16 levels[64], portableLevels[64];
        jpegenc::JpegEncBlock_sse2(samples, 8, quantizer, levels);
        jpegenc::JpegEncBlock_c(samples, 8, quantizer, portableLevels);
        for (s32 i = 0; i < 64; ++i)
            ASSERT_NEAR(levels[i], portableLevels[i], 1) << "seed " << seed;

        u8 back[64], portableBack[64];
        // Both inverse kernels get the same levels; otherwise a difference of the forward kernels
        // would count here too.
        jpegdec::JpegDecIdct_sse2(levels, 63, back, 8);
        jpegdec::JpegDecIdct_c(levels, 63, portableBack, 8);
        for (s32 i = 0; i < 64; ++i) {
            ASSERT_NEAR(back[i], portableBack[i], 1) << "seed " << seed;
            ASSERT_NEAR(samples[i], back[i], 3) << "seed " << seed;
        }
    }
}

TEST(JpegKernels, QuantisationRoundsToTheNearestLevel) {
    for (s32 quantiser = 1; quantiser < 256; ++quantiser) {
        jpegenc::JpegQuantizer quantizer;
        for (s32 i = 0; i < 64; ++i)
            quantizer.Set(i, quantiser);
        // 64 blocks of 64 values cover -2047 to 2047; the last starts at 1985 and would end at
        // 2048, hence the limit.
        for (s32 first = -2047; first <= 2047; first += 64) {
            s16 block[64];
            for (s32 i = 0; i < 64; ++i)
                block[i] = static_cast<s16>(std::min(first + i, 2047));
            JpegEncQuantize(block, quantizer);
            for (s32 i = 0; i < 64; ++i) {
                // Halves round away from zero: 7 / 2 gives (7 + 1) / 2 = 4, and -7 gives -4.
                const s32 value = std::min(first + i, 2047), level = (std::abs(value) + quantiser / 2) / quantiser;
                ASSERT_EQ(value < 0 ? -level : level, block[i]) << value << " / " << quantiser;
            }
        }
    }
}

}  // namespace
}  // namespace orv
