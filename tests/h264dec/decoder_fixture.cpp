#include "decoder_fixture.h"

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
        if (hasSlice && (firstSlice || (type >= 6 && type <= 9) || type == 26)) {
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

namespace {

VidDecParam Param(s32 width, s32 height, const void* items) {
    static const VidDecThreadItem kTwoThreads = {VID_ITEM_DEC_THREADS, 1, 2};
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H264, 0, width, height, items ? items : &kTwoThreads};
    return param;
}

}  // namespace

H264Decoder::H264Decoder(s32 width, s32 height, const void* items)
    : codec_(H264_DEC, Param(width, height, items)), buffer_(static_cast<size_t>(width * height * 3 / 2)) {
    EXPECT_EQ(0u, codec_.opened);
}

u32 H264Decoder::Process() {
    output.pu8Picture = buffer_.data();
    const u32 result = codec_.Process(input, output);
    if (result == 0) {
        const ptrdiff_t size = ptrdiff_t{output.l32Width} * output.l32Height * 3 / 2;
        pictures.push_back({output.l32Width, output.l32Height, Bytes(buffer_.begin(), buffer_.begin() + size), output});
    }
    if (result > VID_NO_PICTURE) errors.push_back(result);
    return result;
}

u32 H264Decoder::Decode(const Bytes& accessUnit, u32 flags) {
    input.pu8Stream = accessUnit.data();
    input.l32Length = static_cast<s32>(accessUnit.size());
    input.u8Flush = 0;
    input.u32Flags = flags;
    return Process();
}

u32 H264Decoder::SetSize(s32 width, s32 height) {
    const VidDecParam param = Param(width, height, nullptr);
    return H264_DEC.operations->SetParam(codec_.handle, &param);
}

void H264Decoder::Flush() {
    input.u8Flush = 1;
    while (Process() != VID_NO_PICTURE) {
    }
    EXPECT_EQ(1, output.u8LastPicture);
}

}  // namespace orv
