/*
 * Checks the deblocking filter against a definition that works on one segment of eight lines at a
 * time, then on pictures with known edges and on refused sizes. PictureByDefinition handles three
 * planes; each is copied to the output and then filtered there, so later edges read what earlier
 * ones wrote. FilterSegment judges its eight lines together and either smooths eight pixels of a
 * line, moves the two at the edge, or leaves all as they are.
 */
#include "imagelib/include/img_deblock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "imagelib/include/img_deblock_kernels.h"
#include "instance_memory.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

s32 Average(s32 a, s32 b) {
    return (a + b + 1) >> 1;
}

// Ten pixels across an edge, written as the definition has them.
struct Line {
    u8* first;  // behind the edge
    ptrdiff_t across;
    s32 x[10];

    // The ten pixels are copied before anything is written, so the formulas below read old values
    // whatever the order of the Set calls. x[4] is the last pixel before the edge and x[5] the
    // first behind it.
    Line(u8* pixel, ptrdiff_t step) : first(pixel), across(step) {
        for (s32 i = 0; i < 10; ++i)
            x[i] = first[(i - 5) * across];
    }
    void Set(s32 i, s32 value) const { first[(i - 5) * across] = static_cast<u8>(value); }

    void Smooth(s32 strength) const {
        const auto avg = Average;
        // An outermost pixel that differs by more than the strength belongs to something else and
        // is replaced by its neighbour. With strength 20, x[0] = 50 and x[1] = 90, p0 becomes 90.
        const s32 p0 = std::abs(x[0] - x[1]) <= strength ? x[0] : x[1];
        const s32 p9 = std::abs(x[8] - x[9]) <= strength ? x[9] : x[8];
        // Every average rounds up, so the nesting is part of the definition: the same weights in
        // another order can give another value. Here the weights in sixteenths are 6 for p0, 4 for
        // x[1], 2 each for x[2] and x[3], and 1 each for x[4] and x[5].
        Set(1, avg(avg(avg(avg(x[5], x[4]), x[3]), x[1]), avg(avg(x[2], p0), p0)));
        Set(2, avg(avg(avg(x[1], x[3]), avg(avg(x[5], x[6]), x[4])), avg(x[2], p0)));
        Set(3, avg(avg(avg(avg(x[7], x[6]), x[2]), avg(p0, x[1])), avg(avg(x[5], x[4]), x[3])));
        Set(4, avg(avg(avg(avg(p0, x[1]), avg(x[8], x[7])), avg(x[2], x[3])), avg(avg(x[5], x[6]), x[4])));
        Set(5, avg(avg(avg(avg(x[8], p9), avg(x[1], x[2])), avg(x[7], x[6])), avg(avg(x[3], x[4]), x[5])));
        Set(6, avg(avg(avg(avg(x[2], x[3]), p9), x[6]), avg(avg(x[8], x[7]), avg(x[4], x[5]))));
        Set(7, avg(avg(avg(x[6], x[8]), p9), avg(avg(avg(x[3], x[4]), x[5]), x[7])));
        Set(8, avg(avg(avg(avg(x[4], x[5]), p9), p9), avg(x[8], avg(x[7], x[6]))));
    }
    // Moves x[4] and x[5] towards each other. With 100 before the edge, 110 behind it and strength
    // 20, t0 is 133, middle 2, left and right 0, and excess 2; change becomes 2 + 1 = 3, which
    // leaves 103 and 107.
    void Soften(s32 strength) const {
        // Works on values centred at 128 and yields roughly 5/8 of the offset of a plus 2/8 of the
        // offset of b.
        const auto step = [](s32 a, s32 b) { return Average(Average(Average(128, a), b), a) - 128; };
        const s32 t0 = Average(x[5], 255 - x[4]);
        const s32 middle = step(t0, Average(255 - x[6], x[3]));
        const s32 left = step(Average(255 - x[2], x[3]), Average(255 - x[4], x[1]));
        const s32 right = step(Average(255 - x[6], x[7]), Average(255 - x[8], x[5]));
        // A step that also occurs on either side of the edge counts as picture content, so just
        // the part above the smaller side step is corrected.
        const s32 excess = std::max(0, std::abs(middle) - std::min(std::abs(left), std::abs(right)));
        // This limits the change to about half the step, so the two pixels cannot swap order.
        // Equal pixels give t0 = 128 and half = -1, hence a limit of 0.
        const s32 half = std::max(-128, static_cast<s8>(128 - t0) - 1);
        s32 change = std::min(excess + (((excess >> 1) + 1) >> 1), half < 0 ? -half - 1 : half);
        // A step that is large for the strength is taken for a real edge and kept. half must have
        // the sign opposite to middle, otherwise the correction would widen the step.
        if (std::abs(middle) > strength >> 1 || (half < 0) == (middle < 0)) change = 0;
        Set(4, middle < 0 ? x[4] - change : x[4] + change);
        Set(5, middle < 0 ? x[5] + change : x[5] - change);
    }
};

void FilterSegment(u8* first, ptrdiff_t across, ptrdiff_t along, s32 strength) {
    std::vector<Line> lines;
    s32 flat = 0, big = 0, level = 0;
    for (s32 i = 0; i < 8; ++i) {
        const Line line(first + i * along, across);
        for (s32 k = 0; k < 9; ++k) {
            flat += std::abs(line.x[k + 1] - line.x[k]) < 2;
            big += std::abs(line.x[k + 1] - line.x[k]) > 100;
        }
        // Both sides are compared as signed bytes. A strength of 200 counts as -56 and is
        // therefore below every half difference except 128, which counts as -128.
        level += static_cast<s8>(strength) > static_cast<s8>((std::abs(line.x[1] - line.x[8]) + 1) >> 1);
        lines.push_back(line);
    }
    // A segment has 72 neighbouring pairs, and two thirds of them must differ by less than 2. One
    // step above 100 is enough to rule smoothing out. The sums need all eight lines, so nothing
    // may be written before this point.
    const bool smooth = flat >= 48 && big == 0;
    // A smooth segment in which fewer than 4 lines pass the strength test is left unchanged.
    for (const Line& line : lines)
        if (!smooth)
            line.Soften(strength);
        else if (level >= 4)
            line.Smooth(strength);
}

void PlaneByDefinition(const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t stride, s32 width, s32 height, s32 block,
                       s32 strength) {
    for (s32 y = 0; y < height; ++y)
        std::copy_n(in + y * inStride, width, out + y * stride);
    // The first row and column of blocks are skipped, since a line reaches five pixels back.
    // Incomplete blocks are skipped too: at width 72 and block 16 the last column is 3, with edges
    // at 48 and 56.
    for (s32 row = 1; row < height / block; ++row)
        for (s32 column = 1; column < width / block; ++column) {
            u8* first = out + block * (row * stride + column);
            // Horizontal edges of a block come before its vertical ones, and both before the next
            // block. The passes overlap, so another order would give other pixels.
            for (s32 edge = 0; edge < block; edge += 8)
                for (s32 i = 0; i < block; i += 8)
                    FilterSegment(first + edge * stride + i, stride, 1, strength);
            for (s32 edge = 0; edge < block; edge += 8)
                for (s32 i = 0; i < block; i += 8)
                    FilterSegment(first + edge + i * stride, 1, stride, strength);
        }
}

void PictureByDefinition(const ImgDeblockPlanes& p, const ImgDeblockParam& s) {
    const s32 strength = p.l32Strength & 255, width = s.l32SrcWidth, height = s.l32SrcHeight;
    PlaneByDefinition(p.pu8SrcY, s.l32SrcYStride, p.pu8DstY, s.l32DstYStride, width, height, 16, strength);
    PlaneByDefinition(p.pu8SrcU, s.l32SrcChromaStride, p.pu8DstU, s.l32DstChromaStride, width / 2, height / 2, 8,
                      strength);
    PlaneByDefinition(p.pu8SrcV, s.l32SrcChromaStride, p.pu8DstV, s.l32DstChromaStride, width / 2, height / 2, 8,
                      strength);
}

TEST(Deblock, FollowsItsDefinition) {
    test::CompareKernels(
        "deblocking", PictureByDefinition, ImgDeblockPicture_sse2, VID_CPU_SSE2, [](auto kernel, test::KernelRun& run) {
            const s32 width = 8 * run.Number(0, 9), height = 8 * run.Number(0, 9);
            const s32 luma = width + run.Number(0, 9), chroma = width / 2 + run.Number(0, 9);
            const ImgDeblockParam param = {width, height, luma, chroma, width, height, luma, chroma};
            // The narrow range steers the choice of filter: a spread of 1 makes every pair count
            // as flat, while wide ones mostly lead to Soften. The top value is 200 + 55 = 255.
            const s32 low = run.Number(0, 200), high = low + run.Pick({1, 3, 9, 30, 55});
            const auto input = [&](s32 bytes) { return run.Input<u8>(static_cast<size_t>(bytes), low, high); };
            const auto output = [&](s32 bytes) { return run.Output<u8>(static_cast<size_t>(bytes)); };
            const s32 lumaBytes = height * luma, chromaBytes = height / 2 * chroma;
            const ImgDeblockPlanes planes = {input(lumaBytes),  input(chromaBytes),  input(chromaBytes),
                                             output(lumaBytes), output(chromaBytes), output(chromaBytes),
                                             run.Number(0, 253)};
            kernel(planes, param);
        });
}

// Squares of 8 pixels that differ by a step, beside a sharp vertical edge inside one of them.
constexpr s32 kSize = 64;

std::vector<u8> Blocks(s32 step, s32 slope = 0) {
    std::vector<u8> plane;
    for (s32 y = 0; y < kSize; ++y)
        for (s32 x = 0; x < kSize; ++x)
            plane.push_back(static_cast<u8>(x >= 44 ? 240 : 20 + slope * (x + y) + step * ((x / 8 + y / 8) % 2)));
    return plane;
}

TEST(Deblock, EvensOutBlocksAndKeepsSharpEdges) {
    for (ImgDeblockKernel* kernel : {ImgDeblockPicture_c, ImgDeblockPicture_sse2}) {
        const auto filter = [kernel](const std::vector<u8>& in) {
            std::vector<u8> out(in.size()), chroma(in.size() / 4);
            // Chroma source and output share one buffer, as just the luma is looked at.
            kernel({in.data(), chroma.data(), chroma.data(), out.data(), chroma.data(), chroma.data(), 20},
                   {kSize, kSize, kSize, kSize / 2, kSize, kSize, kSize, kSize / 2});
            return out;
        };
        const std::vector<u8> flat(kSize * kSize, 90), out = filter(Blocks(8));
        EXPECT_EQ(flat, filter(flat));
        const u8* row = &out[36 * kSize];
        EXPECT_LE(std::abs(row[23] - row[24]), 3);
        EXPECT_LE(std::abs(row[31] - row[32]), 3);
        // Lines across the edges at 40 and 48 both contain columns 43 and 44. Their step is far
        // above 100, so Soften is used there, and it writes columns 39, 40, 47 and 48 alone.
        EXPECT_GT(row[44] - row[43], 100);

        // On a slope only the pixels at an edge move.
        const std::vector<u8> slope = Blocks(8, 2), softened = filter(slope);
        // The first pair looks across a vertical edge, the second across a horizontal one.
        // Neighbours on the slope differ by 2, which is not flat, so Soften applies; by the
        // definition each side moves by 3 and the gap of 10 becomes 4.
        for (const auto& [first, across] : {std::pair{36 * kSize + 24, 1}, {24 * kSize + 20, kSize}}) {
            EXPECT_EQ(10, slope[first] - slope[first - across]);
            EXPECT_LE(softened[first] - softened[first - across], 6);
            EXPECT_EQ(slope[first - 2 * across], softened[first - 2 * across]);
        }
    }
}

TEST(Deblock, RefusesSizesThatItCannotFilter) {
    s32 bytes = 0;
    ImgDeblockGetMemSize(nullptr, &bytes);
    const test::InstanceMemory memory(bytes, false);
    ImgDeblockHandle* handle = nullptr;
    // The accepted case has to be last, because the calls after the loop use the handle it opens.
    const std::pair<ImgDeblockParam, u32> cases[] = {
        {{12, 8, 16, 8, 12, 8, 16, 8}, 0xC2400003},
        {{-8, 8, 16, 8, -8, 8, 16, 8}, 0xC2400003},
        {{16, 12, 16, 8, 16, 12, 16, 8}, 0xC2400004},
        {{16, 8, 16, 8, 24, 8, 24, 12}, 0xC2400005},
        {{16, 8, 8, 8, 16, 8, 16, 8}, 0xC2400006},
        {{16, 8, 16, 8, 16, 8, 16, 7}, 0xC2400007},
        {{0, 0, 0, 0, 0, 0, 0, 0}, 0},
    };
    for (const auto& [param, error] : cases)
        EXPECT_EQ(error, ImgDeblockOpen(&handle, &param, memory)) << param.l32SrcWidth;
    u8 untouched = 0;
    // Six planes share a single byte, which suffices because a picture of size zero has no pixels
    // to read or write.
    const ImgDeblockPlanes planes = {&untouched, &untouched, &untouched, &untouched, &untouched, &untouched, 20};
    EXPECT_EQ(0u, ImgDeblockProcess(handle, &planes));
    // The status starts with a width of 12, so reading 0 below proves that the call filled it in.
    ImgDeblockParam status = cases[0].first;
    EXPECT_EQ(0u, ImgDeblockGetStatus(handle, &status) | ImgDeblockDebug(handle, ""));
    EXPECT_EQ(0, status.l32SrcWidth);
    EXPECT_EQ(0u, ImgDeblockClose(handle));
}

}  // namespace
}  // namespace orv
