/*
 * Follows a logo over a banner picture by picture, reading from the luma where each of them
 * landed. Composition owns the pixels, the parameter record, the memory and the handle; a test
 * edits the record through Entry() or Param(), calls Open() once and then draws with Next() or
 * After(). Each drawn picture moves the animation on, so the number and order of draws are part of
 * what is expected. Later edits are handed over by Set(), and Status() writes the module's own
 * view back into a record. One test drives ImgLogoAxis directly, for counts that would take too
 * many pictures to draw.
 */
#include "imagelib/include/img_bannerlogo.h"

#include <memory>

#include "imagelib/include/img_logo_axis.h"
#include "overlays/test_picture.h"

namespace orv::test {
namespace {

constexpr s32 kWidth = 704, kHeight = 64, kLogo = 100;
// Next() tells the parts apart by exact luma: 10 for the background, 200 for the logo and 254 for
// the white banner. A new value must not collide with these.
constexpr u8 kBackground = 10, kLogoLuma = 200;

// One logo 100 pixels wide and 8 high over a banner of 4 lines at the bottom; both are seen in the luma.
class Composition {
 public:
    // Two bytes per pixel are enough for the largest layout used here, 4:2:2 with 100 * 8 * 2 =
    // 1600; 4:2:0 needs 1200. make_unique value-initialises the record, so fields that a test
    // leaves alone, such as steps and start, are 0.
    Composition() : logo_(kLogo * 8 * 2, kLogoLuma), param_(std::make_unique<ImgBannerLogoParam>()) {
        ImgBannerLogoEntry& entry = Entry();
        entry.pu8Logo = entry.pu8Alpha = logo_.data();
        entry.l32LogoWidth = kLogo;
        entry.l32LogoHeight = 8;
        entry.l32LogoYuvType = VID_YUV_420;
        entry.l32RefWidth = entry.l32WindowWidth = kWidth;
        entry.l32RefHeight = entry.l32WindowHeight = kHeight;
        entry.u8Opaque = 255;
        // With -1 the logo comes back after it has left its window; tests that want it to end set
        // 1.
        entry.l32Passes = -1;
        param_->atBanner[0] = {kWidth, 4, kHeight - 4, 0, kWidth, kHeight, 255, 255, 255, 255};
        param_->tPicture = Format(kWidth, kHeight, VID_YUV_420);
        param_->l32LogoCount = param_->l32BannerCount = 1;
    }
    // The handle is closed before the members are destroyed, while its memory and the logo's
    // pixels still exist.
    ~Composition() { EXPECT_EQ(0u, ImgBannerLogoClose(handle_)); }

    ImgBannerLogoEntry& Entry() { return param_->atLogo[0]; }
    ImgBannerLogoParam& Param() { return *param_; }
    u32 Open() { return ImgBannerLogoOpen(&handle_, param_.get(), arena_.manager); }
    u32 Set() { return ImgBannerLogoSetParam(handle_, param_.get()); }
    void Status(ImgBannerLogoParam& status) { EXPECT_EQ(0u, ImgBannerLogoGetStatus(handle_, &status)); }
    TestPicture Draw(u8 background) {
        TestPicture picture(param_->tPicture, background);
        const ImgPicture input = {picture.Data(), nullptr, nullptr, 0, 0, 0};
        EXPECT_EQ(0u, ImgBannerLogoProcess(handle_, &input));
        return picture;
    }

    // What the next picture shows: the logo's first column and line, and its size.
    struct Seen {
        s32 left = -1, top = -1, width = 0, height = 0;
        bool banner = false;
        bool operator==(const Seen&) const = default;
        friend std::ostream& operator<<(std::ostream& out, const Seen& s) {
            return out << s.left << "," << s.top << " " << s.width << "x" << s.height << (s.banner ? " banner" : "");
        }
    };
    Seen Next() {
        TestPicture picture = Draw(kBackground);
        Seen seen;
        for (s32 y = 0; y < picture.Height(0); ++y) {
            for (s32 x = 0; x < picture.Width(0); ++x) {
                const u8 luma = picture.At(0, x, y);
                seen.banner |= luma == 254;
                if (luma != kLogoLuma) continue;
                // The scan runs line by line, so the first hit gives left and top and the last hit
                // sets width and height. Two fields may be shifted against each other: a first
                // line that starts at column 170 and a last one that ends at 229 read as a width
                // of 60. Two logos side by side read as one, gap included.
                if (seen.width == 0) seen.left = x, seen.top = y;
                seen.width = x - seen.left + 1, seen.height = y - seen.top + 1;
            }
        }
        return seen;
    }
    // Counts from the next picture, so After(1) equals Next(); the pictures before the last are
    // drawn and dropped.
    Seen After(s32 pictures) {
        while (--pictures > 0)
            Next();
        return Next();
    }

 private:
    // Static, because it runs in the initialiser of the first member, before the others exist. The
    // size is asked for without a record.
    static s32 MemSize() {
        s32 bytes;
        ImgBannerLogoGetMemSize(nullptr, &bytes);
        return bytes;
    }
    Arena arena_{MemSize()};
    std::vector<u8> logo_;
    std::unique_ptr<ImgBannerLogoParam> param_;
    ImgBannerLogoHandle* handle_ = nullptr;
};

using Seen = Composition::Seen;
constexpr Seen kOnlyBanner = {-1, -1, 0, 0, true};
constexpr Seen kNothing = {};

TEST(BannerLogo, PassesThroughThePictureOnce) {
    Composition composition;
    ImgBannerLogoEntry& entry = composition.Entry();
    entry.s16StepX = 4;
    // The logo starts just beyond the right edge. The second picture brings it in at 4 - 100 =
    // -96, which leaves 4 columns visible, and picture 201 has it at 700. That makes (704 + 100) /
    // 4 = 201 positions for a pass, after which the banner disappears as well.
    entry.l32StartX = kWidth;
    entry.l32Passes = 1;
    ASSERT_EQ(0u, composition.Open());
    EXPECT_EQ(kOnlyBanner, composition.Next());
    EXPECT_EQ((Seen{0, 0, 4, 8, true}), composition.Next());
    EXPECT_EQ((Seen{0, 0, 8, 8, true}), composition.Next());
    EXPECT_EQ((Seen{700, 0, 4, 8, true}), composition.After(198));  // picture 201
    EXPECT_EQ(kNothing, composition.Next());
    EXPECT_EQ(0u, composition.Set());  // the same record starts a logo again that has finished
    EXPECT_EQ(kOnlyBanner, composition.Next());
}

TEST(BannerLogo, StandsStillAfterEachDistance) {
    Composition composition;
    ImgBannerLogoEntry& entry = composition.Entry();
    entry.s16StepX = 4;
    // Picture 51 is the first at column 200, since picture 1 shows column 0. The logo then stays
    // for 25 more pictures and reaches 204 in picture 77. A pass covers 804 columns, so the
    // distance of 200 is completed four times.
    entry.l32PauseDistanceX = 200;
    entry.l32PauseLength = 25;
    entry.l32Passes = 1;
    ASSERT_EQ(0u, composition.Open());
    EXPECT_EQ(200, composition.After(51).left);
    EXPECT_EQ(200, composition.After(25).left);
    EXPECT_EQ(204, composition.After(1).left);
    EXPECT_EQ(400, composition.After(49).left);
    EXPECT_TRUE(composition.After(301 - 126).banner);  // 201 pictures of movement and four pauses
    EXPECT_EQ(kNothing, composition.Next());
}

TEST(BannerLogo, CountsBeyondThirtyTwoBitsOfPictures) {
    ImgLogoAxis axis = {};
    axis.picture = axis.windowLength = kWidth;
    axis.logo = kLogo;
    axis.step = 4;
    // The second axis has no step and adds nothing: the length is the 201 pictures of a pass times
    // the passes, a product that needs 64 bits.
    EXPECT_EQ(s64{201} * INT32_MAX, ImgBannerLogoCycleLength(axis, {}, INT32_MAX));

    axis.pauseDistance = 200;  // in the longest pause, just before its end
    axis.pauseLength = INT32_MAX;
    axis.pause = INT32_MAX - 1;
    // The first Advance() uses up the last picture of the pause and leaves the position at 0; the
    // second one moves by a step.
    for (const s64 position : {0, 4}) {
        axis.Advance();
        EXPECT_EQ(position, axis.position);
    }

    axis.pauseDistance = 0;  // without pauses, after very many passes
    axis.moves = INT32_MAX;
    axis.position = kWidth;
    axis.ComeBack();
    // The same place as in the drawn pass above: one step in from the left, with 4 columns
    // visible.
    EXPECT_EQ(4 - kLogo, axis.position);
}

TEST(BannerLogo, StaysInItsWindowAndComesBackAtTheOtherSide) {
    struct {
        s32 imageType;
        s16 stepX, stepY;
        s32 startX, startY;
        s32 pauseDistanceX;
        std::vector<Seen> seen;
    } const cases[] = {
        {VID_IMAGE_FRAME,
         -40,
         0,
         0,
         20,
         0,
         {{50, 30, 100, 8, true}, {50, 30, 60, 8, true}, {50, 30, 20, 8, true}, kOnlyBanner, {210, 30, 40, 8, true}}},
        {VID_IMAGE_FRAME,
         -40,
         0,
         -40,
         20,
         80,  // the distance ends outside, where the logo waits two pictures more
         {{50, 30, 60, 8, true}, {50, 30, 20, 8, true}, kOnlyBanner, kOnlyBanner, kOnlyBanner, {210, 30, 40, 8, true}}},
        {VID_IMAGE_FRAME,
         0,
         4,
         20,
         2,
         0,
         {{70, 12, 100, 8, true}, {70, 10, 100, 6, true}, {70, 10, 100, 2, true}, kOnlyBanner, {70, 46, 100, 4, true}}},
        {VID_IMAGE_FRAME,
         0,
         -4,
         20,
         34,
         0,
         {{70, 44, 100, 6, true}, {70, 48, 100, 2, true}, kOnlyBanner, {70, 10, 100, 4, true}}},
        {VID_IMAGE_FIELD,
         0,
         4,
         20,
         2,
         0,  // two lines of each field at a time, from line 8 on
         {{70, 10, 100, 8, true}, {70, 8, 100, 8, true}, {70, 8, 100, 4, true}, kOnlyBanner, {70, 44, 100, 4, true}}},
        {VID_IMAGE_FIELD,
         -40,
         0,
         -60,
         20,
         0,  // the second field is half a step ahead once two pictures in a row have shown the logo
         {{50, 30, 40, 8, true}, kOnlyBanner, {210, 30, 40, 8, true}, {170, 30, 60, 8, true}, {130, 30, 80, 8, true}}},
    };
    for (const auto& test : cases) {
        Composition composition;
        composition.Param().tPicture.l32ImageType = test.imageType;
        ImgBannerLogoEntry& entry = composition.Entry();
        entry.l32WindowLeft = 50, entry.l32WindowWidth = 200;
        entry.l32WindowTop = 10, entry.l32WindowHeight = 40;
        entry.s16StepX = test.stepX, entry.s16StepY = test.stepY;
        entry.l32StartX = test.startX, entry.l32StartY = test.startY;
        // The length matters in the second case alone, the one with a pause distance.
        entry.l32PauseDistanceX = test.pauseDistanceX, entry.l32PauseLength = 2;
        ASSERT_EQ(0u, composition.Open());
        for (const Seen& seen : test.seen)
            EXPECT_EQ(seen, composition.Next()) << "case " << &test - cases << " picture " << &seen - test.seen.data();
    }
}

// In units of the reference size, so that the record can be given back.
TEST(BannerLogo, TellsWhatTheHostGaveAndWhereTheLogoIs) {
    for (const s32 imageType : {VID_IMAGE_FRAME, VID_IMAGE_FIELD}) {
        Composition composition;
        composition.Param().tPicture.l32ImageType = imageType;
        ImgBannerLogoEntry& entry = composition.Entry();
        entry.l32RefWidth = entry.l32WindowWidth = 2 * kWidth;
        entry.l32RefHeight = entry.l32WindowHeight = 2 * kHeight;
        entry.s16StepX = 3, entry.s16StepY = -1;  // become 2, and 1 line or 2 in fields
        entry.l32PauseDistanceX = 10, entry.l32PauseDistanceY = 7;
        ASSERT_EQ(0u, composition.Open());
        // Open() writes into the host's record: the horizontal distance is replaced by -1 and the
        // vertical one stays. Status() must still report the 10 that was given.
        EXPECT_EQ(-1, entry.l32PauseDistanceX);
        EXPECT_EQ(7, entry.l32PauseDistanceY);
        const s32 line = imageType == VID_IMAGE_FIELD ? 4 : 2;
        EXPECT_EQ((Seen{4, line, kLogo / 2, 4, true}), composition.After(3));

        ImgBannerLogoParam& status = composition.Param();
        // Cleared first, so that the values checked below can come from the handle and not from
        // the old record.
        status.atLogo[0] = {};
        composition.Status(status);
        // The position reported is that of the next picture. Columns 0, 2 and 4 have been shown,
        // so 6 comes next, which is 12 at twice the reference size. Given back, the record
        // continues with 6 and then 8.
        EXPECT_EQ(12, entry.l32StartX);
        EXPECT_EQ(3, entry.s16StepX);
        EXPECT_EQ(-1, entry.s16StepY);
        EXPECT_EQ(10, entry.l32PauseDistanceX);
        EXPECT_EQ(kLogo, entry.l32LogoWidth);
        EXPECT_EQ(2 * kWidth, entry.l32WindowWidth);
        EXPECT_EQ(0u, composition.Set());
        EXPECT_EQ((Seen{8, 2 * line, kLogo / 2, 4, true}), composition.After(2));
    }
}

TEST(BannerLogo, CutsLogosForOtherPictureSizesAtTheirWindow) {
    // A single letter as wide as the logo, ended by 0, so that text mode must show the same as a
    // plain logo. All sizes are halved: the logo to 50 by 4, the window to columns 50 to 149 and
    // the step to 40. The third picture starts at 130 and keeps 20 columns; the fifth stands at 40
    // - 50 = -10 and shows 40.
    const u8 letter[] = {kLogo, 0};
    const struct {
        s32 yuvType, textMode;
    } cases[] = {{VID_YUV_420, 0}, {VID_YUV_420, 1}, {VID_YUV_NV12, 1}, {VID_YUV_422, 0}, {VID_YUV_YUYV, 0}};
    for (const auto& [yuvType, textMode] : cases) {
        Composition composition;
        composition.Param().tPicture.l32YuvType = yuvType;
        ImgBannerLogoEntry& entry = composition.Entry();
        entry.l32LogoYuvType = yuvType;
        entry.l32TextMode = textMode, entry.l32LineHeight = 8, entry.pu8TextLayout = letter;
        entry.l32RefWidth = 2 * kWidth;
        entry.l32RefHeight = entry.l32WindowHeight = 2 * kHeight;
        entry.l32WindowLeft = 100, entry.l32WindowWidth = 200;
        entry.s16StepX = 80;
        ASSERT_EQ(0u, composition.Open());
        for (const Seen& seen :
             {Seen{50, 0, 50, 4, true}, {90, 0, 50, 4, true}, {130, 0, 20, 4, true}, kOnlyBanner, {50, 0, 40, 4, true}})
            EXPECT_EQ(seen, composition.Next()) << yuvType << " text " << textMode;
    }
}

// Also while the text leaves its window.
TEST(BannerLogo, KeepsTheColoursOfLetters) {
    const std::vector<u8> transparency(kLogo * 8 * 5 / 4);
    const u8 letters[] = {48, 52, 0};
    Composition composition;
    ImgBannerLogoEntry& entry = composition.Entry();
    entry.pu8Alpha = transparency.data();
    entry.u8Opaque = 0;
    entry.l32TextMode = 1, entry.l32LineHeight = 8, entry.pu8TextLayout = letters;
    entry.s16StepX = -48;
    ASSERT_EQ(0u, composition.Open());
    // Light means above 200, which neither the logo's own luma nor the backgrounds used here
    // reach. Each call also moves the text 48 columns to the left, so column 0 shows the first
    // letter, then the second, then its last 4 columns. The order of the calls matters: the second
    // letter was already drawn on 128 before it meets 160.
    const auto isLight = [&](u8 background) { return composition.Draw(background).At(0, 0, 0) > 200; };
    EXPECT_TRUE(isLight(128));   // the first letter; the second beside it is light too
    EXPECT_TRUE(isLight(160));   // the second
    EXPECT_FALSE(isLight(161));  // its rest
}

TEST(BannerLogo, ShowsALogoThatSetParamAddsOnlyOnceItIsApplied) {
    Composition composition;
    VidLogoStepItem item = {VID_ITEM_LOGO_STEP, 0, 1};
    ASSERT_EQ(0u, composition.Open());
    ImgBannerLogoEntry& added = composition.Param().atLogo[1] = composition.Entry();
    // Leaves a gap of 100 columns beside the first logo, so the pair spans 300 as soon as both are
    // shown.
    added.l32StartX = 2 * kLogo;
    added.ptItem = &item;
    composition.Param().l32LogoCount = 2;
    EXPECT_EQ(0u, composition.Set());
    EXPECT_EQ(kLogo, composition.Next().width);
    item.l32Apply = 1;
    EXPECT_EQ(0u, composition.Set());
    EXPECT_EQ(3 * kLogo, composition.Next().width);  // from the first one's left end

    // What is taken away is forgotten: the host may have released its pixels.
    item.l32Apply = 0;
    // Taking the second logo out and putting it back must not revive it, as its item no longer
    // says to apply.
    for (const s32 logos : {1, 2}) {
        composition.Param().l32LogoCount = logos;
        EXPECT_EQ(0u, composition.Set());
        EXPECT_EQ(kLogo, composition.Next().width);
    }
}

TEST(BannerLogo, SetParamAppliesWhatTheItemSays) {
    Composition composition;
    VidLogoStepItem item = {VID_ITEM_LOGO_STEP, 1, 0};
    composition.Entry().s16StepX = 4;
    ASSERT_EQ(0u, composition.Open());
    EXPECT_EQ(40, composition.After(11).left);
    EXPECT_EQ(0u, composition.Set());  // unchanged: the logo goes on
    EXPECT_EQ(44, composition.Next().left);
    composition.Entry().ptItem = &item;
    EXPECT_EQ(0u, composition.Set());
    // Disabling the sole logo takes the banner away too. Enabling it again starts at column 0, not
    // at 48 where it would have been.
    EXPECT_EQ(kNothing, composition.Next());
    item.l32Enable = 1;
    EXPECT_EQ(0u, composition.Set());
    EXPECT_EQ(0, composition.Next().left);

    // A refused record changes nothing, not even the banner in front of the one that is wrong.
    item.l32Apply = 0;
    composition.Param().tPicture.l32Height = 2 * kHeight;
    EXPECT_EQ(0xC140003Eu, composition.Set());
    item.l32Apply = 1;
    composition.Param().l32BannerCount = 2;
    composition.Param().atBanner[1] = {0, 0, 0, 0, 8, 8, 0, 0, 0, 0};
    EXPECT_EQ(0xC140002Fu, composition.Set());
    // Draw() sizes its picture from this record, so the height has to match what the handle still
    // holds. The logo goes on from 0 to 4, which shows that neither refusal restarted it.
    composition.Param().tPicture.l32Height = kHeight;
    EXPECT_EQ((Seen{4, 0, 100, 8, true}), composition.Next());
}

}  // namespace
}  // namespace orv::test
