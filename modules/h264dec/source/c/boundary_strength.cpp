// Portable boundary strengths.
#include <cstring>

#include "common/h264/macroblock_tables.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {
namespace {

// Number of the 4x4 block at a column and row of the macroblock.
constexpr s32 BlockAt(s32 column, s32 row) {
    return 8 * (row >> 1) + 4 * (column >> 1) + 2 * (row & 1) + (column & 1);
}

struct Block {
    const H264DecMbMotion* motion;
    s32 index;
    bool coded;
};

bool VectorsDiffer(H264DecMv a, H264DecMv b, s32 verticalLimit) {
    const s32 x = a.x - b.x, y = a.y - b.y;
    return x >= 4 || x <= -4 || y >= verticalLimit || y <= -verticalLimit;
}

// 1 when the blocks are predicted from different pictures or with vectors too far apart.
u8 MotionStrength(const Block& p, const Block& q, s32 verticalLimit) {
    const u64 p0 = p.motion->au64RefPicL0[p.index], p1 = p.motion->au64RefPicL1[p.index];
    const u64 q0 = q.motion->au64RefPicL0[q.index], q1 = q.motion->au64RefPicL1[q.index];
    if (!((p0 == q0 && p1 == q1) || (p0 == q1 && p1 == q0))) return 1;

    const H264DecMv pv0 = p.motion->atMvL0[p.index], pv1 = p.motion->atMvL1[p.index];
    const H264DecMv qv0 = q.motion->atMvL0[q.index], qv1 = q.motion->atMvL1[q.index];
    const bool straight = VectorsDiffer(pv0, qv0, verticalLimit) || VectorsDiffer(pv1, qv1, verticalLimit);
    const bool crossed = VectorsDiffer(pv0, qv1, verticalLimit) || VectorsDiffer(pv1, qv0, verticalLimit);
    if (q0 == q1) return straight && crossed;
    return p0 == q0 ? straight : crossed;
}

// Coded edge blocks of a neighbour; with the 8x8 transform its two quadrants at the edge count as a whole.
u32 CodedEdgeBlocks(const H264DecMbNbInfo& neighbour, s32 firstQuadrant, s32 secondQuadrant) {
    u32 coded = 0;
    if (neighbour.u8Transform8x8Flag) {
        if (neighbour.u8Cbp >> firstQuadrant & 1) coded |= 3;
        if (neighbour.u8Cbp >> secondQuadrant & 1) coded |= 12;
    } else {
        for (s32 i = 0; i < 4; ++i)
            coded |= (neighbour.au8EdgeNnz[i] != 0) << i;
    }
    return coded;
}

void AverageQp(const H264DecMBInfo& mb, const H264DecMbNbInfo& neighbour, u8& luma, u8& cb, u8& cr) {
    luma = static_cast<u8>((mb.u8QpY + neighbour.u8QpY + 1) >> 1);
    cb = static_cast<u8>((mb.u8QpCb + h264::kChromaQp[neighbour.u8QpIdxCb] + 1) >> 1);
    cr = static_cast<u8>((mb.u8QpCr + h264::kChromaQp[neighbour.u8QpIdxCr] + 1) >> 1);
}

// Strengths of the four vertical or horizontal edges. `neighbour` is null when the outer edge is not filtered.
template <bool kVertical>
void DirectionStrengths(const H264DecSliceContext& context, const H264DecMbNbInfo* neighbour,
                        const H264DecMbMotion* neighbourMotion, u8* strengths) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.u8PicStructure == kFrame;
    const u8 intraBorder = kVertical || frame ? 4 : 3;
    std::memset(strengths, 0, 16);
    if (neighbour && (IsIntra(mb.s8MbType) || IsIntra(neighbour->s8MbType))) {
        std::memset(strengths, intraBorder, 4);
        neighbour = nullptr;
    }
    if (IsIntra(mb.s8MbType)) {
        for (s32 edge = 1; edge < 4; ++edge)
            if (edge == 2 || !mb.u8Transform8x8Flag) std::memset(strengths + 4 * edge, 3, 4);
        return;
    }

    const u32 outside = !neighbour ? 0 : CodedEdgeBlocks(*neighbour, kVertical ? 1 : 2, 3);
    const auto block = [&](s32 edge, s32 segment) -> Block {
        const s32 column = kVertical ? edge : segment, row = kVertical ? segment : edge;
        if (edge < 0) return {neighbourMotion, BlockAt(column & 3, row & 3), (outside >> segment & 1) != 0};
        const s32 index = BlockAt(column, row);
        return {mb.ptMotion, index, (mb.u16LumaCodedFlags >> index & 1) != 0};
    };
    for (s32 edge = neighbour ? 0 : 1; edge < 4; ++edge) {
        if (edge & 1 && mb.u8Transform8x8Flag) continue;
        for (s32 segment = 0; segment < 4; ++segment) {
            const Block p = block(edge - 1, segment), q = block(edge, segment);
            strengths[4 * edge + segment] = p.coded || q.coded ? 2 : MotionStrength(p, q, frame ? 4 : 2);
        }
    }
}

}  // namespace

void H264DecGetStrength_c(H264DecSliceContext& context) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const u8 idc = context.tSlice.u8DisableDeblock;
    const auto filtered = [&](bool exists, const H264DecMbNbInfo* neighbour) {
        return exists && (idc != 2 || neighbour->u16SliceNum == context.ptCurMbNb->u16SliceNum) ? neighbour : nullptr;
    };
    const H264DecMbNbInfo* const left = filtered(context.u16MbX > 0, context.ptLeftMbNb);
    const H264DecMbNbInfo* const top = filtered(context.u16MbY > 0, context.ptTopMbNb);
    if (left) AverageQp(mb, *left, mb.u8QpAvgLeft, mb.u8QpcAvgLeftCb, mb.u8QpcAvgLeftCr);
    if (top) AverageQp(mb, *top, mb.u8QpAvgTop, mb.u8QpcAvgTopCb, mb.u8QpcAvgTopCr);
    DirectionStrengths<true>(context, left, left ? mb.ptMotion - 1 : nullptr, mb.au8BsVer);
    DirectionStrengths<false>(context, top, top ? mb.ptMotion - context.tPic.l32MotionPitch : nullptr, mb.au8BsHor);
}

}  // namespace orv::h264dec
