// Portable boundary strengths.
#include <cstring>

#include "h264dec/include/kernel_forms.h"
#include "h264dec/source/common/edge_neighbours.h"

namespace orv::h264dec {
namespace {

// Number of the 4x4 block at a column and row of the macroblock.
constexpr s32 BlockAt(s32 column, s32 row) {
    // Blocks count quadrant by quadrant, in z-order: column 3, row 2 gives 8 + 4 + 0 + 1 = 13. So
    // index >> 2 is the 8x8 quadrant, which selects the reference picture.
    return 8 * (row >> 1) + 4 * (column >> 1) + 2 * (row & 1) + (column & 1);
}

// One side of an edge segment; motion may be the neighbouring macroblock's record, and index then
// counts inside that one.
struct Block {
    const H264DecMbMotion* motion;
    s32 index;
    bool coded;
};

bool VectorsDiffer(H264DecMv a, H264DecMv b, s32 verticalLimit) {
    // Vectors are in quarter samples, so 4 is one whole luma sample. A distance of exactly the
    // limit already counts as different.
    const s32 x = a.x - b.x, y = a.y - b.y;
    return x >= 4 || x <= -4 || y >= verticalLimit || y <= -verticalLimit;
}

// 1 when the blocks are predicted from different pictures or with vectors too far apart. It does not matter which list
// a picture comes from.
u8 H264DecBiPredStrength_c(const Block& p, const Block& q, s32 verticalLimit) {
    const u64 p0 = p.motion->au64RefPicL0[p.index >> 2], p1 = p.motion->au64RefPicL1[p.index >> 2];
    const u64 q0 = q.motion->au64RefPicL0[q.index >> 2], q1 = q.motion->au64RefPicL1[q.index >> 2];
    const H264DecMv pv0 = p.motion->atMvL0[p.index], pv1 = p.motion->atMvL1[p.index];
    const H264DecMv qv0 = q.motion->atMvL0[q.index], qv1 = q.motion->atMvL1[q.index];
    const auto alike = [&](u64 a0, u64 a1, H264DecMv av0, H264DecMv av1) {
        return a0 == q0 && a1 == q1 && !VectorsDiffer(av0, qv0, verticalLimit) &&
               !VectorsDiffer(av1, qv1, verticalLimit);
    };
    // Both pairings are tried, since p may hold in list 1 what q holds in list 0. When both lists
    // name the same picture, one matching pairing is enough for 0.
    return !alike(p0, p1, pv0, pv1) && !alike(p1, p0, pv1, pv0);
}

// Strengths of the four vertical or horizontal edges. `neighbour` is null when the outer edge is not filtered.
template <bool kVertical>
void DirectionStrengths(const H264DecSliceContext& context, const H264DecMbNbInfo* neighbour,
                        const H264DecMbMotion* neighbourMotion, u8* strengths) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    std::memset(strengths, 0, 16);
    if (neighbour && (IsIntra(mb.s8MbType) || IsIntra(neighbour->s8MbType))) {
        std::memset(strengths, kVertical || frame ? 4 : 3, 4);
        // The outer edge is settled; without a neighbour the loops below start at edge 1 and leave
        // its strengths alone.
        neighbour = nullptr;
    }
    if (IsIntra(mb.s8MbType)) {
        // With the 8x8 transform, edges 1 and 3 run through the inside of a transform block and
        // stay 0.
        for (s32 edge = 1; edge < 4; ++edge)
            if (edge == 2 || !mb.u8Transform8x8Flag) std::memset(strengths + 4 * edge, 3, 4);
        return;
    }

    const u32 outside = neighbour ? CodedEdgeBlocks(*neighbour, kVertical) : 0;
    const auto block = [&](s32 edge, s32 segment) -> Block {
        // Edge -1 & 3 is 3: the neighbour's last column or row, which touches this macroblock.
        const s32 index = kVertical ? BlockAt(edge & 3, segment) : BlockAt(segment, edge & 3);
        if (edge < 0) return {neighbourMotion, index, (outside >> 8 * segment & 0xFF) != 0};
        return {mb.ptMotion, index, (mb.u16LumaCodedFlags >> index & 1) != 0};
    };
    for (s32 edge = neighbour ? 0 : 1; edge < 4; ++edge) {
        if (edge & 1 && mb.u8Transform8x8Flag) continue;
        for (s32 segment = 0; segment < 4; ++segment) {
            const Block p = block(edge - 1, segment), q = block(edge, segment);
            // Lines of a field lie two frame lines apart, so a vertical limit of 2 there is the
            // same distance as 4 in a frame.
            strengths[4 * edge + segment] = p.coded || q.coded ? 2 : H264DecBiPredStrength_c(p, q, frame ? 4 : 2);
        }
    }
}

}  // namespace

void H264DecGetStrength_c(H264DecSliceContext& context) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const EdgeNeighbours neighbours(context);
    AverageEdgeQps(mb, neighbours);
    // Motion records lie in picture order: the left macroblock's is one back, the upper one's a
    // whole pitch back.
    DirectionStrengths<true>(context, neighbours.left, neighbours.left ? mb.ptMotion - 1 : nullptr, mb.au8BsVer);
    DirectionStrengths<false>(context, neighbours.top,
                              neighbours.top ? mb.ptMotion - context.tPic.l32MotionStorePitch : nullptr, mb.au8BsHor);
}

}  // namespace orv::h264dec
