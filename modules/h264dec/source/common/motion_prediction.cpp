/*
 * Collects one list's motion from the neighbouring macroblocks into the border cells that
 * H264DecPredictMv reads.
 */
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

void H264DecFillMotionCache(const H264DecSliceContext& context, H264DecMotionCache& cache, s32 list) {
    const auto fill = [&](s32 cell, H264DecNeighbour which, s32 block) {
        const NeighbourMotion motion = LoadNeighbour(context, which, list, block);
        cache.as8RefIdx[cell] = static_cast<s8>(motion.ref);
        cache.atMv[cell] = motion.mv;
    };
    // A lower 16x8 part starts at cell 28 and looks above right at 28 - 8 + 4 = 24.
    cache.as8RefIdx[24] = H264DEC_REF_UNAVAILABLE;
    fill(3, kNbTopLeft, kBottomRow[3]);
    fill(8, kNbTopRight, kBottomRow[0]);
    for (s32 i = 0; i < 4; ++i) {
        fill(4 + i, kNbTop, kBottomRow[i]);
        fill(11 + 8 * i, kNbLeft, kRightColumn[i]);
    }
}

}  // namespace orv::h264dec
