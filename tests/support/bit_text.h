// Hand-made streams as text, and a decoder without delay that takes them.
//
//     const Fields header = {{"type", "01"}, {"quant", Bits(4, 5)}};
//     TextDecoder decoder(MPEG4_DEC, 32, 32);
//     EXPECT_EQ("", decoder.Decode(StartCode(0xB6) + Text(header, {{"type", "00"}})));
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "support/codec_instance.h"
#include "support/error_names.h"

namespace orv::test {

inline std::string Bits(s32 value, s32 count) {
    std::string text;
    while (count-- > 0)
        text += value >> count & 1 ? '1' : '0';
    return text;
}

inline std::string Repeat(const std::string& text, s32 count) {
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

inline std::string StartCode(s32 code) {
    return "|" + Bits(0x100 + code, 32);
}

// Blanks are passed over; a bar fills the started byte with zeros.
inline std::vector<u8> BytesOf(const std::string& text) {
    std::vector<u8> bytes;
    s32 free = 0;
    for (const char c : text) {
        if (c == '|') free = 0;
        if (c != '0' && c != '1') continue;
        if (free == 0) {
            bytes.push_back(0);
            free = 8;
        }
        bytes.back() |= static_cast<u8>((c - '0') << --free);
    }
    return bytes;
}

// The named pieces of a header, and its text with some of them changed.
using Fields = std::vector<std::pair<std::string, std::string>>;

inline std::string Text(Fields fields, const Fields& changes = {}) {
    for (const auto& change : changes) {
        const auto field = std::find_if(fields.begin(), fields.end(), [&](auto& f) { return f.first == change.first; });
        if (field == fields.end())
            ADD_FAILURE() << "no field " << change.first;
        else
            *field = change;
    }
    std::string text;
    for (const auto& field : fields)
        text += field.second;
    return text;
}

// Decoders write only into items that ask for too many workers.
inline VidDecParam DecoderParam(s32 width, s32 height, const void* extension = nullptr) {
    VidDecParam param = {};
    param.tCodec = {0, 0, width, height, const_cast<void*>(extension)};
    return param;
}

inline s32 MemSize(const VidDecoderDesc& codec, s32 width, s32 height) {
    const VidDecParam param = DecoderParam(width, height);
    s32 bytes = 0;
    return codec.operations->GetMemSize(&param, &bytes) == 0 ? bytes : -1;
}

class TextDecoder : public CodecInstance<VidDecoderOps> {
 public:
    static constexpr u8 kUntouched = 0xEE;

    TextDecoder(const VidDecoderDesc& codec, s32 width, s32 height, const void* extension = nullptr)
        : CodecInstance(codec, DecoderParam(width, height, extension)),
          room_(size_t{3} * width * AlignUp(height, 16) / 2) {}

    // The answer by name: empty for success, "NO_PICTURE", or an error without the module's prefix.
    std::string NameOf(u32 answer) const {
        return answer == VID_NO_PICTURE ? "NO_PICTURE" : ErrorName(operations.AnalyzeErrorCode, answer, "DEC_");
    }

    std::string Decode(const std::string& text, u32 flags = 0) { return Decode(BytesOf(text), flags); }

    // After a success the picture has its own size, and nothing behind that has been written.
    std::string Decode(const std::vector<u8>& bytes, u32 flags = 0) {
        picture.assign(room_ + 64, kUntouched);
        input = {};
        input.pu8Stream = bytes.data();
        input.l32Length = static_cast<s32>(bytes.size());
        input.u32Flags = flags;
        output = {};
        output.pu8Picture = picture.data();
        const u32 answer = Process(input, output);
        const size_t size = answer ? room_ : size_t{3} * output.l32Width * output.l32Height / 2;
        EXPECT_TRUE(std::all_of(picture.begin() + size, picture.end(), [](u8 s) { return s == kUntouched; }));
        picture.resize(size);
        return NameOf(answer);
    }

    u8 Luma(s32 x, s32 y) const { return picture.at(y * output.l32Width + x); }
    bool IsFlat(u8 value) const { return std::count(picture.begin(), picture.end(), value) == std::ssize(picture); }

    std::vector<u8> picture;
    VidDecInput input = {};
    VidDecOutput output = {};

 private:
    size_t room_;
};

}  // namespace orv::test
