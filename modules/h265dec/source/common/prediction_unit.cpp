// The prediction units of an inter CU: their syntax, their motion, and what it means for their edges.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// By PartMode, in quarters of the CU's side.
struct Partition {
    s32 count;
    Block units[4];
};

constexpr Partition kPartitions[] = {
    {1, {{0, 0, 4, 4}}},
    {2, {{0, 0, 4, 2}, {0, 2, 4, 2}}},
    {2, {{0, 0, 2, 4}, {2, 0, 2, 4}}},
    {4, {{0, 0, 2, 2}, {2, 0, 2, 2}, {0, 2, 2, 2}, {2, 2, 2, 2}}},
    {2, {{0, 0, 4, 1}, {0, 1, 4, 3}}},
    {2, {{0, 0, 4, 3}, {0, 3, 4, 1}}},
    {2, {{0, 0, 1, 4}, {1, 0, 3, 4}}},
    {2, {{0, 0, 3, 4}, {3, 0, 1, 4}}},
};

Block GetPartPosition(const H265DecCodingUnit& cu, const Block& quarters) {
    const s32 shift = cu.log2Size - 2;
    return {cu.x + (quarters.x << shift), cu.y + (quarters.y << shift), quarters.width << shift,
            quarters.height << shift};
}

// 8x4 and 4x8 units have one reference only.
bool IsSmallest(const Block& block) {
    return block.width + block.height == 12;
}

// Neighbours in the same square of 2^log2Region as the block's first sample are left out.
[[gnu::always_inline]] inline MotionNeighbours FindNeighbours(const H265DecContext& context, const Block& block,
                                                              s32 log2Region) {
    const auto motionOf = [&](const Neighbour& neighbour) -> const Motion* {
        const H265DecPart& part = PartAt(context, neighbour);
        const bool otherRegion = ((neighbour.x ^ block.x) | (neighbour.y ^ block.y)) >> log2Region != 0;
        return (neighbour.available & otherRegion & part.inter) ? &part.motion : nullptr;
    };
    const Corners corners = H265DecDeriveLeftTopBottomIdxGeneral(block);
    MotionNeighbours around = {};
    around.belowLeft = motionOf(H265DecGetPUBelowLeft(context, corners.bottomLeft));
    around.left = motionOf(H265DecGetPULeft(context, corners.bottomLeft));
    around.aboveRight = motionOf(H265DecGetPUAboveRight(context, corners.topRight));
    around.above = motionOf(H265DecGetPUAbove(context, corners.topRight));
    around.aboveLeft = motionOf(H265DecGetPUAboveLeft(context, corners.topLeft));
    if (const H265DecDpbFrame* const collocated = context.ptCollocated) {
        const H265DecGeometry& geometry = context.tSps.geometry;
        const Place last = H265DecDeriveRightBottomIdx(block), centre = H265DecDeriveCenterIdx(block);
        const Place beyond = {last.x + kPartSize, last.y + kPartSize};
        if (beyond.x < geometry.picWidth && beyond.y < geometry.picHeight && H265DecLessThanRow(context, beyond))
            around.bottomRight = collocated->MotionAt(beyond.x, beyond.y);
        around.centre = collocated->MotionAt(centre.x, centre.y);
    }
    return around;
}

void H265DecGetInterMergeCandidates(const H265DecContext& context, const Block& block, s32 wanted,
                                    Motion (&candidates)[kMaxMergeCandidates]) {
    MotionNeighbours around = FindNeighbours(context, block, context.tPps.log2ParallelMergeLevel);
    // Merging with the other half would make the CU one unit again.
    if (context.cu.partMode != kPartNxN) {
        const Place unit = {block.x, block.y}, whole = {context.cu.x, context.cu.y};
        if (!H265DecIsEqualCol(unit, whole)) around.left = nullptr;
        if (!H265DecIsEqualRow(unit, whole)) around.above = nullptr;
    }
    GetInterMergeCandidates(context.tLists.tMotion, around, wanted, candidates);
}

s32 DecodeMergeIndex(H265DecContext& context) {
    const s32 last = context.tHeader.maxNumMergeCand - 1;
    return last > 0 && GetCabacBin(context, kCtxMergeIdx) ? GetBypassUnary(context, 1, last) : 0;
}

constexpr u32 kList0 = 1, kList1 = 2, kBothLists = kList0 | kList1;

u32 H265DecDecodeInterDir(H265DecContext& context, const Block& block) {
    if (context.tHeader.sliceType != kSliceB) return kList0;
    if (!IsSmallest(block) && GetCabacBin(context, kCtxInterPredIdc + context.cu.depth)) return kBothLists;
    return kList0 + GetCabacBin(context, kCtxInterPredIdc + 4);
}

s32 H265DecDecodeRefFrmIdx(H265DecContext& context, s32 list) {
    const s32 last = context.tHeader.numRefIdxActive[list] - 1;
    s32 index = 0;
    for (; index < 2; ++index)
        if (index == last || !GetCabacBin(context, kCtxRefIdx + index)) return index;
    return GetBypassUnary(context, index, last);
}

Mv H265MvdDecoding(H265DecContext& context) {
    CabacReader cabac(context.tCabac);
    u32 magnitudes[2];
    for (u32& magnitude : magnitudes)
        magnitude = cabac.Decision(kCtxAbsMvdGreater0);
    for (u32& magnitude : magnitudes)
        if (magnitude) magnitude += cabac.Decision(kCtxAbsMvdGreater1);
    const auto finish = [&](u32 magnitude) __attribute__((always_inline)) {
        if (magnitude == 2) magnitude += cabac.BypassExpGolomb(1);
        return static_cast<s16>(magnitude && cabac.Bypass() ? 0 - magnitude : magnitude);
    };
    const s16 x = finish(magnitudes[0]);
    return {x, finish(magnitudes[1])};
}

// Of a unit that is not merged.
Motion H265DecGetPuMv(H265DecContext& context, const Block& block) {
    const u32 lists = H265DecDecodeInterDir(context, block);
    const MotionNeighbours around = FindNeighbours(context, block, 0);
    Motion motion;
    for (s32 list = 0; list < 2; ++list) {
        if (!(lists >> list & 1)) continue;
        const s32 refIdx = H265DecDecodeRefFrmIdx(context, list);
        const bool noDifference = list == 1 && lists == kBothLists && context.tHeader.mvdL1Zero;
        const Mv difference = noDifference ? Mv{} : H265MvdDecoding(context);
        const s32 choice = static_cast<s32>(GetCabacBin(context, kCtxMvpFlag));
        Mv predictors[2];
        FillMvpCand(context.tLists.tMotion, around, list, refIdx, choice + 1, predictors);
        motion.refIdx[list] = static_cast<s8>(refIdx);
        motion.mv[list] = {static_cast<s16>(predictors[choice].x + difference.x),
                           static_cast<s16>(predictors[choice].y + difference.y)};
    }
    return motion;
}

// Whether two parts differ in their references, or by a whole sample in their vectors to one of them.
bool GetBoundaryStrengthSingle(const H265DecPart& p, const H265DecPart& q) {
    const auto alike = [&](s32 listP, s32 listQ) {
        const Mv a = p.motion.mv[listP], b = q.motion.mv[listQ];
        return (p.picture[listP] == q.picture[listQ]) & (std::abs(a.x - b.x) < 4) & (std::abs(a.y - b.y) < 4);
    };
    return !((alike(0, 0) & alike(1, 1)) || (alike(0, 1) & alike(1, 0)));
}

// A bit for each of the neighbours along one side whose motion calls for the filter. Equal ones are judged once.
u32 MotionEdges(const H265DecPart& part, const H265DecPart* neighbour, ptrdiff_t step, s32 count) {
    u32 edges = 0, differs = GetBoundaryStrengthSingle(*neighbour, part);
    for (s32 i = 0;; neighbour += step) {
        edges |= differs << i;
        if (++i == count) return edges;
        if (std::memcmp(neighbour, neighbour + step, sizeof(*neighbour)) != 0)
            differs = GetBoundaryStrengthSingle(neighbour[step], part);
    }
}

// Marks the left and the upper side of a unit, as far as they lie on the grid.
void SetEdgefilterPU(H265DecContext& context, const Block& block, const H265DecPart& part) {
    auto& lines = context.ptCtu->tEdges.lines;
    const s32 x = block.x - context.ctuX, y = block.y - context.ctuY;
    const H265DecPart* const corner = &PartAt(context, block.x, block.y);
    if (block.x > 0 && x % 8 == 0)
        lines[kVertical][x >> 3] |= MotionEdges(part, corner - 1, -1, block.height / 4) << (y >> 2);
    if (block.y > 0 && y % 8 == 0)
        lines[kHorizontal][y >> 3] |= MotionEdges(part, corner + 1, 1, block.width / 4) << (x >> 2);
}

// Notes which pictures the motion refers to, for neighbours in slices with other lists.
void SetPocParts(const H265DecRefPicLists& lists, const Motion& motion, H265DecPart& part) {
    for (s32 list = 0; list < 2; ++list)
        if (motion.Uses(list)) part.picture[list] = lists.atEntry[list][motion.refIdx[list]].u8Id;
}

// Stores the vectors and reference indexes of a unit for its neighbours, the deblocking filter and later pictures.
void H265DecSetMVParts(H265DecContext& context, const Block& block, const Motion& motion) {
    H265DecPart part;
    part.motion = motion;
    SetPocParts(context.tLists, motion, part);
    part.depth = static_cast<u8>(context.cu.depth);
    part.skipped = context.cu.skipped;
    part.inter = true;

    SetEdgefilterPU(context, block, part);
    H265DecSetSubPart(context, block, part);
    H265DecCompressMotion(context, block, motion);
}

}  // namespace

bool H265DecDecodePUWise(H265DecContext& context) {
    const H265DecCodingUnit& cu = context.cu;
    Motion candidates[kMaxMergeCandidates];
    // With a merge region larger than 4x4, the units of an 8x8 CU all take the candidates of the whole CU.
    const bool sharedList = context.tPps.log2ParallelMergeLevel > 2 && cu.log2Size == 3;
    if (sharedList)
        H265DecGetInterMergeCandidates(context, {cu.x, cu.y, 8, 8}, context.tHeader.maxNumMergeCand, candidates);

    const Partition& partition = kPartitions[cu.partMode];
    bool merged = false;
    for (s32 i = 0; i < partition.count; ++i) {
        const Block block = GetPartPosition(cu, partition.units[i]);
        merged = cu.skipped || GetCabacBin(context, kCtxMergeFlag);
        Motion motion;
        if (merged) {
            const s32 index = DecodeMergeIndex(context);
            if (!sharedList) H265DecGetInterMergeCandidates(context, block, index + 1, candidates);
            motion = candidates[index];
            if (IsSmallest(block) && motion.Uses(0)) motion = {{motion.mv[0], {}}, {motion.refIdx[0], -1}};
        } else {
            motion = H265DecGetPuMv(context, block);
        }
        H265DecMotionCompensation(context, block, motion);
        H265DecSetMVParts(context, block, motion);
    }
    return merged;
}

}  // namespace orv::h265dec
