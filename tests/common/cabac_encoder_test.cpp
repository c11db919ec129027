/*
 * Encodes random steps with the CABAC encoder and decodes them with a slow, simple decoder that
 * must find the same values and the same end. RandomSteps makes the input from a seed, Encode
 * writes it, and the test reads each step in the same order, since an arithmetic code can't be
 * read otherwise. A second test cuts the buffer short.
 */
#include "common/cabac/cabac_encoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "common/bits/bit_reader.h"

namespace orv {
namespace {

// The standards' decoding process, bit by bit.
class PlainDecoder {
 public:
    // reader_ is declared before offset_ and so is ready when the first nine bits are read; bits_
    // starts at 9 to match.
    PlainDecoder(const u8* data, s64 bytes) : reader_(data, bytes), offset_(reader_.Bits(9)) {}

    bool Decision() {
        // The range is at least 256 here, so its two bits below the top one choose the column of
        // the table.
        const u32 unlikelyRange = kCabacRangeLps[index_][range_ >> 6 & 3];
        range_ -= unlikelyRange;
        bool bin = likely_;
        if (offset_ >= range_) {
            bin = !bin;
            offset_ -= range_;
            range_ = unlikelyRange;
            // At index 0 the two values are about equally likely, so an unlikely one swaps their
            // roles.
            if (index_ == 0) likely_ = !likely_;
            index_ = kCabacNextLps[index_];
        } else {
            index_ = kCabacNextMps[index_];
        }
        Renormalise();
        return bin;
    }
    u32 Bypass(u32 count) {
        u32 value = 0;
        while (count-- > 0) {
            Shift();
            value = 2 * value + (offset_ >= range_);
            if (offset_ >= range_) offset_ -= range_;
        }
        return value;
    }
    // Each leading 1 adds a power of two and raises the order. With order 0, the number 4 is 1, 1,
    // 0 and then 01: 1 + 2 + 1.
    u32 ExpGolomb(u32 order) {
        u32 value = 0;
        while (Bypass(1))
            value += 1u << order++;
        return value + Bypass(order);
    }
    bool Terminate() {
        range_ -= 2;
        if (offset_ >= range_) return true;
        Renormalise();
        return false;
    }
    // The last bit taken into offset_ must be the stop bit, in the last byte, with nothing but
    // zeros behind it.
    bool EndedWithStopBit(s64 bytes) { return lastBit_ && (bits_ + 7) / 8 == bytes && reader_.Bits(8) == 0; }

 private:
    void Shift() {
        lastBit_ = reader_.Bits(1);
        offset_ = 2 * offset_ + lastBit_;
        ++bits_;
    }
    void Renormalise() {
        for (; range_ < 256; range_ *= 2)
            Shift();
    }

    BitReader reader_;
    u32 offset_, range_ = 510, index_ = 0;
    bool likely_ = false, lastBit_ = false;
    s64 bits_ = 9;
};

struct Step {
    bool decision;
    u32 count, bins, number;
};

std::vector<Step> RandomSteps(u32 seed) {
    std::mt19937 random(seed);
    std::vector<Step> steps(1 + seed % 60);
    for (Step& step : steps) {
        // The share of ones runs from none, where seed % 9 is 0, to all of them, where it is 8.
        step.decision = random() % 8 < seed % 9;
        step.count = 1 + random() % 32;
        step.bins = (seed % 2 ? ~0u : static_cast<u32>(random())) >> (32 - step.count);  // ones make long carries
        step.number = random() % (1u << random() % 20);
    }
    return steps;
}

s64 Encode(CabacEncoder& coder, const std::vector<Step>& steps) {
    // One model serves all decisions, like the single index_ and likely_ of PlainDecoder, and must
    // start in the same state.
    CabacState model = CabacInitialState(0, 63, 0);
    for (const Step& step : steps) {
        coder.Decision(model, step.decision);
        coder.BypassBins(step.bins, step.count);
        coder.BypassExpGolomb(step.number, step.count % 4);
        // Continue is read as a Terminate that gives false, Finish as the one that gives true.
        coder.Continue();
    }
    return coder.Finish();
}

TEST(CabacEncoder, IsReadByThePlainDecoder) {
    for (u32 seed = 0; seed < 1000; ++seed) {
        const std::vector<Step> steps = RandomSteps(seed);
        std::vector<u8> buffer(1000, 0xFF);
        CabacEncoder coder(buffer.data(), 1000, 1);
        // The coder starts at byte 1 and its result counts from the start of the buffer, so the
        // byte in front, which must stay as it was, is taken off.
        const s64 bytes = Encode(coder, steps) - 1;
        ASSERT_EQ(buffer[0], 0xFF);
        PlainDecoder decoder(buffer.data() + 1, bytes);
        for (const Step& step : steps) {
            ASSERT_EQ(decoder.Decision(), step.decision) << seed;
            ASSERT_EQ(decoder.Bypass(step.count), step.bins) << seed;
            ASSERT_EQ(decoder.ExpGolomb(step.count % 4), step.number) << seed;
            ASSERT_FALSE(decoder.Terminate()) << seed;
        }
        ASSERT_TRUE(decoder.Terminate()) << seed;
        ASSERT_TRUE(decoder.EndedWithStopBit(bytes)) << seed;
    }
}

TEST(CabacEncoder, StopsAtItsEndAndTells) {
    for (s64 capacity = 0; capacity < 120; ++capacity) {
        std::vector<u8> buffer(200, 0xA5);
        CabacEncoder coder(buffer.data(), capacity);
        const s64 bytes = Encode(coder, RandomSteps(10));
        EXPECT_EQ(coder.Overflow(), bytes > capacity);
        // Nothing may be written from the capacity on, whether or not the stream fits.
        EXPECT_EQ(std::count(buffer.begin() + capacity, buffer.end(), 0xA5), 200 - capacity);
    }
}

}  // namespace
}  // namespace orv
