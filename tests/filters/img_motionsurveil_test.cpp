/*
 * Checks motion detection in a rectangle of the picture, from whole pictures down to the kernels
 * that count changed pixels. Detector wraps an instance and its memory; each call hands over one
 * luma plane and returns the verdict against what the instance remembers. The order of calls is
 * therefore part of each test: the first picture merely sets the comparison. Scene draws the
 * pictures in the line order that the parameters name.
 */
#include "imagelib/include/img_motionsurveil.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "imagelib/include/img_motionsurveil_kernels.h"
#include "instance_memory.h"

namespace orv {
namespace {

constexpr ImgMotionArea kArea = {20, 40, 60, 50};  // top, left, width, height

ImgMotionParam Param(s32 width, s32 height, s32 imageType = VID_IMAGE_FRAME) {
    ImgMotionParam param = {width, height, VID_YUV_420, imageType, 0, 3, 1, {}};
    param.atArea[0] = kArea;
    return param;
}

// Opened in exactly the memory that GetMemSize answers.
struct Detector {
    explicit Detector(const ImgMotionParam& param, bool tracked = true) : memory(Bytes(param), tracked) {
        EXPECT_EQ(0u, ImgMotionSurveilOpen(&handle, &param, memory));
    }
    // Closes the instance before the memory member is destroyed.
    ~Detector() { EXPECT_EQ(0u, ImgMotionSurveilClose(handle)); }

    static s32 Bytes(const ImgMotionParam& param) {
        s32 bytes = 0;
        EXPECT_EQ(0u, ImgMotionSurveilGetMemSize(&param, &bytes));
        return bytes;
    }
    s32 operator()(const std::vector<u8>& luma) {
        // The start value 9 is no valid verdict, so a call that leaves the result unwritten fails
        // whether 0 or 1 is expected.
        u8 result = 9;
        const ImgMotionInput input = {luma.data(), &result};
        EXPECT_EQ(0u, ImgMotionSurveilProcess(handle, &input));
        return result;
    }

    test::InstanceMemory memory;
    ImgMotionSurveilHandle* handle = nullptr;
};

// A square on grey, in the line order of the image type.
std::vector<u8> Scene(const ImgMotionParam& param, s32 left, s32 top, s32 size, s32 level) {
    std::vector<u8> luma(static_cast<size_t>(param.l32Width * param.l32Height), 80);
    for (s32 y = top; y < top + size; ++y) {
        const s32 line = param.l32ImageType == VID_IMAGE_FIELD ? y % 2 * param.l32Height / 2 + y / 2 : y;
        std::fill_n(&luma[static_cast<size_t>(line * param.l32Width + left)], size, static_cast<u8>(level));
    }
    return luma;
}

TEST(MotionDetection, SeesMotionInItsAreaOnly) {
    for (const s32 type : {VID_IMAGE_FRAME, VID_IMAGE_FIELD, VID_IMAGE_FRM_I})
        for (const auto& [width, height] : {std::pair{352, 288}, {720, 576}, {640, 480}}) {
            SCOPED_TRACE(testing::Message() << width << "x" << height << " type " << type);
            const ImgMotionParam param = Param(width, height, type);
            {
                Detector inside(param);
                EXPECT_EQ(0, inside(Scene(param, 60, 30, 16, 200)));  // nothing to compare with yet
                EXPECT_EQ(0, inside(Scene(param, 60, 30, 16, 200)));
                // Moving the square down by 10 changes rows 30 to 39 and 46 to 55, all within the
                // area's rows 20 to 69.
                EXPECT_EQ(1, inside(Scene(param, 60, 40, 16, 200)));
                EXPECT_EQ(1, inside(Scene(param, 60, 40, 16, 200)));  // a change is remembered for a picture
                EXPECT_EQ(0, inside(Scene(param, 60, 40, 16, 200)));
                EXPECT_EQ(0, inside(Scene(param, 60, 40, 16, 210)));  // below the threshold
            }
            Detector outside(param);
            // The area ends before column 100, so these squares move beside it. They start 4
            // columns away, which would reveal an area that is taken too wide.
            for (s32 x = 104; x < 200; x += 10)
                EXPECT_EQ(0, outside(Scene(param, x, 30, 16, 200)));
        }
}

TEST(MotionDetection, ThresholdsAreExact) {
    const ImgMotionParam param = Param(640, 480);
    const std::vector<u8> grey = Scene(param, 0, 0, 0, 0);
    const auto sees = [&](const char* thresholds, s32 step) {
        // Each call uses a new instance, so neither thresholds nor remembered pictures carry over.
        // The grey picture has to come first to give the square something to differ from.
        Detector detector(param);
        EXPECT_EQ(0u, ImgMotionSurveilDebug(detector.handle, thresholds));
        detector(grey);
        return detector(Scene(param, 60, 30, 8, 80 + step));
    };
    // Of the 64 pixels of the square the vote keeps 52.
    EXPECT_EQ(0, sees("h=vid/enc/motionsurveil pixelth=9 areath=51", 9));
    // Both limits must be exceeded: a step of 9 does not pass pixelth=9 but 10 does, and 52 pixels
    // pass areath=51 but not areath=52.
    EXPECT_EQ(1, sees("h=vid/enc/motionsurveil pixelth=9 areath=51", 10));
    EXPECT_EQ(0, sees("h=vid/enc/motionsurveil pixelth=9 areath=52", 10));
    EXPECT_EQ(0, sees("h=vid/enc/motionsurveil pixelth=52 areath=", 90));
}

TEST(MotionDetection, StartsAnewOnlyWhenParametersChange) {
    ImgMotionParam param = Param(104, 96);
    Detector detector(param);
    const std::vector<u8> grey = Scene(param, 0, 0, 0, 0), square = Scene(param, 42, 22, 20, 200);
    const auto set = [&] { return ImgMotionSurveilSetParam(detector.handle, &param); };
    detector(grey);
    // Setting the same parameters again must keep the remembered picture, or the next call would
    // have nothing to compare with and answer 0.
    ASSERT_EQ(0u, set());
    EXPECT_EQ(1, detector(square));
    param.l32FineTune = 5;
    ASSERT_EQ(0u, set());
    // Grey differs strongly from the square before it, yet the answer is 0: the changed parameter
    // made this the first picture again.
    EXPECT_EQ(0, detector(grey));
    EXPECT_EQ(1, detector(square));

    param.l32Width = 112;
    EXPECT_EQ(0xC1E0001E, set());
    // The area starts at row 90 and is 7 high, so it ends at 97 in a picture of 96 rows. With
    // height 6 it just fits, and the next check, that of the sensitivity, gets its turn.
    param = {104, 96, VID_YUV_420, VID_IMAGE_FRAME, 0, 1, 1, {{90, 0, 8, 7}}};
    EXPECT_EQ(0xC1E00008, set());
    param.atArea[0].s16Height = 6;
    param.s16Sensitivity = 6;
    EXPECT_EQ(0xC1E00009, set());
    ImgMotionParam status;
    EXPECT_EQ(0u, ImgMotionSurveilGetStatus(detector.handle, &status));
    // The value set before the refusals is still in force.
    EXPECT_EQ(5, status.l32FineTune);
    EXPECT_EQ(305420, Detector::Bytes(Param(352, 288)));
}

TEST(MotionDetection, CountsAndMasksChangedPixels) {
    constexpr s32 kWidth = 16, kHeight = 8;
    std::vector<u8> current(kWidth * kHeight, 50), reference = current, blocks(2), masks(kWidth / 8 * kHeight);
    // The differences are 11, 11 and 10 against a threshold of 10, so the third pixel does not
    // count. All three lie in the right one of the two 8x8 blocks.
    current[3 * kWidth + 8] = 61;
    current[3 * kWidth + 14] = 39;
    current[3 * kWidth + 15] = 60;
    const std::vector<u8> before = reference;
    ImgMotionSurveilBlockCount_c({current.data(), reference.data(), kWidth, kHeight, true}, 10, blocks.data());
    EXPECT_EQ((std::vector<u8>{0, 2}), blocks);
    EXPECT_EQ(current, reference);
    // The first call has overwritten the reference with the current picture; without this the
    // second would find no change.
    reference = before;
    ImgMotionSurveilChangeMask_c({current.data(), reference.data(), kWidth, kHeight, false}, 10, masks.data());
    // Row 3 takes bytes 6 and 7, as 16 pixels need two. The leftmost pixel is the highest bit, so
    // column 8 sets 0x80 and column 14 sets 0x02.
    EXPECT_EQ(0x82, masks[7]);
    EXPECT_EQ(current, reference);
}

}  // namespace
}  // namespace orv
