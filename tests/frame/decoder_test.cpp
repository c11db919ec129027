#include <gtest/gtest.h>

#include <vector>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"

namespace orv {
namespace {

VidDecParam Param(uint32_t codec, int32_t width, int32_t height) {
    VidDecParam param = {};
    param.tCodec.u32CodecId = codec;
    param.tCodec.l32MaxWidth = width;
    param.tCodec.l32MaxHeight = height;
    param.tOutput = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};
    return param;
}

TEST(DecoderFrame, DeliversTheCodecsPictureInEveryMode) {
    static const VidDecModeParam kDirect = {VID_DECMODE_DIRECT, 0};
    const uint8_t stream[] = {0, 0, 1, 0x65};
    for (const VidDecModeParam* mode : {&kDirect, static_cast<const VidDecModeParam*>(nullptr)}) {
        fakeRecord = {};
        VidDecParam param = Param(VID_CODEC_H264, 64, 48);
        param.ptMode = mode;
        VideoUnitDecoder* decoder = nullptr;
        ASSERT_EQ(0u, VideoUnitDecoderOpen(&decoder, &param));
        std::vector<uint8_t> picture(64 * 48 * 3 / 2);
        VidDecInput input = {};
        input.pu8Stream = stream;
        input.l32Length = sizeof(stream);
        input.u32UserValue = 77;
        VidDecOutput output = {};
        output.pu8Picture = picture.data();
        EXPECT_EQ(0u, VideoUnitDecoderProcess(decoder, &input, &output));
        EXPECT_EQ(64, output.l32Width);
        EXPECT_EQ(48, output.l32Height);
        EXPECT_EQ(77u, output.u32UserValue);
        EXPECT_EQ(FakeSample(0, 63, 47), picture[64 * 48 - 1]);
        EXPECT_EQ(FakeSample(2, 0, 0), picture.back());
        EXPECT_EQ(0u, VideoUnitDecoderClose(decoder));
        EXPECT_EQ(1, fakeRecord.closed);
        EXPECT_FALSE(fakeRecord.damaged);
    }
}

}  // namespace
}  // namespace orv
