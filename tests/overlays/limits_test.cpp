// Whatever the records say, the overlays stay within the picture, the logo, its alpha bytes and the text layout, all of
// which lie in blocks of just their size here. The address sanitizer sees the first byte beyond.
#include <memory>
#include <random>

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_logo.h"
#include "overlays/test_picture.h"

namespace orv::test {
namespace {

// The same seed gives the same row of draws again within one build, so a failing case can be
// repeated from its loop index. A draw added or moved shifts those after it and so changes the
// cases.
class Random {
 public:
    explicit Random(u32 seed) : engine_(seed) {}
    // Both ends belong to the range, and low must not exceed high. A picture of height 1 still
    // keeps this, since the banner test then asks for 0 to 0.
    s32 Number(s32 low, s32 high) { return std::uniform_int_distribution<s32>(low, high)(engine_); }
    // A value listed twice comes twice as often: {0, 0, 16} gives 0 in two of three draws. An
    // empty list would ask Number for the range 0 to -1.
    s32 Pick(std::initializer_list<s32> values) {
        return values.begin()[Number(0, static_cast<s32>(values.size()) - 1)];
    }
    // Mostly within the range, sometimes far outside.
    s32 Wild(s32 low, s32 high) {
        // One draw in 200 takes a far value. Some of these pass as they are but overflow once
        // doubled, such as 1 << 30.
        return Number(0, 199) ? Number(low, high) : Pick({INT32_MIN, -1, 0, 1, 1 << 16, 1 << 30, INT32_MAX});
    }

 private:
    std::mt19937 engine_;
};

// Planes that lie apart, without what the stride would leave behind the last line.
struct Planes {
    std::unique_ptr<u8[]> blocks[3];
    ImgPicture picture = {};

    // The luma stride counts pixels, so packed pictures multiply it by pixelBytes to get bytes.
    // The chroma stride counts bytes, and for NV12 it covers U and V together.
    Planes(const VidOverlayPicture& format, s32 gap) {
        const bool packed = ImgIsPacked(format.l32YuvType);
        const s32 pixelBytes = packed ? 2 : 1, chromaStep = format.l32YuvType == VID_YUV_NV12 ? 2 : 1;
        const auto plane = [&](s32 index, s32 stride, s32 width, s32 height) {
            // The last line ends with its last sample: 4 lines of 16 bytes with a gap of 6 take 22
            // * 3 + 16 = 82 bytes, not 88. A picture one line high has chroma of height 0, for
            // which the formula would turn negative with a gap.
            blocks[index].reset(new u8[static_cast<size_t>(height ? stride * (height - 1) + width : 0)]());
            return blocks[index].get();
        };
        // Half the width is rounded down before chromaStep doubles it, so an NV12 picture 13 wide
        // has 12 chroma bytes a line.
        const s32 width = format.l32Width, height = format.l32Height, chromaWidth = width / 2 * chromaStep;
        picture.l32YStride = width + gap;
        picture.l32ChromaStride = chromaWidth + gap;
        picture.pu8Y = plane(0, picture.l32YStride * pixelBytes, width * pixelBytes, height);
        if (packed) return;
        picture.pu8U = plane(1, picture.l32ChromaStride, chromaWidth, height / 2);
        // In NV12 the V samples lie one byte behind the U samples in the same block, which
        // blocks[1] owns; blocks[2] then stays empty.
        picture.pu8V = chromaStep == 2 ? picture.pu8U + 1 : plane(2, picture.l32ChromaStride, chromaWidth, height / 2);
    }
};

struct LogoData {
    std::unique_ptr<u8[]> pixels, alpha, layout;

    LogoData(Random& random, s32 width, s32 height, s32 yuvType, s32 lines) {
        const bool packed = ImgIsPacked(yuvType);
        // Odd sizes count differently by layout. For 7 x 5, NV12 takes 5 / 2 * 7 = 14 chroma bytes
        // and separate planes take 2 * (3 * 2) = 12. Planar alpha has one chroma byte for U and V
        // together, here 6.
        const s32 luma = width * height, chroma = width / 2 * (height / 2);
        const s32 chromaBytes = yuvType == VID_YUV_NV12 ? height / 2 * width : 2 * chroma;
        pixels.reset(new u8[static_cast<size_t>(packed ? 2 * luma : luma + chromaBytes)]());
        alpha.reset(new u8[static_cast<size_t>(packed ? 2 * luma : luma + chroma)]());
        std::vector<u8> letters;
        // Without lines the layout is a block of 0 bytes. A line may be no more than its closing
        // 0, or its letters may add up to far more than the logo's width, as a single one of 255
        // columns does.
        for (s32 i = 0; i < lines; ++i) {
            for (s32 left = random.Number(0, 9); left > 0; --left)
                letters.push_back(static_cast<u8>(random.Pick({1, 3, 8, 8, 8, 17, 255})));
            letters.push_back(0);
        }
        // A vector may keep spare capacity behind its end, which would hide a read too far. This
        // copy has just the bytes that were written.
        layout.reset(new u8[letters.size()]);
        std::copy(letters.begin(), letters.end(), layout.get());
    }
};

VidOverlayPicture RandomFormat(Random& random) {
    const s32 yuvType = random.Pick({VID_YUV_420, VID_YUV_NV12, VID_YUV_422, VID_YUV_YUYV});
    VidOverlayPicture format = Format(8 * random.Number(1, 12), 4 * random.Number(1, 16), yuvType, random.Number(1, 3));
    format.l32PicMode = random.Pick({0, 0, 16});
    return format;
}

struct Reference {
    s32 width, height;
};

// Sizes for which the logo is shown as it is, thinned out, or scaled down or up.
Reference RandomReference(Random& random, const VidOverlayPicture& picture) {
    const s32 width = picture.l32Width, height = picture.l32Height;
    // Draws 5 and 6 both end in the default, so two references in seven equal the picture's size.
    switch (random.Number(0, 6)) {
        case 0:
            return {2 * width, 2 * height};
        case 1:
            return {2 * width, height};
        case 2:
            return {4 * width, 4 * height};
        case 3:
            return {8 * random.Number(1, 40), 4 * random.Number(1, 40)};
        // The mask leaves multiples of 8, turning -1 into -8. A height of 4194304 is at least
        // 65536 times that of a picture, which has 64 lines at most.
        case 4:
            return {random.Wild(8, 320) & ~7, 4 << 20};
        default:
            return {width, height};
    }
}

struct Size {
    s32 width, height, lineHeight;
};

// Sizes of logos in memory are true; anything else may be wrong.
Size RandomLogo(Random& random) {
    // One logo in ten is odd in both directions, where halving for chroma drops the last column
    // and line.
    const s32 odd = random.Number(0, 9) == 0;
    return {2 * random.Number(1, 30) + odd, 2 * random.Number(1, 20) + odd, random.Number(1, 20)};
}

// Up to four pictures are drawn with one handle, so that state kept from one record meets the
// positions and cuts of the next.
TEST(Limits, Logo) {
    u32 drawn = 0;
    for (u32 seed = 0; seed < 20000; ++seed) {
        Random random(seed);
        const VidOverlayPicture format = RandomFormat(random);
        const auto [width, height, lineHeight] = RandomLogo(random);
        // Letters are made for whole lines of text: 7 rows with a line height of 3 get 2 lines,
        // and a line height above the logo's gets none.
        const LogoData data(random, width, height, format.l32YuvType, height / lineHeight);
        const Reference reference = RandomReference(random, format);
        ImgLogoParam param = {};
        param.tPicture = format;
        // The mask makes Top and Left even without taming far values: -1 becomes -2 and INT32_MAX
        // becomes 2147483646.
        param.tLogo = {.pu8Logo = data.pixels.get(),
                       .u32Reserved1 = 0,
                       .pu8Alpha = data.alpha.get(),
                       .l32Opaque = random.Pick({0, 255}),
                       .l32LogoWidth = width,
                       .l32LogoHeight = height,
                       .l32LogoYuvType = format.l32YuvType,
                       .l32Top = random.Wild(0, format.l32Height / 2) & ~1,
                       .l32Left = random.Wild(0, format.l32Width / 2) & ~1,
                       .l32CutTop = random.Pick({0, 0, 2, 6}),
                       .l32CutBottom = random.Pick({0, 0, 2, 6}),
                       .l32CutLeft = random.Pick({0, 0, 1, 8}),
                       .l32CutRight = random.Pick({0, 0, 1, 8}),
                       .u32Reserved2 = 0,
                       .l32RefWidth = reference.width,
                       .l32RefHeight = reference.height,
                       .l32TextMode = random.Pick({0, 0, 1}),
                       .l32LineHeight = lineHeight,
                       .l32CharNum = 10,
                       .pu8TextLayout = data.layout.get()};
        const Arena arena(4000);
        ImgLogoHandle* logo;
        if (ImgLogoOpen(&logo, &param, arena.manager)) continue;
        for (s32 i = 0; i < 4; ++i) {
            const Planes planes(format, random.Pick({0, 6}));
            ASSERT_EQ(0u, ImgLogoProcessPrivate(logo, &planes.picture));
            ++drawn;
            // The two cuts together can exceed the whole logo, which may be just 2 pixels wide.
            param.tLogo.l32CutLeft = random.Wild(0, 20);
            param.tLogo.l32CutRight = random.Wild(0, 20);
            param.tLogo.l32Left = random.Wild(0, format.l32Width) & ~1;
            // The result is left unchecked because wild values may be refused. Either way the next
            // picture must be processed with 0 and within its blocks.
            ImgLogoSetParam(logo, &param);
        }
        ASSERT_EQ(0u, ImgLogoClose(logo));
    }
    // Without this bound the test would pass even if ImgLogoOpen refused everything. At most 4 *
    // 20000 pictures can be drawn.
    EXPECT_GT(drawn, 10000u);
}

// The colours of 1000 letters are remembered; a layout may hold more.
TEST(Limits, TextOfTooManyLetters) {
    const VidOverlayPicture format = Format(64, 48, VID_YUV_420);
    TestPicture pixels(format), alpha(format), picture(format);
    // 24 lines of 64 letters, one column wide each, make 1536.
    std::vector<u8> layout;
    for (s32 line = 0; line < 24; ++line) {
        layout.insert(layout.end(), 64, 1);
        layout.push_back(0);
    }
    ImgLogoParam param = {};
    param.tPicture = format;
    // Pixels and alpha stay zero. Alpha 0 lets the logo through, and its luma of 0 cannot by
    // itself give the light value expected below.
    param.tLogo.pu8Logo = pixels.Data();
    param.tLogo.pu8Alpha = alpha.Data();
    param.tLogo.l32LogoWidth = param.tLogo.l32RefWidth = 64;
    param.tLogo.l32LogoHeight = param.tLogo.l32RefHeight = 48;
    param.tLogo.l32LogoYuvType = VID_YUV_420;
    param.tLogo.l32TextMode = 1;
    param.tLogo.l32LineHeight = 2;
    param.tLogo.pu8TextLayout = layout.data();
    s32 bytes;
    ImgLogoGetMemSize(&param, &bytes);
    const Arena arena(bytes);
    ImgLogoHandle* logo;
    ASSERT_EQ(0u, ImgLogoOpen(&logo, &param, arena.manager));
    const ImgPicture input = {picture.Data(), nullptr, nullptr, 0, 0, 0};
    EXPECT_EQ(0u, ImgLogoProcess(logo, &input));
    // The first 15 lines of text hold 960 letters, so letter 1000 is the fortieth of the next:
    // column 39, row 15 * 2 = 30. On black it is light, 240 * 255 >> 8 = 239, while its right
    // neighbour leaves 0.
    EXPECT_EQ(240 * 255 >> 8, picture.At(0, 39, 30));  // letter 1000
    EXPECT_EQ(0, picture.At(0, 40, 30));
    EXPECT_EQ(0u, ImgLogoClose(logo));
}

TEST(Limits, Banner) {
    u32 drawn = 0;
    for (u32 seed = 0; seed < 20000; ++seed) {
        Random random(seed);
        VidOverlayPicture format = RandomFormat(random);
        // This gives odd sizes, down to 1 x 1, so that halves are rounded and chroma planes can be
        // empty.
        format.l32Width -= random.Number(0, 7);
        format.l32Height -= random.Number(0, 3);
        const ImgBannerParam param = {{random.Wild(1, 200), random.Wild(1, 200), random.Wild(0, format.l32Height - 1),
                                       random.Wild(0, format.l32Width - 1), random.Wild(1, 400), random.Wild(1, 400), 1,
                                       2, 3, static_cast<u8>(random.Pick({1, 255}))},
                                      format};
        const Arena arena(1000);
        ImgBannerHandle* banner;
        if (ImgBannerOpen(&banner, &param, arena.manager)) continue;
        const Planes planes(format, random.Pick({0, 6}));
        ASSERT_EQ(0u, ImgBannerProcessPrivate(banner, &planes.picture));
        ASSERT_EQ(0u, ImgBannerClose(banner));
        ++drawn;
    }
    // A banner draws one picture, so more than 1000 of the 20000 records have to be accepted.
    EXPECT_GT(drawn, 1000u);
}

TEST(Limits, BannerLogo) {
    u32 drawn = 0;
    for (u32 seed = 0; seed < 5000; ++seed) {
        Random random(seed);
        VidOverlayPicture format = RandomFormat(random);
        const auto [width, height, lineHeight] = RandomLogo(random);
        const LogoData data(random, width, height, format.l32YuvType, height / lineHeight);
        const auto param = std::make_unique<ImgBannerLogoParam>();
        const auto fill = [&](const VidOverlayPicture& picture) {
            param->tPicture = picture;
            param->l32LogoCount = random.Wild(1, 3);
            param->l32BannerCount = random.Wild(0, 3);
            // Three entries are filled whatever the counts say, and they share one set of logo
            // data, whose sizes stay true.
            for (s32 i = 0; i < 3; ++i) {
                ImgBannerLogoEntry& entry = param->atLogo[i];
                entry.pu8Logo = data.pixels.get();
                entry.pu8Alpha = data.alpha.get();
                entry.l32LogoWidth = width;
                entry.l32LogoHeight = height;
                entry.l32LogoYuvType = picture.l32YuvType;
                const Reference reference = RandomReference(random, picture);
                entry.l32RefWidth = reference.width;
                entry.l32RefHeight = reference.height;
                entry.l32StartX = random.Wild(-80, 80);
                entry.l32StartY = random.Wild(-80, 80);
                // Of the far values the cast to 16 bits leaves -1, 0 and 1, which lie within the
                // usual range.
                entry.s16StepX = static_cast<s16>(random.Wild(-9, 9));
                entry.s16StepY = static_cast<s16>(random.Wild(-9, 9));
                entry.l32Passes = random.Wild(-1, 3);
                entry.l32PauseDistanceX = random.Wild(-1, 20);
                entry.l32PauseDistanceY = random.Wild(-1, 20);
                entry.l32PauseLength = random.Wild(0, 3);
                entry.l32WindowLeft = random.Wild(-30, 20);
                entry.l32WindowTop = random.Wild(-30, 10);
                entry.l32WindowWidth = random.Wild(40, 400);
                entry.l32WindowHeight = random.Wild(40, 400);
                entry.l32TextMode = random.Pick({0, 0, 1});
                entry.l32LineHeight = lineHeight;
                entry.pu8TextLayout = data.layout.get();
                param->atBanner[i] = {random.Wild(10, 90),
                                      random.Wild(10, 90),
                                      random.Wild(-9, 9),
                                      random.Wild(-9, 9),
                                      picture.l32Width,
                                      picture.l32Height,
                                      1,
                                      2,
                                      3,
                                      100};
            }
        };
        fill(format);
        const Arena arena(100000);
        ImgBannerLogoHandle* handle;
        if (ImgBannerLogoOpen(&handle, param.get(), arena.manager)) continue;
        for (s32 i = 0; i < 40; ++i) {
            // The planes follow format, which has to match the record that the handle works with.
            const Planes planes(format, 0);
            ASSERT_EQ(0u, ImgBannerLogoProcessPrivate(handle, &planes.picture)) << seed;
            ++drawn;
            if (i % 10 == 4) {  // a host may give the status back
                // By now param may still hold a record refused five rounds ago. What GetStatus
                // puts into it has to be accepted again.
                ASSERT_EQ(0u, ImgBannerLogoGetStatus(handle, param.get()));
                ASSERT_EQ(0u, ImgBannerLogoSetParam(handle, param.get())) << seed;
            }
            if (i % 10 != 9) continue;
            VidOverlayPicture next = RandomFormat(random);
            // The logo data were laid out for the first YUV type, and a packed logo needs more
            // bytes than a planar one, so the type must stay.
            next.l32YuvType = format.l32YuvType;
            fill(next);
            // After a refusal the former record stays in force. Taking over the new size
            // regardless could give the next picture planes too small for it.
            if (ImgBannerLogoSetParam(handle, param.get()) == 0) format = next;
        }
        ASSERT_EQ(0u, ImgBannerLogoClose(handle));
    }
    EXPECT_GT(drawn, 10000u);
}

}  // namespace
}  // namespace orv::test
