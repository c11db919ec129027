// What all forms of the boundary strengths have in common.
#pragma once

#include <cstring>

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {
namespace {

// The neighbours that the current macroblock is filtered against, or null.
struct EdgeNeighbours {
    const H264DecMbNbInfo *left, *top;

    EdgeNeighbours(const H264DecMbNbInfo* toLeft, const H264DecMbNbInfo* above) : left(toLeft), top(above) {}
    explicit EdgeNeighbours(const H264DecSliceContext& context) : left(nullptr), top(nullptr) {
        const auto filtered = [&](const H264DecMbNbInfo* neighbour) {
            return context.tSlice.u8DisableDeblock != 2 || neighbour->u16SliceNum == context.ptCurMbNb->u16SliceNum;
        };
        if (context.u16MbX > 0 && filtered(context.ptLeftMbNb)) left = context.ptLeftMbNb;
        if (context.u16MbY > 0 && filtered(context.ptTopMbNb)) top = context.ptTopMbNb;
    }
};

inline void AverageEdgeQps(H264DecMBInfo& mb, const EdgeNeighbours& neighbours) {
    const auto average = [&](const H264DecMbNbInfo& neighbour, u8& luma, u8& cb, u8& cr) {
        luma = mb.u8QpY;
        cb = mb.u8QpCb;
        cr = mb.u8QpCr;
        if (neighbour.u8QpY == mb.u8QpY) return;
        luma = static_cast<u8>((mb.u8QpY + neighbour.u8QpY + 1) >> 1);
        cb = static_cast<u8>((mb.u8QpCb + neighbour.u8QpCb + 1) >> 1);
        cr = static_cast<u8>((mb.u8QpCr + neighbour.u8QpCr + 1) >> 1);
    };
    if (neighbours.left) average(*neighbours.left, mb.u8QpAvgLeft, mb.u8QpcAvgLeftCb, mb.u8QpcAvgLeftCr);
    if (neighbours.top) average(*neighbours.top, mb.u8QpAvgTop, mb.u8QpcAvgTopCb, mb.u8QpcAvgTopCr);
}

// A byte that is not 0 for each coded block at the edge of a neighbour. With the 8x8 transform its two quadrants there
// count as a whole.
inline u32 CodedEdgeBlocks(const H264DecMbNbInfo& neighbour, bool vertical) {
    u32 coded;
    std::memcpy(&coded, vertical ? neighbour.tRight.au8EdgeNnz : neighbour.tBottom.au8EdgeNnz, sizeof(coded));
    if (!neighbour.u8Transform8x8Flag) return coded;
    const u32 quadrants = neighbour.u8Cbp;
    return (quadrants >> (vertical ? 1 : 2) & 1) * 0x0101 | (quadrants >> 3 & 1) * 0x01010000;
}

}  // namespace
}  // namespace orv::h264dec
