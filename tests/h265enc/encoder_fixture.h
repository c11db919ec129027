// An H.265 encoder with a record that tests may change, and what it makes of synthetic pictures.
#pragma once

#include <vector>

#include "h265enc/include/encoder.h"
#include "support/codec_instance.h"

namespace orv::h265enc {

using Bytes = std::vector<u8>;

// A valid record: 25 pictures and 200 kbit a second, the default tools.
class Record {
 public:
    Record(s32 width, s32 height);
    Record(const Record&) = delete;

    void FixQp(s32 qp) { codec.l32QpMin = codec.l32QpMax = qp; }
    void SetBitrates(s32 lower, s32 upper);

    // Each of these becomes the record's extension.
    H265EncExtParam& Tools();
    void SetItem(u32 type, s32 value);

    VidEncParam param = {};
    VidEncCodecPart& codec = param.tCodec;

 private:
    H265EncExtParam tools_ = {};
    VidEncThreadItem item_ = {};
};

struct Coded {
    u32 status;
    s32 type;
    Bytes stream;

    std::vector<s32> UnitTypes() const;
    std::vector<size_t> UnitSizes() const;  // with their start codes
};

class Encoder : public test::CodecInstance<VidEncoderOps> {
 public:
    explicit Encoder(const Record& record);

    // The next picture of a textured scene in which two halves move apart, or noise.
    Coded Scene(bool forceKey = false);
    Coded Noise(bool forceKey = false);

    H265EncHandle& Handle() const { return *static_cast<H265EncHandle*>(handle); }
    Bytes Reconstruction() const;

 private:
    Coded Encode(bool forceKey);

    s32 width_, height_;
    s32 time_ = 0;
    Bytes picture_, buffer_;
};

}  // namespace orv::h265enc
