// The parts around a block of the current CTU, and whether it may use them. A part is a square of 4x4 luma samples and
// is named by the place of its first sample in the picture; all tables are reached by such places.
#pragma once

#include <array>

#include "h265dec/include/context.h"

namespace orv::h265dec {

constexpr s32 kPartSize = 4;

struct Block {
    s32 x, y, width, height;
};

struct Place {
    s32 x, y;
};

// Available: inside the picture, in the same slice and tile, and not decoded later.
struct Neighbour {
    s32 x, y;
    bool available;
};

struct Corners {
    Place topLeft, topRight, bottomLeft;
};

inline Corners H265DecDeriveLeftTopBottomIdxGeneral(const Block& block) {
    return {{block.x, block.y},
            {block.x + block.width - kPartSize, block.y},
            {block.x, block.y + block.height - kPartSize}};
}
inline Place H265DecDeriveRightBottomIdx(const Block& block) {
    return {block.x + block.width - kPartSize, block.y + block.height - kPartSize};
}
inline Place H265DecDeriveCenterIdx(const Block& block) {
    return {block.x + (block.width / 2 & -kPartSize), block.y + (block.height / 2 & -kPartSize)};
}

inline bool H265DecIsEqualCol(Place a, Place b) {
    return a.x == b.x;
}
inline bool H265DecIsEqualRow(Place a, Place b) {
    return a.y == b.y;
}
inline bool H265DecIsEqualRowOrCol(Place a, Place b) {
    return H265DecIsEqualRow(a, b) || H265DecIsEqualCol(a, b);
}

// Whether a part lies in the first column or row of the CTU, and whether it lies before its end.
inline bool H265DecIsZeroCol(const H265DecContext& context, Place part) {
    return part.x == context.ctuX;
}
inline bool H265DecIsZeroRow(const H265DecContext& context, Place part) {
    return part.y == context.ctuY;
}
inline bool H265DecLessThanCol(const H265DecContext& context, Place part) {
    return part.x - context.ctuX < context.tSps.geometry.CtbSize();
}
inline bool H265DecLessThanRow(const H265DecContext& context, Place part) {
    return part.y - context.ctuY < context.tSps.geometry.CtbSize();
}

// The place of each part of a CTU in decoding order, by row and column.
inline constexpr auto kRasterToZscan = [] {
    std::array<std::array<u8, 16>, 16> order{};
    for (u32 y = 0; y < 16; ++y)
        for (u32 x = 0; x < 16; ++x)
            for (u32 bit = 0; bit < 4; ++bit)
                order[y][x] |= static_cast<u8>(((x >> bit & 1) | (y >> bit & 1) << 1) << 2 * bit);
    return order;
}();

// Of two parts of the CTU.
inline bool ComesBefore(const H265DecContext& context, Place a, Place b) {
    const auto order = [&](Place part) {
        return kRasterToZscan[(part.y - context.ctuY) >> 2][(part.x - context.ctuX) >> 2];
    };
    return order(a) < order(b);
}

inline Neighbour H265DecGetPULeft(const H265DecContext& context, Place part) {
    return {part.x - kPartSize, part.y, !H265DecIsZeroCol(context, part) || context.hasLeft};
}

inline Neighbour H265DecGetPUAbove(const H265DecContext& context, Place part) {
    return {part.x, part.y - kPartSize, !H265DecIsZeroRow(context, part) || context.hasAbove};
}

inline Neighbour H265DecGetPUAboveLeft(const H265DecContext& context, Place part) {
    const bool available = !H265DecIsZeroRow(context, part)  ? H265DecGetPULeft(context, part).available
                           : H265DecIsZeroCol(context, part) ? context.hasAboveLeft
                                                             : context.hasAbove;
    return {part.x - kPartSize, part.y - kPartSize, available};
}

// In the row above, so many parts further right: at most the width of a CTU.
inline Neighbour H265DecGetPUAboveRightAdi(const H265DecContext& context, Place part, s32 parts) {
    const Place at = {part.x + parts * kPartSize, part.y - kPartSize};
    if (at.x >= context.tSps.geometry.picWidth) return {at.x, at.y, false};
    const bool sameColumn = H265DecLessThanCol(context, at);
    if (H265DecIsZeroRow(context, part)) return {at.x, at.y, sameColumn ? context.hasAbove : context.hasAboveRight};
    return {at.x, at.y, sameColumn && ComesBefore(context, at, part)};
}

// In the column to the left, so many parts further down.
inline Neighbour H265DecGetPUBelowLeftAdi(const H265DecContext& context, Place part, s32 parts) {
    const Place at = {part.x - kPartSize, part.y + parts * kPartSize};
    if (at.y >= context.tSps.geometry.picHeight || !H265DecLessThanRow(context, at)) return {at.x, at.y, false};
    return {at.x, at.y, H265DecIsZeroCol(context, part) ? context.hasLeft : ComesBefore(context, at, part)};
}

inline Neighbour H265DecGetPUAboveRight(const H265DecContext& context, Place part) {
    return H265DecGetPUAboveRightAdi(context, part, 1);
}

inline Neighbour H265DecGetPUBelowLeft(const H265DecContext& context, Place part) {
    return H265DecGetPUBelowLeftAdi(context, part, 1);
}

// No step of decoding looks forward like these two. The CTUs to the right and below come later, so only parts of the
// current one count, and they hold something only once it is decoded.
inline Neighbour H265DecGetPURight(const H265DecContext& context, Place part) {
    const Place at = {part.x + kPartSize, part.y};
    return {at.x, at.y, at.x < context.tSps.geometry.picWidth && H265DecLessThanCol(context, at)};
}

inline Neighbour H265DecGetPUBelow(const H265DecContext& context, Place part) {
    const Place at = {part.x, part.y + kPartSize};
    return {at.x, at.y, at.y < context.tSps.geometry.picHeight && H265DecLessThanRow(context, at)};
}

}  // namespace orv::h265dec
