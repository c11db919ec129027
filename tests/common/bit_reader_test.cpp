/*
 * Checks the bit reader against bits put together by a deliberately simple writer, and against
 * byte arrays worked out by hand. BitString collects single bits and packs them into bytes, from
 * which the tests read fixed fields and Exp-Golomb codes back. The other tests pin down reading
 * ahead, the behaviour after the end of the data, and access to whole bytes.
 */
#include "common/bits/bit_reader.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace orv {
namespace {

class BitString {
 public:
    // Appends the lowest bits of the value, highest first. The count is already one lower inside
    // the loop, so it serves as the shift.
    void Put(u64 value, int bits) {
        while (bits-- > 0)
            bits_.push_back(value >> bits & 1);
    }
    // Writes value + 1 behind one zero fewer than it has bits: 3 becomes 00100. The 64-bit type
    // keeps the + 1 from wrapping.
    void PutUe(u64 value) {
        const int length = 64 - std::countl_zero(value + 1);
        Put(0, length - 1);
        Put(value + 1, length);
    }
    size_t Size() const { return bits_.size(); }
    // The first bit goes to the top of the first byte, and zeros fill up the last one.
    std::vector<u8> Bytes() const {
        std::vector<u8> bytes((bits_.size() + 7) / 8);
        for (size_t i = 0; i < bits_.size(); ++i)
            bytes[i / 8] |= static_cast<u8>(bits_[i] << (7 - i % 8));
        return bytes;
    }

 private:
    std::vector<bool> bits_;
};

TEST(BitReader, ReadsBackRandomFields) {
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        BitString written;
        std::vector<std::pair<int, u32>> fields;  // width, or 0 for ue(v)
        for (int i = 0; i < 60; ++i) {
            const int width = static_cast<int>(random() % 33);
            const u32 value = static_cast<u32>(u64{random()} >> (random() % 32));
            // ~0u is left out because Ue gives it for a code without an end, as ZerosFollowTheEnd
            // expects.
            if (width == 0 && value != ~0u) {
                written.PutUe(value);
                fields.emplace_back(0, value);
            } else if (width > 0) {
                // Put drops the higher bits, so the expected value must lose them too. The 64-bit
                // shift allows a width of 32.
                fields.emplace_back(width, static_cast<u32>(value & ((u64{1} << width) - 1)));
                written.Put(fields.back().second, width);
            }
        }
        const std::vector<u8> bytes = written.Bytes();
        BitReader reader(bytes.data(), static_cast<s64>(bytes.size()));
        for (const auto& [width, value] : fields)
            ASSERT_EQ(value, width ? reader.Bits(static_cast<u32>(width)) : reader.Ue());
        EXPECT_EQ(static_cast<s64>(written.Size()), reader.Position());
        EXPECT_FALSE(reader.Overrun());
    }
}

TEST(BitReader, FetchesAheadForSeveralCodes) {
    const u8 bytes[20] = {0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0xDE, 0xF0, 0x11, 0x22,
                          0x33, 0x44, 0x55, 0x66, 0x77, 0x88, 0x99, 0xAA, 0xBB, 0xCC};
    for (s64 size = 0; size <= 20; ++size) {
        BitReader one(bytes, size), ahead(bytes, size);
        ASSERT_EQ(one.Bits(5), ahead.Bits(5));
        // One Fetch has to last for 8 * 7 = 56 bits, starting off a byte boundary. The 5 + 224
        // bits in total exceed even 20 bytes, so each size is also read beyond its end.
        for (int round = 0; round < 4; ++round) {
            ahead.Fetch();
            for (int i = 0; i < 8; ++i) {
                ASSERT_EQ(one.Bits(7), ahead.Held(7)) << size;
                ahead.Skip(7);
            }
        }
        EXPECT_EQ(one.Position(), ahead.Position());
    }
}

TEST(BitReader, ExpGolombCodes) {
    // Odd codes are positive and even ones negative: 3 gives 2 and 4 gives -2. The last two reach
    // the ends of the range.
    const struct {
        u32 code;
        s32 value;
    } cases[] = {{0, 0}, {1, 1}, {2, -1}, {3, 2}, {4, -2}, {0xFFFFFFFD, 0x7FFFFFFF}, {0xFFFFFFFE, -0x7FFFFFFF}};
    for (const auto& [code, value] : cases) {
        BitString written;
        written.PutUe(code);
        const std::vector<u8> bytes = written.Bytes();
        const s64 size = static_cast<s64>(bytes.size());
        EXPECT_EQ(code, BitReader(bytes.data(), size).Ue());
        EXPECT_EQ(value, BitReader(bytes.data(), size).Se());
    }
    const u8 bits = 0b10010000;  // te(v): one inverted bit where only two values exist
    BitReader reader(&bits, 1);
    EXPECT_EQ(0u, reader.Te(1));
    EXPECT_EQ(1u, reader.Te(1));
    // With more than two values te(v) is read like ue(v), and the remaining 010 is 1.
    EXPECT_EQ(1u, reader.Te(2));
}

TEST(BitReader, ZerosFollowTheEnd) {
    const u8 bytes[] = {0xFF, 0xFF, 0x80, 0x00};
    BitReader reader = BitReader::Rbsp(bytes, 4);
    // The stop bit in 0x80 and the zeros behind it don't count as payload.
    EXPECT_EQ(16, reader.BitsLeft());
    EXPECT_EQ(0xFFFFu, reader.Bits(16));
    EXPECT_FALSE(reader.Overrun());
    reader.Flag();
    EXPECT_TRUE(reader.Overrun());
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(0u, reader.Bits(32));
    EXPECT_EQ(~0u, reader.Ue());
    EXPECT_EQ(0, reader.BytesLeft());
    // The position keeps counting after the end: one flag, 100 words of 32 bits and 32 bits for
    // the unfinished code.
    EXPECT_EQ(16 - 17 - 3200 - 32, reader.BitsLeft());
    EXPECT_EQ(0, BitReader::Rbsp(bytes + 3, 1).BitsLeft());
    EXPECT_EQ(0, BitReader::Rbsp(nullptr, 0).BitsLeft());
}

TEST(BitReader, RawBytesInsideThePayload) {
    std::vector<u8> bytes(40);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<u8>(i);
    BitReader reader(bytes.data(), 40);
    reader.Bits(19);
    // 19 bits are rounded up to 24, which is byte 3. After 20 more bytes the next value is 23.
    reader.ByteAlign();
    EXPECT_EQ(3, *reader.BytePointer());
    EXPECT_EQ(37, reader.BytesLeft());
    reader.SkipBytes(20);
    EXPECT_EQ(23u, reader.Bits(8));
    reader.ByteAlign();
    // Leads from byte 24 to 41, one byte past the end, hence the -8 bits.
    reader.SkipBytes(17);
    EXPECT_TRUE(reader.Overrun());
    EXPECT_EQ(-8, reader.BitsLeft());
}

}  // namespace
}  // namespace orv
