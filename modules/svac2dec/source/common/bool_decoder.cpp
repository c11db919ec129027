#include "svac2dec/include/bool_decoder.h"

namespace orv::svac2dec {
namespace {

s32 ReadExpGolomb(SVAC2DecReader& reader, s32 prefixBit, s32 longestPrefix) {
    s32 length = 0;
    while (SVAC2DecReadBit(reader) == prefixBit)
        if (++length > longestPrefix) return kBadCode;
    return (1 << length) - 1 + SVAC2DecReadLiteral(reader, length);
}

// Encoders put a zero behind a last byte of the form 110xxxxx. It is looked for around the reader's position, not
// around the last byte loaded, which depends on the width of the window.
bool EndsPadded(const SVAC2DecReader& reader, const u8* data) {
    const ptrdiff_t used = SVAC2DecReaderFindEnd(reader) - data;
    const ptrdiff_t end = std::min(used + 2, reader.ptBufferEnd - data - 1);
    for (ptrdiff_t i = std::max<ptrdiff_t>(used - 1, 0); i < end; ++i)
        if ((data[i] & 0xE0) == 0xC0 && data[i + 1] == 0) return true;
    return false;
}

}  // namespace

bool SVAC2DecReaderInit(SVAC2DecReader& reader, const u8* data, s32 size) {
    reader = {.uValue = 0, .u32Range = 254, .l32Count = -8, .ptBuffer = data, .ptBufferEnd = data + size};
    return SVAC2DecReadBit(reader);
}

s32 SVAC2DecReadLiteral(SVAC2DecReader& reader, s32 bits) {
    SVAC2DecReader local = reader;
    s32 value = 0;
    for (s32 i = 0; i < bits; ++i)
        value = 2 * value + SVAC2DecReadBit(local);
    reader = local;
    return value;
}

s32 SVAC2DecReadTree(SVAC2DecReader& reader, const s8* tree, const u8* probs) {
    SVAC2DecReader local = reader;
    s32 node = 0;
    do {
        node = tree[node + SVAC2DecRead(local, probs[node >> 1])];
    } while (node > 0);
    reader = local;
    return -node;
}

s32 SVAC2DecReadBoolUvlc(SVAC2DecReader& reader) {
    return ReadExpGolomb(reader, 0, 8);  // its values are sample offsets
}

s32 SVAC2DecReadEPExGolomb(SVAC2DecReader& reader) {
    return ReadExpGolomb(reader, 1, 29);  // the value stays within 30 bits
}

bool SVAC2DecSkipEnd(SVAC2DecReader& reader, const u8* data) {
    // Zeros at the end of the data look like those of the next start code, and nothing is missing without them.
    const bool onlyZerosMissing = reader.uValue == 0 && reader.l32Count >= -16;
    const s32 toWholeByte = (reader.l32Count & 7) != 0 ? reader.l32Count & 7 : 8;
    const s32 bits = toWholeByte + (EndsPadded(reader, data) ? 16 : 8);
    for (s32 i = 0; i < bits; ++i)
        SVAC2DecRead<1>(reader, kEvenChance);
    // Some encoders may flush a whole word, or pad with zeros.
    const u8 *const end = SVAC2DecReaderFindEnd(reader), *const lastWord = reader.ptBufferEnd - 4;
    if (end < lastWord && std::any_of(end, lastWord, [](u8 byte) { return byte != 0; })) return false;
    return onlyZerosMissing || reader.l32Count >= -8;
}

const u8* SVAC2DecReaderFindEnd(const SVAC2DecReader& reader) {
    return reader.ptBuffer - std::max(reader.l32Count, 0) / 8;
}

}  // namespace orv::svac2dec
