#include "common/picture/valid_map.h"

#include <bit>
#include <cstring>

#include "common/picture/borders.h"

namespace orv {
namespace {

constexpr s32 kBorderBytes = kValidMapBorder / 8;

// Replaces the bits of each line of the macroblock by combine(bits, source bits, mask of the block).
template <class Combine>
void Inherit(const ValidMap& map, const ValidMap& reference, const ValidMapBlock& block, Combine combine) {
    if (!map.bits || !reference.bits) return;
    const s32 column = block.x % 16;
    const u32 mask = ((1u << block.width) - 1) << column;
    const u8* from = reference.bits + block.fromY * reference.stride + (block.fromX >> 3);
    u8* to = map.bits + block.y * map.stride + block.x / 16 * 2;
    for (s32 y = 0; y < block.height; ++y, from += reference.stride, to += map.stride) {
        const u32 source = from[0] | from[1] << 8 | from[2] << 16;
        u16 line;
        std::memcpy(&line, to, sizeof line);
        line = static_cast<u16>(combine(line, source >> (block.fromX & 7) << column, mask));
        std::memcpy(to, &line, sizeof line);
    }
}

}  // namespace

void ValidMapClear(const ValidMap& map) {
    if (!map.bits) return;
    for (s32 y = -kValidMapBorder; y < map.height + kValidMapBorder; ++y)
        std::memset(map.bits + y * map.stride - kBorderBytes, 0, static_cast<size_t>(map.width / 8 + 2 * kBorderBytes));
}

s64 ValidMapCount(const ValidMap& map) {
    if (!map.bits) return s64{map.width} * map.height;
    s64 count = 0;
    for (s32 y = 0; y < map.height; ++y) {
        for (s32 x = 0; x < map.width / 8; x += 2) {
            u16 bits;
            std::memcpy(&bits, map.bits + y * map.stride + x, sizeof bits);
            count += std::popcount(bits);
        }
    }
    return count;
}

void ValidMapSetIntra16x16(const ValidMap& map, s32 x, s32 y) {
    if (!map.bits) return;
    for (s32 line = y; line < y + 16; ++line)
        std::memset(map.bits + line * map.stride + x / 8, 0xFF, 2);
}

bool ValidMapIsLeftValid(const ValidMap& map, s32 x, s32 y) {
    u32 bits = 0x80;
    for (s32 line = y; line < y + 16; ++line)
        bits &= map.bits[line * map.stride + x / 8 - 1];
    return bits != 0;
}

bool ValidMapIsTopValid(const ValidMap& map, s32 x, s32 y) {
    const u8* const above = map.bits + (y - 1) * map.stride + x / 8;
    return (above[0] & above[1]) == 0xFF;
}

void ValidMapCopy(const ValidMap& map, const ValidMap& reference, const ValidMapBlock& block) {
    Inherit(map, reference, block, [](u32 line, u32 source, u32 mask) { return (line & ~mask) | (source & mask); });
}

void ValidMapAnd(const ValidMap& map, const ValidMap& reference, const ValidMapBlock& block) {
    Inherit(map, reference, block, [](u32 line, u32 source, u32 mask) { return line & (source | ~mask); });
}

void ValidMapExtendRows(const ValidMap& map, s32 first, s32 end) {
    if (!map.bits || first >= end) return;
    const s32 width = map.width / 8;
    for (s32 y = first; y < end; ++y) {
        u8* const line = map.bits + y * map.stride;
        std::memset(line - kBorderBytes, line[0] & 1 ? 0xFF : 0, kBorderBytes);
        std::memset(line + width, line[width - 1] & 0x80 ? 0xFF : 0, kBorderBytes);
    }
    const size_t bytes = static_cast<size_t>(width + 2 * kBorderBytes);
    u8* const top = map.bits - kBorderBytes;
    u8* const bottom = top + (map.height - 1) * map.stride;
    for (s32 i = 1; i <= kValidMapBorder; ++i) {
        if (first == 0) std::memcpy(top - i * map.stride, top, bytes);
        if (end == map.height) std::memcpy(bottom + i * map.stride, bottom, bytes);
    }
}

void ValidMapExtendTopAndBottom(const ValidMap& map, bool fields) {
    if (map.bits)
        ExtendTopAndBottom(map.bits, map.stride, map.width / 8, map.height, kBorderBytes, kValidMapBorder, fields);
}

}  // namespace orv
