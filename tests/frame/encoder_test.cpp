#include <gtest/gtest.h>

#include <vector>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"

namespace orv {
namespace {

VidEncParam Param(uint32_t codec, int32_t width, int32_t height) {
    VidEncParam param = {};
    param.tCodec.u32CodecId = codec;
    param.tCodec.l32Width = width;
    param.tCodec.l32Height = height;
    param.tInput = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};
    param.tPicture = param.tInput;
    return param;
}

TEST(EncoderFrame, GivesTheCodecThePictureOfEveryMode) {
    static const VidEncPreProcParam kDirect = {VID_PREPROC_DIRECT, 0, 0, 0};
    std::vector<uint8_t> picture(64 * 48 * 3 / 2);
    for (size_t i = 0; i < picture.size(); ++i)
        picture[i] = static_cast<uint8_t>(i * 7);
    for (const VidEncPreProcParam* preProc : {&kDirect, static_cast<const VidEncPreProcParam*>(nullptr)}) {
        fakeRecord = {};
        VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
        param.ptPreProc = preProc;
        VideoUnitEncoder* encoder = nullptr;
        ASSERT_EQ(0u, VideoUnitEncoderOpen(&encoder, &param));
        const VidEncInput input = {picture.data(), 1, 0};
        std::vector<uint8_t> stream(100);
        VidEncOutput output = {stream.data(), 0, 0};
        EXPECT_EQ(0u, VideoUnitEncoderProcess(encoder, &input, &output));
        EXPECT_EQ(picture, fakeRecord.picture);
        EXPECT_EQ(1, fakeRecord.forceKey);
        EXPECT_EQ(0u, VideoUnitEncoderClose(encoder));
        EXPECT_EQ(1, fakeRecord.closed);
        EXPECT_FALSE(fakeRecord.damaged);
    }
}

}  // namespace
}  // namespace orv
