/*
 * Feeds access units to the decoder and sorts the results: a picture is copied out of the shared
 * buffer, which the next call may overwrite, and an error code is noted. VID_NO_PICTURE leaves no
 * record. Decode hands over new input, while Flush repeats the call with the flush flag until no
 * picture comes.
 */
#include "decoder_fixture.h"

#include "support/decoder_host.h"

namespace orv {

std::vector<Bytes> SplitAccessUnits(const Bytes& stream) {
    return test::CutStream(*FindFormat(".264"), stream);
}

namespace {

VidDecParam Param(s32 width, s32 height, const void* items) {
    // Static, because the returned parameters only point to it.
    static VidDecThreadItem twoThreads = {VID_ITEM_DEC_THREADS, 1, 2};
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H264, 0, width, height, items ? const_cast<void*>(items) : &twoThreads};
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
    // An error code is above VID_NO_PICTURE, whereas a picture is noted by its first sample.
    if (result != VID_NO_PICTURE) answers.push_back(result == 0 ? buffer_[0] : result);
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
    // The decoder has to mark the end of the flush in its output too.
    EXPECT_EQ(1, output.u8LastPicture);
}

}  // namespace orv
