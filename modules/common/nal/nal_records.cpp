#include "common/nal/nal_records.h"

#include <cstring>

namespace orv {
namespace {

constexpr s32 kStartCodeBytes = 3;
constexpr s32 kLengthBytes = 3;  // in front of each record
constexpr u8 kPreventionByte = 3;

// The next place where two zero bytes are followed by a byte of at most `third`, or the end.
const u8* FindZeros(const u8* data, const u8* end, u8 third) {
    while (end - data >= 3) {
        if (data[2] > third)
            data += 3;
        else if (data[0] == 0 && data[1] == 0)
            return data;
        else
            ++data;
    }
    return end;
}

const u8* FindStartCode(const u8* data, const u8* end) {
    while ((data = FindZeros(data, end, 1)) != end && data[2] != 1)
        ++data;
    return data;
}

class RecordWriter {
 public:
    RecordWriter(u8* records, VidNalRemovals* removals) : begin_(records), write_(records), removals_(removals) {}

    // Takes one unit and returns the place of the zeros that end it.
    const u8* Unit(const u8* data, const u8* end) {
        u8* const record = write_;
        write_ += kLengthBytes;
        for (;;) {
            const u8* zeros = FindZeros(data, end, kPreventionByte);
            const bool prevention = zeros != end && zeros[2] >= 2;
            const u8* stop = prevention ? zeros + 2 : zeros;
            std::memcpy(write_, data, static_cast<size_t>(stop - data));
            write_ += stop - data;
            data = stop;
            if (!prevention) break;
            if (*data == kPreventionByte) {
                ++data;
                NoteRemoval();
            }
        }
        const s64 length = write_ - record;
        if (length == kLengthBytes) {  // an empty unit
            write_ = record;
        } else {
            record[0] = static_cast<u8>(length >> 16);
            record[1] = static_cast<u8>(length >> 8);
            record[2] = static_cast<u8>(length);
        }
        return data;
    }

    // Takes the units behind the start codes.
    void Stream(const u8* data, const u8* end) {
        while ((data = FindStartCode(data, end)) != end)
            data = Unit(data + kStartCodeBytes, end);
    }

    s32 Bytes() const { return static_cast<s32>(write_ - begin_); }

 private:
    void NoteRemoval() {
        if (removals_ && removals_->l32Count < removals_->l32Capacity)
            removals_->pl32Offsets[removals_->l32Count++] = Bytes();
    }

    u8* begin_;
    u8* write_;
    VidNalRemovals* removals_;
};

}  // namespace

bool VidIsByteStream(const u8* input, s64 bytes) {
    s64 zeros = 0;
    while (zeros < bytes && input[zeros] == 0)
        ++zeros;
    return zeros >= 2 && zeros < bytes && input[zeros] == 1;
}

s32 VidPacketLength(const u8* input, s32 index) {
    const u8* entry = input + 4 * index;
    return static_cast<s32>(static_cast<u32>(entry[3]) << 24 | entry[2] << 16 | entry[1] << 8 | entry[0]);
}

s32 VidUnpackInput(const u8* input, s64 bytes, u8* records, VidNalRemovals* removals) {
    if (bytes >= 1 << (8 * kLengthBytes)) return 0;  // a record could not tell its length
    const u8* const end = input + bytes;
    RecordWriter writer(records, removals);
    if (VidIsByteStream(input, bytes)) {
        writer.Stream(input, end);
    } else if (bytes >= kPacketTableBytes) {
        const u8* packet = input + kPacketTableBytes;
        for (s32 i = 0; i < kPacketTableEntries; ++i) {
            const s32 length = VidPacketLength(input, i);
            if (length <= 0 || length > end - packet) break;
            // A packet may hold further units behind start codes of its own.
            writer.Stream(writer.Unit(packet, packet + length), packet + length);
            packet += length;
        }
    }
    return writer.Bytes();
}

}  // namespace orv
