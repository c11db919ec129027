// An H.265 encoder opened with a record that tests change, and the judge of its stream.
#pragma once

#include "insides.h"
#include "support/encoder_params.h"
#include "support/stock_decoder.h"

namespace orv::h265enc {

// The codec member refers into the record's own param, and the extension pointer to one of its own
// members. A copy would still point at its source, so copying is ruled out.
class Record {
 public:
    Record(s32 width, s32 height) : param(test::EncoderParam(VID_CODEC_H265, width, height, 0, 51)) {
        tools_.u32Type = VID_ITEM_H265_ENC_PARAM;
        tools_.u32Log2MinTu = tools_.u32InterTuDepth = tools_.u32IntraTuDepth = 2;
        tools_.u32Deblocking = tools_.u32TileColumns = tools_.u32TileRows = 1;
        SetCtu(64, 3);
        // SetCtu goes through Tools(), which installs the tools as the extension. Clearing the
        // pointer lets a fresh record start without one, until a method below sets it again.
        codec.ptExtension = nullptr;
    }
    Record(const Record&) = delete;

    void FixQp(s32 qp) { codec.l32QpMin = codec.l32QpMax = qp; }
    void SetBitrates(s32 lower, s32 upper) {
        codec.l32BitRateMin = lower;
        codec.l32BitRate = upper;
    }

    // The extension becomes this item.
    void SetItem(u32 type, s32 value) {
        item_ = {type, value, 0, {}};
        codec.ptExtension = &item_;
    }

    // The extension becomes the encoder's own record, which starts out with the default tools.
    H265EncExtParam& Tools() {
        codec.ptExtension = &tools_;
        return tools_;
    }
    void SetCtu(u32 size, u32 depth) {
        Tools().u32CtuSize = size;
        tools_.u32MaxCuDepth = depth;
        // A transform cannot be larger than its CTU: 16 gives 4, for 2^4 = 16, and larger CTUs get
        // 5, for the H.265 maximum of 32.
        tools_.u32Log2MaxTu = size == 16 ? 4 : 5;
    }
    void SetTiles(u32 columns, u32 rows, bool filtersCross) {
        Tools().u32TileColumns = columns;
        tools_.u32TileRows = rows;
        tools_.u32FilterAcrossTiles = tools_.u32FilterAcrossSlices = filtersCross;
    }

    VidEncParam param;
    VidEncCodecPart& codec = param.tCodec;

 private:
    H265EncExtParam tools_ = {};
    VidEncThreadItem item_ = {};
};

struct Encoder : test::Recorder {
    explicit Encoder(const Record& record) : Recorder(test::kH265Insides, record.param) {}

    H265EncHandle& Handle() const { return *static_cast<H265EncHandle*>(codec.handle); }
};

inline test::Bytes Joined(const std::vector<test::Bytes>& pieces) {
    test::Bytes all;
    for (const test::Bytes& piece : pieces)
        all.insert(all.end(), piece.begin(), piece.end());
    return all;
}

// Reconstructions are joined in the order of encoding, so this holds for streams whose output
// order is the same. Comparing inside EXPECT_TRUE keeps a failure from printing whole pictures.
inline void ExpectStockDecoderAgrees(const Encoder& encoder) {
    const test::StockResult stock = test::StockDecode(Joined(encoder.pictures), "-f hevc");
    EXPECT_EQ("", stock.complaints);
    EXPECT_TRUE(stock.pictures == Joined(encoder.reconstructions));
}

}  // namespace orv::h265enc
