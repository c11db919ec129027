/*
 * Paints banners, rectangles of one colour, into small test pictures and compares each sample with
 * a value worked out in the test. A handle goes through ImgBannerGetMemSize, ImgBannerOpen,
 * ImgBannerProcess and ImgBannerClose, with memory from an Arena that has to outlive it. Another
 * test runs the C and SSE2 forms of the fill and blend kernels against each other, and the last
 * one pins the conversion from RGB.
 */
#include "imagelib/include/img_banner.h"

#include <functional>

#include "imagelib/include/img_banner_layer.h"
#include "overlays/test_picture.h"
#include "support/kernel_harness.h"

namespace orv::test {
namespace {

struct Rectangle {
    s32 left, top, width, height;
};

TEST(Banner, PaintsItsRectangleInEveryLayout) {
    // A banner's numbers are width, height, top, left, reference width and height, then red,
    // green, blue and alpha. In the fourth case a reference width of 128 on a picture of 64 halves
    // the width 60 to 30 and the left edge 41 to 20.
    struct {
        VidBannerPart banner;
        Rectangle painted;
    } const cases[] = {
        {{20, 12, 8, 10, 64, 48, 255, 0, 0, 255}, {10, 8, 20, 12}},
        {{21, 7, 5, 11, 64, 48, 255, 0, 0, 100}, {10, 4, 20, 6}},       // rounded down to even
        {{30, 40, 30, 50, 64, 48, 255, 0, 0, 1}, {50, 30, 14, 18}},     // cut at the edges
        {{60, 10, 10, 41, 128, 48, 255, 0, 0, 254}, {20, 10, 30, 10}},  // a reference twice as wide
        {{20, 12, 80, 100, 128, 96, 255, 0, 0, 255}, {50, 40, 10, 6}},  // twice as large, at the bottom right
        {{20, 10, 10, 20, 32, 24, 255, 0, 0, 255}, {20, 10, 20, 10}},   // a smaller one does not enlarge
        {{1, 9, 10, 20, 128, 48, 255, 0, 0, 255}, {10, 10, 0, 8}},      // nothing left
        {{INT32_MAX, INT32_MAX, 0, 0, 64, 48, 255, 0, 0, 0}, {0, 0, 0, 0}},
        {{INT32_MAX, INT32_MAX, 2, 2, 64, 48, 255, 0, 0, 77}, {2, 2, 62, 46}},
    };
    constexpr u8 kRed[] = {76, 85, 255};
    for (const VidOverlayPicture& format : kFormats) {
        for (const auto& test : cases) {
            const ImgBannerParam param = {test.banner, format};
            s32 bytes;
            ImgBannerGetMemSize(&param, &bytes);
            const Arena arena(bytes);
            ImgBannerHandle* banner;
            ASSERT_EQ(0u, ImgBannerOpen(&banner, &param, arena.manager));
            TestPicture picture(format, 200);
            const ImgPicture input = {picture.Data(), nullptr, nullptr, 0, 0, 0};
            ASSERT_EQ(0u, ImgBannerProcess(banner, &input));
            for (s32 c = 0; c < 3; ++c) {
                // Chroma has half the columns, and half the lines too unless the layout is packed.
                // The expected edges are even, so dividing them loses nothing.
                const s32 across = c ? 2 : 1, down = c && !picture.Packed() ? 2 : 1, alpha = test.banner.u8Alpha;
                const auto [left, top, width, height] = test.painted;
                for (s32 y = 0; y < picture.Height(c); ++y) {
                    for (s32 x = 0; x < picture.Width(c); ++x) {
                        const bool inside = x >= left / across && x < (left + width) / across && y >= top / down &&
                                            y < (top + height) / down;
                        // With alpha 100 the luma becomes (200 * 155 + 76 * 100) >> 8 = 150. Alpha
                        // 255 needs its own branch because the formula would give 75 instead of
                        // 76. At alpha 0 it would give 199, so that case expects an empty
                        // rectangle.
                        const s32 mixed = alpha == 255 ? kRed[c] : (200 * (255 - alpha) + kRed[c] * alpha) >> 8;
                        ASSERT_EQ(inside ? mixed : 200, picture.At(c, x, y))
                            << format.l32YuvType << " type " << format.l32ImageType << " case " << &test - cases
                            << " component " << c << " at " << x << ", " << y;
                    }
                }
            }
            EXPECT_EQ(0u, ImgBannerClose(banner));
        }
    }
}

TEST(Banner, VectorFormsEqualThePortableOnes) {
    const auto paint = [](auto kernel, KernelRun& run) {
        const u8* colour = run.Input<u8>(4);
        const u8 pattern[4] = {colour[0], colour[1], colour[2], colour[3]};
        u8* line = run.Output<u8>(200);
        const s32 bytes = run.Number(0, 200);
        const u8 alpha = static_cast<u8>(run.Number(1, 254));
        // std::cref passes the array by reference; taken by value it would decay to a pointer.
        kernel(line, bytes, std::cref(pattern), alpha);
    };
    CompareKernels("banner, opaque", ImgBannerFill_c, ImgBannerFill_sse2, VID_CPU_SSE2, paint);
    CompareKernels("banner, translucent", ImgBannerBlend_c, ImgBannerBlend_sse2, VID_CPU_SSE2, paint);
}

TEST(Banner, ConvertsColours) {
    // White becomes 254, 129, 129 and not 255, 128, 128; the banner and logo tests recognise their
    // white banner by this 254.
    const u8 colours[][6] = {{0, 0, 0, 0, 128, 128},
                             {255, 255, 255, 254, 129, 129},
                             {255, 0, 0, 76, 85, 255},
                             {0, 255, 0, 149, 44, 21},
                             {0, 0, 255, 29, 255, 108}};
    const Arena arena(10000);
    for (const auto& [r, g, b, y, u, v] : colours) {
        const ImgBannerParam param = {{64, 48, 0, 0, 64, 48, r, g, b, 255}, kFormats[0]};
        ImgBannerHandle* banner;
        ASSERT_EQ(0u, ImgBannerOpen(&banner, &param, arena.manager));
        TestPicture picture(kFormats[0]);
        const ImgPicture input = {picture.Data(), nullptr, nullptr, 0, 0, 0};
        ImgBannerProcess(banner, &input);
        EXPECT_EQ(y, picture.At(0, 9, 9));
        EXPECT_EQ(u, picture.At(1, 9, 9));
        EXPECT_EQ(v, picture.At(2, 9, 9));
        ImgBannerClose(banner);
    }
}

}  // namespace
}  // namespace orv::test
