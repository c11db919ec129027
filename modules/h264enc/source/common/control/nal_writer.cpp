#include "h264enc/include/nal_writer.h"

#include <cstring>

#include "common/nal/nal_escape.h"
#include "h264enc/include/errors.h"

namespace orv::h264enc {

void BitStreamInit_c(H264EncBitWriter& writer, u8* output, s32 capacity) {
    writer.output = output;
    writer.capacity = capacity;
    writer.bytes = writer.units = 0;
}

void BeginUnit(H264EncBitWriter& writer, NalUnitType type) {
    constexpr u32 kRefIdc = 1;
    writer.bits = BitWriter(writer.work, writer.workBytes);
    writer.bits.Bits(kRefIdc << 5 | type, 8);
}

void BitStreamAlign1_c(H264EncBitWriter& writer) {
    const u32 count = writer.bits.BitsToByteEnd();
    writer.bits.Bits((1u << count) - 1, count);
}

u32 AppendUnit(H264EncBitWriter& writer, s64 bytes) {
    constexpr u8 kStartCode[] = {0, 0, 0, 1};
    constexpr u32 kOverflow = kErrors["ERR_VID_H264ENC_BS_BUFFER_OVERFLOW"];
    const s32 room = writer.capacity - writer.bytes, prefix = writer.packets ? 0 : sizeof(kStartCode);
    if (bytes > writer.workBytes || room < prefix) return kOverflow;
    u8* const out = writer.output + writer.bytes;
    std::memcpy(out, kStartCode, static_cast<size_t>(prefix));
    const s64 escaped = EscapeNalUnit(writer.work, bytes, out + prefix, room - prefix);
    if (escaped == kNalDoesNotFit) return kOverflow;

    const s32 length = prefix + static_cast<s32>(escaped), filled = writer.fill ? AlignUp(length, 4) : length;
    if (filled > room) return kOverflow;
    std::memset(out + length, 0, static_cast<size_t>(filled - length));
    if (writer.packets) {
        if (writer.units == kPacketTableEntries) return kErrors["ERR_VID_H264ENC_MAX_SLICE_NUM"];
        writer.unitBytes[writer.units++] = filled;
    }
    writer.bytes += filled;
    return 0;
}

u32 EndUnit(H264EncBitWriter& writer) {
    writer.bits.TrailingBits();
    return AppendUnit(writer, writer.bits.Flush());
}

}  // namespace orv::h264enc
