/*
 * Feeds byte streams and packet tables to the unpacker and walks the records that it writes. A
 * record is a length of three bytes, high byte first, that counts itself too, and then the unit.
 * Unpack joins both steps, so that expected results are plain lists of units. The last test gives
 * the walk records made by hand, to see it stop at bad lengths.
 */
#include "common/nal/nal_records.h"

#include <gtest/gtest.h>

#include <vector>

namespace orv {
namespace {

using Bytes = std::vector<u8>;

std::vector<Bytes> Unpack(const Bytes& input, VidNalRemovals* removals = nullptr) {
    // The records get no more room than the input had; a length takes as many bytes as a start
    // code 0 0 1.
    Bytes records(input.size());
    const s32 bytes = VidUnpackInput(input.data(), static_cast<s64>(input.size()), records.data(), removals);
    std::vector<Bytes> units;
    VidNalWalk walk(records.data(), bytes);
    for (VidNalRecord unit; walk.Next(unit);)
        units.emplace_back(unit.pu8Unit, unit.pu8Unit + unit.l32Bytes);
    // A walk that gave up at a bad record would stop short of the bytes written.
    EXPECT_EQ(bytes, walk.Offset());
    return units;
}

TEST(NalRecords, ByteStreams) {
    const struct {
        const char* name;
        Bytes input;
        std::vector<Bytes> units;
    } cases[] = {
        {"two units", {0, 0, 0, 1, 7, 1, 0, 0, 1, 8, 2}, {{7, 1}, {8, 2}}},
        {"emulation prevention",
         {0, 0, 1, 7, 0, 0, 3, 1, 0, 0, 3, 3, 0, 0, 3, 0, 0, 3},
         {{7, 0, 0, 1, 0, 0, 3, 0, 0, 0, 0}}},
        {"two zeros and a 2", {0, 0, 1, 7, 0, 0, 2, 0, 0, 1, 8}, {{7, 0, 0, 2}, {8}}},
        {"trailing zeros and filling", {0, 0, 0, 0, 1, 7, 1, 0, 0, 0, 0, 9, 0, 0, 0, 1, 8, 2}, {{7, 1}, {8, 2}}},
        {"start codes without a unit", {0, 0, 1, 0, 0, 1, 0, 0, 1, 7, 0, 0, 1}, {{7}}},
        {"no start code", {0, 0, 2, 7, 7, 7}, {}},
        {"zeros", {0, 0, 0}, {}},
        {"nothing", {}, {}},
    };
    for (const auto& one : cases)
        EXPECT_EQ(one.units, Unpack(one.input)) << one.name;
}

TEST(NalRecords, NotesWhereBytesWereTakenOut) {
    // Offsets count within the records, length bytes included, and point at the byte behind the
    // gap: three length bytes and 7 0 0 put the 1 at 6, two more zeros put the 2 at 9. The third 3
    // ends the input, and the list has room for two.
    s32 offsets[2];
    VidNalRemovals removals = {offsets, 2, 0};
    Unpack({0, 0, 1, 7, 0, 0, 3, 1, 0, 0, 3, 2, 0, 0, 3}, &removals);
    ASSERT_EQ(2, removals.l32Count);
    EXPECT_EQ(6, offsets[0]);
    EXPECT_EQ(9, offsets[1]);
}

// Writes lengths low byte first, so -5 becomes FB FF FF FF, and leaves the other entries 0.
// Callers must not pass more lengths than the table holds.
Bytes PacketTable(const std::vector<s32>& lengths, const Bytes& payload) {
    Bytes input(kPacketTableBytes);
    for (size_t i = 0; i < lengths.size(); ++i)
        for (size_t k = 0; k < 4; ++k)
            input[4 * i + k] = static_cast<u8>(lengths[i] >> (8 * k));
    input.insert(input.end(), payload.begin(), payload.end());
    return input;
}

TEST(NalRecords, PacketTables) {
    // The lengths 7 and 2 give three units, since the first packet has a start code inside. A
    // length of 0 ends the table, so what follows it in 2, 0, 2 does not count.
    const Bytes payload = {7, 1, 0, 0, 1, 8, 2, 6, 5};
    EXPECT_EQ((std::vector<Bytes>{{7, 1}, {8, 2}, {6, 5}}), Unpack(PacketTable({7, 2}, payload)));
    EXPECT_EQ((std::vector<Bytes>{{7, 1}}), Unpack(PacketTable({2, 0, 2}, payload)));
    EXPECT_EQ((std::vector<Bytes>{{7, 1}}), Unpack(PacketTable({2, 8}, payload)));  // past the end
    EXPECT_TRUE(Unpack(PacketTable({-5}, payload)).empty());
    EXPECT_TRUE(Unpack(Bytes(kPacketTableBytes - 1, 1)).empty());
    EXPECT_EQ(128u, Unpack(PacketTable(std::vector<s32>(128, 1), Bytes(200, 9))).size());
    EXPECT_EQ(-5, VidPacketLength(PacketTable({4, -5}, {}).data(), 1));
}

TEST(NalRecords, WalkStopsAtDamagedLengths) {
    // Of four bytes, a length of 4 leaves one for the unit, 5 reaches past the end and 3 leaves no
    // unit. Two bytes do not even hold a length.
    const Bytes good = {0, 0, 4, 7}, longer = {0, 0, 5, 7}, empty = {0, 0, 3, 7}, cut = {0, 0};
    VidNalRecord unit;
    EXPECT_TRUE(VidNalWalk(good.data(), 4).Next(unit));
    EXPECT_FALSE(VidNalWalk(longer.data(), 4).Next(unit));
    EXPECT_FALSE(VidNalWalk(empty.data(), 4).Next(unit));
    EXPECT_FALSE(VidNalWalk(cut.data(), 2).Next(unit));
}

}  // namespace
}  // namespace orv
