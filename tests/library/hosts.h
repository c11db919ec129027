// A camera and a viewer, each with one instance behind the exported functions, whose records a test may change.
#pragma once

#include "orvconvert/encoder_record.h"
#include "support/decoder_host.h"
#include "support/error_names.h"
#include "support/scenes.h"

namespace orv::test {

inline constexpr const char* kEncodedEndings[] = {".264", ".265", ".m4v", ".263", ".m2v", ".jpg"};

inline VidPictureDesc Desc(u32 layout, Size size) {
    return {layout, VID_IMAGE_FRAME, size.width, size.height, size.width, size.width / 2};
}

// Fine pictures of this size, with a key picture every `keyInterval`.
inline Options FineOptions(const StreamFormat& format, Size size, s32 keyInterval = 10) {
    Options options;
    options.size = size;
    options.qp = format.encoder.maxQp == 51 ? 20 : 3;
    options.keyInterval = keyInterval;
    return options;
}

class Camera {
 public:
    Camera(const StreamFormat& format, const Options& options, Size input)
        : record(format, options, input, 25), stream_(std::make_unique_for_overwrite<u8[]>(record.StreamBytes())) {}
    ~Camera() { EXPECT_TRUE(!encoder_ || VideoUnitEncoderClose(encoder_) == 0); }

    u32 Open() { return VideoUnitEncoderOpen(&encoder_, record.Param()); }
    u32 SetParam(EncoderRecord& next) { return VideoUnitEncoderSetParam(encoder_, next.Param()); }

    // Empty for a picture that was dropped.
    Bytes Encode(Bytes picture, bool forceKey = false) {
        const VidEncInput input = {picture.data(), forceKey, 0};
        VidEncOutput output = {stream_.get(), 0, 0};
        EXPECT_EQ("", EncoderErrorName(VideoUnitEncoderProcess(encoder_, &input, &output)));
        type = output.l32PictureType;
        return Bytes(stream_.get(), stream_.get() + output.l32Bytes);
    }

    EncoderRecord record;
    s32 type = 0;  // of the last picture

 private:
    std::unique_ptr<u8[]> stream_;
    VideoUnitEncoder* encoder_ = nullptr;
};

class Viewer {
 public:
    // Shows pictures up to the largest size at the shown one.
    Viewer(const StreamFormat& format, Size largest, Size shown) {
        param.tCodec = {format.codecId, 0, largest.width, largest.height, nullptr};
        param.tOutput = Desc(VID_YUV_420, shown);
    }
    ~Viewer() { EXPECT_TRUE(!decoder_ || VideoUnitDecoderClose(decoder_) == 0); }

    u32 Open() { return VideoUnitDecoderOpen(&decoder_, &param); }
    u32 SetParam() { return VideoUnitDecoderSetParam(decoder_, &param); }

    // An empty unit asks for a picture that is held back.
    u32 Decode(const Bytes& unit, u32 userValue = 0) {
        const VidPictureDesc& shown = param.tOutput;
        Bytes picture(
            static_cast<size_t>(shown.l32Width * shown.l32Height * (shown.u32YuvType == VID_YUV_420 ? 3 : 4) / 2));
        VidDecInput input = {unit.data(), static_cast<s32>(unit.size()), 0, userValue, unit.empty(), 0, {}, 3};
        VidDecOutput output = {};
        output.pu8Picture = picture.data();
        const u32 answer = VideoUnitDecoderProcess(decoder_, &input, &output);
        if (answer == 0) pictures.push_back(std::move(picture));
        errors += answer > VID_NO_PICTURE;
        return answer;
    }

    void Flush() {
        for (s32 calls = 0; Decode({}) != VID_NO_PICTURE; ++calls)
            ASSERT_LT(calls, 100) << "the flush does not end";
    }

    VidDecParam param = {};
    std::vector<Bytes> pictures;
    s32 errors = 0;

 private:
    VideoUnitDecoder* decoder_ = nullptr;
};

inline Path SampleStream(const std::string& name) {
    return Path(ORV_STREAMS_DIR) / name;
}

}  // namespace orv::test
