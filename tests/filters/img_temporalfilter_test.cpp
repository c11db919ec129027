/*
 * Checks the temporal noise filter, which mixes each picture with the one before it where the two
 * are alike. FilterByDefinition restates the faster kernel and also returns the noise level for
 * the next picture; the portable kernel has a test of its own, as it computes something else.
 * Filter wraps an instance and its memory for the tests of whole pictures. Both kernels write
 * their result to the current and the previous plane, so the output of one picture becomes the
 * input of the next.
 */
#include "imagelib/include/img_temporalfilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "imagelib/include/img_temporalfilter_kernels.h"
#include "instance_memory.h"

namespace orv {
namespace {

// The faster form pixel by pixel, from its definition.
s32 FilterByDefinition(const ImgNoisePlane& plane, s32 level) {
    const auto at = [&](s32 x, s32 y) { return ptrdiff_t{y} * plane.width + x; };
    // All differences are taken first, because the loop below overwrites both planes while later
    // windows still need the old values.
    std::vector<s32> difference(static_cast<size_t>(plane.width * plane.height));
    for (size_t i = 0; i < difference.size(); ++i)
        difference[i] = std::abs(plane.current[i] - plane.previous[i]);
    std::vector<s32> histogram(64);
    // The loops cover the padded size. Positions beyond the picture are not filtered but still
    // count in the histogram.
    for (s32 y = 0; y < plane.paddedHeight; ++y)
        for (s32 x = 0; x < plane.paddedWidth; ++x) {
            s32 sum = 0;
            // The window has 16x16 pixels, from 7 before to 8 behind, and leaves out row 0 and
            // column 0. At a corner it shrinks: position (0, 0) sums just rows and columns 1 to 8.
            // For a plane one pixel wide it is empty and the sum is 0.
            for (s32 j = std::max(y - 7, 1); j <= std::min(y + 8, plane.height - 1); ++j)
                for (s32 i = std::max(x - 7, 1); i <= std::min(x + 8, plane.width - 1); ++i)
                    sum += difference[static_cast<size_t>(at(i, j))];
            // A full window has 256 pixels, so the index is four times the mean difference: a mean
            // of 5 gives 1280 >> 6 = 20. A level of 0 is treated as 1, since the width is a
            // divisor below.
            const s32 index = std::min(sum >> 6, 63), width = std::max(level, 1);
            if (x % 2 == 0 && y % 2 == 0) ++histogram[static_cast<size_t>(index)];
            if (x >= plane.width || y >= plane.height) continue;
            // The weight of the previous picture falls along a bell curve whose width is the noise
            // level. At level 5, index 5 gives 2 * 77 = 154, so 110 now and 100 before become (110
            // * 102 + 100 * 154 + 128) >> 8 = 104. The clip keeps a share for both pictures, even
            // at index 0 or far out.
            const s32 bell = 2 * static_cast<s32>(128 * std::exp(-index * index / (2.0 * width * width)));
            const s32 weight = Clip3(1, 255, bell);
            u8 &current = plane.current[at(x, y)], &previous = plane.previous[at(x, y)];
            current = previous = static_cast<u8>((current * (256 - weight) + previous * weight + 128) >> 8);
        }
    // The most frequent index becomes the level for the next picture. Among equal counts the
    // lowest wins, and indices from kImgNoiseLevels on are not considered.
    return static_cast<s32>(std::max_element(histogram.begin(), histogram.begin() + kImgNoiseLevels) -
                            histogram.begin());
}

TEST(TemporalFilter, FollowsItsDefinitionAtEverySize) {
    std::mt19937 random(1);
    const auto number = [&](s32 low, s32 high) { return std::uniform_int_distribution<s32>(low, high)(random); };
    for (s32 round = 0; round < 150; ++round) {
        const s32 width = number(1, 70), height = number(1, 40), noise = number(0, 60);
        std::vector<u8> current(static_cast<size_t>(width * height)), previous(current.size());
        // The work memory starts with a fixed non-zero pattern, so a kernel that expects it to be
        // cleared would give wrong results.
        std::vector<u8> work(static_cast<size_t>(ImgNoiseWorkBytes(AlignUp(width, 8))), 0xEE);
        for (size_t i = 0; i < current.size(); ++i) {
            current[i] = static_cast<u8>(number(0, 255));
            previous[i] = ClipU8(current[i] + number(-noise, noise));
        }
        // The kernel changes both planes in place, so the copies for the definition must be made
        // before it runs.
        std::vector<u8> wantCurrent = current, wantPrevious = previous;
        const s32 level = number(0, 29);
        const s32 next = ImgTemporalFilterPlane_sse2(
            {current.data(), previous.data(), width, height, AlignUp(width, 8), AlignUp(height, 8)}, level,
            work.data());
        EXPECT_EQ(next, FilterByDefinition({wantCurrent.data(), wantPrevious.data(), width, height, AlignUp(width, 8),
                                            AlignUp(height, 8)},
                                           level));
        ASSERT_EQ(wantCurrent, current) << width << "x" << height << " level " << level;
        ASSERT_EQ(wantPrevious, previous);
    }
}

// The portable form is another filter. It judges blocks of 4x4, the last of which is cut here.
TEST(TemporalFilter, PortableFormKeepsBlocksThatHardlyChanged) {
    // Columns 0 to 3, 4 to 7 and 8 to 10 form the blocks. A change of 2 is removed entirely, 3 is
    // reduced to 2, and 40 is kept as real movement.
    constexpr s32 kColumns = 11, kRows = 4, kChanges[] = {2, 3, 40}, kLeft[] = {0, 2, 40};
    u8 current[3][kColumns * kRows], previous[3][kColumns * kRows];
    ImgNoisePlane planes[3];
    for (s32 p = 0; p < 3; ++p) {
        planes[p] = {current[p], previous[p], kColumns, kRows, 16, 8};
        // The inner assignment sets the previous pixel to 100, and the current one is that plus
        // the change of its block.
        for (s32 i = 0; i < kColumns * kRows; ++i)
            current[p][i] = static_cast<u8>((previous[p][i] = 100) + kChanges[i % kColumns / 4]);
    }
    s32 levels[3] = {};
    ImgTemporalFilterFrame_c(planes, levels, nullptr);
    for (s32 p = 0; p < 3; ++p)
        for (s32 i = 0; i < kColumns * kRows; ++i) {
            EXPECT_EQ(100 + kLeft[i % kColumns / 4], current[p][i]) << "plane " << p << ", pixel " << i;
            EXPECT_EQ(current[p][i], previous[p][i]);
        }
}

// A grey ramp with a bright square, and noise that differs from picture to picture.
constexpr s32 kWidth = 88, kHeight = 60;  // no multiple of 8
constexpr s32 kPictureBytes = kWidth * kHeight * 3 / 2;

// The noise is uniform from -noise to noise and depends on the seed alone. With noise 0 the
// remainder is 0 everywhere, which gives the clean picture that the error is measured against. The
// ramp runs from 40 to 127, well below the square's 200.
std::vector<u8> Scene(s32 squareLeft, s32 noise, u32 seed) {
    std::mt19937 random(seed);
    std::vector<u8> picture(kPictureBytes, 128);
    for (s32 i = 0; i < kWidth * kHeight; ++i) {
        const s32 x = i % kWidth, y = i / kWidth;
        const bool square = x >= squareLeft && x < squareLeft + 20 && y >= 20 && y < 40;
        picture[static_cast<size_t>(i)] =
            ClipU8((square ? 200 : 40 + x) + static_cast<s32>(random() % (2 * noise + 1)) - noise);
    }
    return picture;
}

double LumaError(const std::vector<u8>& a, const std::vector<u8>& b) {
    double sum = 0;
    // Chroma is left out, as Scene fills it with a constant 128.
    for (size_t i = 0; i < kWidth * kHeight; ++i)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum / (kWidth * kHeight);
}

// Every instance lives in exactly the memory that GetMemSize answers.
struct Filter {
    explicit Filter(const ImgTemporalFilterParam& param, bool tracked = true) : memory(Bytes(param), tracked) {
        EXPECT_EQ(0u, ImgTemporalFilterOpen(&handle, &param, memory));
    }
    // Closes while the memory member is still alive.
    ~Filter() { EXPECT_EQ(0u, ImgTemporalFilterClose(handle)); }

    static s32 Bytes(const ImgTemporalFilterParam& param) {
        s32 bytes = 0;
        EXPECT_EQ(0u, ImgTemporalFilterGetMemSize(&param, &bytes));
        return bytes;
    }
    u32 operator()(std::vector<u8>& picture) {
        // The chroma planes are expected directly behind the luma, so one pointer is enough.
        const ImgPicture planes = {picture.data(), nullptr, nullptr, 0, 0, 0};
        return ImgTemporalFilterProcess(handle, &planes);
    }

    test::InstanceMemory memory;
    ImgTemporalFilterHandle* handle = nullptr;
};

TEST(TemporalFilter, TakesOutNoiseAndLeavesNoGhostOfWhatMoved) {
    // Noise of up to 6 has a mean square of (13 * 13 - 1) / 12 = 14, which is about the error of
    // an unfiltered picture.
    Filter filter({kWidth, kHeight, kWidth, kWidth / 2, 0});
    double first = 0, last = 0;
    for (u32 t = 0; t < 12; ++t) {
        std::vector<u8> picture = Scene(10, 6, t);
        filter(picture);
        last = LumaError(picture, Scene(10, 0, 0));
        if (t == 0) first = last;
    }
    EXPECT_LT(last, first / 3);
    // The square jumps away from columns 10 to 29. If it stayed visible there in full, 400 pixels
    // would be off by at least 131 and add 1300 to the error, far beyond the limit.
    std::vector<u8> moved = Scene(50, 6, 99);
    filter(moved);
    EXPECT_LT(LumaError(moved, Scene(50, 0, 0)), first * 1.2);
}

TEST(TemporalFilter, ServesEverySizeThatFitsTheMemoryOfOpen) {
    for (const bool tracked : {false, true}) {
        Filter filter({64, 48, 64, 32, 0}, tracked);
        const s32 bytes = Filter::Bytes({64, 48, 64, 32, 0});
        std::mt19937 random(5);
        for (s32 round = 0; round < 200; ++round) {
            const s32 width = static_cast<s32>(random() % 300 + 16), height = static_cast<s32>(random() % 100 + 16);
            // Odd sizes occur as well, and chroma dimensions are rounded down: 17x17 needs 289 + 2
            // * 64 = 417 bytes.
            const ImgTemporalFilterParam param = {width, height, width, width / 2, 3};
            const bool fits = Filter::Bytes(param) <= bytes;
            EXPECT_EQ(fits, ImgTemporalFilterSetParam(filter.handle, &param) == 0) << width << "x" << height;
            if (!fits) continue;
            std::vector<u8> picture(static_cast<size_t>(width * height + 2 * (width / 2) * (height / 2)), 90);
            // The second pass is the first that has a previous picture of this size to mix with.
            for (s32 i = 0; i < 2; ++i)
                ASSERT_EQ(0u, filter(picture));
            // The last byte belongs to the last chroma plane, so this also shows that the plane
            // positions add up. The tolerance leaves room for the added noise, which is set to 3
            // here.
            EXPECT_NEAR(90, picture.back(), 2);
        }
    }
}

TEST(TemporalFilter, AnswersForItself) {
    EXPECT_EQ(165464, Filter::Bytes({352, 288, 352, 176, 0}));
    Filter filter({16, 16, 16, 8, 0});
    ImgTemporalFilterParam status;
    // Sends a command and reads the strength back through the status, so the checks below depend
    // on each other's order.
    const auto strengthAfter = [&](const char* command) {
        EXPECT_EQ(0u, ImgTemporalFilterDebug(filter.handle, command));
        ImgTemporalFilterGetStatus(filter.handle, &status);
        return status.l32AddNoise;
    };
    EXPECT_EQ(3, strengthAfter("h=vid/enc/temfilter addnoise=3"));
    // A command without the key keeps the 3 set before, whereas a value that is no number gives 0.
    // Without the leading path the command is refused.
    EXPECT_EQ(3, strengthAfter("h=vid/enc/temfilter"));
    EXPECT_EQ(0, strengthAfter("h=vid/enc/temfilter addnoise=x"));
    EXPECT_EQ(0xC6400017, ImgTemporalFilterDebug(filter.handle, "addnoise=3"));
    const ImgTemporalFilterParam bad[] = {{0, 16, 16, 8, 0}, {16, 0, 16, 8, 0}, {16, 16, 15, 8, 0}, {16, 16, 16, 7, 0}};
    // A width of 0 and a height of 0 have codes of their own, while both short strides share the
    // third, hence the minimum.
    for (const u32 i : {0u, 1u, 2u, 3u})
        EXPECT_EQ(0xC6400007 + std::min(i, 2u), ImgTemporalFilterSetParam(filter.handle, &bad[i]));
}

}  // namespace
}  // namespace orv
