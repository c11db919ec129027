// Boundary strengths and the portable deblocking of a macroblock.
#include <cstdlib>
#include <cstring>

#include "common/h264/edge_filters.h"
#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// One direction of a macroblock: how far it is to the next edge and to the next segment, in 4x4 blocks.
struct Direction {
    // Vertical edges take 1 and 4, since the next edge is one column over and the next segment one
    // row down. Horizontal edges swap the two.
    s32 across, along;
    u8 intraOuterStrength;
};

// The 8x8 quarter that holds a 4x4 block.
s32 QuarterOf(s32 block) {
    // Motion is looked up per quarter: block 6 gives 0 + 1 = 1, block 13 gives 2 + 0 = 2.
    return block / 8 * 2 + block % 4 / 2;
}

// The first test that holds decides, so their order matters: intra, then a coded bit in either
// block, then motion. Vectors count quarter samples, so 4 is one whole sample; a field halves the
// vertical limit to 2. The final comparison yields 1 or 0.
u8 Strength(const H264EncMBInfo& p, s32 blockP, const H264EncMBInfo& q, s32 blockQ, u8 intraStrength, bool field) {
    if (IsIntra(p.mbType) || IsIntra(q.mbType)) return intraStrength;
    if ((p.codedBlocks >> blockP | q.codedBlocks >> blockQ) & 1) return 2;
    const MotionVector difference = p.mv[QuarterOf(blockP)] - q.mv[QuarterOf(blockQ)];
    return std::abs(difference.x()) >= 4 || std::abs(difference.y()) >= (field ? 2 : 4);
}

void FindStrengths(const H264EncMBInfo& mb, const H264EncMBInfo* neighbour, Direction direction, bool field, u8* out) {
    for (s32 edge = 0; edge < 4; ++edge) {
        for (s32 segment = 0; segment < 4; ++segment, ++out) {
            const s32 block = edge * direction.across + segment * direction.along;
            // The outer edge pairs a block with the far side of the neighbour: with across 4,
            // segment 2 sets block 2 against the neighbour's block 14. A null neighbour gives 0.
            // Under the 8x8 transform, edges 1 and 3 fall inside a transform block and also get 0.
            if (edge == 0)
                *out = neighbour ? Strength(*neighbour, block + 3 * direction.across, mb, block,
                                            direction.intraOuterStrength, field)
                                 : 0;
            else
                *out = mb.transform8x8 && edge != 2 ? 0 : Strength(mb, block - direction.across, mb, block, 3, field);
        }
    }
}

}  // namespace

bool GetStrengthInter_c(const H264EncMBInfo& mb, const H264EncMBInfo* left, const H264EncMBInfo* top, bool field,
                        EdgeStrengths& strengths) {
    FindStrengths(mb, left, {1, 4, 4}, field, strengths.vertical);
    FindStrengths(mb, top, {4, 1, static_cast<u8>(field ? 3 : 4)}, field, strengths.horizontal);
    constexpr EdgeStrengths kNone = {};
    return std::memcmp(&strengths, &kNone, sizeof(kNone)) != 0;
}

void DeblockMB_c(const PictureSetup& picture, s32 x, s32 y) {
    WithEdges(picture, x, y, [&](const H264EncPicture& mb, const h264::MacroblockEdges& edges) {
        h264::FilterMacroblockLuma(mb.y, picture.lumaStride, edges);
        h264::FilterMacroblockChroma(mb.u, mb.v, picture.chromaStride, edges);
    });
}

}  // namespace orv::h264enc
