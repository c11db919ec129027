// Which luma samples of a picture were reconstructed from sound data: a bit for each, the lowest bit of a byte first.
// Intra blocks are valid, predicted blocks inherit from what they are predicted from, lost blocks stay clear.
#pragma once

#include "common/base/types.h"

namespace orv {

constexpr s32 kValidMapBorder = 32;  // samples on every side, like the luma plane's

// A frame or a field of a map. Width and height are multiples of 16.
struct ValidMap {
    u8* bits;          // of the first sample; null: there is no map
    ptrdiff_t stride;  // bytes: an eighth of the luma stride
    s32 width, height;
};

// Of the picture and its borders
void ValidMapClear(const ValidMap& map);

// Without a map every sample counts.
s64 ValidMapCount(const ValidMap& map);

// Marks the macroblock whose first sample is (x, y).
void ValidMapSetIntra16x16(const ValidMap& map, s32 x, s32 y);

// Whether the 16 samples to the left of that macroblock, or those above it, are valid.
bool ValidMapIsLeftValid(const ValidMap& map, s32 x, s32 y);
bool ValidMapIsTopValid(const ValidMap& map, s32 x, s32 y);

// A block within one macroblock, and where it is predicted from: any sample of the reference or its borders.
struct ValidMapBlock {
    s32 x, y, width, height;
    s32 fromX, fromY;
};
void ValidMapCopy(const ValidMap& map, const ValidMap& reference, const ValidMapBlock& block);
void ValidMapAnd(const ValidMap& map, const ValidMap& reference, const ValidMapBlock& block);  // a second prediction

// The borders that follow from the finished lines from `first` to before `end`, as ExtendPlaneRows makes them.
void ValidMapExtendRows(const ValidMap& map, s32 first, s32 end);

// Makes the borders above and below a frame anew, for it as a whole or for each of its fields.
void ValidMapExtendTopAndBottom(const ValidMap& map, bool fields);

}  // namespace orv
