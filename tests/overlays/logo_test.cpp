/*
 * Draws logos on small pictures and compares the result sample by sample with values worked out
 * here from the logo's own samples. A TestLogo supplies pattern, alpha and a filled record, a Logo
 * owns the handle opened with that record, and a TestPicture receives the drawing. The reference
 * size in the record, set against the 64 x 48 picture, decides whether the logo is shown as it is,
 * thinned out or scaled. The record holds bare pointers, so the TestLogo has to outlive the Logo.
 * Movement and text colour depend on earlier pictures, so those tests keep one Logo and rely on
 * the order of Set and Draw.
 */
#include "imagelib/include/img_logo.h"

#include "overlays/test_picture.h"

namespace orv::test {
namespace {

// Alpha weighs the background: 90 under a logo of 200 with alpha 40 gives (3600 + 43000) >> 8 =
// 182. 255 needs its own case, since the shift would turn an untouched 90 into 89.
u8 Mix(s32 background, s32 logo, s32 alpha) {
    return static_cast<u8>(alpha == 255 ? background : (background * alpha + logo * (255 - alpha)) >> 8);
}

// A logo of the picture's layout in which every sample differs from its neighbours, with its alpha bytes.
struct TestLogo {
    TestPicture pixels, alpha;

    // Alpha for both planar layouts is stored as VID_YUV_420, even beside NV12 pixels. Its
    // initializer asks pixels for the layout, so pixels must be declared first.
    TestLogo(s32 width, s32 height, s32 yuvType)
        : pixels(Format(width, height, yuvType)),
          alpha(Format(width, height, pixels.Packed() ? yuvType : s32{VID_YUV_420})) {
        for (s32 c = 0; c < 3; ++c) {
            for (s32 y = 0; y < pixels.Height(c); ++y) {
                for (s32 x = 0; x < pixels.Width(c); ++x) {
                    pixels.At(c, x, y) = static_cast<u8>(31 * x + 57 * y + 80 * c);
                    alpha.At(c, x, y) = static_cast<u8>(x % 3 ? 40 * x + 90 * y : y % 2 ? 0 : 255);
                }
            }
        }
    }
    // In planar layouts V shares the alpha bytes of U, so component 2 reads plane 1. Packed logos
    // have a byte of their own for V.
    u8 AlphaAt(s32 c, s32 x, s32 y) { return alpha.At(c && !pixels.Packed() ? 1 : c, x, y); }

    // What is not set stays 0: no cuts, the top left corner, no text, and alpha in use. The YUV
    // type comes from the picture, so the logo must have been built with the same one.
    ImgLogoParam Param(const VidOverlayPicture& picture, s32 refWidth, s32 refHeight) {
        ImgLogoParam param = {};
        param.tLogo.pu8Logo = pixels.Data();
        param.tLogo.pu8Alpha = alpha.Data();
        param.tLogo.l32LogoWidth = pixels.Format().l32Width;
        param.tLogo.l32LogoHeight = pixels.Format().l32Height;
        param.tLogo.l32LogoYuvType = picture.l32YuvType;
        param.tLogo.l32RefWidth = refWidth;
        param.tLogo.l32RefHeight = refHeight;
        param.tPicture = picture;
        return param;
    }
};

class Logo {
 public:
    // The arena is declared before the handle, so it exists when the logo is opened and goes after
    // the destructor has closed it.
    explicit Logo(const ImgLogoParam& param) : arena_(MemSize()) {
        EXPECT_EQ(0u, ImgLogoOpen(&handle_, &param, arena_.manager));
    }
    ~Logo() { EXPECT_EQ(0u, ImgLogoClose(handle_)); }
    // The picture lies in one block, so its start is given alone, with the other planes null and
    // the strides 0.
    void Draw(TestPicture& picture) {
        const ImgPicture input = {picture.Data(), nullptr, nullptr, 0, 0, 0};
        EXPECT_EQ(0u, ImgLogoProcess(handle_, &input));
    }
    void Set(const ImgLogoParam& param) { EXPECT_EQ(0u, ImgLogoSetParam(handle_, &param)); }

 private:
    // The size is asked for without a record. The function is static because it runs before the
    // members exist.
    static s32 MemSize() {
        s32 bytes;
        ImgLogoGetMemSize(nullptr, &bytes);
        return bytes;
    }
    Arena arena_;
    ImgLogoHandle* handle_ = nullptr;
};

TEST(Logo, ShowsEveryPixelOrEverySecondOrFourth) {
    struct {
        s32 columns, lines;  // logo pixels a drawn pixel
    } const ratios[] = {{1, 1}, {2, 2}, {4, 4}, {2, 1}};
    struct {
        // Cuts and positions count drawn pixels. In the third case 24 - 4 = 20 columns from 44 end
        // at 64, and 16 - 4 = 12 lines from 36 end at 48, just at the picture's edges. The last
        // case begins outside and draws nothing.
        s32 left, top, cutLeft, cutTop, cutRight, cutBottom, opaque;
        s32 width, height;  // what is drawn of a logo of 24 x 16 pixels
    } const cases[] = {
        {8, 4, 0, 0, 0, 0, 0, 24, 16},   {8, 4, 0, 0, 0, 0, 255, 24, 16},
        {44, 36, 4, 4, 0, 0, 7, 20, 12},                                 // at the right and bottom edges
        {0, 0, 8, 0, 4, 8, 7, 12, 8},    {8, 2, 0, 0, 0, 2, 7, 24, 14},  // a field's chroma lines come in pairs
        {64, 48, 0, 0, 0, 0, 7, 0, 0}};
    for (const VidOverlayPicture& format : kFormats) {
        for (const auto& ratio : ratios) {
            const bool fields = format.l32ImageType == VID_IMAGE_FIELD;
            TestPicture before(format);
            // Packed pictures are left with 1x1. Planar field pictures add 2x1, and planar frames
            // add 2x2 and 4x4.
            if (ratio.columns != 1 && (before.Packed() || fields != (ratio.lines == 1))) continue;  // scaled instead
            TestLogo logo(24 * ratio.columns, 16 * ratio.lines, format.l32YuvType);
            for (const auto& test : cases) {
                ImgLogoParam param = logo.Param(format, 64 * ratio.columns, 48 * ratio.lines);
                VidLogoPart& part = param.tLogo;
                part.l32Left = test.left, part.l32Top = test.top, part.l32Opaque = test.opaque;
                part.l32CutLeft = test.cutLeft, part.l32CutTop = test.cutTop;
                part.l32CutRight = test.cutRight, part.l32CutBottom = test.cutBottom;
                // The background of 90 shows where nothing may have been drawn.
                TestPicture picture(format, 90);
                Logo(param).Draw(picture);
                for (s32 c = 0; c < 3; ++c) {
                    const s32 across = c ? 2 : 1, down = c && !picture.Packed() ? 2 : 1;
                    const s32 unit = fields && down == 2 ? 4 : down;
                    const s32 top = test.top / unit * unit / down, height = test.height / unit * unit / down;
                    for (s32 y = 0; y < picture.Height(c); ++y) {
                        for (s32 x = 0; x < picture.Width(c); ++x) {
                            const s32 column = x - test.left / across, line = y - top;
                            s32 expected = 90;
                            if (column >= 0 && column < test.width / across && line >= 0 && line < height) {
                                // Of two columns the second is taken, of four the first: drawn
                                // column 3 comes from logo column 7 or 12. Lines take the first of
                                // their group.
                                const s32 logoX =
                                    (column + test.cutLeft / across) * ratio.columns + (ratio.columns == 2);
                                const s32 logoY = (line + test.cutTop / down) * ratio.lines;
                                const s32 value = logo.pixels.At(c, logoX, logoY);
                                expected = test.opaque == 255 ? value : Mix(90, value, logo.AlphaAt(c, logoX, logoY));
                            }
                            ASSERT_EQ(expected, picture.At(c, x, y))
                                << format.l32YuvType << " type " << format.l32ImageType << " ratio " << ratio.columns
                                << "x" << ratio.lines << " case " << &test - cases << " component " << c << " at " << x
                                << ", " << y;
                        }
                    }
                }
            }
        }
    }
}

TEST(Logo, ScalesToOtherRatios) {
    for (const VidOverlayPicture& format : kFormats) {
        if (format.l32YuvType == VID_YUV_422 && format.l32ImageType == VID_IMAGE_FIELD) continue;
        // A logo of 24 pixels against a reference of 96 shrinks to 24 * 64 / 96 = 16; against 32
        // it grows to 48. The heights keep the same ratio.
        for (const auto& [reference, drawn] : {std::pair{96, 16}, {32, 48}}) {  // smaller and larger
            TestLogo logo(24, 24, format.l32YuvType);
            // Even slopes let a drawn value tell which position it was taken from. The highest
            // luma, 4 * 23 + 4 * 23 + 20 = 204, stays below 256, so nothing wraps.
            for (s32 c = 0; c < 3; ++c)
                for (s32 y = 0; y < logo.pixels.Height(c); ++y)
                    for (s32 x = 0; x < logo.pixels.Width(c); ++x)
                        logo.pixels.At(c, x, y) = static_cast<u8>(c ? 8 * x + 50 : 4 * x + 4 * y + 20);
            ImgLogoParam param = logo.Param(format, reference, reference * 3 / 4);
            param.tLogo.l32Opaque = 255;
            param.tLogo.l32Left = 8;
            TestPicture picture(format);
            Logo(param).Draw(picture);
            for (s32 c = 0; c < 3; ++c) {
                const s32 across = c ? 2 : 1, down = c && !picture.Packed() ? 2 : 1;
                // In planar pictures the ends of the logo meet those of its drawn form, in packed ones the pictures'
                // ends.
                const double step = !picture.Packed() ? (24.0 / across - 1) / (drawn / across - 1)
                                    : reference > 64  ? reference / 64.0
                                                      : (reference - 1) / 63.0;
                for (s32 y = 0; y < picture.Height(c); ++y) {
                    for (s32 x = 0; x < picture.Width(c); ++x) {
                        const s32 column = x - 8 / across;
                        if (column < 0 || column >= drawn / across || y >= drawn / down) {
                            ASSERT_EQ(0, picture.At(c, x, y)) << x << ", " << y;
                            continue;
                        }
                        // Positions are known to an eighth of a pixel.
                        ASSERT_NEAR(c ? 8 * column * step + 50 : 4 * (column + y) * step + 20, picture.At(c, x, y), 2.6)
                            << format.l32YuvType << " type " << format.l32ImageType << " from " << reference
                            << " component " << c << " at " << x << ", " << y;
                    }
                }
            }
        }
    }
}

TEST(Logo, BeginsTheRightHalfOfAScaledPackedLogoInItsMiddle) {
    const VidOverlayPicture format = Format(64, 48, VID_YUV_422);
    TestLogo logo(24, 24, VID_YUV_422);
    ImgLogoParam param = logo.Param(format, 32, 24);
    param.tLogo.l32Opaque = 255;
    TestPicture picture(format);
    Logo(param).Draw(picture);
    // The logo is drawn 48 wide, so its right half begins at column 24 and must show column 12
    // exactly. Steady steps of 31 / 63 from the left would only reach 11.8 there.
    EXPECT_EQ(logo.pixels.At(0, 12, 0), picture.At(0, 24, 0));
}

TEST(Logo, RoundsOddCutsDownWhenItScalesNv12Frames) {
    const VidOverlayPicture format = Format(64, 48, VID_YUV_NV12);
    TestLogo logo(24, 24, VID_YUV_NV12);
    // Returns a copy of the whole picture, luma and chroma, because the picture itself ends with
    // the call.
    const auto drawn = [&](s32 cutLeft, s32 cutRight) {
        ImgLogoParam param = logo.Param(format, 96, 72);
        param.tLogo.l32CutLeft = cutLeft;
        param.tLogo.l32CutRight = cutRight;
        TestPicture picture(format);
        Logo(param).Draw(picture);
        return std::vector(picture.Data(), picture.Data() + 64 * 48 * 3 / 2);
    };
    EXPECT_EQ(drawn(2, 4), drawn(3, 5));
    // Without this the test would also pass if cuts had no effect at all.
    EXPECT_NE(drawn(2, 4), drawn(4, 6));
}

// Where the picture holds two fields, odd lines show a moving logo half a step further, from the second picture on
// until it stops.
TEST(Logo, SmoothsMovement) {
    // The shift is half the change of a cut: 4 more on the left gives 2, 8 more on the right gives
    // -4, and if both change the left one counts. In the first two ways the fourth picture repeats
    // the third, which ends the shift even for the move after it. Standing still before the first
    // move, as in the third way, does not.
    struct {
        s32 cutLeft, cutRight;
        s32 shift;  // of the content in odd lines, to the left
    } const ways[][5] = {{{0, 0, 0}, {4, 0, 2}, {8, 0, 2}, {8, 0, 0}, {12, 0, 0}},
                         {{0, 0, 0}, {0, 8, -4}, {0, 16, -4}, {0, 16, 0}, {0, 20, 0}},
                         {{0, 0, 0}, {0, 0, 0}, {2, 0, 1}, {4, 0, 1}, {6, 0, 1}},
                         {{0, 0, 0}, {6, 2, 3}, {12, 4, 3}, {18, 6, 3}, {24, 8, 3}}};
    std::vector<VidOverlayPicture> formats(std::begin(kFormats), std::end(kFormats));
    // The common formats have YUYV as a plain frame, which shows no shift, so one with two fields
    // is added.
    formats.push_back(Format(64, 48, VID_YUV_YUYV, VID_IMAGE_FRM_I));
    for (const VidOverlayPicture& format : formats) {
        TestLogo logo(48, 16, format.l32YuvType);
        const bool packed = logo.pixels.Packed(), fields = format.l32ImageType != VID_IMAGE_FRAME;
        for (const auto& way : ways) {
            ImgLogoParam param = logo.Param(format, 64, 48);
            param.tLogo.l32Opaque = 255;
            // One handle serves the whole way, since the shift depends on the cuts of the pictures
            // before.
            Logo moving(param);
            for (const auto& step : way) {
                param.tLogo.l32CutLeft = step.cutLeft;
                param.tLogo.l32CutRight = step.cutRight;
                moving.Set(param);
                TestPicture picture(format);
                moving.Draw(picture);
                // The drawn width is rounded down to 2 pixels in packed layouts and to 4 in planar
                // ones: a cut of 2 leaves 46 or 44.
                const s32 width = (48 - step.cutLeft - step.cutRight) & (packed ? ~1 : ~3);
                // A packed shift of 3 becomes 2 and one of 1 disappears, as a pair of pixels
                // shares its U and V.
                const s32 pixels = packed ? step.shift / 2 * 2 : step.shift;  // U must not become V
                for (s32 c = 0; c < 3; ++c) {
                    const s32 across = c ? 2 : 1;
                    for (s32 y = 0; y < (c && !packed ? 8 : 16); ++y) {
                        const s32 shift = fields && y % 2 ? pixels / across : 0;
                        for (s32 x = 0; x < picture.Width(c); ++x) {
                            // The shift uncovers samples at one end, and these stay background:
                            // with a width of 44 and a shift of 2, odd luma lines end after column
                            // 41. A shift of -4 leaves columns 0 to 3 free instead.
                            const bool drawn = x >= std::max(0, -shift) && x < width / across - std::max(0, shift);
                            ASSERT_EQ(drawn ? logo.pixels.At(c, x + step.cutLeft / across + shift, y) : 0,
                                      picture.At(c, x, y))
                                << format.l32YuvType << " way " << &way - ways << " step " << &step - way
                                << " component " << c << " at " << x << ", " << y;
                        }
                    }
                }
            }
        }
    }
}

TEST(Logo, DrawsTextLightOrDark) {
    // Letters 8 and 12 columns wide in two lines of 8 rows; the layout ends each line with a 0.
    const u8 layout[] = {8, 12, 8, 0, 12, 8, 0};
    // The order matters, as the letters keep their colour while the background lies between 100
    // and 160. They start dark at 129, turn light at 99, stay so at 160 and turn dark again at
    // 161.
    const struct {
        u8 background, luma;
    } pictures[] = {{129, 16}, {128, 16}, {100, 16}, {99, 240}, {160, 240}, {161, 16}};
    for (const VidOverlayPicture& format : kFormats) {
        if (format.l32YuvType == VID_YUV_YUYV) continue;
        const bool fields = format.l32ImageType == VID_IMAGE_FIELD;
        for (const s32 ratio : {1, 2}) {
            if (ratio == 2 && TestPicture(format).Packed()) continue;
            TestLogo logo(32, 16, format.l32YuvType);
            // Alpha 0 shows the luma of the letters in full, and 255 keeps the picture's chroma.
            // The checks below look at luma alone.
            for (s32 c = 0; c < 3; ++c)
                for (s32 y = 0; y < logo.pixels.Height(c); ++y)
                    for (s32 x = 0; x < logo.pixels.Width(c); ++x)
                        logo.alpha.At(c, x, y) = c ? 255 : 0;
            // In field pictures the ratio of 2 applies to columns alone, so the reference height
            // stays 48.
            ImgLogoParam param = logo.Param(format, 64 * ratio, fields ? 48 : 48 * ratio);
            param.tLogo.l32TextMode = 1;
            param.tLogo.l32LineHeight = 8;
            param.tLogo.l32CharNum = 5;
            param.tLogo.pu8TextLayout = layout;
            param.tLogo.l32CutLeft = 8;  // the whole first letter of the first line
            Logo text(param);
            for (const auto& [background, luma] : pictures) {
                TestPicture picture(format, background);
                text.Draw(picture);
                const s32 lines = fields ? 1 : ratio;
                for (s32 y = 0; y < 48; ++y) {
                    for (s32 x = 0; x < 64; ++x) {
                        // The lines of text are 28 and 20 columns wide; less the cut of 8 they
                        // leave 20 and 12, or 10 and 6 at ratio 2. Dark letters come out as 16 *
                        // 255 >> 8 = 15, light ones as 239.
                        const bool letter = x < (y < 8 / lines ? 20 : 12) / ratio && y < 16 / lines;
                        ASSERT_EQ(letter ? luma * 255 >> 8 : background, picture.At(0, x, y))
                            << format.l32YuvType << " type " << format.l32ImageType << " ratio " << ratio
                            << " background " << int{background} << " at " << x << ", " << y;
                    }
                }
            }
        }
    }
}

// Between two pictures SetParam may have been refused elsewhere, and the former record been given again.
TEST(Logo, KeepsTheColoursOfATextThatStays) {
    const u8 layout[] = {32, 0};
    const VidOverlayPicture format = Format(64, 48, VID_YUV_420);
    TestLogo logo(32, 16, VID_YUV_420);
    // The alpha bytes are 512 for luma and a quarter of that for chroma, 640 in all.
    std::fill_n(logo.alpha.Data(), 32 * 16 * 5 / 4, u8{0});
    ImgLogoParam param = logo.Param(format, 64, 48);
    param.tLogo.l32TextMode = 1;
    param.tLogo.l32LineHeight = 16;
    param.tLogo.pu8TextLayout = layout;
    ImgLogoParam moved = param;
    moved.tLogo.l32Left = 32;
    Logo text(param);
    // Light letters come out as 239 and dark ones as 15, so 200 tells them apart.
    const auto isLight = [&](u8 background, s32 left) {
        TestPicture picture(format, background);
        text.Draw(picture);
        return picture.At(0, left, 0) > 200;
    };
    EXPECT_TRUE(isLight(60, 0));
    text.Set(moved);
    text.Set(param);
    // A new text would be dark on 140. It stays light here because nothing was drawn at the other
    // place in between; once the text is really drawn there, its colour is chosen anew.
    EXPECT_TRUE(isLight(140, 0));
    text.Set(moved);
    EXPECT_FALSE(isLight(140, 32));
}

// The chroma bytes lie beside the luma of single pixels, U and V in turn.
TEST(Logo, KeepsTheColoursBesideUyvyLetters) {
    constexpr s32 kLetter = 5;
    const u8 layout[] = {kLetter, 0};
    const VidOverlayPicture format = Format(64, 48, VID_YUV_422);
    TestLogo logo(32, 16, VID_YUV_422);
    ImgLogoParam param = logo.Param(format, 64, 48);
    param.tLogo.l32Opaque = 255;
    param.tLogo.l32TextMode = 1;
    param.tLogo.l32LineHeight = 16;
    param.tLogo.pu8TextLayout = layout;
    TestPicture picture(format, 90);
    Logo(param).Draw(picture);
    // For chroma, 2 * x + c - 1 is the pixel beside the byte. With 5 columns, U of pair 2 lies at
    // pixel 4 and is drawn, while V of the same pair lies at 5 and keeps 90.
    for (s32 c = 0; c < 3; ++c)
        for (s32 x = 0; x < picture.Width(c); ++x)
            EXPECT_EQ((c ? 2 * x + c - 1 : x) < kLetter ? logo.pixels.At(c, x, 0) : 90, picture.At(c, x, 0))
                << "component " << c << " at " << x;
}

}  // namespace
}  // namespace orv::test
