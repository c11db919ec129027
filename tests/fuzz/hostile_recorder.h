// A host that opens an encoder with any record and any items, changes them, and feeds it any pictures, all taken from
// its input's bytes. Every buffer is exactly as large as the public header asks.
#pragma once

#include <array>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv::test {

// Used for one Run. The record given to the encoder points into this object, at direct_, list_ and
// the items, so the object must stay in place while the encoder is open.
class HostileRecorder {
 public:
    explicit HostileRecorder(std::span<const u8> input) : input_(input) {}

    // Draws a record, opens the encoder, then feeds up to eight pictures and now and then changes
    // the settings. The width and height are drawn only once, so the picture and stream sizes hold
    // for the whole run.
    void Run() {
        constexpr s32 kMostPictures = 8;
        VidEncParam param = {};
        DrawFormat(param);
        DrawSettings(param.tCodec);
        VideoUnitEncoder* encoder = nullptr;
        if (Checked(VideoUnitEncoderOpen(&encoder, &param)) != 0) return;
        // Must follow DrawSettings, which fills the item, and come before StreamBytes, which reads
        // raw_.
        raw_ = list_.l32Count == 1 && items_[0][0] == VID_ITEM_ENC_RAW_OUTPUT && items_[0][1] != 0;
        const s64 room = StreamBytes(param.tCodec);
        const auto stream = std::make_unique_for_overwrite<u8[]>(static_cast<size_t>(room));
        for (s32 i = 0; i < kMostPictures; ++i) {
            std::vector<u8> picture = DrawPicture(param.tCodec, i);
            const VidEncInput input = {picture.data(), Byte() % 8 == 7, 0};
            VidEncOutput output = {stream.get(), 0, 0};
            Checked(VideoUnitEncoderProcess(encoder, &input, &output));
            // Holds for refused pictures too: the count starts at 0 and must stay within the
            // buffer whatever the answer was.
            if (output.l32Bytes < 0 || output.l32Bytes > room) std::abort();
            // About one byte in four leads to new settings. Once the input is used up Byte gives
            // 0, so the settings then stay.
            if (Byte() % 4 != 3) continue;
            DrawSettings(param.tCodec);
            Checked(VideoUnitEncoderSetParam(encoder, &param));
        }
        VideoUnitEncoderClose(encoder);
    }

 private:
    static constexpr size_t kItems = 3;
    using Item = std::array<s32, sizeof(H265EncExtParam) / 4>;  // room for the largest

    // Zeros follow the end of the input, so a short input still gives a complete run, with Value
    // returning the usual value.
    u8 Byte() { return next_ < input_.size() ? input_[next_++] : 0; }

    // Mostly the usual value, else a small one or an extreme one.
    s32 Value(s32 usual) {
        constexpr s32 kExtremes[] = {-1, 255, 256, 1001, 65535, 65536, 1 << 20, 1 << 28, INT32_MAX, INT32_MIN};
        // Of the 256 choices, 192 keep the usual value, 48 give 0 to 63 and 16 pick an extreme.
        const u8 choice = Byte();
        if (choice < 192) return usual;
        return choice < 240 ? Byte() % 64 : kExtremes[Byte() % std::size(kExtremes)];
    }

    void DrawFormat(VidEncParam& param) {
        constexpr u32 kCodecs[] = {VID_CODEC_H264, VID_CODEC_H265,  VID_CODEC_MPEG4,
                                   VID_CODEC_H263, VID_CODEC_MPEG2, VID_CODEC_JPEG};
        // An odd byte gives any even side from 2 to 128, an even byte a multiple of 16 from 16 to
        // 128. The small limit keeps the size products far from overflow.
        const auto side = [&] { return Byte() % 2 ? 2 + Byte() % 64 * 2 : 16 + Byte() % 8 * 16; };
        VidEncCodecPart& codec = param.tCodec;
        codec.u32CodecId = kCodecs[Byte() % std::size(kCodecs)];
        codec.l32Width = side();
        codec.l32Height = side();
        param.tInput = param.tPicture = {VID_YUV_420, VID_IMAGE_FRAME, codec.l32Width, codec.l32Height, 0, 0};
        param.ptPreProc = Byte() % 4 == 3 ? nullptr : &direct_;
    }

    // Also called between pictures, so it leaves the codec and the size alone. Each setting passes
    // through Value and may therefore be out of range.
    void DrawSettings(VidEncCodecPart& codec) {
        codec.l32PacketMode = Value(Byte() % 2);
        codec.l32FrameRate = Value(25);
        codec.l32FrameRateMin = Value(codec.l32FrameRate);
        codec.l32CaptureRate = Value(25);
        codec.l32BitRate = Value(2000 << Byte() % 16);
        // Up to 2 below the bit rate, or 0 if that is not positive; subtracting from INT32_MIN
        // would overflow.
        codec.l32BitRateMin = Value(codec.l32BitRate > 0 ? codec.l32BitRate - Byte() % 3 : 0);
        codec.l32QpMax = Value(31);
        codec.l32QpMin = Value(1);
        codec.l32KeyInterval = Value(5);
        // Shifts left first, then right by one: a draw of 0 gives no flag, 1 gives 1, and 19 gives
        // 1 << 18, so the usual value has at most one bit set.
        codec.l32ToolFlags = Value(codec.u32CodecId == VID_CODEC_JPEG ? 80 : 1 << Byte() % 20 >> 1);
        // The comparison counts as 0 or 1: heights that are multiples of 32 get 1, 2 or 3, the
        // others 1.
        codec.l32InterlaceType = Value(1 + Byte() % 3 * (codec.l32Height % 32 == 0));
        codec.l32Interlaced = Value(Byte() % 2);
        list_.l32Count = Byte() % (kItems + 1);
        for (s32 i = 0; i < list_.l32Count; ++i)
            pointers_[i] = DrawItem(items_[i]);
        // A single item is passed bare, without a list around it; no item or several go as a list.
        codec.ptExtension = list_.l32Count == 1 ? static_cast<const void*>(pointers_[0]) : &list_;
    }

    // Fills the item in place and returns a pointer to it, so it stays valid until the next draw
    // for the same slot. Elements not named in the braces become 0.
    VidParamItem* DrawItem(Item& item) {
        constexpr s32 kTypes[] = {101, 102, 201, 202, 265, 303, 404, 405, 406, 407, 409, 410, 413};
        item = {kTypes[Byte() % std::size(kTypes)], Value(1), Value(0)};
        if (item[0] == VID_ITEM_ENC_THREADS) item = {item[0], Value(1 + Byte() % 8), 0};  // bound to no processor
        if (item[0] == VID_ITEM_H265_ENC_PARAM) {
            item = {item[0], 16 << Byte() % 3, 1 + Byte() % 4, 4, 2, 2, 2, 1, 0, Byte() % 2,
                    0,       Byte() % 2,       Byte() % 2,     1, 1};
            // The fields are 32 bits wide, so a byte offset divided by 4 is an index. The loop
            // starts at 1 to keep the item's type and stops before l32CpuFlag; behind that only
            // the two fields below are drawn.
            for (size_t i = 1; i < offsetof(H265EncExtParam, l32CpuFlag) / 4; ++i)
                item[i] = Value(item[i]);
            item[offsetof(H265EncExtParam, u32CuFlags) / 4] = Value(Byte() % 4);
            item[offsetof(H265EncExtParam, l32KeySizeMode) / 4] = Value(0);
        }
        return reinterpret_cast<VidParamItem*>(item.data());
    }

    // From flat to noise, moving to the left.
    std::vector<u8> DrawPicture(const VidEncCodecPart& codec, s32 time) {
        std::vector<u8> picture(static_cast<size_t>(codec.l32Width * codec.l32Height * 3 / 2));
        // A mask of 0 makes the picture flat, and grain makes runs of 1 << grain equal bytes. The
        // offset grows with time: a step of 8 at grain 3 moves the pattern by one run a picture.
        const u32 mask = Byte(), grain = Byte() % 8, offset = static_cast<u32>(time) * (Byte() % 16);
        for (u32 i = 0; i < picture.size(); ++i) {
            const u32 place = (i + offset) >> grain;
            // Takes the top byte of a wrapping 32-bit product. Place 1 gives 0x9E, which a mask of
            // 0x0F cuts to 14.
            picture[i] = static_cast<u8>((place * place * 2654435761u >> 24) & mask);
        }
        return picture;
    }

    s64 StreamBytes(const VidEncCodecPart& codec) const {
        const s32 width = codec.l32Width, height = codec.l32Height;
        switch (codec.u32CodecId) {
            case VID_CODEC_H264:
                return VID_H264_MAX_BYTES(width, height);  // at these sizes more than the large output's
            case VID_CODEC_H265:
                return VID_H265_MAX_BYTES(width, height);
            case VID_CODEC_MPEG4:
                return VID_MPEG4_MAX_BYTES(width, height);
            case VID_CODEC_H263:
                // The packet descriptors need room behind the stream unless raw output was chosen.
                return VID_H263_MAX_BYTES + (raw_ ? 0 : sizeof(VidH263Packets));
            case VID_CODEC_MPEG2:
                return VID_MPEG2_MAX_BYTES;
            default:
                return VID_JPEG_MAX_BYTES(width, height);
        }
    }

    // Every code has a name.
    static u32 Checked(u32 answer) {
        // Works with a null instance, so the answer of a failed open can be checked as well.
        char name[200];
        if (answer && VideoUnitEncoderAnalyzeErrorCode(nullptr, answer, sizeof name, name) != 0) std::abort();
        return answer;
    }

    std::span<const u8> input_;
    size_t next_ = 0;
    bool raw_ = false;  // H.263 without its descriptors
    const VidEncPreProcParam direct_ = {VID_PREPROC_DIRECT, 0, 0, 0};
    Item items_[kItems] = {};
    VidParamItem* pointers_[kItems] = {};
    VidParamList list_ = {VID_PARAM_LIST_MAGIC, 0, pointers_};
};

}  // namespace orv::test
