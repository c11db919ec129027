// What the deblocking filter needs to know of a macroblock.
#pragma once

#include "common/base/types.h"

namespace orv::h264 {

// Of the slice, in steps of the quantiser: -12 to 12.
struct FilterOffsets {
    s32 a, b;
};

// The quantiser of a plane inside the macroblock, and its averages with those of the neighbours.
struct EdgeQps {
    u8 inner, left, top;
};

struct MacroblockEdges {
    const u8 *vertical, *horizontal;  // 16 strengths each: four edges of four segments
    EdgeQps luma, cb, cr;
    FilterOffsets offsets;
};

}  // namespace orv::h264
