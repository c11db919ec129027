#include "h264enc/recorder.h"

namespace orv::h264enc {

VidEncParam Record(s32 width, s32 height, u32 flags, const void* items) {
    VidEncParam param = test::EncoderParam(VID_CODEC_H264, width, height, 0, kMaxQp);
    param.tCodec.l32ToolFlags = static_cast<s32>(flags);
    param.tCodec.ptExtension = items;
    return param;
}

void Recorder::ExpectDecodes() const {
    VidSwitchItem checkDigest = {VID_ITEM_DEC_DIGEST_CHECK, 1};
    VidDecParam record = {};
    record.tCodec = {VID_CODEC_H264, 0, AlignUp(param.tCodec.l32Width, 16), AlignUp(param.tCodec.l32Height, 16),
                     &checkDigest};
    test::CodecInstance decoder(H264_DEC, record);
    ASSERT_EQ(decoder.opened, 0u);
    Bytes samples(static_cast<size_t>(record.tCodec.l32MaxWidth * record.tCodec.l32MaxHeight * 3 / 2));
    size_t decoded = 0;
    for (size_t i = 0; decoded < pictures.size(); ++i) {
        VidDecInput input = {};
        input.u8Flush = i >= pictures.size();
        if (!input.u8Flush) {
            input.pu8Stream = pictures[i].data();
            input.l32Length = static_cast<s32>(pictures[i].size());
        }
        VidDecOutItem digest = {VID_ITEM_DEC_OUT_DIGEST, 0, {}, 0};
        VidDecOutput result = {};
        result.pu8Picture = samples.data();
        result.ptItems = &digest;
        const u32 answer = decoder.Process(input, result);
        if (!input.u8Flush && EndsWithDigest(pictures[i], param.tCodec.l32PacketMode)) {
            EXPECT_EQ(digest.l32Value, 1) << "picture " << i;
        }
        if (answer == VID_NO_PICTURE && !input.u8Flush) continue;
        ASSERT_EQ(answer, 0u) << "picture " << i;
        const Bytes& expected = reconstructions[decoded++];
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), samples.begin())) << "picture " << decoded - 1;
    }
}

}  // namespace orv::h264enc
