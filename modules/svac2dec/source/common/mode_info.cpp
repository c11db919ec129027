// What every block begins with: segment, skip flag, intra or inter, and transform size.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Calls visit(index, count) for each row of the units that the block covers in a map of the picture.
template <class Visit>
void ForEachUnitRow(const SVAC2DecContext& context, Visit visit) {
    const SVAC2DecBlockContext& block = context.tBlock;
    // A block may reach past the edge of the picture, so the loop takes the Inside counts and not
    // the full l32MiHeight and l32MiWidth.
    for (s32 row = 0; row < block.l32MiRowsInside; ++row)
        visit(context.UnitIndex(block.l32MiRow + row, block.l32MiCol), block.l32MiColsInside);
}

// The smallest segment that the previous map has under the block
u8 SVAC2GetSegID(const SVAC2DecContext& context) {
    // Starts from the highest segment number, which the minimum can only lower.
    u8 segment = kSegments - 1;
    ForEachUnitRow(context, [&](ptrdiff_t index, s32 count) {
        const u8* const row = context.tSegmentMaps.pu8Previous + index;
        segment = std::min(segment, *std::min_element(row, row + count));
    });
    return segment;
}

// Carries the old segments over, so that the current map is filled under the block even when none
// is coded.
void KeepSegments(const SVAC2DecContext& context) {
    const SVAC2DecSegmentMaps& maps = context.tSegmentMaps;
    ForEachUnitRow(context, [&](ptrdiff_t index, s32 count) {
        std::copy_n(maps.pu8Previous + index, count, maps.pu8Current + index);
    });
}

u8 StoreSegment(const SVAC2DecContext& context, u8 segment) {
    ForEachUnitRow(context, [&](ptrdiff_t index, s32 count) {
        std::fill_n(context.tSegmentMaps.pu8Current + index, count, segment);
    });
    return segment;
}

u8 SVAC2ReadSegID(SVAC2DecContext& context) {
    // Positive entries lead to the next pair, the others are negated segments. Bits 1, 0, 1 go
    // through entries 1, 4 and 11 and give segment 5.
    static constexpr s8 kTree[] = {2, 4, 6, 8, 10, 12, 0, -1, -2, -3, -4, -5, -6, -7};
    return static_cast<u8>(SVAC2DecReadTree(context.tBlock.tReader, kTree, context.tPps.tSegmentation.au8TreeProbs));
}

u8 SVAC2ReadIntraSegID(SVAC2DecContext& context) {
    if (context.tPps.tSegmentation.u8UpdateMap) return StoreSegment(context, SVAC2ReadSegID(context));
    KeepSegments(context);
    // The block itself uses segment 0 here, whatever the map that was just carried over says.
    return 0;
}

u8 SVAC2ReadInterSegID(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    const SVAC2DecSegmentation& segmentation = context.tPps.tSegmentation;
    if (!segmentation.u8UpdateMap) {
        KeepSegments(context);
        return SVAC2GetSegID(context);
    }
    if (segmentation.u8TemporalUpdate) {
        // Counts the neighbours whose segment was predicted, 0 to 2; a missing one adds nothing.
        const s32 ctx =
            (block.ptAbove && block.ptAbove->u8SegmentPredicted) + (block.ptLeft && block.ptLeft->u8SegmentPredicted);
        block.ptInfo->u8SegmentPredicted = SVAC2DecRead(block.tReader, segmentation.au8PredictionProbs[ctx]);
    }
    // Without temporal update the flag is not written above, so it has to be 0 already for a
    // segment to be read. Either way the result goes into the current map.
    return StoreSegment(context, block.ptInfo->u8SegmentPredicted ? SVAC2GetSegID(context) : SVAC2ReadSegID(context));
}

bool SVAC2DecReadSkip(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    // The segment settles the flag, so no bit is read.
    if (SVACdecSegfeatureActive(context.tPps.tSegmentation, block.ptInfo->u8SegmentId, kSegSkip)) return true;
    const s32 ctx = (block.ptAbove ? block.ptAbove->u8Skip : 0) + (block.ptLeft ? block.ptLeft->u8Skip : 0);
    return SVAC2DecRead(block.tReader, context.tProbs.au8Skip[ctx]);
}

s32 SVAC2DecGetIntraInterContext(const SVAC2DecBlockContext& block) {
    const s32 intra = (block.ptAbove && !block.ptAbove->IsInter()) + (block.ptLeft && !block.ptLeft->IsInter());
    // Two neighbours give 0, 1 or 3 for none, one or both intra. A single neighbour gives 0 or 2,
    // and no neighbour gives 0.
    if (block.ptAbove && block.ptLeft) return intra == 2 ? 3 : intra;
    return 2 * intra;
}

bool SVAC2DecReadIsInterBlock(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    const SVAC2DecSegmentation& segmentation = context.tPps.tSegmentation;
    if (SVACdecSegfeatureActive(segmentation, block.ptInfo->u8SegmentId, kSegReference))
        return SVAC2DecGetSegData(segmentation, block.ptInfo->u8SegmentId, kSegReference) != kIntraRef;
    return SVAC2DecRead(block.tReader, context.tProbs.au8IntraInter[SVAC2DecGetIntraInterContext(block)]);
}

s32 SVAC2DecGetTxSizeCtx(const SVAC2DecBlockContext& block, s32 largest) {
    // A missing neighbour counts as the other one.
    const SVAC2DecModeInfo* above = block.ptAbove ? block.ptAbove : block.ptLeft;
    const SVAC2DecModeInfo* left = block.ptLeft ? block.ptLeft : block.ptAbove;
    const auto sizeOf = [largest](const SVAC2DecModeInfo* info) {
        return info && !info->u8Skip ? info->u8TxSize : largest;
    };
    // With a largest size of 3, neighbours of 1 and 2 give 0, and 2 and 2 give 1. A skipped
    // neighbour counts as the largest size, and so do both sides when neither neighbour exists,
    // which gives 1.
    return sizeOf(above) + sizeOf(left) > largest;
}

s32 SVAC2ReadSelectedSize(SVAC2DecContext& context, s32 largest) {
    const TxProbs& all = context.tProbs.tTx;
    const s32 ctx = SVAC2DecGetTxSizeCtx(context.tBlock, largest);
    const u8* probs = largest == kTx8x8 ? all.au8Tx8[ctx] : largest == kTx16x16 ? all.au8Tx16[ctx] : all.au8Tx32[ctx];
    s32 txSize = kTx4x4;
    // Each set bit moves one size up. Nothing is read once the largest is reached, so 16x16 takes
    // two reads at most.
    while (txSize < largest && SVAC2DecRead(context.tBlock.tReader, probs[txSize]))
        ++txSize;
    return txSize;
}

u8 SVAC2DecReadTxSize(SVAC2DecContext& context, bool allowSelect) {
    const u8 largest = kLargestTx[context.tBlock.ptInfo->u8BlockSize];
    if (allowSelect && context.tPps.u8TxMode == kTxModeSelect && largest > kTx4x4)
        return static_cast<u8>(SVAC2ReadSelectedSize(context, largest));
    // The mode itself is the upper limit, so its numbering has to agree with that of the transform
    // sizes.
    return std::min(largest, context.tPps.u8TxMode);
}

void SVAC2DecReadIntraFrameModeInfo(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    if (context.tPps.tSegmentation.u8Enabled) info.u8SegmentId = SVAC2ReadIntraSegID(context);
    info.u8Skip = SVAC2DecReadSkip(context);
    info.u8TxSize = SVAC2DecReadTxSize(context, true);
    SVAC2DecReadIntraBlockModeInfo(context.tBlock);
}

void SVAC2DecReadInterFrameModeInfo(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    // The segment must be known first, because the skip flag and the choice of inter or intra both
    // look up features by u8SegmentId.
    if (context.tPps.tSegmentation.u8Enabled) info.u8SegmentId = SVAC2ReadInterSegID(context);
    info.u8Skip = SVAC2DecReadSkip(context);
    const bool inter = SVAC2DecReadIsInterBlock(context);
    // A skipped inter block does not code its size. A skipped intra block still may, as it is
    // predicted one transform block at a time.
    info.u8TxSize = SVAC2DecReadTxSize(context, !(info.u8Skip && inter));
    if (inter)
        SVAC2DecReadInterBlockModeInfo(context);
    else
        SVAC2DecReadIntraBlockModeInfo(context.tBlock);
}

}  // namespace

void SVAC2DecReadModeInfo(SVAC2DecContext& context) {
    if (!context.tPps.u8Inter) return SVAC2DecReadIntraFrameModeInfo(context);
    SVAC2DecReadInterFrameModeInfo(context);
    // Intra blocks are stored as well, so that their kIntraRef replaces older motion in the field.
    // CandidateSearch reads such a field through ptPrevious.
    const BlockMotion motion = context.tBlock.ptInfo->tMotion;
    BlockMotion* const field = context.ptFrame->ptMotion;
    ForEachUnitRow(context, [&](ptrdiff_t index, s32 count) { std::fill_n(field + index, count, motion); });
}

}  // namespace orv::svac2dec
