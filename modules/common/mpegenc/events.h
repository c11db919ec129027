// The levels of a block as events of run and level, and their codes.
#pragma once

#include <bit>
#include <cstdlib>
#include <span>

#include "common/bits/bit_writer.h"
#include "common/mpeg/mpeg4_codes.h"
#include "common/scans/zigzag.h"

namespace orv::mpegenc {

// The code of an event with room for the sign in its last bit, by magnitude and run.
template <s32 kMostMagnitude>
class EventCodes {
 public:
    constexpr void Set(s32 run, s32 magnitude, u32 bits, u32 length) {
        entries_[magnitude][run] = bits << (kLengthBits + 1) | (length + 1);
    }

    // False, and nothing written, when the event has no code.
    [[gnu::always_inline]] bool Write(BitWriter& writer, u32 run, s32 level) const {
        const s32 magnitude = std::abs(level);
        const u32 entry = magnitude <= kMostMagnitude ? entries_[magnitude][run] : 0;
        if (entry == 0) return false;
        writer.Bits(entry >> kLengthBits | (level < 0), entry & ((1 << kLengthBits) - 1));
        return true;
    }

 private:
    static constexpr u32 kLengthBits = 5;

    u32 entries_[kMostMagnitude + 1][64] = {};
};

namespace {  // the including file may be compiled for another processor

[[gnu::always_inline]] inline void PutCode(BitWriter& writer, mpeg::VlcCode code) {
    writer.Bits(code.bits, code.length);
}

// The size of an intra DC difference and its bits, as MPEG-2 and MPEG-4 have them.
inline void PutDcDifference(BitWriter& writer, const mpeg::VlcCode* sizeCodes, s32 difference) {
    const u32 size = static_cast<u32>(std::bit_width(static_cast<u32>(std::abs(difference))));
    const u32 bits = static_cast<u32>(difference < 0 ? difference + (1 << size) - 1 : difference);
    writer.Bits(u32{sizeCodes[size].bits} << size | bits, sizeCodes[size].length + size);
}

// Bit n tells that the level at place n of the zigzag scan is not 0.
inline u64 ScanMask(const s16* levels) {
    u64 mask = 0;
    for (s32 i = 0; i < 64; ++i)
        mask |= u64{levels[kZigzag8x8[i]] != 0} << i;
    return mask;
}

// Calls put(writer, last, run, level) for the levels from place `first` of the scan on.
template <class Put>
[[gnu::always_inline]] inline void PutEvents(BitWriter& stream, const s16* levels, u64 scanMask, u32 first, Put put) {
    BitWriter writer = stream;
    u32 next = first;
    for (u64 left = scanMask >> first << first; left != 0;) {
        const u32 place = static_cast<u32>(std::countr_zero(left));
        left &= left - 1;
        put(writer, left == 0, place - next, levels[kZigzag8x8[place]]);
        next = place + 1;
    }
    stream = writer;
}

}  // namespace
}  // namespace orv::mpegenc
