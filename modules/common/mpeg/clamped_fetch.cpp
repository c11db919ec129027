/*
 * Copies a block sample by sample, clamping each coordinate to the plane, so that edge samples
 * repeat outwards.
 */
#include "common/mpeg/clamped_fetch.h"

namespace orv::mpeg {

void FetchClamped(FetchedBlock& block, const Plane& plane, s32 x, s32 y, s32 width, s32 height, s32 lineStep) {
    for (s32 row = 0; row < height; ++row) {
        const u8* line = plane.samples + Clip3(0, plane.height - 1, y + row * lineStep) * plane.stride;
        for (s32 column = 0; column < width; ++column)
            block.samples[row * FetchedBlock::kStride + column] = line[Clip3(0, plane.width - 1, x + column)];
    }
}

}  // namespace orv::mpeg
