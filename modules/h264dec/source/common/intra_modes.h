// Turns coded intra prediction modes into those of H264DecIntraModes, which say what to do without missing neighbours.
#pragma once

#include <array>

#include "common/h264/intra_modes.h"
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

constexpr u8 kMissingSamples = 0xFF;  // the mode needs samples that do not exist

// Neighbours whose samples intra prediction may use, as H264DecNeighbour bits.
inline u8 IntraNeighbours(const H264DecSliceContext& context) {
    u32 avail = context.u8MbAvail;
    if (context.tSlice.u8ConstrainedIntraPredFlag) {
        const auto drop = [&](H264DecNeighbour which, const H264DecMbNbInfo& record) {
            if (!IsIntra(record.s8MbType)) avail &= ~static_cast<u32>(which);
        };
        drop(kNbLeft, *context.ptLeftMbNb);
        drop(kNbTop, *context.ptTopMbNb);
        drop(kNbTopRight, *context.ptTopRightMbNb);
        drop(kNbTopLeft, *context.ptTopLeftMbNb);
    }
    return static_cast<u8>(avail);
}

// Puts the modes above and left of the macroblock into a cache in the layout of H264DecCachePos; -1 where intra
// prediction may not use the neighbour.
inline void H264DecGetIntraNeighbourModes(const H264DecSliceContext& context, s8 (&cache)[40]) {
    const auto fill = [&](H264DecNeighbour which, const H264DecMbEdge& edge, s32 cell, s32 step) {
        for (s32 i = 0; i < 4; ++i)
            cache[cell + i * step] =
                static_cast<s8>(context.ptMBInfo->u8NbAvail & which ? edge.au8IntraPredMode[i] : -1);
    };
    fill(kNbTop, context.ptTopMbNb->tBottom, 4, 1);
    fill(kNbLeft, context.ptLeftMbNb->tRight, 11, 8);
}

// Samples around each 4x4 block, by those around the macroblock.
inline constexpr auto kBlockNeighbours = [] {
    std::array<std::array<u8, 16>, 16> table{};
    for (u32 mb = 0; mb < 16; ++mb) {
        for (u32 b = 0; b < 16; ++b) {
            const auto in = [&](u32 blocks) { return (blocks >> b & 1) != 0; };
            const bool left = !in(0x0505) || mb & kNbLeft;  // blocks 0, 2, 8, 10 lie at the left edge,
            const bool top = !in(0x0033) || mb & kNbTop;    // 0, 1, 4, 5 at the upper one
            const bool topLeft = b == 0 ? (mb & kNbTopLeft) != 0 : left && top;
            const bool topRight = b == 5 ? (mb & kNbTopRight) != 0 : !in(0xA888) && top;  // 3, 7, 11, 13, 15: not yet
            table[mb][b] =
                static_cast<u8>(left * kNbLeft | top * kNbTop | topRight * kNbTopRight | topLeft * kNbTopLeft);
        }
    }
    return table;
}();

constexpr u8 kNbBothSides = kNbLeft | kNbTop;
constexpr u8 kNbSidesAndCorner = kNbBothSides | kNbTopLeft;

// Kernel mode of a coded Intra 4x4 or 8x8 mode, by the samples around the block.
inline constexpr auto kBlockKernelMode = [] {
    using namespace h264::intra_block;
    constexpr u8 kNeeded[9] = {kNbTop, kNbLeft, 0, kNbTop, kNbSidesAndCorner, kNbSidesAndCorner, kNbSidesAndCorner,
                               kNbTop, kNbLeft};
    std::array<std::array<u8, 9>, 16> table{};
    for (u32 avail = 0; avail < 16; ++avail) {
        for (u32 mode = 0; mode < 9; ++mode) {
            u32 kernel = mode;
            if ((avail & kNeeded[mode]) != kNeeded[mode])
                kernel = kMissingSamples;
            else if (mode == kDc)
                kernel = std::array<u32, 4>{kDc128, kDcLeft, kDcTop, kDc}[avail & kNbBothSides];
            else if (mode == kDownLeft && !(avail & kNbTopRight))
                kernel = kDownLeftNoTopRight;
            else if (mode == kVerticalLeft && !(avail & kNbTopRight))
                kernel = kVerticalLeftNoTopRight;
            table[avail][mode] = static_cast<u8>(kernel);
        }
    }
    return table;
}();

// The same for an Intra 16x16 mode, by the samples around the macroblock.
constexpr u8 MapIntra16x16Mode(u32 avail, u32 mode) {
    using namespace h264::intra_16x16;
    constexpr u8 kNeeded[4] = {kNbTop, kNbLeft, 0, kNbSidesAndCorner};
    if ((avail & kNeeded[mode]) != kNeeded[mode]) return kMissingSamples;
    return static_cast<u8>(mode == kDc ? std::array<u32, 4>{kDc128, kDcLeft, kDcTop, kDc}[avail & kNbBothSides] : mode);
}

// The same for intra_chroma_pred_mode.
constexpr u8 H264DecMapIntraPredMode(u32 avail, u32 mode) {
    using namespace h264::intra_chroma;
    constexpr u8 kNeeded[4] = {0, kNbLeft, kNbTop, kNbSidesAndCorner};
    if ((avail & kNeeded[mode]) != kNeeded[mode]) return kMissingSamples;
    return static_cast<u8>(mode == kDc ? std::array<u32, 4>{kDc128, kDcLeft, kDcTop, kDc}[avail & kNbBothSides] : mode);
}

}  // namespace orv::h264dec
