/*
 * Writes a repeatable sequence of fields and reads it back with the bit reader, then writes it
 * again into buffers that are too short. RandomFields drives both writing and checking, so no list
 * of expected values is kept.
 */
#include "common/bits/bit_writer.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "common/bits/bit_reader.h"

namespace orv {
namespace {

// Fixed-length, ue(v) and se(v) fields of every width in turn.
template <class Visit>
void RandomFields(Visit visit) {
    // The fixed seed gives each call the same fields, on which both tests depend.
    std::mt19937 random(1);
    for (u32 i = 0; i < 300; ++i) {
        const u32 width = 1 + random() % 31;
        visit(width, static_cast<u32>(random()) >> (32 - width));
    }
}

s64 WriteFields(BitWriter& writer) {
    RandomFields([&](u32 width, u32 value) {
        writer.Bits(value, width);
        writer.Ue(value);
        // The lowest bit picks the sign: 6 gives 3 and 7 gives -3.
        writer.Se(static_cast<s32>(value / 2) * (value % 2 ? -1 : 1));
    });
    writer.TrailingBits();
    return writer.Flush();
}

TEST(BitWriter, IsReadBack) {
    std::vector<u8> buffer(8000);
    BitWriter writer(buffer.data(), 8000);
    BitReader reader(buffer.data(), WriteFields(writer));
    RandomFields([&](u32 width, u32 value) {
        EXPECT_EQ(reader.Bits(width), value);
        EXPECT_EQ(reader.Ue(), value);
        EXPECT_EQ(reader.Se(), static_cast<s32>(value / 2) * (value % 2 ? -1 : 1));
    });
    // The stop bit from TrailingBits.
    EXPECT_EQ(reader.Bits(1), 1u);
}

TEST(BitWriter, StopsAtItsEndAndTells) {
    std::vector<u8> whole(8000);
    BitWriter roomy(whole.data(), 8000);
    const s64 bytes = WriteFields(roomy);
    for (const s64 capacity : {s64{0}, s64{5}, bytes - 3, bytes - 1, bytes}) {
        // Beyond the capacity the filler must survive, while Flush still tells the full length.
        std::vector<u8> buffer(8000, 0xA5), expected = buffer;
        std::copy_n(whole.begin(), capacity, expected.begin());
        BitWriter writer(buffer.data(), capacity);
        EXPECT_EQ(WriteFields(writer), bytes);
        EXPECT_EQ(writer.Overflow(), capacity < bytes);
        EXPECT_EQ(buffer, expected) << capacity;
    }
}

}  // namespace
}  // namespace orv
