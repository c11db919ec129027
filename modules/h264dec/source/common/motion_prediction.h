// Motion vector prediction from the blocks around a partition.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/base/arithmetic.h"
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// Reference indices and vectors of one list around the current macroblock, in the layout of H264DecCachePos. Cell 3
// holds the block above left, cell 8 the one above right of the macroblock. Cell 24 stands for blocks to the right that
// are decoded later.
struct H264DecMotionCache {
    s8 as8RefIdx[40];
    H264DecMv atMv[40];
};

// A part of a macroblock that has one vector a list, in 4x4 blocks.
struct Partition {
    s32 x, y, width, height;

    constexpr s32 FirstBlock() const { return 8 * (y / 2) + 4 * (x / 2) + 2 * (y % 2) + x % 2; }
};

struct NeighbourMotion {
    s32 ref;
    H264DecMv mv;
};

// Gives one list's motion to `kBlocks` 4x4 blocks of the current macroblock: to one, a quadrant or all.
template <s32 kBlocks>
[[gnu::always_inline]] inline void StoreMotion(H264DecSliceContext& context, s32 list, u32 first, H264DecMv mv,
                                               s32 ref) {
    H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const u32 vector = std::bit_cast<u32>(mv);  // as one number it is spread over the blocks without detours
    for (s32 i = 0; i < kBlocks; ++i)
        std::memcpy(motion.Mvs(list) + first + i, &vector, sizeof(vector));
    std::memset(motion.RefIdx(list) + first, ref, kBlocks);
    std::fill_n(motion.RefPic(list) + first / 4, (kBlocks + 3) / 4, context.au64RefPic[list][ref + 1]);
    context.l32MaxMvY = std::max<s32>(context.l32MaxMvY, mv.y);
}

// One block of a neighbouring macroblock that is there.
[[gnu::always_inline]] inline NeighbourMotion MotionOfNeighbour(const H264DecSliceContext& context,
                                                                H264DecNeighbour which, s32 list, s32 block) {
    const s32 above = -context.tPic.l32MotionStorePitch;
    const s32 record = which == kNbLeft ? -1 : which == kNbTop ? above : which == kNbTopRight ? above + 1 : above - 1;
    const H264DecMbMotion& motion = context.ptMBInfo->ptMotion[record];
    return {motion.RefIdx(list)[block], motion.Mvs(list)[block]};
}

[[gnu::always_inline]] inline NeighbourMotion LoadNeighbour(const H264DecSliceContext& context, H264DecNeighbour which,
                                                            s32 list, s32 block) {
    if (!(context.u8MbAvail & which)) return {H264DEC_REF_UNAVAILABLE, {0, 0}};
    return MotionOfNeighbour(context, which, list, block);
}

// The neighbours of a 16x16 partition; the block above left stands in for a missing one above right.
struct MbNeighbourMotion {
    NeighbourMotion a, b, c;

    [[gnu::always_inline]] MbNeighbourMotion(const H264DecSliceContext& context, s32 list) {
        if (context.u8MbAvail == kNbAll) [[likely]] {
            a = MotionOfNeighbour(context, kNbLeft, list, kRightColumn[0]);
            b = MotionOfNeighbour(context, kNbTop, list, kBottomRow[0]);
            c = MotionOfNeighbour(context, kNbTopRight, list, kBottomRow[0]);
        } else {
            a = LoadNeighbour(context, kNbLeft, list, kRightColumn[0]);
            b = LoadNeighbour(context, kNbTop, list, kBottomRow[0]);
            c = context.u8MbAvail & kNbTopRight ? LoadNeighbour(context, kNbTopRight, list, kBottomRow[0])
                                                : LoadNeighbour(context, kNbTopLeft, list, kBottomRow[3]);
        }
    }
};

// The vector of the only neighbour that uses the same reference, otherwise the median.
[[gnu::always_inline]] inline H264DecMv MedianPrediction(const NeighbourMotion& a, const NeighbourMotion& b,
                                                         const NeighbourMotion& c, s32 ref) {
    if (a.mv == b.mv && b.mv == c.mv) return a.mv;  // whichever rule holds
    const bool sameA = a.ref == ref, sameB = b.ref == ref, sameC = c.ref == ref;
    if (sameA + sameB + sameC == 1) return sameA ? a.mv : sameB ? b.mv : c.mv;
    if (b.ref == H264DEC_REF_UNAVAILABLE && c.ref == H264DEC_REF_UNAVAILABLE && a.ref != H264DEC_REF_UNAVAILABLE)
        return a.mv;
    return {MedianOfThree(a.mv.x, b.mv.x, c.mv.x), MedianOfThree(a.mv.y, b.mv.y, c.mv.y)};
}

// Predictor of a 16x16 partition.
inline H264DecMv H264DecNeighbourMvPred(const H264DecSliceContext& context, s32 ref, s32 list) {
    const MbNeighbourMotion n(context, list);
    return MedianPrediction(n.a, n.b, n.c, ref);
}

// Fills the cells of a cache that lie outside the macroblock.
void H264DecFillMotionCache(const H264DecSliceContext& context, H264DecMotionCache& cache, s32 list);

enum class PartShape { k16x8, k8x16, kOther };

// Predictor of a partition, whose own reference index stands in the cache already.
inline H264DecMv H264DecPredictMv(const H264DecMotionCache& cache, Partition part, PartShape shape) {
    const s32 block = part.FirstBlock(), width = part.width;
    const auto at = [&](s32 cell) { return NeighbourMotion{cache.as8RefIdx[cell], cache.atMv[cell]}; };
    const s32 cell = H264DecCachePos[block];
    const s32 ref = cache.as8RefIdx[cell];
    const NeighbourMotion a = at(cell - 1), b = at(cell - 8);
    // The block above right may belong to a partition that is decoded later.
    const bool later = (block & 3) == 3 || (width == 2 && (block & 3) == 2);
    NeighbourMotion c = at(later ? cell - 9 : cell - 8 + width);
    if (c.ref == H264DEC_REF_UNAVAILABLE) c = at(cell - 9);

    if (shape == PartShape::k16x8) {
        const NeighbourMotion& preferred = block == 0 ? b : a;
        if (preferred.ref == ref) return preferred.mv;
    } else if (shape == PartShape::k8x16) {
        const NeighbourMotion& preferred = block == 0 ? a : c;
        if (preferred.ref == ref) return preferred.mv;
    }
    return MedianPrediction(a, b, c, ref);
}

// Motion of a skipped P macroblock, with reference index 0.
[[gnu::always_inline]] inline H264DecMv H264DecPSkipMotion(const H264DecSliceContext& context) {
    constexpr u32 kBoth = kNbLeft | kNbTop;
    if ((context.u8MbAvail & kBoth) != kBoth) return {0, 0};
    const MbNeighbourMotion n(context, 0);
    const auto still = [](const NeighbourMotion& other) { return (other.ref | std::bit_cast<s32>(other.mv)) == 0; };
    if (still(n.a) | still(n.b)) return {0, 0};
    return MedianPrediction(n.a, n.b, n.c, 0);
}

// Motion of a direct macroblock, or of the direct quadrants of B_8x8, for all 16 blocks of the current motion record.
// Returns 0 or an error code; `split` gets a bit for each quadrant whose 4x4 blocks move differently.
// `direct` has a bit for each quadrant that needs it.
u32 H264DecDirectMotion(H264DecSliceContext& context, u8& split, u32 direct = 15);

}  // namespace orv::h264dec
