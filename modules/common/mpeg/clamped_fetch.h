// Reference samples for a vector that leaves the memory of its plane: each is the nearest one inside.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg {

struct Plane {
    const u8* samples;
    ptrdiff_t stride;
    s32 width, height;
};

// The largest block with the column and the row more that interpolation reads.
struct FetchedBlock {
    static constexpr ptrdiff_t kStride = 32;
    alignas(16) u8 samples[17 * kStride];
};

// Takes every lineStep-th line from y on.
void FetchClamped(FetchedBlock& block, const Plane& plane, s32 x, s32 y, s32 width, s32 height, s32 lineStep);

}  // namespace orv::mpeg
