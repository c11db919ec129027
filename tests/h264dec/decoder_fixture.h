// Drives the H.264 decoder through its operations and collects its pictures.
#pragma once

#include <vector>

#include "support/codec_instance.h"

namespace orv {

using Bytes = std::vector<u8>;

inline Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Cuts a byte stream into access units, each of which is one input for a decoder.
std::vector<Bytes> SplitAccessUnits(const Bytes& stream);

struct DecodedPicture {
    s32 width;
    s32 height;
    Bytes samples;  // planar 4:2:0
    VidDecOutput output;
};

class H264Decoder {
 public:
    // Without other items the decoder gets two threads, which it uses for pictures from 901,120 samples on.
    explicit H264Decoder(s32 width = 1920, s32 height = 1088, const void* items = nullptr);

    u32 Decode(const Bytes& accessUnit, u32 flags = 0);
    void Flush();  // until nothing is left
    u32 SetSize(s32 width, s32 height);
    void* Handle() const { return codec_.handle; }

    VidDecInput input = {};
    VidDecOutput output = {};
    std::vector<DecodedPicture> pictures;
    std::vector<u32> errors;
    std::vector<u32> answers;  // both in their order: the first sample of a picture, or an error

 private:
    u32 Process();

    test::CodecInstance<VidDecoderOps> codec_;
    Bytes buffer_;
};

}  // namespace orv
