/*
 * Pins what hosts can observe when something is refused, along with error names, version texts and
 * memory sizes. Codes from the logo, banner and combined modules are turned into names through
 * ImgBannerLogoAnalyzeErrorCode, so the tests compare readable text. The record test opens one
 * handle with a valid record, offers it one spoiled copy after another and reads the state back to
 * see that nothing changed. The last test checks plane pointers and strides when a picture is
 * processed.
 */
#include <cstring>
#include <memory>
#include <string>

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_logo.h"
#include "overlays/test_picture.h"

namespace orv::test {
namespace {

// The compositor names the codes of all three modules.
std::string Name(u32 code) {
    char name[100] = "";
    // Any result other than 0 counts as an unknown code and becomes "?". The text is copied into
    // the returned string before the local buffer goes away.
    return ImgBannerLogoAnalyzeErrorCode(code, sizeof(name), name) ? "?" : name;
}

TEST(OverlayErrors, NamesAndFiguresThatHostsKnow) {
    // The last two codes lie just outside the known range, one of them directly after 0xC1400058,
    // and must have no name. Comparing with a std::string compares the characters, not the
    // pointers.
    for (const auto& [code, name] : {std::pair{0xC1400005u, "ERR_IMG_LOGO_CLOSE_HANDLE"},
                                     {0xC140001Fu, "ERR_IMG_BANNER_MALLOC_FAST_SCRATCH"},
                                     {0xC1400030u, "ERR_IMG_BANNER_FG_REFHEIGHT"},
                                     {0xC140003Bu, "ERR_IMG_BANNER_END"},
                                     {0xC1400058u, "ERR_IMG_BANNERLOGO_END"},
                                     {0xC1400000u, "?"},
                                     {0xC1400059u, "?"}})
        EXPECT_EQ(name, Name(code));

    struct {
        u32 (*version)(char* buffer, s32 length, s32* textLength);
        const char* text;
    } const versions[] = {
        {ImgLogoGetVersion, "Logo Version: imagelib_v300.logo.012, Compile time: "},
        {ImgBannerGetVersion, "Banner Version: imagelib_v300.Banner.006, Compile time: "},
        {ImgBannerLogoGetVersion, "BannerLogo Version: imagelib_v300.BannerLogo.008, Compile time: "}};
    for (const auto& [version, text] : versions) {
        char buffer[100];
        s32 length = 0;
        // A buffer of 99 bytes is refused although the length is the sole difference; 100 is
        // accepted.
        EXPECT_NE(0u, version(buffer, 99, &length));
        EXPECT_EQ(0u, version(buffer, 100, &length));
        // The comparison stops where the expected text ends, because the compile time that follows
        // differs from build to build.
        EXPECT_EQ(0, std::strncmp(text, buffer, std::strlen(text)));
    }

    // The sizes below hold for builds with pointers of four bytes.
    if (sizeof(void*) > 4) return;
    s32 logo, banner, bannerLogo;
    ImgLogoGetMemSize(nullptr, &logo);
    ImgBannerGetMemSize(nullptr, &banner);
    ImgBannerLogoGetMemSize(nullptr, &bannerLogo);
    EXPECT_EQ(1176, logo);
    EXPECT_EQ(92, banner);
    EXPECT_EQ(53320, bannerLogo);
}

TEST(OverlayErrors, RefusedRecordsChangeNothing) {
    u8 data[4] = {};
    ImgBannerLogoParam good = {};
    good.tPicture = Format(64, 48, VID_YUV_420);
    good.l32LogoCount = good.l32BannerCount = 1;
    good.atBanner[0] = {20, 10, 0, 0, 64, 48, 1, 2, 3, 4};
    ImgBannerLogoEntry& entry = good.atLogo[0];
    entry.pu8Logo = entry.pu8Alpha = data;
    entry.l32LogoWidth = entry.l32LogoHeight = 2;
    entry.l32LogoYuvType = VID_YUV_420;
    entry.l32RefWidth = entry.l32WindowWidth = 64;
    entry.l32RefHeight = entry.l32WindowHeight = 48;

    using Record = ImgBannerLogoParam;
    // Each function spoils a fresh copy of the good record. Some cases also fix the order of the
    // checks: the good record has no text layout, yet 1001 characters and the unmatched width are
    // reported before the missing layout. That width is 96 on a picture of 64, one and a half
    // times as wide, while a text at exactly twice the width is accepted in the banner and logo
    // tests. A window at -64 with a width of 64 ends where the picture begins.
    struct {
        const char* error;
        void (*spoil)(Record& record);
    } const cases[] = {
        {"ERR_IMG_BANNERLOGO_IMAGE_PARAM", [](Record& r) { r.tPicture.l32Width = 0; }},
        {"ERR_IMG_BANNERLOGO_IMAGE_YUVTYPE", [](Record& r) { r.tPicture.l32YuvType = VID_YUV_422P; }},
        {"ERR_IMG_BANNERLOGO_YUYV_NOT_SUPPORT_FIELD",
         [](Record& r) { r.tPicture = Format(64, 48, VID_YUV_YUYV, VID_IMAGE_FIELD); }},
        {"ERR_IMG_BANNERLOGO_IMAGE_IMAGETYPE", [](Record& r) { r.tPicture.l32ImageType = 4; }},
        {"ERR_IMG_BANNERLOGO_LOGO_NUM", [](Record& r) { r.l32LogoCount = 37; }},
        {"ERR_IMG_BANNERLOGO_LOGO_NUM", [](Record& r) { r.l32LogoCount = r.l32BannerCount = 0; }},
        {"ERR_IMG_BANNERLOGO_LOGO_DATA", [](Record& r) { r.atLogo[0].pu8Alpha = nullptr; }},
        {"ERR_IMG_BANNERLOGO_REF_WIDTH", [](Record& r) { r.atBanner[0].l32RefWidth = 0; }},
        {"ERR_IMG_BANNERLOGO_WINDOW_HEIGHT", [](Record& r) { r.atLogo[0].l32WindowHeight = 0; }},
        {"ERR_IMG_BANNERLOGO_WINDOW_LEFT", [](Record& r) { r.atLogo[0].l32WindowLeft = -64; }},
        {"ERR_IMG_BANNERLOGO_WINDOW_TOP", [](Record& r) { r.atLogo[0].l32WindowTop = 48; }},
        {"ERR_IMG_LOGO_YUV_TYPE", [](Record& r) { r.atLogo[0].l32LogoYuvType = VID_YUV_NV12; }},
        {"ERR_IMG_LOGO_BG_WIDTH", [](Record& r) { r.tPicture.l32Width = 60; }},
        {"ERR_IMG_LOGO_FG_REFWIDTH", [](Record& r) { r.atLogo[0].l32RefWidth = 60; }},
        {"ERR_IMG_LOGO_FG_HEIGHT", [](Record& r) { r.atLogo[0].l32LogoHeight = 3; }},
        {"ERR_IMG_LOGO_CHAR_MAX",
         [](Record& r) {
             r.atLogo[0].l32TextMode = 1;
             r.atLogo[0].l32CharNum = 1001;
         }},
        {"ERR_IMG_LOGO_DATA", [](Record& r) { r.atLogo[0].l32TextMode = 1; }},  // a text without a layout
        {"ERR_IMG_LOGO_WIDTH_UNMATCHED",
         [](Record& r) {
             r.atLogo[0].l32TextMode = 1;
             r.atLogo[0].l32RefWidth = 96;
         }},
        {"ERR_IMG_BANNER_FG_WIDTH_HEIGHT", [](Record& r) { r.atBanner[0].l32Width = 0; }},
        {"ERR_IMG_BANNER_FG_TOP", [](Record& r) { r.atBanner[0].l32Top = 48; }},
    };
    const Arena arena(100000);
    ImgBannerLogoHandle* handle;
    const auto record = std::make_unique<Record>(good);
    // Open() gets the copy, because it may write into the record it is given; the original has to
    // stay as it is for the comparisons.
    ASSERT_EQ(0u, ImgBannerLogoOpen(&handle, record.get(), arena.manager));
    for (const auto& test : cases) {
        *record = good;
        test.spoil(*record);
        EXPECT_EQ(test.error, Name(ImgBannerLogoSetParam(handle, record.get()))) << &test - cases;
        // Overwrites the spoiled record with what the handle holds. The comparison covers the
        // whole record, so a single field taken over from the refused one would show. No picture
        // is drawn in between, so no position can have moved.
        ImgBannerLogoGetStatus(handle, record.get());
        EXPECT_EQ(0, std::memcmp(&good, record.get(), sizeof(Record))) << &test - cases;
    }
    ImgBannerLogoClose(handle);
}

TEST(OverlayErrors, MissingPlanesAndShortStrides) {
    const Arena arena(10000);
    for (const VidOverlayPicture& format : kFormats) {
        // Alpha 0 paints nothing, yet the pointers and strides are still checked.
        const ImgBannerParam param = {{20, 10, 0, 0, 64, 48, 1, 2, 3, 0}, format};
        ImgBannerHandle* banner;
        ASSERT_EQ(0u, ImgBannerOpen(&banner, &param, arena.manager));
        TestPicture picture(format);
        // A stride equal to the width of 64 is accepted in each layout, and one less is refused
        // with the same code as a missing picture.
        const ImgPicture good = {picture.Data(), nullptr, nullptr, 64, 0, 0}, noPicture = {},
                         tooShort = {picture.Data(), nullptr, nullptr, 63, 0, 0};
        EXPECT_EQ(0u, ImgBannerProcessPrivate(banner, &good));
        EXPECT_EQ("ERR_IMG_BANNER_DATA_POINTER", Name(ImgBannerProcessPrivate(banner, &tooShort)));
        EXPECT_EQ("ERR_IMG_BANNER_DATA_POINTER", Name(ImgBannerProcess(banner, &noPicture)));
        EXPECT_EQ(0u, ImgBannerClose(banner));
    }
}

}  // namespace
}  // namespace orv::test
