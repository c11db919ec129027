// The encoders that the tests of this folder ask the same questions. A new encoder adds a file with its row and names
// the row below.
#pragma once

#include <ostream>

#include "orvconvert/formats.h"
#include "support/encoder_params.h"
#include "support/recorder.h"

namespace orv::test {

// Draws the same numbers in every build.
class Dice {
 public:
    explicit Dice(s32 seed) : random_(static_cast<u32>(seed)) {}

    s32 Number(s32 low, s32 high) { return low + static_cast<s32>(random_() % static_cast<u32>(high - low + 1)); }
    bool OneIn(s32 count) { return Number(1, count) == 1; }
    s32 Pick(std::initializer_list<s32> values) {
        return values.begin()[Number(0, static_cast<s32>(values.size()) - 1)];
    }

 private:
    std::mt19937 random_;
};

// A record being drawn at random. Its size, rates, QP range and key interval are there already.
struct Draw {
    Dice& dice;
    VidEncCodecPart& codec;
    Items& items;     // live as long as the encoder; the row points the record at them
    bool repeatable;  // the bytes must not depend on the timing of threads
};

struct EncoderRow {
    const char* name;
    const char* ending;
    const char* stockOptions;
    EncoderInsides insides;

    // Draws what is particular to the codec, for Open and for SetParam. Open may refuse some of the records.
    void (*drawTools)(const Draw& draw);
    void (*drawChange)(const Draw& draw) = nullptr;

    // The picture as the stock decoder takes it, where that is not as it was written.
    Bytes (*forStock)(const Bytes& picture, const VidEncCodecPart& codec, bool last) = nullptr;

    const void* plainItems = nullptr;  // what a record needs at least for a stream that decoders read
    s32 minQp = 0;
    s32 fineQp = 18;  // good for more than 40 dB
    s32 sizeStep = 2;
    double leastStockPsnr = 100;      // below 100 where no stock transform equals ours
    bool portableTransforms = false;  // its portable kernels give other samples than the working ones

    const StreamFormat& Format() const { return *FindFormat(ending); }
};

extern const EncoderRow kH264Row, kH265Row, kMpeg4Row, kH263Row, kMpeg2Row;
inline const EncoderRow* const kEncoderRows[] = {&kH264Row, &kH265Row, &kMpeg4Row, &kH263Row, &kMpeg2Row};

// Names the test cases: --gtest_filter='*/h264' chooses an encoder.
inline void PrintTo(const EncoderRow* row, std::ostream* out) {
    *out << row->name;
}

}  // namespace orv::test
