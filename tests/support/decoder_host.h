// A host of a decoder in direct mode, through the exported functions, whose buffers have not a byte to spare.
#pragma once

#include <gtest/gtest.h>

#include "orvcodec/orvcodec.h"
#include "orvconvert/formats.h"
#include "runtime/include/dec_workers.h"
#include "support/error_names.h"
#include "support/stream_files.h"

namespace orv::test {

inline std::vector<Bytes> CutStream(const StreamFormat& format, const Bytes& stream) {
    std::vector<Bytes> units;
    AccessUnits pieces(stream, format.syntax());
    for (ByteSpan unit; !(unit = pieces.Next()).empty();)
        units.emplace_back(unit.begin(), unit.end());
    return units;
}

struct HostPicture {
    s32 width, height;
    s32 type;
    Bytes samples;  // planar 4:2:0
    bool operator==(const HostPicture&) const = default;
};

class DecoderHost {
 public:
    // With 0 workers even large pictures are decoded in the calling thread, with 2 to 7 even small ones are not.
    // One host at a time.
    DecoderHost(const StreamFormat& format, s32 maxWidth, s32 maxHeight, s32 workers = 0)
        : flags_(format.decoderFlags),
          threads_{VID_ITEM_DEC_THREADS, 1, workers},
          buffer_(BufferFor(maxWidth, maxHeight)) {
        DecSetWorkerRule(workers ? DecWorkerRule::kAlways : DecWorkerRule::kNever);
        if (workers) list_[items_.l32Count++] = reinterpret_cast<VidParamItem*>(&threads_);
        if (format.codecId == VID_CODEC_SVAC || format.codecId == VID_CODEC_H264)
            list_[items_.l32Count++] = reinterpret_cast<VidParamItem*>(&map_);
        param_.tCodec = {format.codecId, 0, maxWidth, maxHeight, &items_};
        param_.ptMode = &mode_;
        EXPECT_EQ(0u, VideoUnitDecoderOpen(&decoder_, &param_));
    }
    ~DecoderHost() {
        EXPECT_EQ(0u, VideoUnitDecoderClose(decoder_));
        DecSetWorkerRule(DecWorkerRule::kBySize);
    }
    DecoderHost(const DecoderHost&) = delete;
    DecoderHost& operator=(const DecoderHost&) = delete;

    // Through SetParam; the buffer follows.
    void SetLargestPicture(s32 width, s32 height) {
        param_.tCodec.l32MaxWidth = width;
        param_.tCodec.l32MaxHeight = height;
        EXPECT_EQ(0u, VideoUnitDecoderSetParam(decoder_, &param_));
        buffer_ = BufferFor(width, height);
    }

    u32 Decode(const Bytes& unit, u32 flags = 0) {
        return Process({unit.data(), static_cast<s32>(unit.size()), 0, 0, 0, 0, {}, flags_ | flags});
    }

    void Decode(const std::vector<Bytes>& units) {
        for (const Bytes& unit : units)
            Decode(unit);
    }

    u32 FlushOnce() { return Process({nullptr, 0, 0, 0, 1, 0, {}, flags_}); }

    // Until nothing is left.
    void Flush() {
        constexpr s32 kMostCalls = 100;
        for (s32 calls = 0; FlushOnce() != VID_NO_PICTURE; ++calls)
            ASSERT_LT(calls, kMostCalls) << "the flush does not end";
    }

    std::vector<HostPicture> pictures;
    std::vector<s32> validAreas;      // of the pictures, in per cent
    std::vector<std::string> errors;  // by name

 private:
    static Bytes BufferFor(s32 width, s32 height) {
        return Bytes(static_cast<size_t>(AlignUp(width, 16) * AlignUp(height, 16) * 3 / 2));
    }

    u32 Process(VidDecInput input) {
        VidDecOutItem valid = {VID_ITEM_DEC_OUT_VALID_AREA, 0, {}, 0};
        VidDecOutput output = {};
        output.pu8Picture = buffer_.data();
        output.ptItems = &valid;
        const u32 answer = VideoUnitDecoderProcess(decoder_, &input, &output);
        // Some decoders mend a damaged picture, and answer both.
        if (answer == 0 || output.l32Width > 0) {
            const s64 bytes = s64{output.l32Width} * output.l32Height * 3 / 2;
            EXPECT_GT(bytes, 0);
            EXPECT_LE(bytes, std::ssize(buffer_));
            const u8* end = buffer_.data() + Clip3<s64>(0, std::ssize(buffer_), bytes);
            pictures.push_back(
                {output.l32Width, output.l32Height, output.l32PictureType, Bytes(&*buffer_.cbegin(), end)});
            validAreas.push_back(valid.l32ValidArea);
        }
        if (answer != 0 && answer != VID_NO_PICTURE) errors.push_back(DecoderErrorName(answer));
        return answer;
    }

    u32 flags_;
    VidDecThreadItem threads_;
    VidSwitchItem map_ = {VID_ITEM_DEC_VALID_MAP, 1};
    VidParamItem* list_[2] = {};
    VidParamList items_ = {VID_PARAM_LIST_MAGIC, 0, list_};
    VidDecModeParam mode_ = {VID_DECMODE_DIRECT, 0};
    VidDecParam param_ = {};
    VideoUnitDecoder* decoder_ = nullptr;
    Bytes buffer_;
};

inline std::vector<std::string> SumsOf(const std::vector<HostPicture>& pictures) {
    std::vector<std::string> sums;
    for (const HostPicture& picture : pictures)
        sums.push_back(SumOf(picture.samples));
    return sums;
}

}  // namespace orv::test
