// Runs every test in the plain and in the tracked mode of the memory manager, which must have nothing to report.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"
#include "support/error_names.h"

namespace orv {

using test::DecoderErrorName, test::EncoderErrorName;

class FrameTest : public testing::TestWithParam<const char*> {
 protected:
    void SetUp() override {
        setenv("ORV_VideoManage_MODE", GetParam(), 1);
        Script() = {};
        Record() = {};
        testing::internal::CaptureStdout();
    }

    void TearDown() override {
        EXPECT_EQ("", testing::internal::GetCapturedStdout());
        EXPECT_EQ(Record().opened, Record().closed);
        EXPECT_FALSE(Record().damaged);
    }
};

// A logo at the left edge of the first lines, a banner from column 32 and a resting moving logo from column 48, for
// pictures of 64x48.
inline VidOverlayPart MakeOverlays() {
    static const std::vector<uint8_t> logo(16 * 8 * 3 / 2, 7), resting(16 * 8 * 3 / 2, 9), alpha(16 * 8, 0);
    VidOverlayPart part = {};
    part.l32LogoOn = part.l32BannerOn = part.l32BannerLogoOn = 1;
    part.tLogo.pu8Logo = logo.data();
    part.tLogo.pu8Alpha = alpha.data();
    part.tLogo.l32Opaque = 255;
    part.tLogo.l32LogoWidth = 16;
    part.tLogo.l32LogoHeight = 8;
    part.tLogo.l32LogoYuvType = VID_YUV_420;
    part.tLogo.l32RefWidth = 64;
    part.tLogo.l32RefHeight = 48;
    part.tBanner = {16, 8, 0, 32, 64, 48, 255, 255, 255, 255};
    ImgBannerLogoEntry& entry = part.tBannerLogo.atLogo[0];
    entry.pu8Logo = resting.data();
    entry.pu8Alpha = alpha.data();
    entry.l32LogoWidth = entry.l32WindowWidth = 16;
    entry.l32LogoHeight = entry.l32WindowHeight = 8;
    entry.l32LogoYuvType = VID_YUV_420;
    entry.l32RefWidth = 64;
    entry.l32RefHeight = 48;
    entry.u8Opaque = 255;
    entry.l32Passes = -1;
    entry.l32WindowLeft = 48;
    part.tBannerLogo.l32LogoCount = 1;
    return part;
}

// Which of them can be seen: "LBM" all, "---" none.
inline std::string FindOverlays(const std::vector<uint8_t>& picture) {
    return {picture[0] == 7 ? 'L' : '-', picture[32] == FakeSample(0, 32, 0) ? '-' : 'B', picture[48] == 9 ? 'M' : '-'};
}

// Motion detection in a window of 32x32 pixels at the top left.
inline VidMotionPart MakeMotion(uint8_t* result) {
    static ImgMotionParam param;  // the frame needs it during the call only
    param = {};
    param.s16Sensitivity = 1;
    param.s16AreaCount = 1;
    param.atArea[0] = {0, 0, 32, 32};
    VidMotionPart part = {};
    part.l32Mode = 1;
    part.pu8Result = result;
    part.l32UserWord = 7;
    part.ptParam = &param;
    return part;
}

// A record that the host has no longer: reading it crashes.
inline ImgMotionParam* const kFreedAreas = reinterpret_cast<ImgMotionParam*>(4096);

// The frame tells the host in its own record which pictures it watches.
inline void ExpectWatchedFrames(const VidMotionPart& part, int32_t width, int32_t height) {
    const ImgMotionParam& told = *part.ptParam;
    EXPECT_EQ(width, told.l32Width);
    EXPECT_EQ(height, told.l32Height);
    EXPECT_EQ(uint32_t{VID_YUV_420}, told.u32YuvType);
    EXPECT_EQ(VID_IMAGE_FRAME, told.l32ImageType);
}

}  // namespace orv
