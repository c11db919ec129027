// Writes small streams, and decodes them. Any bytes are valid tile data: zeros give a grey picture of intra blocks, and
// noise gives blocks of every kind.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/bits/bit_writer.h"
#include "support/codec_instance.h"
#include "svac2dec/include/decoder.h"

namespace orv::svac2dec {

using Bytes = std::vector<u8>;
using Fields = std::function<void(BitWriter&)>;

Bytes operator+(Bytes a, const Bytes& b);

// A start code, the header byte, the fields and a stop bit
Bytes Unit(
    s32 type, const Fields& fields = [](BitWriter&) {});

struct Sequence {
    u32 width = 64, height = 64;
    u32 profile = 17, chromaFormat = 1, bitDepth = 0;
    u32 references = 2;
    bool large = false, tiles = false, wavefronts = false, filters = false, temporal = false;
    s32 svcRatio = -1;

    Bytes Header() const;
};

struct Picture {
    u32 number = 0;
    std::vector<s32> distances = {};  // none: a key picture
    bool storedSet = false;           // those that were written out last count in their place
    std::vector<u32> released = {};
    u32 filterCode = 0;
    Fields tileFields = nullptr;
    bool markerBit = false;

    Bytes Header(const Sequence& sequence) const;
};

Bytes Slice(u32 noiseSeed = 0, s32 bytes = 2000);  // seed 0: zeros

class Decoder {
 public:
    explicit Decoder(s32 width = 1280, s32 height = 256, s32 workers = 0);

    // "I" or "P", with a question mark when it is not sound; "" for no picture, or the end of the error's name
    std::string Decode(const Bytes& input, u32 flags = 0);
    std::string Flush();

    SVAC2DecMTDecoder& Insides() { return *static_cast<SVAC2DecMTDecoder*>(instance_.handle); }

    Bytes picture;
    VidDecOutput output = {};

 private:
    std::string Process(VidDecInput input);

    Bytes buffer_;
    test::CodecInstance<VidDecoderOps> instance_;
};

}  // namespace orv::svac2dec
