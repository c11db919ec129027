// One block: its set-up, its quantiser, and the walk over its transform blocks.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Decodes one block, from its place on the grid to its reconstructed samples. SVAC2DecDecodeBlock
// first fills context.tBlock with position, edges, neighbours and plane pointers, then has the
// mode info parsed, because the skip flag found there decides whether a quantiser delta and
// coefficients are read. Prediction and residual come last, the residual over the transform blocks
// that ForEachTransformBlock hands out. tBlock holds the state these steps share, while tDeltaQ
// carries the running quantiser index from block to block.
constexpr s32 kEighthsOfUnit = 8 * kMiSize;

void SVAC2DeSetOffsets(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    const s32 row = block.l32MiRow, column = block.l32MiCol;
    block.l32ToTop = -row * kEighthsOfUnit;
    block.l32ToLeft = -column * kEighthsOfUnit;
    // Negative when the block overhangs the picture: with 10 rows, a block of height 4 at row 8
    // gives -2 units. The size of the block must be set before this.
    block.l32ToBottom = (context.l32MiRows - row - block.l32MiHeight) * kEighthsOfUnit;
    block.l32ToRight = (context.l32MiCols - column - block.l32MiWidth) * kEighthsOfUnit;
    // Neighbours count only within the tile: in its first row or column the pointer is null, even
    // where the picture goes on beyond.
    block.ptAbove = row > block.tTile.l32MiRowStart ? *context.Cell(row - 1, column) : nullptr;
    block.ptLeft = column > block.tTile.l32MiColStart ? *context.Cell(row, column - 1) : nullptr;
}

void SVAC2DecSetupDstPlanes(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    // The left context is indexed by the row within the superblock, the above context by the full
    // column. The mask needs SbUnits() to be a power of two.
    const s32 row = block.l32MiRow, column = block.l32MiCol, rowInSuperblock = row & (context.tSps.SbUnits() - 1);
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        const s32 shift = PlaneShift(plane);
        block.atPlane[plane] = {planes.At(plane, column * kMiSize >> shift, row * kMiSize >> shift),
                                planes.aStride[plane], context.tTables.apu8AboveContext[plane] + (2 * column >> shift),
                                block.au8LeftContext[plane] + (2 * rowInSuperblock >> shift)};
    }
}

void SVAC2DecSetMiRowCol(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size) {
    SVAC2DecBlockContext& block = context.tBlock;
    block.l32MiRow = miRow;
    block.l32MiCol = miCol;
    block.l32MiWidth = kMiWidth[size];
    block.l32MiHeight = kMiHeight[size];
    // A width of 4 at column 8 of 10 leaves 2. The grid and the transform walk go by these clipped
    // counts, the clearing of contexts by the full size.
    block.l32MiColsInside = std::min(block.l32MiWidth, context.l32MiCols - miCol);
    block.l32MiRowsInside = std::min(block.l32MiHeight, context.l32MiRows - miRow);
    // All cells of the block point to this one record, so a later change to it, such as that of
    // u8Skip in ReconstructInter, shows in each of them.
    SVAC2DecModeInfo* const info = block.ptInfo = context.ptNextBlock++;
    *info = {};
    info->u8BlockSize = size;
    for (s32 row = 0; row < block.l32MiRowsInside; ++row)
        std::fill_n(context.Cell(miRow + row, miCol), block.l32MiColsInside, info);
    SVAC2DeSetOffsets(context);
    SVAC2DecSetupDstPlanes(context);
}

s32 SVAC2DecReadDQUnaryPart(SVAC2DecContext& context) {
    return SVAC2DecReadTree(context.tBlock.tReader, kDeltaQTree,
                            context.tProbs.au8DeltaQ[context.tDeltaQ.bLastNonZero]);
}

void SVAC2DecReadSBDeltaQ(SVAC2DecContext& context) {
    constexpr s32 kEscape = 7;
    SVAC2DecReader& reader = context.tBlock.tReader;
    SVAC2DecDeltaQState& state = context.tDeltaQ;
    s32 magnitude = SVAC2DecReadDQUnaryPart(context);
    if (magnitude == kEscape) {
        // Only the escape value has a remainder: 7 from the tree and 5 from here make 12. A bad
        // code marks the block as corrupted, and parsing goes on.
        const s32 rest = SVAC2DecReadEPExGolomb(reader);
        context.tBlock.bCorrupted |= rest == kBadCode;
        magnitude += rest;
    }
    // The sign bit exists only for a non-zero magnitude, and a set bit means plus. Reading it for
    // zero would shift all later symbols.
    if (magnitude != 0) state.s64RunningQIndex += SVAC2DecReadBit(reader) ? magnitude : -magnitude;
    state.bLastNonZero = magnitude != 0;
    state.bPending = false;
}

struct BlockSteps {
    DequantPair luma, chroma;
};

BlockSteps QuantiserSteps(const SVAC2DecContext& context) {
    const SVAC2DecPPS& pps = context.tPps;
    // The sum of the deltas has no limit; this far out, no offset of a plane brings it back into the tables.
    const s32 running = static_cast<s32>(Clip3<s64>(-kMaxQIndex, 2 * kMaxQIndex, context.tDeltaQ.s64RunningQIndex));
    // The segment may change the index, so the mode info must have been read; the running index
    // must already include this block's delta.
    const s32 q = SVAC2DecGetQIndex(pps.tSegmentation, context.tBlock.ptInfo->u8SegmentId, running);
    return {{SVAC2DecDcQuant(q, pps.s8LumaDcDelta), SVAC2DecAcQuant(q, 0)},
            {SVAC2DecDcQuant(q, pps.s8ChromaDcDelta), SVAC2DecAcQuant(q, pps.s8ChromaAcDelta)}};
}

void ClearEntropyContexts(SVAC2DecBlockContext& block) {
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        // Uses the full size, so entries beyond the picture edge are cleared too. A width of 4
        // units clears 8 entries, or 4 with a shift of 1.
        FillShort(block.atPlane[plane].pu8AboveContext, 0, 2 * block.l32MiWidth >> PlaneShift(plane));
        FillShort(block.atPlane[plane].pu8LeftContext, 0, 2 * block.l32MiHeight >> PlaneShift(plane));
    }
}

// Visits the transform blocks that start inside the picture, plane by plane, in areas of 64x64 samples of the plane.
template <class Visit>
void ForEachTransformBlock(const SVAC2DecBlockContext& block, Visit visit) {
    // Rows, columns and areas are counted in units of 4 samples here.
    constexpr s32 kArea = SVAC2DecPicPlanes::kAreaSide / 4;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        const SVAC2DecPlaneDesc& desc = block.atPlane[plane];
        // Size 0 steps by one unit of 4 samples, size 3 by 8 units, which is 32 samples.
        const s32 txSize = block.ptInfo->TxSizeOf(plane), step = 1 << txSize;
        // With 3 units inside the picture this gives 6 columns, or 3 with a shift of 1. A
        // transform block that starts inside may still reach over the edge.
        const s32 columns = 2 * block.l32MiColsInside >> PlaneShift(plane);
        const s32 rows = 2 * block.l32MiRowsInside >> PlaneShift(plane);
        // One area is finished before the next begins. Coefficients are parsed during the visit,
        // so this order is that of the bitstream and must not change.
        for (s32 top = 0; top < rows; top += kArea)
            for (s32 left = 0; left < columns; left += kArea)
                for (s32 row = top; row < std::min(top + kArea, rows); row += step)
                    for (s32 column = left; column < std::min(left + kArea, columns); column += step)
                        visit(
                            TransformBlock{plane, txSize, column, row, desc.pu8Dst + 4 * (row * desc.stride + column)});
    }
}

// The residual of an intra block grows with the distance from the edges that it was predicted from.
SVAC2DecTxType SVAC2DecGetTxType(const TransformBlock& transform, s32 mode) {
    if (transform.plane > 0 || transform.txSize == kTx32x32) return SVAC2_TX_DCT_DCT;
    constexpr s32 kFromCorner = (kModeVertical + kModeHorizontal) / 2;
    // This window of five modes around the midpoint is tested first, so its modes never reach the
    // wider windows of four to either side below.
    if (mode == kModeTm || (mode >= kFromCorner - 2 && mode <= kFromCorner + 2)) return SVAC2_TX_ADST_ADST;
    if (std::abs(mode - kModeVertical) <= 4) return SVAC2_TX_ADST_DCT;
    return std::abs(mode - kModeHorizontal) <= 4 ? SVAC2_TX_DCT_ADST : SVAC2_TX_DCT_DCT;
}

// True when the transform block has coefficients.
bool AddResidual(SVAC2DecContext& context, const TransformBlock& transform, SVAC2DecTxType type,
                 const BlockSteps& steps) {
    SVAC2DecBlockContext& block = context.tBlock;
    // The tokens go into the one coefficient buffer of the block, so each transform block must be
    // parsed and transformed before the next is parsed.
    const s32 eob = SVAC2DecBlockTokens(context, transform, type, transform.plane ? steps.chroma : steps.luma);
    if (eob == 0) return false;
    SVAC2DecInvTransformBlock(block.as16Coefs, transform.txSize, type, transform.dst,
                              block.atPlane[transform.plane].stride, eob);
    return true;
}

void ReconstructIntra(SVAC2DecContext& context) {
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    const BlockSteps steps = QuantiserSteps(context);
    ForEachTransformBlock(context.tBlock, [&](const TransformBlock& transform) {
        // Sub-block modes are stored as a 2x2 raster: row 1, column 0 reads entry 2. The other
        // planes share one mode for the block.
        const s32 mode = transform.plane > 0   ? info.u8UvMode
                         : info.HasSubBlocks() ? info.au8SubMode[2 * transform.row + transform.column]
                                               : info.u8Mode;
        // Prediction and residual alternate, because the next transform block predicts from
        // samples that this one has just completed.
        SVAC2DecPredictIntraBlock(context, transform, mode);
        if (!info.u8Skip) AddResidual(context, transform, SVAC2DecGetTxType(transform, mode), steps);
    });
}

void ReconstructInter(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    // Runs for skipped blocks too, and for the whole block at once, since the residual is added on
    // top of it.
    SVAC2DecBuildInterPredictorsMB(context);
    if (info.u8Skip) return;
    const BlockSteps steps = QuantiserSteps(context);
    bool coded = false;
    ForEachTransformBlock(context.tBlock, [&](const TransformBlock& transform) {
        coded |= AddResidual(context, transform, SVAC2_TX_DCT_DCT, steps);
    });
    // For deblocking, and for the contexts of later blocks
    if (!coded && !info.HasSubBlocks()) info.u8Skip = 1;
}

}  // namespace

void SVAC2DecDecodeBlock(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size) {
    SVAC2DecSetMiRowCol(context, miRow, miCol, size);
    SVAC2DecReadModeInfo(context);
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    if (info.u8Skip) {
        // bPending stays set, so the delta is read by the next block that is not skipped, with the
        // probabilities for a last delta of zero.
        if (context.tDeltaQ.bPending) context.tDeltaQ.bLastNonZero = false;
        ClearEntropyContexts(context.tBlock);
    } else if (context.tDeltaQ.bPending) {
        // Must precede reconstruction, where QuantiserSteps reads the running index.
        SVAC2DecReadSBDeltaQ(context);
    }
    if (info.IsInter())
        ReconstructInter(context);
    else
        ReconstructIntra(context);
}

}  // namespace orv::svac2dec
