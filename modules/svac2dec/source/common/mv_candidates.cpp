// The vectors that neighbouring blocks and the previous picture suggest for a block.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Finds two vectors, nearest and near, that a block can start from for a given reference.
// CandidateSearch tries the neighbours and the same place in the previous picture, first for the
// same reference and then for others, and stops once it has enough; a vector not found keeps its
// initial value. SVAC2DecFindMvRefs clamps the result, SVAC2DecFindBestRefMvs also lowers its
// precision, and SVAC2DecAppendSub8x8MvsForIdx puts the vectors of earlier sub-blocks first.
// SVAC2DecInterModeContext takes its two neighbours from the same table of positions.
struct Offset {
    s8 row, column;
};

// Where neighbours are looked for, in units, in the order of the search; all of them are decoded before the block.
constexpr s32 kPositions = 8;
// The search looks at the vectors of single sub-blocks in these first positions and takes
// whole-block vectors from the rest.
constexpr s32 kClosePositions = 2;
constexpr Offset kSearchPositions[kBlockSizes - kBlock8x8][kPositions] = {
    {{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}},  // 8x8 and smaller
    {{0, -1}, {-1, 0}, {1, -1}, {-1, -1}, {0, -2}, {-2, 0}, {-2, -1}, {-1, -2}},   // 8x16
    {{-1, 0}, {0, -1}, {-1, 1}, {-1, -1}, {-2, 0}, {0, -2}, {-1, -2}, {-2, -1}},   // 16x8
    {{-1, 0}, {0, -1}, {-1, 1}, {1, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}},    // 16x16
    {{0, -1}, {-1, 0}, {2, -1}, {-1, -1}, {-1, 1}, {0, -3}, {-3, 0}, {-3, -3}},    // 16x32
    {{-1, 0}, {0, -1}, {-1, 2}, {-1, -1}, {1, -1}, {-3, 0}, {0, -3}, {-3, -3}},    // 32x16
    {{-1, 1}, {1, -1}, {-1, 2}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}},    // 32x32
    {{0, -1}, {-1, 0}, {4, -1}, {-1, 2}, {-1, -1}, {0, -3}, {-3, 0}, {2, -1}},     // 32x64
    {{-1, 0}, {0, -1}, {-1, 4}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-1, 2}},     // 64x32
    {{-1, 3}, {3, -1}, {-1, 4}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}},     // 64x64
    {{-1, 3}, {3, -1}, {-1, 4}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {6, -1}},     // 64x128
    {{-1, 3}, {3, -1}, {-1, 7}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}},     // 128x64
    {{-1, 3}, {3, -1}, {-1, 7}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}},     // 128x128
};

// The sub-block of a close neighbour that touches a sub-block: [sub-block][the neighbour lies above]
constexpr u8 kTouchingSubBlock[4][2] = {{1, 2}, {1, 3}, {3, 2}, {3, 3}};

const Offset* PositionsOf(const SVAC2DecBlockContext& block) {
    // Sizes below 8x8 would give a negative index, so they share the first row.
    return kSearchPositions[std::max<s32>(block.ptInfo->u8BlockSize - kBlock8x8, 0)];
}

// Neighbours may lie in the tile above, but not in one beside.
const SVAC2DecModeInfo* NeighbourAt(const SVAC2DecContext& context, Offset offset) {
    const SVAC2DecBlockContext& block = context.tBlock;
    const s32 row = block.l32MiRow + offset.row, column = block.l32MiCol + offset.column;
    const bool inside =
        row >= 0 && row < context.l32MiRows && column >= block.tTile.l32MiColStart && column < block.tTile.l32MiColEnd;
    return inside ? *context.Cell(row, column) : nullptr;
}

// Keeps the block within these margins, in eighths of a sample, of the picture.
MotionVector ClampToPicture(const SVAC2DecBlockContext& block, MotionVector mv, s32 rowMargin, s32 columnMargin) {
    return {static_cast<s16>(Clip3<s32>(block.l32ToTop - rowMargin, block.l32ToBottom + rowMargin, mv.row)),
            static_cast<s16>(Clip3<s32>(block.l32ToLeft - columnMargin, block.l32ToRight + columnMargin, mv.column))};
}

MotionVector SVAC2DecClampMvRef(const SVAC2DecBlockContext& block, MotionVector mv) {
    // The margin grows with the block: two units of height give 64 * 3 = 192 eighths, or 24
    // samples.
    return ClampToPicture(block, mv, 64 * (block.l32MiHeight + 1), 64 * (block.l32MiWidth + 1));
}

// Collects two different vectors for one reference. Its steps answer true as soon as the search is over.
class CandidateSearch {
 public:
    CandidateSearch(const SVAC2DecContext& context, s32 ref, bool needNear)
        : context_(context), ref_(ref), needNear_(needNear) {}

    MvCandidates Run(s32 subBlock) {
        const SVAC2DecBlockContext& block = context_.tBlock;
        const BlockMotion* previous = nullptr;
        if (context_.ptPrevious)
            previous = context_.ptPrevious->ptMotion + context_.UnitIndex(block.l32MiRow, block.l32MiCol);
        // The order is fixed by more than preference: SameRefOfNeighbours fills neighbours_, which
        // OtherRefsOfNeighbours reads. That pass is reached only after the first has run through
        // all positions.
        const bool over = SameRefOfNeighbours(subBlock) || (previous && AddSameRef(*previous, previous->atMv)) ||
                          OtherRefsOfNeighbours();
        // The second vector is dropped if it equals the first as stored, before either is turned
        // round. Neighbours get no such test and rely on Add to drop repeats.
        if (!over && previous) AddOtherRefs(*previous, previous->atMv[1] != previous->atMv[0]);
        return found_;
    }

 private:
    bool Add(MotionVector mv) {
        // Clamping comes before the comparison, so two vectors that differ only outside the margin
        // count as one.
        mv = SVAC2DecClampMvRef(context_.tBlock, mv);
        if (!haveNearest_) {
            found_.nearest = mv;
            haveNearest_ = true;
            // A caller that needs only the nearest vector ends the search with the first one
            // found.
            return !needNear_;
        }
        if (mv == found_.nearest) return false;
        found_.near = mv;
        return true;
    }

    bool AddSameRef(const BlockMotion& motion, const MotionVector (&mvs)[2]) {
        // The first matching reference decides. If its vector is a repeat, the second one is not
        // tried.
        if (motion.as8Ref[0] == ref_) return Add(mvs[0]);
        return motion.as8Ref[1] == ref_ && Add(mvs[1]);
    }

    // A vector to the other side in time is turned round.
    bool AddOtherRefs(const BlockMotion& motion, bool withSecond) {
        for (s32 i = 0; i <= withSecond; ++i) {
            const s32 ref = motion.as8Ref[i];
            // Passes over intra blocks, and over the reference that the earlier steps have already
            // tried.
            if (ref <= kIntraRef || ref == ref_) continue;
            MotionVector mv = motion.atMv[i];
            if (context_.tPps.SignBias(ref) != context_.tPps.SignBias(ref_))
                mv = {static_cast<s16>(-mv.row), static_cast<s16>(-mv.column)};
            if (Add(mv)) return true;
        }
        return false;
    }

    bool SameRefOfNeighbours(s32 subBlock) {
        const Offset* positions = PositionsOf(context_.tBlock);
        for (s32 i = 0; i < kPositions; ++i) {
            const SVAC2DecModeInfo* neighbour = neighbours_[i] = NeighbourAt(context_, positions[i]);
            if (!neighbour) continue;
            // For sub-block 1 the neighbour above gives its sub-block 3 and the left one its
            // sub-block 1.
            const bool bySubBlock = subBlock != kWholeBlock && i < kClosePositions && neighbour->HasSubBlocks();
            const auto& mvs = bySubBlock ? neighbour->atSubMv[kTouchingSubBlock[subBlock][positions[i].column == 0]]
                                         : neighbour->tMotion.atMv;
            if (AddSameRef(neighbour->tMotion, mvs)) return true;
        }
        return false;
    }

    bool OtherRefsOfNeighbours() {
        for (const SVAC2DecModeInfo* neighbour : neighbours_)
            if (neighbour && AddOtherRefs(neighbour->tMotion, true)) return true;
        return false;
    }

    const SVAC2DecContext& context_;
    const s32 ref_;
    const bool needNear_;
    bool haveNearest_ = false;
    MvCandidates found_ = {};
    const SVAC2DecModeInfo* neighbours_[kPositions];
};

MotionVector LowerPrecision(MotionVector mv, bool allowHighPrecision) {
    if (allowHighPrecision && SVAC2DecUseMVHP(mv)) return mv;
    // Division rounds towards zero, so 5 becomes 4 and -5 becomes -4.
    return {static_cast<s16>(mv.row / 2 * 2), static_cast<s16>(mv.column / 2 * 2)};
}

}  // namespace

s32 SVAC2DecInterModeContext(const SVAC2DecContext& context) {
    // The kinds of the close neighbours: predicted (nearest, near, or missing), zero, new, intra
    constexpr u8 kKindOfInterMode[] = {0, 0, 1, 2};
    constexpr u8 kIntraKind = 3;
    // The table is symmetric, so it does not matter which neighbour has which kind: one zero and
    // one new give 3 either way.
    constexpr u8 kContextOfKinds[4][4] = {{2, 1, 3, 5}, {1, 0, 3, 5}, {3, 3, 4, 5}, {5, 5, 5, 6}};
    const auto kindAt = [&](Offset offset) -> s32 {
        const SVAC2DecModeInfo* neighbour = NeighbourAt(context, offset);
        if (!neighbour) return 0;
        // The subtraction relies on the inter modes being numbered nearest, near, zero, new
        // without gaps.
        return neighbour->IsInter() ? kKindOfInterMode[neighbour->u8Mode - kModeNearest] : kIntraKind;
    };
    const Offset* positions = PositionsOf(context.tBlock);
    return kContextOfKinds[kindAt(positions[0])][kindAt(positions[1])];
}

MvCandidates SVAC2DecFindMvRefs(const SVAC2DecContext& context, s32 ref, s32 subBlock, bool needNear) {
    constexpr s32 kMargin = 16 * 8;  // 16 samples
    const MvCandidates found = CandidateSearch(context, ref, needNear).Run(subBlock);
    // For blocks of more than one unit this margin of 128 is tighter than the one in Add, and it
    // is applied after repeats were dropped. Both vectors may therefore end up equal.
    return {ClampToPicture(context.tBlock, found.nearest, kMargin, kMargin),
            ClampToPicture(context.tBlock, found.near, kMargin, kMargin)};
}

MvCandidates SVAC2DecFindBestRefMvs(const SVAC2DecContext& context, s32 ref, bool needNear) {
    const MvCandidates found = SVAC2DecFindMvRefs(context, ref, kWholeBlock, needNear);
    const bool highPrecision = context.tPps.u8HighPrecisionMv;
    return {LowerPrecision(found.nearest, highPrecision), LowerPrecision(found.near, highPrecision)};
}

MvCandidates SVAC2DecAppendSub8x8MvsForIdx(const SVAC2DecContext& context, s32 subBlock, s32 refIndex) {
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    // Asks for both vectors, since either may be needed as near below.
    const MvCandidates outside = SVAC2DecFindMvRefs(context, info.Ref(refIndex), subBlock, true);
    if (subBlock == 0) return outside;
    const MotionVector first = info.atSubMv[0][refIndex];
    // Sub-block 3 starts from sub-block 2, the others from sub-block 0, so those vectors must be
    // stored before this call.
    const MotionVector nearest = subBlock == 3 ? info.atSubMv[2][refIndex] : first;
    const MotionVector second = subBlock == 3 ? info.atSubMv[1][refIndex] : first;
    // Takes the first vector that differs from nearest. If sub-blocks 2 and 1 of sub-block 3
    // agree, sub-block 0 is tried next, then the vectors from outside. For sub-blocks 1 and 2 the
    // first two entries equal nearest and drop out.
    for (const MotionVector near : {second, first, outside.nearest, outside.near})
        if (near != nearest) return {nearest, near};
    return {nearest, {}};
}

}  // namespace orv::svac2dec
