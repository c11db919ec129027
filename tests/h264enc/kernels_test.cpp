// Every slot of the three kernel tables at every processor level against its portable form.
#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"
#include "support/kernel_slots.h"

namespace orv::h264enc {
namespace {

using test::KernelRun;
using H264EncKernelSlots = test::KernelSlots<H264EncKernelsFor, 120>;

// Puts a returned number into an output buffer, so that kernels that return a result are compared
// like those that write to memory.
void Keep(KernelRun& run, s32 result) {
    *run.Output<s32>(1) = result;
}

// A block of 16x16 with room around it.
constexpr s32 kStride = 48, kArea = 32 * kStride, kInside = 6 * kStride + 8;
// The block starts at row 6, column 8 of 32 rows of 48 samples. That leaves 6 rows above it, 10
// below, 8 columns to the left and 24 to the right, enough for filter taps and for the small
// offsets that the tests add to the pointer.
const u8* Samples(KernelRun& run) {
    return run.Input<u8>(kArea) + kInside;
}
// Has the same margins as Samples, so a kernel that writes beside its block still stays inside the
// output buffer. The inverse transforms also read it, as the prediction they add to.
u8* Canvas(KernelRun& run) {
    return run.Output<u8>(kArea) + kInside;
}
const u8* Macroblock(KernelRun& run) {
    return run.Input<u8>(256, 0, 0, 16);
}

// Mostly zeros and ones, like those of a quantiser.
s16* Levels(KernelRun& run, s32 start = 0) {
    s16* const levels = run.Output<s16>(64, 0, 0, 16);
    // A level is kept only when the draw from 0 to sparseness gives 0: every time for 0, about one
    // time in three for 2 and one in 13 for 12.
    const s32 sparseness = run.Pick({0, 2, 12}), largest = run.Pick({1, 1, 2, 2063});
    // With start = 1 the first of each 16 levels is zero, as in blocks whose DC is coded
    // elsewhere.
    for (s32 i = 0; i < 64; ++i)
        levels[i] = static_cast<s16>(i % 16 < start || run.Number(0, sparseness) ? 0 : run.Number(-largest, largest));
    return levels;
}

TEST_F(H264EncKernelSlots, Costs) {
    Compare<&Table::H264SAD4x4, &Table::SAD8x8, &Table::SAD16x16, &Table::PixelSatd_4x4, &Table::PixelSatd_8x8,
            &Table::PixelSatd_16x16, &Table::H264EncSa8d_16x16>([](auto kernel, KernelRun& run) {
        const u8* const cur = Samples(run);
        // The reference may start one sample later and have a stride of 47, so a kernel can rely
        // neither on its alignment nor on equal strides.
        Keep(run, kernel(cur, kStride, Samples(run) + run.Number(0, 1), kStride - run.Number(0, 1)));
    });
    Compare<&Table::PixelSatd>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Samples(run), *const ref = Samples(run);
        // Sizes run from -1 to 17, past both ends of a macroblock, so a kernel must also agree
        // with the portable form on zero, negative and odd sizes.
        const s32 width = run.Number(-1, 17);
        Keep(run, kernel(cur, kStride, ref, kStride, width, run.Number(-1, 17)));
    });
    Compare<&Table::H264SADUV8x8>([](auto kernel, KernelRun& run) {
        // The two chroma blocks share rows: one takes columns 8 to 15, the other, 11 further on,
        // columns 19 to 26.
        const u8* const planes = Samples(run);
        Keep(run, kernel(planes, planes + 11, kStride, Macroblock(run), 16));
    });
    Compare<&Table::Deviation16x16>([](auto kernel, KernelRun& run) { Keep(run, kernel(Samples(run), kStride)); });
    Compare<&Table::PixAvg8x8, &Table::PixAvg16x16>([](auto kernel, KernelRun& run) {
        const u8* const a = Samples(run);
        kernel(a, kStride, a + 3, kStride - 1, Canvas(run), kStride);
    });
    Compare<&Table::H264EncGetMedian>([](auto kernel, KernelRun& run) {
        const s16* const v = run.Input<s16>(6, -1031, 1031);
        // The vector is kept as the 32 bits it consists of, so both components are compared at
        // once.
        Keep(run,
             std::bit_cast<s32>(kernel(MotionVector{v[0], v[1]}, MotionVector{v[2], v[3]}, MotionVector{v[4], v[5]})));
    });
}

// The pattern that makes every coefficient of an 8x8 Hadamard transform as large as it can be at once.
TEST_F(H264EncKernelSlots, CostsOfKnownDifferences) {
    // The sign at column x and row y depends on the parity of the bits that x and y share, which
    // is the Hadamard matrix itself. Pattern minus inverse is thus 255 or -255, and each 8x8
    // coefficient becomes 8 * 255 = 2040 in size.
    u8 pattern[256], inverse[256], zeros[256] = {}, threes[256];
    for (u32 i = 0; i < 256; ++i) {
        pattern[i] = std::popcount(i % 8 & i / 16 % 8) % 2 ? 0 : 255;
        inverse[i] = static_cast<u8>(~pattern[i]);
        threes[i] = 3;
    }
    // No processor features, SSE2 alone, and every feature bit set.
    for (const u32 features : {0u, u32{VID_CPU_SSE2}, ~0u}) {
        const H264EncKernels dsp = H264EncKernelsFor(features);
        // One 8x8 block sums to 64 * 2040 = 130560 and four to 522240; the kernel returns a
        // quarter of that.
        EXPECT_EQ(dsp.H264EncSa8d_16x16(pattern, 16, inverse, 16), 130560);
        // In a 4x4 block each of the 16 coefficients is 4 * 255 = 1020 in size. Half of their sum
        // is 8160, and there are 16 such blocks.
        EXPECT_EQ(dsp.PixelSatd_16x16(pattern, 16, inverse, 16), 16 * 8160);
        // A constant difference leaves only the DC: 16 * 3 = 48 per 4x4 block, halved to 24, times
        // 16 blocks is 384.
        EXPECT_EQ(dsp.PixelSatd_16x16(threes, 16, zeros, 16), 128 * 3);
        // Here the DC is 64 * 3 = 192 per 8x8 block, and a quarter of the sum over four blocks is
        // 192 again.
        EXPECT_EQ(dsp.H264EncSa8d_16x16(threes, 16, zeros, 16), 64 * 3);
    }
    EXPECT_EQ(H264SAD16x16Interleave_c(threes, 16, zeros, 16), 256 * 3);
    EXPECT_EQ(PixelSatd16x16DC_c(threes, 16, zeros, 16), 32 * 3);
}

TEST_F(H264EncKernelSlots, SearchPoints) {
    Compare<&Table::SAD16_4Point>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const ref = Samples(run);
        kernel(cur, ref, kStride, run.Output<s32>(4));
    });
    Compare<&Table::SAD16_3Point>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const ref = Samples(run);
        // Three unrelated positions, each within the margins of Samples: two columns left, two
        // rows down and one column left, and one column right.
        const u8* const refs[3] = {ref - 2, ref + 2 * kStride - 1, ref + 1};
        kernel(cur, refs, kStride, run.Output<s32>(3));
    });
    Compare<&Table::H264SquareSAD8Point>([](auto kernel, KernelRun& run) {
        // With an upper bound of -1010 the components lie within 10 of each other; with 1020 they
        // can be up to 2040 apart. So both short and very long vector differences occur.
        const s16* const v = run.Input<s16>(4, -1020, run.Pick({-1010, 1020}));
        // One run in four takes a window of zeros and ones that begins at the very start of its
        // buffer, with no margin before it. Against a bright macroblock the SAD then nears its
        // maximum of 256 * 255 = 65280, close to the end of the u16 results.
        const u8 *const cur = Macroblock(run), *const win =
                                                   run.Number(0, 3) ? Samples(run) : run.Input<u8>(kArea, 0, 1);
        const s32 lambda = run.Number(0, 91);
        kernel(cur, win, kStride, run.Output<u16>(8), MotionVector{v[0], v[1]}, MotionVector{v[2], v[3]}, lambda);
    });
    Compare<&Table::H264HalfSAD4Point>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const planes = Samples(run);
        kernel(cur, planes, planes + 19, kStride, run.Output<s32>(4));
    });
    Compare<&Table::H264QuarterSAD4Point>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const planes = Samples(run);
        // The three strides differ, so a kernel that uses one block's stride for another gives a
        // different result.
        kernel(cur, Block{planes, kStride}, Block{planes + 5, 32}, Block{planes + 19, 40}, run.Output<s32>(4));
    });
    Compare<&Table::H264PixelAverageSAD16x16>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const planes = Samples(run);
        Keep(run, kernel(cur, Block{planes, kStride}, Block{planes + 5, 32}));
    });
    Compare<&Table::PixAvgSad16x16>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const planes = Samples(run);
        Keep(run, kernel(cur, Block{planes, kStride}, Block{planes + 5, 32}, run.Output<u8>(256, 0, 0, 16)));
    });
}

// Now and then the samples that drive the centre filter to its extremes.
const u8* SamplesToInterpolate(KernelRun& run) {
    u8* const samples = run.Input<u8>(kArea);
    const auto high = [](s32 i) { return i % 3 != 1; };
    // One run in three replaces the samples. The taps 1, -5, 20, 20, -5, 1 have the signs of high,
    // low, high, high, low, high, so every third position meets the pattern in step. In both
    // directions, kind 1 then puts 255 under each positive product and 0 under each negative one,
    // for a sum of (42 * 42 + 10 * 10) * 255 = 475320. Kind 0 swaps the samples and gives -2 * 42
    // * 10 * 255 = -214200.
    if (const s32 kind = run.Number(0, 5); kind < 2)
        for (s32 i = 0; i < kArea; ++i)
            samples[i] = (high(i % kStride) == high(i / kStride)) == kind ? 255 : 0;
    return samples + kInside;
}

void KeepPlane(KernelRun& run, const u8* plane, s32 width, s32 height) {
    // Copies just the rectangle that the kernel has to fill. The rest of each row in HalfPlanes is
    // not part of the result and must not be compared.
    u8* const kept = run.Output<u8>(static_cast<size_t>(width * height));
    for (s32 y = 0; y < height; ++y)
        std::copy_n(plane + y * HalfPlanes::kStride, width, kept + y * width);
}

TEST_F(H264EncKernelSlots, Interpolation) {
    Compare<&Table::Intp6TapHalfPel16x16H, &Table::Intp6TapHalfPel16x16V, &Table::Intp6TapHalfPel16x16C,
            &Table::Intp6TapHalfPel8x8H, &Table::Intp6TapHalfPel8x8V, &Table::Intp6TapHalfPel8x8C>(
        [](auto kernel, KernelRun& run) {
            const u8* const src = SamplesToInterpolate(run);
            kernel(src, kStride, Canvas(run), kStride);
        });
    // The horizontal plane is `size` wide, the vertical one `size` high and the centre both; the
    // other side is 18. The two-tap kernel is compared with 17, since its last row or column is
    // not part of the result.
    const auto planesOf = [](s32 size) {
        return [=](auto kernel, KernelRun& run) {
            HalfPlanes planes;
            kernel(SamplesToInterpolate(run), kStride, std::ref(planes));
            KeepPlane(run, planes.h, size, 18);
            KeepPlane(run, planes.v, 18, size);
            KeepPlane(run, planes.c, size, size);
        };
    };
    Compare<&Table::Intp6TapHalfPelALL18x18>(planesOf(18));
    Compare<&Table::Intp6TapHalfPelALL18x18HV>([](auto kernel, KernelRun& run) {
        HalfPlanes planes;
        kernel(SamplesToInterpolate(run), kStride, std::ref(planes));
        KeepPlane(run, planes.h, 18, 18);
        KeepPlane(run, planes.v, 18, 18);
    });
    Compare<&Table::Intp6TapHalfPelALL18x18CFinal>([](auto kernel, KernelRun& run) {
        HalfPlanes planes;
        // The portable first step prepares the planes for each kernel, so a difference can come
        // only from the second step. It also means that all forms of the second step must accept
        // what the portable first step leaves behind.
        Intp6TapHalfPelALL18x18HV_c(SamplesToInterpolate(run), kStride, planes);
        kernel(std::ref(planes));
        KeepPlane(run, planes.c, 18, 18);
    });
    Compare<&Table::Intp2TapHalfPelALL18x18>(planesOf(17));
    Compare<&Table::McUVEighthPix4x4, &Table::McUVEighthPix4x8, &Table::McUVEighthPix8x4, &Table::McUVEighthPix8x8>(
        [](auto kernel, KernelRun& run) {
            const u8* const src = Samples(run);
            // Positions go below 0 and above 7, the range of a fraction in eighths, so kernels
            // must also treat whole vectors like the portable form does.
            const s32 x = run.Number(-20, 20), y = run.Number(-20, 20);
            kernel(src, kStride, Canvas(run), kStride, x, y);
        });
    Compare<&Table::H264EncChromaUVMC8x8>([](auto kernel, KernelRun& run) {
        // The second chroma plane lies 13 columns further on in the same rows, clear of the 8x8
        // block of the first and the extra column its interpolation reads.
        const u8* const src = Samples(run);
        const s32 x = run.Number(-20, 20), y = run.Number(-20, 20);
        kernel(src, src + 13, kStride, Canvas(run), kStride, x, y);
    });
}

TEST_F(H264EncKernelSlots, HalfPlanesInTwoStepsEqualTheBlocks) {
    for (u32 seed = 0; seed < 60; ++seed) {
        KernelRun run(seed);
        const u8* const src = SamplesToInterpolate(run);
        // Even seeds take the portable kernels and odd seeds the fastest ones.
        const H264EncKernels dsp = H264EncKernelsFor(seed % 2 ? ~0u : 0);
        HalfPlanes planes;
        dsp.Intp6TapHalfPelALL18x18HV(src, kStride, planes);
        dsp.Intp6TapHalfPelALL18x18CFinal(planes);
        u8 h[16 * kStride], v[16 * kStride], c[16 * kStride];
        // The 18x18 planes begin two rows and two columns before this 16x16 block. The comparison
        // below skips the same margin in the planes, so both sides cover the same samples.
        Intp6TapHalfPelALL16x16_c(src + 2 * kStride + 2, h, v, c, kStride);
        for (const auto& [plane, block] : {std::pair{planes.h, h}, {planes.v, v}, {planes.c, c}})
            EXPECT_EQ(SAD16x16_c(plane + 2 * planes.kStride + 2, planes.kStride, block, kStride), 0) << seed;
    }
}

TEST_F(H264EncKernelSlots, Transforms) {
    Compare<&Table::H264SubDCT4x4, &Table::H264SubDCT8x8, &Table::H264SubDCT16x16, &Table::H264EncSUB8x8DCT8>(
        [](auto kernel, KernelRun& run) {
            // Half of the runs predict from an unaligned block; the others predict almost black,
            // which makes nearly all differences positive and the DC large.
            const u8 *const src = Samples(run), *const pred =
                                                    run.Number(0, 1) ? Samples(run) + 1 : run.Input<u8>(kArea, 0, 1);
            kernel(src, kStride, pred, kStride - 2, run.Output<s16>(256, 0, 0, 16));
        });
    Compare<&Table::H264AddiDCT4x4, &Table::H264AddiDCT8x8, &Table::H264AddiDCT16x16, &Table::H264EncAddiDCT8x8I8,
            &Table::H264AddDC8x8>([](auto kernel, KernelRun& run) {
        // The largest range goes far beyond the coefficients of real pictures, so a kernel must
        // also overflow or saturate exactly as the portable form does.
        const s32 largest = run.Pick({100, 3000, 32767});
        const s16* const coeff = run.Input<s16>(256, -largest, largest, 16);
        kernel(coeff, Canvas(run), kStride);
    });
    // These transforms work in place, so the output buffer also supplies their input.
    Compare<&Table::IHadamard4x4>([](auto kernel, KernelRun& run) { kernel(run.Output<s16>(16, -4080, 4080, 16)); });
    Compare<&Table::Hadamard4x4, &Table::Hadamard2x2>(
        [](auto kernel, KernelRun& run) { kernel(run.Output<s16>(16, -2000, 2000, 16)); });

    Compare<&Table::Hadamard2x2UV>([](auto kernel, KernelRun& run) {
        // Eight blocks of 16 coefficients, four per chroma plane, give the eight values of the
        // result.
        const s16* const blocks = run.Input<s16>(128, -4080, 4080, 16);
        kernel(blocks, run.Output<s16>(8));
    });
}

// A wrong forward transform or multiplier still decodes; it only gives worse pictures.
TEST_F(H264EncKernelSlots, FineQuantisationGivesTheResidualBack) {
    for (u32 seed = 0; seed < 60; ++seed) {
        KernelRun run(6 * seed);
        const u8* const src = Macroblock(run);
        // The multipliers of H.264 repeat every six steps of qp with only the scale changing, so 0
        // to 5 reach each set of them at its finest.
        const s32 qp = static_cast<s32>(seed % 6);
        alignas(16) s16 coeff[64];
        // The predictions are zero. The inverse transforms add the residual to them in place, so
        // at the end these arrays should hold the source itself.
        u8 small[64] = {}, large[64] = {};
        H264SubDCT8x8_c(src, 16, small, 8, coeff);
        H264Quant8x8_c(coeff, kQuantTables.blocks4x4[qp][true]);
        H264Dequant8x8_c(coeff, coeff, kQuantTables.blocks4x4[qp][true]);
        H264AddiDCT8x8_c(coeff, small, 8);
        // The second round uses the same coeff array, which is possible because the forward
        // transform writes all 64 values anew.
        H264EncSUB8x8DCT8_c(src, 16, large, 8, coeff);
        H264Quant8x8I8_c(coeff, kQuantTables.blocks8x8[qp][true]);
        H264Dequant8x8I8_c(coeff, coeff, kQuantTables.blocks8x8[qp][true]);
        H264EncAddiDCT8x8I8_c(coeff, large, 8);
        // Less than 32 over 64 samples means that the average error is below half a grey level.
        EXPECT_LT(SAD8x8_c(src, 16, small, 8), 32) << seed;
        EXPECT_LT(SAD8x8_c(src, 16, large, 8), 32) << seed;
    }
}

// Coefficients of any size, or around the edge of the dead zone.
template <s32 kCount>
s16* Coefficients(KernelRun& run, const Quantiser<kCount>& quantiser) {
    s16* const coeff = run.Output<s16>(64, -16320, 16320, 16);
    // Half of the runs keep the random values. The others put every coefficient on the limit of
    // the dead zone and about one in 64 just one above it, with either sign, so that a comparison
    // that is off by one shows. Capping the limit at 16320 keeps the result within 16 bits.
    if (run.Number(0, 1)) return coeff;
    for (s32 i = 0; i < 64; ++i)
        coeff[i] = static_cast<s16>((std::min<s32>(quantiser.deadZone[i % kCount], 16320) + (run.Number(0, 63) == 0)) *
                                    run.Pick({-1, 1}));
    return coeff;
}

template <class Quantisers>
const auto& AnyQuantiser(KernelRun& run, const Quantisers& byQp) {
    // Returns a reference into the table, so byQp must outlive the kernel call; a temporary must
    // not be passed.
    const auto& both = byQp[run.Number(0, kMaxQp)];
    return both[run.Number(0, 1)];
}

TEST_F(H264EncKernelSlots, Quantisers) {
    const auto quantise = [](const auto& byQp) {
        // The inner lambda refers to byQp after the outer one has returned. That holds because the
        // tables passed below live as long as the program.
        return [&](auto kernel, KernelRun& run) {
            const auto& quantiser = AnyQuantiser(run, byQp);
            Keep(run, kernel(Coefficients(run, quantiser), quantiser));
        };
    };
    const auto dequantise = [](const auto& byQp) {
        return [&](auto kernel, KernelRun& run) {
            // Levels serve as source and destination at once, so a kernel must not read a level
            // again after overwriting it.
            s16* const levels = Levels(run);
            kernel(levels, levels, AnyQuantiser(run, byQp));
        };
    };
    Compare<&Table::H264Quant4x4, &Table::H264Quant8x8, &Table::H264DCQuant2x2>(quantise(kQuantTables.blocks4x4));
    Compare<&Table::H264Quant8x8>(quantise(kQuantTables.acOnly));
    Compare<&Table::H264Quant8x8I8>(quantise(kQuantTables.blocks8x8));
    Compare<&Table::H264Dequant4x4, &Table::H264Dequant8x8>(dequantise(kQuantTables.blocks4x4));
    Compare<&Table::H264Dequant8x8I8>(dequantise(kQuantTables.blocks8x8));
}

void KeepRunLevels(KernelRun& run, const H264EncResidualBlock& block) {
    // These counts are compared first. Only the first totalCoeff levels and runs belong to the
    // result; the entries behind them may hold anything.
    for (const s32 value :
         {block.totalCoeff, block.totalZeros, block.trailingOnes, block.trailingOneSigns, block.maxNumCoeff})
        Keep(run, value);
    // Packs a level and its run into one number, unique while runs stay below 16: level -2 with
    // run 3 gives -29.
    for (s32 i = 0; i < block.totalCoeff; ++i)
        Keep(run, block.levels[i] * 16 + block.runs[i]);
}

TEST_F(H264EncKernelSlots, ScansAndLevels) {
    Compare<&Table::ScanZigzag2x2, &Table::ScanZigzag4x4, &Table::ScanZigzag4x4Field, &Table::ScanZigzag8x8,
            &Table::ScanZigzag8x8Field, &Table::ScanZigzag8x8DCT8, &Table::ScanZigzag8x8FieldDCT8>(
        [](auto kernel, KernelRun& run) {
            const s16* const in = run.Input<s16>(64, 0, 0, 16);
            kernel(run.Output<s16>(64, 0, 0, 16), in);
        });
    Compare<&Table::ArrayNonZeroCount4, &Table::ArrayNonZeroCount16>(
        [](auto kernel, KernelRun& run) { Keep(run, kernel(Levels(run))); });
    Compare<&Table::H264CoeffCost>([](auto kernel, KernelRun& run) {
        const s32 start = run.Number(0, 1);
        // Without the DC, 15 levels remain and the pointer is no longer aligned to 16 bytes.
        Keep(run, kernel(Levels(run) + start, 16 - start));
    });
    Compare<&Table::GetResidualCoeffMulti>([](auto kernel, KernelRun& run) {
        const s32 start = run.Number(0, 1);
        const s16* const levels = Levels(run, start);
        Keep(run, kernel(levels, start, run.Output<u8>(16)));
    });
    Compare<&Table::GetResidualCoeff16>([](auto kernel, KernelRun& run) {
        const s32 start = run.Number(0, 1);
        H264EncResidualBlock block;
        kernel(std::ref(block), Levels(run, start), start);
        KeepRunLevels(run, block);
    });
    Compare<&Table::GetResidualCoeffUV>([](auto kernel, KernelRun& run) {
        H264EncResidualBlock block;
        kernel(std::ref(block), Levels(run));
        KeepRunLevels(run, block);
    });
    const s16 scattered[] = {1, 0, 0, -1, 1, 0, 0, 0, 0, 0, 0, 1, -2};
    // The four levels of size one follow 0, 2, 0 and 6 zeros, and the longer the run, the cheaper
    // the level: 3 + 2 + 3 + 0 = 8.
    EXPECT_EQ(H264CoeffCost_c(scattered, 12), 3 + 2 + 3 + 0);
    // The thirteenth level is -2, and one level larger than one is enough to replace the whole sum
    // by the fixed cost.
    EXPECT_EQ(H264CoeffCost_c(scattered, 13), kCostOfLargeLevel);
}

TEST_F(H264EncKernelSlots, MacroblockPredictors) {
    Compare<&Table::H264IntraPredict8x8Vert, &Table::H264IntraPredict8x8Horz, &Table::H264IntraPredict16x16Vert,
            &Table::H264IntraPredict16x16Horz>([](auto kernel, KernelRun& run) {
        const u8* const side = run.Input<u8>(16);
        kernel(Canvas(run), kStride, side);
    });
    Compare<&Table::H264IntraPredict16x16DC>([](auto kernel, KernelRun& run) {
        const u8* const sides = run.Input<u8>(32);
        kernel(Canvas(run), kStride, sides, sides + 16);
    });
    Compare<&Table::H264IntraPredict16x16Plane>([](auto kernel, KernelRun& run) {
        const u8* const sides = run.Input<u8>(33);
        // One buffer holds both sides of 16 samples and, as its 33rd byte, the corner.
        kernel(Canvas(run), kStride, sides, sides + 16, sides[32]);
    });
    Compare<&Table::H264IntraPredict16x16HVDC>([](auto kernel, KernelRun& run) {
        const u8 *const cur = Macroblock(run), *const sides = run.Input<u8>(32);
        // Views one buffer of 768 bytes as three predictions of 256, the form in which the kernel
        // takes them.
        auto* const pred = reinterpret_cast<u8(*)[256]>(run.Output<u8>(3 * 256, 0, 0, 16));
        kernel(cur, sides, sides + 16, pred, run.Output<s32>(3));
    });

    // Chroma continues a slope along its rows.
    const u8 top[8] = {14, 18, 22, 26, 30, 34, 38, 42}, left[8] = {10, 10, 10, 10, 10, 10, 10, 10};
    u8 plane[64];
    H264IntraPredict8x8Plane_c(plane, 8, top, left, 10);
    // The left side and the corner are flat at 10 and the top rises by 4 per column, so each row
    // of the plane must equal the top. The stride of 0 compares all eight rows with that one row.
    EXPECT_EQ(SAD8x8_c(plane, 8, top, 0), 0);
}

Reference8x8 AnyReference(KernelRun& run) {
    Reference8x8 ref;
    // Fills the whole structure with random bytes, which requires that it can be copied bytewise.
    std::memcpy(&ref, run.Input<u8>(sizeof(ref)), sizeof(ref));
    return ref;
}

TEST_F(H264EncKernelSlots, BlockPredictors) {
    // One row and eight columns into the buffer, so that the neighbours above and to the left can
    // be read.
    const auto block = [](KernelRun& run) { return run.Input<u8>(kArea) + kNeighbourStride + 8; };
    for (s32 mode = 0; mode < kIntraModes; ++mode) {
        const std::string name = "intra mode " + std::to_string(mode);
        // A member pointer cannot name one element of an array, so a function picks the slot, and
        // a text names it.
        Compare(
            name + " of intra4x4", [=](const Table& table) -> auto& { return table.intra4x4.modes[mode]; },
            [&](auto kernel, KernelRun& run) {
                const u8* const around = block(run);
                const bool topRight = run.Number(0, 1);
                kernel(run.Output<u8>(32), 8, around, topRight);
            });
        Compare(
            name + " of intra8x8", [=](const Table& table) -> auto& { return table.intra8x8.modes[mode]; },
            [](auto kernel, KernelRun& run) {
                const Reference8x8 ref = AnyReference(run);
                kernel(ref, run.Output<u8>(128), 16);
            });
    }
    for (s32 scheme = 0; scheme < kIntraSchemes; ++scheme) {
        Compare(
            "intra scheme " + std::to_string(scheme),
            [=](const Table& table) -> auto& { return table.intra4x4.schemes[scheme]; },
            [&](auto kernel, KernelRun& run) {
                const u8* const around = block(run);
                const IntraChoice choice = kernel(around, run.Number(0, 1));
                // Packs both results into one number, unique while modes stay below 16.
                Keep(run, 16 * choice.sad + choice.mode);
            });
    }
    Compare<&Table::IntraLumaPredict8x8Filter>([&](auto kernel, KernelRun& run) {
        Reference8x8 ref;
        const u8* const around = block(run);
        // Goes through all combinations of the five low flag bits.
        kernel(std::ref(ref), static_cast<u32>(run.Number(0, 31)), around, kNeighbourStride);
        std::memcpy(run.Output<u8>(25), &ref, 25);
    });
}

TEST_F(H264EncKernelSlots, Schemes8x8FindTheModeThatMadeTheBlock) {
    KernelRun run(0);
    const Reference8x8 ref = AnyReference(run);
    for (s32 scheme = 0; scheme < kIntraSchemes; ++scheme) {
        // Takes the last mode that the scheme lists, so a search that stops too early fails. The
        // block is the prediction of that mode itself, hence the SAD of 0. With random neighbours
        // an earlier mode hardly gives the same block.
        const IntraMode last = kSchemeModes[scheme].modes[kSchemeModes[scheme].count - 1];
        u8 block[64];
        H264EncIntra8x8PredTable.modes[last](ref, block, 8);
        const IntraChoice choice = H264EncIntra8x8PredTable.schemes[scheme](ref, block, 8);
        EXPECT_EQ(choice.mode, last);
        EXPECT_EQ(choice.sad, 0);
    }
}

H264EncMBInfo AnyRecord(KernelRun& run) {
    H264EncMBInfo record = {};
    record.mbType = static_cast<MbType>(run.Number(0, kP8x8));
    record.qp = static_cast<u8>(run.Number(10, kMaxQp));
    record.transform8x8 = run.Number(0, 2) == 0;
    // No coded blocks, at most the four of bits 1, 7, 8 and 14, or any.
    record.codedBlocks = static_cast<u16>(run.Number(0, 0xFFFF) & run.Pick({0, 0x4182, 0xFFFF}));
    for (MotionVector& mv : record.mv)
        mv = {run.Number(-2, 2), run.Number(-2, 2)};
    return record;
}

TEST_F(H264EncKernelSlots, Deblocking) {
    Compare<&Table::GetStrengthInter>([](auto kernel, KernelRun& run) {
        const H264EncMBInfo records[3] = {AnyRecord(run), AnyRecord(run), AnyRecord(run)};
        // One number decides three things: 13 to 15 drop the first neighbour, multiples of 7 drop
        // the second, and odd values set the flag. With 14 both neighbours are missing, as in the
        // corner of a picture.
        const s32 kind = run.Number(0, 15);
        EdgeStrengths strengths;
        Keep(run, kernel(records[0], kind < 13 ? records + 1 : nullptr, kind % 7 ? records + 2 : nullptr, kind % 2,
                         std::ref(strengths)));
        std::memcpy(run.Output<u8>(sizeof(strengths)), &strengths, sizeof(strengths));
    });
    Compare<&Table::DeblockMB>([](auto kernel, KernelRun& run) {
        H264EncMBInfo records[4] = {AnyRecord(run), AnyRecord(run), AnyRecord(run), AnyRecord(run)};
        PictureSetup picture = {};
        picture.mbWidth = 2;
        picture.mbInfo = records;
        picture.lumaStride = picture.chromaStride = kStride;
        // With samples up to 4 or 20 the steps at the edges are small enough to be smoothed; with
        // 255 most are too large and stay.
        const s32 highest = run.Pick({4, 20, 255});
        // Two macroblocks of luma take columns 8 to 39 and all 32 rows of the buffer, so the
        // picture has a margin at its sides but none above or below.
        const auto plane = [&] { return run.Output<u8>(kArea, 0, highest) + 8; };
        picture.recon = {plane(), plane(), plane()};
        // Row by row from the left, as H.264 demands: each macroblock filters samples that its
        // left and upper neighbours have already changed.
        for (s32 i = 0; i < 4; ++i)
            kernel(picture, i % 2, i / 2);
    });
}

}  // namespace
}  // namespace orv::h264enc
