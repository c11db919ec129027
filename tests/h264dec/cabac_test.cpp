/*
 * Checks the arithmetic decoder by a round trip: BinWriter encodes random bins, and a CabacReader
 * must return the same ones and stop at the last byte. Writer and decoder share the range tables
 * and the context initialisation, so the round trip tests the arithmetic, and the last test pins
 * start states to worked values. Contexts are set up first, then the engine is pointed at the
 * bytes, then a reader is made from it. The reader's position has to be back in the engine before
 * the bytes left or an overrun are asked for.
 */
#include "h264dec/include/cabac.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {
namespace {

// The encoder as the standard describes it, bit by bit.
class BinWriter {
 public:
    BinWriter(u8 sliceType, s32 qp, u8 cabacInitIdc) { H264DecCabacCtxInit(contexts_, sliceType, qp, cabacInitIdc); }

    void Decision(u32 context, u32 bin) {
        // The state holds the probability index in its upper bits and the more probable bin in bit
        // 0.
        u8& state = contexts_.atContext[context].u8State;
        const u32 index = state >> 1, mps = state & 1;
        // The range lies between 256 and 510 here, so bits 6 and 7 tell which quarter it is in:
        // 256 gives 0 and 510 gives 3.
        const u32 rangeLps = kCabacRangeLps[index][(range_ >> 6) & 3];
        range_ -= rangeLps;
        if (bin != mps) {
            low_ += range_;
            range_ = rangeLps;
            // At index 0 both bins are about equally likely, so a miss there makes the other bin
            // the more probable one.
            state = static_cast<u8>(kCabacNextLps[index] << 1 | (index == 0 ? bin : mps));
        } else {
            state = static_cast<u8>(kCabacNextMps[index] << 1 | mps);
        }
        Renormalise();
    }

    void Bypass(u32 bin) {
        // Doubles low where a decision would halve the range, so the range needs no renormalising
        // and the threshold for output is 1024, not 512.
        low_ = 2 * low_ + (bin ? range_ : 0);
        Output(1024);
    }

    void Terminate(u32 bin) {
        range_ -= 2;
        if (bin) {
            low_ += range_;
            // A range of 2 makes Renormalise shift seven times, up to 256. What is left in low is
            // then written out, and the final one bit ends the code.
            range_ = 2;
        }
        Renormalise();
        if (!bin) return;
        PutBit(low_ >> 9 & 1);
        bits_.push_back(low_ >> 8 & 1);
        bits_.push_back(true);
    }

    // Raw bytes from the next byte boundary on; then the arithmetic code starts anew.
    void Bytes(const std::vector<u8>& bytes) {
        // Expects Terminate(1) before it, which leaves no outstanding bits. The contexts keep
        // their states, as they do in the decoder.
        while (bits_.size() % 8)
            bits_.push_back(false);
        for (const u8 byte : bytes)
            for (s32 i = 7; i >= 0; --i)
                bits_.push_back(byte >> i & 1);
        low_ = 0;
        range_ = 510;
        first_ = true;
    }

    std::vector<u8> Stream() const {
        std::vector<u8> bytes((bits_.size() + 7) / 8);
        for (size_t i = 0; i < bits_.size(); ++i)
            bytes[i / 8] |= static_cast<u8>(bits_[i] << (7 - i % 8));
        return bytes;
    }

 private:
    void Renormalise() {
        for (; range_ < 256; range_ *= 2) {
            Output(512);
            low_ *= 2;
        }
    }

    // Writes the top bit of low once it is certain. Between half and one a later carry can still
    // change it, so half is taken off and the bit is counted as outstanding: with one = 512, low
    // 300 becomes 44.
    void Output(u32 one) {
        if (low_ >= one) {
            low_ -= one;
            PutBit(1);
        } else if (low_ < one / 2) {
            PutBit(0);
        } else {
            low_ -= one / 2;
            ++outstanding_;
        }
    }

    void PutBit(u32 bit) {
        // The first bit is dropped because it is always 0: low plus range starts at 510, below
        // 512, and coding only narrows that interval.
        if (!first_) bits_.push_back(bit != 0);
        first_ = false;
        // Outstanding bits are the opposite of the bit that settles them: with two waiting, a 1 is
        // written as 100.
        for (; outstanding_ > 0; --outstanding_)
            bits_.push_back(bit == 0);
    }

    H264DecCabacEngine contexts_{};
    std::vector<bool> bits_;
    u32 low_ = 0, range_ = 510, outstanding_ = 0;
    bool first_ = true;
};

TEST(Cabac, DecodesWhatAnEncoderWrites) {
    enum Kind { kDecision, kBypass, kTerminate };
    struct Bin {
        Kind kind;
        u32 context, value;
    };
    std::mt19937 random(1);
    for (const u32 count : {0, 1, 20, 300, 20000}) {
        for (s32 skew = 1; skew < 100; skew += 7) {  // per cent of ones: contexts reach all their states
            const u8 type = static_cast<u8>(skew % 3), idc = static_cast<u8>(skew % 3);
            const s32 qp = skew % 52;
            BinWriter writer(type, qp, idc);
            std::vector<Bin> bins;
            for (u32 i = 0; i < count; ++i) {
                const u32 kind = random() % 16;
                const u32 one = random() % 100 < static_cast<u32>(skew);
                if (kind == 0) {
                    bins.push_back({kTerminate, 0, 0});
                    writer.Terminate(0);
                } else if (kind < 4) {
                    bins.push_back({kBypass, 0, one});
                    writer.Bypass(one);
                } else {
                    bins.push_back({kDecision, static_cast<u32>(random() % 12 * 41), one});
                    writer.Decision(bins.back().context, one);
                }
            }
            writer.Terminate(1);
            const std::vector<u8> stream = writer.Stream();

            H264DecCabacEngine engine;
            H264DecCabacCtxInit(engine, type, qp, idc);
            H264DecCabacDecodeInit(engine, stream.data(), stream.data() + stream.size());
            CabacReader reader(engine);
            for (const Bin& bin : bins) {
                const u32 value = bin.kind == kDecision ? reader.Decision(bin.context)
                                  : bin.kind == kBypass ? reader.Bypass()
                                                        : reader.Terminate();
                ASSERT_EQ(bin.value, value);
            }
            ASSERT_EQ(1u, reader.Terminate());
            reader.Store();
            // A terminating bin must leave the position exactly behind the code, even if the
            // reader had fetched more.
            EXPECT_EQ(0, CabacBytesLeft(engine));
            EXPECT_FALSE(CabacOverrun(engine));
        }
    }
}

TEST(Cabac, GoesOnBehindRawBytes) {
    // The number of bypass bins moves the end of the code through all bit positions of a byte, so
    // that reading ahead is taken back correctly from each.
    for (u32 before = 0; before < 40; ++before) {
        BinWriter writer(kSliceI, 30, 0);
        for (u32 i = 0; i < before; ++i)
            writer.Bypass(i & 1);
        writer.Terminate(1);
        writer.Bytes({0x00, 0xFF, 0x12});
        writer.Decision(68, 1);
        writer.Terminate(1);
        const std::vector<u8> stream = writer.Stream();

        H264DecCabacEngine engine;
        H264DecCabacCtxInit(engine, kSliceI, 30, 0);
        H264DecCabacDecodeInit(engine, stream.data(), stream.data() + stream.size());
        {
            CabacReader reader(engine);
            for (u32 i = 0; i < before; ++i)
                ASSERT_EQ(i & 1, reader.Bypass());
            ASSERT_EQ(1u, reader.Terminate());
        }
        const u8* raw = stream.data() + stream.size() - CabacBytesLeft(engine);
        ASSERT_EQ(0x00, raw[0]);
        ASSERT_EQ(0xFF, raw[1]);
        ASSERT_EQ(0x12, raw[2]);
        // Starts anew behind the three raw bytes without initialising the contexts, just as the
        // writer does.
        H264DecCabacDecodeInit(engine, raw + 3, stream.data() + stream.size());
        CabacReader reader(engine);
        EXPECT_EQ(1u, reader.Decision(68));
        EXPECT_EQ(1u, reader.Terminate());
    }
}

TEST(Cabac, ReadsZerosPastTheEndAndTells) {
    const u8 stream[3] = {0, 0, 0};
    H264DecCabacEngine engine;
    H264DecCabacDecodeInit(engine, stream, stream + 3);
    CabacReader reader(engine);
    // Starting takes 9 bits and each bypass bin one more, so 15 bins use up the 24 bits without
    // passing the end.
    for (s32 i = 0; i < 15; ++i)
        EXPECT_EQ(0u, reader.Bypass());
    reader.Store();
    EXPECT_FALSE(CabacOverrun(engine));
    for (s32 i = 0; i < 1000; ++i)
        EXPECT_EQ(0u, reader.Bypass());
    reader.Store();
    EXPECT_TRUE(CabacOverrun(engine));
    EXPECT_LT(CabacBytesLeft(engine), 0);
}

TEST(Cabac, ContextsStartAtTheirState) {
    H264DecCabacEngine engine;
    // A start value v of up to 63 is stored as index 63 - v with 0 as the more probable bin, hence
    // the shift by one.
    H264DecCabacCtxInit(engine, kSliceI, 26, 0);
    EXPECT_EQ(62 << 1, engine.atContext[276].u8State);       // no table value: the lowest state
    EXPECT_EQ((63 - 17) << 1, engine.atContext[0].u8State);  // (20, -15): 32 - 15
    H264DecCabacCtxInit(engine, kSliceP, 51, 0);
    EXPECT_EQ((63 - 59) << 1, engine.atContext[40].u8State);  // (-3, 69): the product rounds down to -10
}

}  // namespace
}  // namespace orv::h264dec
