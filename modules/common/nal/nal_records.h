// Turns what a host hands to a decoder, a byte stream with start codes or a table of packets, into a row of records:
// a 3-byte big-endian length that counts itself, then a NAL unit without its emulation-prevention bytes.
#pragma once

#include "common/base/types.h"

namespace orv {

// One NAL unit, header byte first; never empty.
struct VidNalRecord {
    const u8* pu8Unit;
    s32 l32Bytes;
};

// Walks over records:  for (VidNalRecord unit; walk.Next(unit);) ...
class VidNalWalk {
 public:
    VidNalWalk(const u8* records, s64 bytes) : begin_(records), next_(records), end_(records + bytes) {}

    bool Next(VidNalRecord& unit) {
        constexpr s32 kLengthBytes = 3;
        if (end_ - next_ <= kLengthBytes) return false;
        const s32 length = next_[0] << 16 | next_[1] << 8 | next_[2];
        if (length <= kLengthBytes || length > end_ - next_) return false;
        unit = {next_ + kLengthBytes, length - kLengthBytes};
        next_ += length;
        return true;
    }

    // Bytes of the records walked over so far
    s64 Offset() const { return next_ - begin_; }

 private:
    const u8* begin_;
    const u8* next_;
    const u8* end_;
};

// Where emulation-prevention bytes were taken out, as offsets into the records: entry points into a payload count
// them. Those that find no room are not noted.
struct VidNalRemovals {
    s32* pl32Offsets;
    s32 l32Capacity;
    s32 l32Count;
};

constexpr s32 kPacketTableBytes = 512;
constexpr s32 kPacketTableEntries = 128;

// A byte stream starts with two or more zero bytes and a 1; every other input is a packet table: 128 little-endian
// lengths, then the packets, each at least one NAL unit. The first length of 0 or less ends the table.
bool VidIsByteStream(const u8* input, s64 bytes);
s32 VidPacketLength(const u8* input, s32 index);

// Writes the records of an input and returns their bytes: 0 when it holds no unit, never more than the input's own.
// Inputs reach up to 16 MB less one byte; nothing is taken from a longer one.
s32 VidUnpackInput(const u8* input, s64 bytes, u8* records, VidNalRemovals* removals = nullptr);

}  // namespace orv
