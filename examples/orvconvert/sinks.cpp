#include "sinks.h"

#include <orvcodec/orvcodec.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/md5/md5.h"
#include "formats.h"

namespace {

class NullSink : public PictureSink {
 public:
    void Put(const Picture&) override {}
};

class SumSink : public PictureSink {
 public:
    void Put(const Picture& picture) override {
        for (const uint8_t byte : orv::Md5::Of(picture.data, picture.Bytes()))
            std::printf("%02x", byte);
        std::printf("\n");
    }
};

class RawSink : public PictureSink {
 public:
    RawSink(const std::string& path, double rate) : file_(path), framed_(Ending(path) == ".y4m"), rate_(rate) {}

    void Put(const Picture& picture) override {
        if (!size_) {
            size_ = picture.size;
            if (framed_)
                file_.Write("YUV4MPEG2 W" + std::to_string(size_.width) + " H" + std::to_string(size_.height) + " F" +
                            std::to_string(std::lround(rate_ * 1000)) + ":1000 Ip C420jpeg\n");
        }
        if (framed_ && size_ != picture.size)
            Fail("the pictures change their size, which a .y4m file cannot tell; use --size");
        if (framed_) file_.Write("FRAME\n");
        file_.Write(picture.data, picture.Bytes());
    }

    void Finish() override { file_.Finish(); }

 private:
    OutputFile file_;
    bool framed_;
    double rate_;
    Size size_;
};

std::string ErrorName(uint32_t code) {
    char name[200];
    if (VideoUnitEncoderAnalyzeErrorCode(nullptr, code, sizeof name, name) == 0) return name;
    std::snprintf(name, sizeof name, "error 0x%08X", code);
    return name;
}

class EncodedSink : public PictureSink {
 public:
    EncodedSink(const StreamFormat& format, const Options& options, double rate)
        : format_(format), options_(options), rate_(rate), file_(options.output) {}
    ~EncodedSink() override { Close(); }

    void Put(const Picture& picture) override {
        if (picture.size != input_) Open(picture.size);
        VidEncInput input = {picture.data, 0, 0};
        VidEncOutput output = {stream_.data(), 0, 0};
        if (const uint32_t error = VideoUnitEncoderProcess(encoder_, &input, &output))
            Fail("encoding failed: " + ErrorName(error));
        file_.Write(stream_.data(), static_cast<size_t>(output.l32Bytes));
    }

    void Finish() override { file_.Finish(); }

 private:
    void Close() {
        if (encoder_) VideoUnitEncoderClose(encoder_);
        encoder_ = nullptr;
    }

    void Open(Size input) {
        Close();
        input_ = input;
        const Size size = options_.size ? options_.size : input;
        VidEncParam param = {};
        param.tCodec.u32CodecId = format_.codecId;
        param.tCodec.l32Width = size.width;
        param.tCodec.l32Height = size.height;
        param.tCodec.l32FrameRate = param.tCodec.l32FrameRateMin = param.tCodec.l32CaptureRate =
            std::max(1, static_cast<int>(std::lround(rate_)));
        param.tCodec.l32ToolFlags = options_.quality;
        param.tInput = {VID_YUV_420, VID_IMAGE_FRAME, input.width, input.height, input.width, input.width / 2};
        param.tPicture = {VID_YUV_420, VID_IMAGE_FRAME, size.width, size.height, size.width, size.width / 2};
        if (const uint32_t error = VideoUnitEncoderOpen(&encoder_, &param))
            Fail("the encoder does not open: " + ErrorName(error));
        stream_.resize(static_cast<size_t>(VID_JPEG_MAX_BYTES(size.width, size.height)));
    }

    const StreamFormat& format_;
    const Options& options_;
    double rate_;
    OutputFile file_;
    Size input_;
    VideoUnitEncoder* encoder_ = nullptr;
    std::vector<uint8_t> stream_;
};

bool HasEncoder(const StreamFormat& format) {
    char version[200];
    int32_t length = 0;
    return VideoUnitEncoderGetVersion(version, sizeof version, &length, format.codecId) == 0;
}

}  // namespace

std::unique_ptr<PictureSink> OpenSink(const Options& options, double rate) {
    if (options.sums) return std::make_unique<SumSink>();
    if (options.null) return std::make_unique<NullSink>();
    const std::string ending = Ending(options.output);
    if (ending == ".yuv" || ending == ".y4m") return std::make_unique<RawSink>(options.output, rate);
    if (const StreamFormat* format = FindFormat(ending)) {
        if (!HasEncoder(*format)) Fail(ending + " files can be read, but not written");
        return std::make_unique<EncodedSink>(*format, options, rate);
    }
    Fail("no format has the ending '" + ending + "'; see --help");
}
