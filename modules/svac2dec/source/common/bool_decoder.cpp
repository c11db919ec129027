#include "svac2dec/include/bool_decoder.h"

namespace orv::svac2dec {
namespace {

s32 ReadExpGolomb(SVAC2DecReader& reader, s32 prefixBit, s32 longestPrefix) {
    s32 length = 0;
    while (SVAC2DecReadBit(reader) == prefixBit)
        if (++length > longestPrefix) return kBadCode;
    return (1 << length) - 1 + SVAC2DecReadLiteral(reader, length);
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
    return ReadExpGolomb(reader, 1, 29);
}

const u8* SVAC2DecReaderFindEnd(const SVAC2DecReader& reader) {
    return reader.ptBuffer - std::max(reader.l32Count, 0) / 8;
}

}  // namespace orv::svac2dec
