#include "decoder_fixture.h"

#include <gtest/gtest.h>

#include <cstring>

namespace orv {

std::vector<Bytes> SplitAccessUnits(const Bytes& stream) {
    std::vector<Bytes> units;
    bool hasSlice = false;
    size_t start = 0;
    for (size_t i = 0; i + 4 < stream.size(); ++i) {
        if (stream[i] != 0 || stream[i + 1] != 0 || stream[i + 2] != 1) continue;
        const int type = stream[i + 3] & 31;
        const bool isSlice = type == 1 || type == 5;
        const bool firstSlice = isSlice && (stream[i + 4] & 0x80);  // first_mb_in_slice 0
        if (hasSlice && (firstSlice || (type >= 6 && type <= 9))) {
            const size_t end = i > 0 && stream[i - 1] == 0 ? i - 1 : i;
            units.emplace_back(stream.begin() + static_cast<ptrdiff_t>(start),
                               stream.begin() + static_cast<ptrdiff_t>(end));
            start = end;
            hasSlice = false;
        }
        hasSlice |= isSlice;
        i += 2;
    }
    units.emplace_back(stream.begin() + static_cast<ptrdiff_t>(start), stream.end());
    return units;
}

H264Decoder::H264Decoder(const Options& options)
    : buffer_(static_cast<size_t>(options.width * options.height * 3 / 2)) {
    const VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, options.threads};
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H264, 0, options.width, options.height, options.items ? options.items : &threads};
    VideoManagerConfig config = {};
    EXPECT_EQ(0u, H264_DEC.operations->GetMemSize(&param, &config.l32ArenaBytes));
    EXPECT_EQ(0, VideoManagerOpen(&manager_, &config));
    EXPECT_EQ(0u, H264_DEC.operations->Open(&handle_, &param, manager_));
}

H264Decoder::~H264Decoder() {
    EXPECT_EQ(0u, H264_DEC.operations->Close(handle_));
    EXPECT_EQ(0, VideoManagerClose(manager_));
}

u32 H264Decoder::Process() {
    output.pu8Picture = buffer_.data();
    const u32 result = H264_DEC.operations->Process(handle_, &input, &output);
    if (result == 0) {
        const auto size = static_cast<ptrdiff_t>(output.l32Width) * output.l32Height * 3 / 2;
        pictures.push_back({output.l32Width, output.l32Height, Bytes(buffer_.begin(), buffer_.begin() + size), output});
    }
    return result;
}

u32 H264Decoder::Decode(const Bytes& accessUnit, u32 flags) {
    input.pu8Stream = accessUnit.data();
    input.l32Length = static_cast<s32>(accessUnit.size());
    input.u8Flush = 0;
    input.u32Flags = flags;
    return Process();
}

void H264Decoder::Flush() {
    input.u8Flush = 1;
    while (Process() == 0) {
    }
    EXPECT_EQ(1, output.u8LastPicture);
}

std::string PictureSum(const DecodedPicture& picture) {
    std::string text;
    for (const u8 byte : Md5::Of(picture.samples.data(), picture.samples.size()))
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

}  // namespace orv
