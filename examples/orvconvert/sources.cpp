#include "sources.h"

#include <orvcodec/orvcodec.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <utility>
#include <vector>

#include "formats.h"
#include "read_ahead.h"

namespace {

// .yuv: pictures one after another. .y4m: a line that tells size and rate, and a line before each picture.
class RawSource : public PictureSource {
 public:
    RawSource(const std::string& path, Size size) : file_(OpenFile(path, "rb")), size_(size) {
        if (Ending(path) == ".y4m") ReadHeader();
        if (!size_) Fail(".yuv files do not tell their size: use --size WxH");
        picture_.resize(Picture::Bytes(size_));
    }

    std::optional<Picture> Next() override {
        if (framed_ && ReadLine().substr(0, 5) != "FRAME") {
            if (std::feof(file_.get())) return std::nullopt;
            Fail("not a .y4m file any more: no FRAME line");
        }
        if (!last_.empty()) picture_.swap(last_);
        const size_t bytes = std::fread(picture_.data(), 1, picture_.size(), file_.get());
        if (bytes == 0 && !framed_) return std::nullopt;
        if (bytes != picture_.size()) Fail("the last picture is cut short");
        return Picture{picture_.data(), size_};
    }

    double Rate() const override { return rate_; }

    // From now on a picture stays valid while the next one is read.
    void KeepLastPicture() { last_.resize(picture_.size()); }

 private:
    void ReadHeader() {
        framed_ = true;
        std::istringstream header(ReadLine());
        std::string word;
        if (!(header >> word) || word != "YUV4MPEG2") Fail("not a .y4m file");
        while (header >> word) {
            const char* value = word.c_str() + 1;
            if (word[0] == 'W') size_.width = std::atoi(value);
            if (word[0] == 'H') size_.height = std::atoi(value);
            if (word[0] == 'C' && word != "C420" && word != "C420jpeg" && word != "C420mpeg2" && word != "C420paldv")
                Fail("only 4:2:0 pictures of 8 bits are read, not " + word.substr(1));
            if (word[0] == 'F') {
                const char* colon = std::strchr(value, ':');
                const double divisor = colon ? std::atof(colon + 1) : 1;
                if (divisor > 0) rate_ = std::atof(value) / divisor;
            }
        }
        if (size_.width < 2 || size_.height < 2 || size_.width > 32767 || size_.height > 32767)
            Fail("no usable size in the .y4m header");
    }

    std::string ReadLine() {
        std::string line;
        for (int c; (c = std::getc(file_.get())) != EOF && c != '\n' && line.size() < 1000;)
            line += static_cast<char>(c);
        return line;
    }

    File file_;
    Size size_;
    double rate_ = 0;
    bool framed_ = false;
    std::vector<uint8_t> picture_, last_;
};

std::string ErrorName(uint32_t code) {
    char name[200];
    if (VideoUnitDecoderAnalyzeErrorCode(nullptr, code, sizeof name, name) == 0) return name;
    std::snprintf(name, sizeof name, "error 0x%08X", code);
    return name;
}

class DecodedSource : public PictureSource {
 public:
    DecodedSource(const StreamFormat& format, const Options& options)
        : format_(format),
          file_(options.input),
          units_({file_.begin(), file_.end()}, format.syntax()),
          output_(options.size) {
        VidDecParam param = {};
        param.tCodec.u32CodecId = format.codecId;
        param.tCodec.l32MaxWidth = options.maxSize.width;
        param.tCodec.l32MaxHeight = options.maxSize.height;
        if (options.threads && format.decodesInParallel) param.tCodec.ptExtension = &threads_;
        threads_ = {VID_ITEM_DEC_THREADS, 1, options.threads};
        if (output_)
            param.tOutput = {VID_YUV_420,    VID_IMAGE_FRAME, output_.width,
                             output_.height, output_.width,   output_.width / 2};
        else
            param.ptMode = &mode_;
        if (const uint32_t error = VideoUnitDecoderOpen(&decoder_, &param))
            Fail("the decoder does not open: " + ErrorName(error));
        // Decoders work in whole macroblocks, and 800x600 is held as 800x608.
        const Size room = output_ ? output_ : Size{options.maxSize.width + 16, options.maxSize.height + 16};
        picture_.resize(Picture::Bytes(room));
    }

    ~DecodedSource() override { VideoUnitDecoderClose(decoder_); }

    std::optional<Picture> Next() override { return format_.codecId == VID_CODEC_MPEG2 ? NextShown() : NextDecoded(); }

    void Finish() override {
        if (errors_)
            Fail(std::to_string(errors_) + " of the stream's pieces did not decode; the first: " + firstError_ +
                 (hasDecoded_ ? "" : ". Pictures larger than 1920x1088 need --max-size"));
    }

 private:
    std::optional<Picture> NextDecoded() {
        // Only pictures that were in flight can fail at the flush: a decoder that fails more often will not stop.
        constexpr int kMostFailedFlushes = 32;
        while (!drained_) {
            VidDecInput input = {};
            const ByteSpan unit = units_.Next();
            input.pu8Stream = unit.data();
            input.l32Length = static_cast<int32_t>(unit.size());
            input.u8Flush = unit.empty();
            input.u32Flags = format_.decoderFlags;
            VidDecOutput output = {};
            output.pu8Picture = picture_.data();
            const uint32_t result = VideoUnitDecoderProcess(decoder_, &input, &output);
            pictureType_ = output.l32PictureType;
            hasDecoded_ |= output.l32Width > 0;
            if (result == 0 && output_) return Picture{picture_.data(), output_};
            if (result != 0 && result != VID_NO_PICTURE && errors_++ == 0) firstError_ = ErrorName(result);
            // A damaged MPEG-2 picture comes out beside its error.
            if (output.l32Width > 0) return Complete({output.l32Width, output.l32Height});
            drained_ = input.u8Flush && (result == VID_NO_PICTURE || ++failedFlushes_ == kMostFailedFlushes);
        }
        return std::nullopt;
    }

    // MPEG-2 pictures come in decoding order: one that is no B picture is shown when the next such one has come.
    std::optional<Picture> NextShown() {
        while (const std::optional<Picture> decoded = NextDecoded()) {
            if (pictureType_ == VID_PICTURE_MPEG2_B) return decoded;
            held_.resize(picture_.size());
            held_.swap(picture_);
            if (const std::optional<Picture> shown = std::exchange(heldPicture_, decoded)) return shown;
        }
        return std::exchange(heldPicture_, std::nullopt);
    }

    // The decoder rounds the chroma planes of odd sizes down, files round them up: the last samples are repeated.
    Picture Complete(Size size) {
        if (size.width % 2 == 0 && size.height % 2 == 0) return {picture_.data(), size};
        completed_.assign(Picture::Bytes(size), 128);
        const size_t luma = static_cast<size_t>(size.width) * size.height;
        std::copy_n(picture_.begin(), luma, completed_.begin());
        const Size to = Picture::ChromaSize(size), from = {size.width / 2, size.height / 2};
        uint8_t* sample = completed_.data() + luma;
        for (const uint8_t* plane : {&picture_[luma], &picture_[luma * 5 / 4]})
            for (int y = 0; y < to.height; ++y)
                for (int x = 0; x < to.width; ++x, ++sample)
                    if (from.width && from.height)
                        *sample = plane[std::min(y, from.height - 1) * from.width + std::min(x, from.width - 1)];
        return {completed_.data(), size};
    }

    const StreamFormat& format_;
    MappedFile file_;
    AccessUnits units_;
    Size output_;
    VidDecThreadItem threads_ = {};
    VidDecModeParam mode_ = {VID_DECMODE_DIRECT, 0};
    VideoUnitDecoder* decoder_ = nullptr;
    std::vector<uint8_t> picture_, completed_, held_;
    std::optional<Picture> heldPicture_;
    int32_t pictureType_ = 0;
    int failedFlushes_ = 0;
    bool drained_ = false, hasDecoded_ = false;
    long errors_ = 0;
    std::string firstError_;
};

}  // namespace

std::unique_ptr<PictureSource> OpenSource(const Options& options) {
    const std::string ending = Ending(options.input);
    if (ending == ".y4m" && options.size && !FindFormat(Ending(options.output)))
        Fail("pictures are scaled when they are decoded or encoded, not from one raw file to another");
    if (ending == ".yuv" || ending == ".y4m") {
        auto source = std::make_unique<RawSource>(options.input, options.size);
        // A pipe could hold the reader when no more pictures are wanted.
        if (options.threads < 2 || !std::filesystem::is_regular_file(options.input)) return source;
        source->KeepLastPicture();
        return ReadAhead(std::move(source));
    }
    if (const StreamFormat* format = FindFormat(ending)) return std::make_unique<DecodedSource>(*format, options);
    Fail("no format has the ending '" + ending + "'; see --help");
}
