#include <gtest/gtest.h>

#include <string>

#include "imagelib/include/img_crossfilter.h"
#include "imagelib/include/img_deblock.h"
#include "imagelib/include/img_deinterlace.h"
#include "imagelib/include/img_motionsurveil.h"
#include "imagelib/include/img_temporalfilter.h"

namespace orv {
namespace {

TEST(FilterTexts, EveryModuleNamesItsCodesAndItsVersion) {
    struct {
        u32 (*name)(u32 code, s32 length, char* buffer);
        u32 lastCode;
        const char* lastName;
        u32 (*version)(char* buffer, s32 length, s32* textLength);
        u32 tooShort;
        const char* text;
    } const modules[] = {
        {ImgTemporalFilterAnalyzeErrorCode, 0xC6400017, "ERR_IMG_TEMPORALFILTER_DEBUG_MODULE",
         ImgTemporalFilterGetVersion, 0xC6400012, "Version: imagelib_v300.temporalfilter.009, Compile time: "},
        {ImgCrossFilterAnalyzeErrorCode, 0xC3800012, "ERR_IMG_CROSS_FILTER_GET_DMA_HANDLE", ImgCrossFilterGetVersion,
         0xC380000E, "CrossFilter Version: imagelib_v300.crossfilter.001, Compile time: "},
        {ImgDeblockAnalyzeErrorCode, 0xC2400014, "ERR_IMG_DEBLOCK_GET_DMA_HANDLE", ImgDeblockGetVersion, 0xC2400010,
         "Deblock Version: imagelib_v300.deblock.003, Compile time: "},
        {ImgDeinterlaceAnalyzeErrorCode, 0xC7400017, "ERR_IMG_DEINTERLACE_SELF_GETMEMSIZE_PARAM_POINTER",
         ImgDeinterlaceGetVersion, 0xC7400010, "Deinterlace Version: imagelib_v300.deinterlace.009, Compile time: "},
        {ImgMotionSurveilAnalyzeErrorCode, 0xC1E0001E, "ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_HEIGHT_OVER_INIT",
         ImgMotionSurveilGetVersion, 0xC1E00013,
         "ImageMotionSurveil Version: imagelib_v300.motionsurveil.007, Compile time: "},
    };
    for (const auto& module : modules) {
        char buffer[100];
        s32 length = 0;
        EXPECT_EQ(0u, module.name(module.lastCode, sizeof(buffer), buffer));
        EXPECT_STREQ(module.lastName, buffer);
        EXPECT_EQ(VID_ERR_CODE_UNKNOWN, module.name(module.lastCode + 1, sizeof(buffer), buffer));
        EXPECT_EQ(module.tooShort, module.version(buffer, 99, &length));
        EXPECT_EQ(0u, module.version(buffer, 100, &length));
        EXPECT_EQ(0u, std::string(buffer).find(module.text)) << buffer;
    }
}

}  // namespace
}  // namespace orv
