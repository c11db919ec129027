#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_deinterlace.h"
#include "imagelib/include/img_logo.h"
#include "imagelib/include/img_motionsurveil.h"
#include "imagelib/include/img_registry.h"
#include "imagelib/include/img_resizer.h"
#include "imagelib/include/img_temporalfilter.h"
#include "instance_memory.h"

namespace orv {
namespace {

constexpr s32 kSide = 16;

TEST(ImageRegistry, EveryModuleLivesThroughItsOperationsInTheBytesThatItAsksFor) {
    std::vector<u8> samples(kSide * kSide * 3 / 2, 100), copy(samples.size());
    const std::vector<u8> pixels(samples.size(), 7);
    const ImgPicture picture = {samples.data(), nullptr, nullptr, kSide, kSide / 2, 0};
    ImgPicture output = {copy.data(), nullptr, nullptr, kSide, kSide / 2, 0};
    u8 moved = 9;
    const ImgMotionInput watched = {samples.data(), &moved};

    ImgResizerParam resizer = {};
    resizer.l32SrcWidth = resizer.l32SrcHeight = resizer.l32DstWidth = resizer.l32DstHeight = kSide;
    resizer.l32SrcYuvType = resizer.l32DstYuvType = VID_YUV_420;
    resizer.l32SrcImageType = resizer.l32DstImageType = VID_IMAGE_FRAME;
    const VidOverlayPicture format = {kSide, kSide, VID_IMAGE_FRAME, 0, VID_YUV_420};
    ImgLogoParam logo = {{}, format};
    logo.tLogo.pu8Logo = logo.tLogo.pu8Alpha = pixels.data();
    logo.tLogo.l32LogoWidth = logo.tLogo.l32LogoHeight = logo.tLogo.l32RefWidth = logo.tLogo.l32RefHeight = kSide;
    logo.tLogo.l32LogoYuvType = VID_YUV_420;
    ImgBannerParam banner = {{4, 4, 0, 0, kSide, kSide, 0, 0, 0, 255}, format};
    ImgBannerLogoParam composition = {{}, {banner.tBanner}, format, 0, 1};
    ImgMotionParam motion = {kSide, kSide, VID_YUV_420, VID_IMAGE_FRAME, 0, 1, 0, {}};
    ImgTemporalFilterParam noise = {kSide, kSide, kSide, kSide / 2, 0};
    ImgDeinterlaceParam deinterlacer = {kSide, kSide, kSide, kSide / 2, 1, VID_IMAGE_FRM_I};
    const std::map<u32, void*> records = {{24, &resizer}, {8, &logo},   {9, &banner},       {10, &composition},
                                          {38, &motion},  {37, &noise}, {32, &deinterlacer}};

    ASSERT_EQ(records.size(), ImageRegistry().size());
    for (const ImgModuleDesc* module : ImageRegistry()) {
        SCOPED_TRACE(module->name);
        const ImgModuleOps& ops = *module->operations;
        void* const param = records.at(module->moduleId);
        s32 bytes = 0;
        ASSERT_EQ(0u, ops.GetMemSize(param, &bytes));
        const test::InstanceMemory memory(bytes, false);
        char text[100];
        EXPECT_EQ(0u, ops.AnalyzeErrorCode(ops.Open(nullptr, param, memory), sizeof text, text));
        EXPECT_EQ(0u, ops.GetVersion(text, sizeof text, &bytes));
        void* handle = nullptr;
        ASSERT_EQ(0u, ops.Open(&handle, param, memory));
        EXPECT_EQ(0u, ops.Process(handle, param == &motion ? static_cast<const void*>(&watched) : &picture, &output));
        EXPECT_EQ(0u, ops.GetStatus(handle, param));
        EXPECT_EQ(0u, ops.SetParam(handle, param));
        EXPECT_EQ(0u, ops.Debug(handle, "h=vid/enc/motionsurveil h=vid/enc/temfilter"));
        EXPECT_EQ(0u, ops.Close(handle));
    }
    EXPECT_EQ(100, copy[0]);
    EXPECT_EQ(0, samples[0]);  // under the black banner
    EXPECT_EQ(0, moved);
}

}  // namespace
}  // namespace orv
