/*
 * Appends NAL units with start codes to an output buffer that the caller provides. A unit is first
 * written into a buffer of its own, through the writer handed out at its beginning, and then
 * escaped into the output. Once a unit does not fit, the full flag keeps later ones out until the
 * stream is initialised again.
 */
#include "h265enc/include/bit_stream.h"

#include <cstring>

#include "common/nal/nal_escape.h"

namespace orv::h265enc {

void BitStreamInit(H265EncBitStream& stream, u8* output, s64 capacity) {
    stream.output = output;
    stream.outputCapacity = capacity;
    stream.outputBytes = 0;
    stream.full = false;
}

BitWriter BitStreamBeginUnit(H265EncBitStream& stream, NalUnitType type) {
    BitWriter writer(stream.unit, stream.unitCapacity);
    // The type sits above nine bits of layer and temporal fields: type 32 gives 0x4001.
    writer.Bits(type << 9 | 1, 16);  // layer 0, temporal layer 0
    return writer;
}

void H265EncBitStreamPostProcess(H265EncBitStream& stream, s64 bytes, bool pad4) {
    constexpr u8 kStartCode[] = {0, 0, 0, 1};
    constexpr s64 kStartBytes = sizeof(kStartCode);
    u8* const out = stream.output + stream.outputBytes;
    const s64 room = stream.outputCapacity - stream.outputBytes - kStartBytes;
    stream.full |= bytes > stream.unitCapacity || room < 0;
    if (stream.full) return;

    // Rounding the room down to a multiple of 4 reserves space for the padding: with 10 bytes
    // left, at most 8 may be used, and 5 escaped bytes then take 3 zeros.
    const s64 escaped = EscapeNalUnit(stream.unit, bytes, out + kStartBytes, pad4 ? room & ~3 : room);
    stream.full = escaped == kNalDoesNotFit;
    if (stream.full) return;
    const s64 padding = pad4 ? -escaped & 3 : 0;
    std::memcpy(out, kStartCode, kStartBytes);
    std::memset(out + kStartBytes + escaped, 0, static_cast<size_t>(padding));
    stream.outputBytes += kStartBytes + escaped + padding;
}

}  // namespace orv::h265enc
