#include "sinks.h"

#include <orvcodec/orvcodec.h>

#include <cmath>

#include "common/md5/md5.h"
#include "encoder_record.h"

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

    void Finish() override {
        if (std::fflush(stdout) != 0 || std::ferror(stdout)) Fail("the sums could not be written");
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
        // An encoder that refuses a picture as too large takes a coarser quantiser the next time.
        constexpr int kTries = 16;
        uint32_t error = Encode(picture);
        for (int tries = 1; error && tries < kTries; ++tries)
            error = Encode(picture);
        if (error) Fail("encoding failed: " + ErrorName(error));
    }

    void Finish() override { file_.Finish(); }

 private:
    uint32_t Encode(const Picture& picture) {
        const VidEncInput input = {picture.data, 0, 0};
        VidEncOutput output = {stream_.get(), 0, 0};
        const uint32_t error = VideoUnitEncoderProcess(encoder_, &input, &output);
        if (!error) file_.Write(stream_.get(), static_cast<size_t>(output.l32Bytes));
        return error;
    }

    void Close() {
        if (encoder_) VideoUnitEncoderClose(encoder_);
        encoder_ = nullptr;
    }

    void Open(Size input) {
        Close();
        if ((input.width | input.height) & 1) Fail("only pictures whose width and height are even can be encoded");
        input_ = input;
        EncoderRecord record(format_, options_, input, rate_);
        if (const uint32_t error = VideoUnitEncoderOpen(&encoder_, record.Param()))
            Fail("the encoder does not open: " + ErrorName(error));
        stream_ = std::make_unique_for_overwrite<uint8_t[]>(record.StreamBytes());
    }

    const StreamFormat& format_;
    const Options& options_;
    double rate_;
    OutputFile file_;
    Size input_;
    VideoUnitEncoder* encoder_ = nullptr;
    std::unique_ptr<uint8_t[]> stream_;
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
