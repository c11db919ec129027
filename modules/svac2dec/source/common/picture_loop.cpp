// The schedule of one picture: tiles, superblock rows, and the filters behind them.
#include <cstring>

#include "svac2dec/include/block_layer.h"
#include "svac2dec/include/errors.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

// What lasts of a tile from one superblock row to the next
struct SVAC2DecTileJob {
    SVAC2DecReader tReader;
    SVAC2DecTileInfo tTile;
    TileSuperblocks tSuperblocks;
};

void SVAC2DecInitDecParam(SVAC2DecContext& context) {
    const SVAC2DecSPS& sps = context.tSps;
    const SVAC2DecPPS& pps = context.tPps;
    SVAC2DecTables& tables = context.tTables;
    context.l32MiCols = sps.MiCols();
    context.l32MiRows = sps.MiRows();
    context.ptNextBlock = tables.ptBlocks;
    context.tDeltaQ = {pps.u8BaseQIndex, false, false};
    context.tBlock.bCorrupted = false;

    // Once for the picture: a tile starts with what the tile above has left there.
    const size_t columns = static_cast<size_t>(SVAC2DecMiColsAlignedToSB(sps, sps.MiCols()));
    std::memset(tables.pu8AbovePartition, 0, columns);
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        std::memset(tables.apu8AboveContext[plane], 0, 2 * columns >> PlaneShift(plane));
        if (pps.atAlf[plane].u8Enabled) ReconstructAlfCoefficients(pps.atAlf[plane], context.aAlfWeights[plane]);
    }
    if (pps.tLoopFilter.u8Level != 0) SVAC2DecLoopFilterFrameInit(context);
}

SVAC2DecTileJob StartTile(const SVAC2DecContext& context, s32 row, s32 column, const SVAC2DecTileBuffer& unit) {
    SVAC2DecTileJob job = {
        {}, SVAC2TileInit(context.tPps.tTiles, row, column), SuperblocksOfTile(context, row, column)};
    SVAC2DecReaderInit(job.tReader, unit.pu8Unit + 1, unit.l32Bytes - 1);
    if (context.tSps.u8Tiles) SVAC2DecReadEPExGolomb(job.tReader);  // the tile's number
    return job;
}

void DecodeSuperblock(SVAC2DecContext& context, const TileSuperblocks& tile, s32 row, s32 column) {
    SVAC2DecBlockContext& block = context.tBlock;
    SVAC2DecSuperblock& superblock = context.Superblock(row, column);
    const SVAC2DecSuperblock* above = row > tile.rowStart ? &context.Superblock(row - 1, column) : nullptr;
    const SVAC2DecSuperblock* left = column > tile.columnStart ? &superblock - 1 : nullptr;
    if (!SVAC2DecReadCTUSAO(block.tReader, context.tPps.SVAC2DecSaoEnable, above, left, superblock))
        block.bCorrupted = true;
    SVAC2DecReadALFLsbEnableProb(context, above, left, superblock);
    const SVAC2DecSPS& sps = context.tSps;
    SVAC2DecPartition(context, row << sps.u8SbLog2, column << sps.u8SbLog2, sps.SbBlockSize());
}

void DecodeRowOfTile(SVAC2DecContext& context, SVAC2DecTileJob& job, s32 row) {
    SVAC2DecBlockContext& block = context.tBlock;
    block.tReader = job.tReader;
    block.tTile = job.tTile;
    std::memset(block.au8LeftContext, 0, sizeof block.au8LeftContext);
    std::memset(block.au8LeftPartition, 0, sizeof block.au8LeftPartition);
    for (s32 column = job.tSuperblocks.columnStart; column < job.tSuperblocks.columnEnd; ++column)
        DecodeSuperblock(context, job.tSuperblocks, row, column);
    job.tReader = block.tReader;
    block.bCorrupted |= SVAC2ReaderHasError(block.tReader);
}

// Until the previous picture has stored the vectors of this many superblocks
void WaitForLCURefReady(const SVAC2DecContext& context, s32 superblocks) {
    if (context.ptPrevious) context.ptPrevious->l32DecodedLcuNum.WaitFor(superblocks);
}

void FilterRow(const SVAC2DecContext& context, s32 row) {
    const SVAC2DecSPS& sps = context.tSps;
    if (context.tPps.tLoopFilter.u8Level != 0)
        SVAC2LoopFilterRows(context, {row << sps.u8SbLog2, (row + 1) << sps.u8SbLog2, false});
    SVAC2DecSaoDecodeRow(context, row);
    SVAC2DecAlfDecodeProcessOneLine(context, row);
    context.ptFrame->l32DecodedLcuRows.Publish((row + 1) * sps.SbSize() - 2 * kFilterLag);  // chroma lags further
}

// Later pictures may refer to one whose data was lost; what they get must not depend on the frame's past.
void FillLostPicture(const SVAC2DecContext& context) {
    const SVAC2DecDpbFrame& frame = *context.ptFrame;
    for (s32 plane = 0; plane < kPlanes; ++plane)
        std::memset(frame.tPlanes.apu8Plane[plane], 128,
                    static_cast<size_t>(frame.tPlanes.aStride[plane] * frame.tPlanes.Height(plane)));
    std::fill_n(frame.ptMotion, ptrdiff_t{context.tSps.MiCols()} * context.tSps.MiRows(),
                BlockMotion{{}, {kIntraRef, kNoRef}});
}

// Walks over the units of the picture and finds the data of every tile.
u32 SVAC2DecoderBitstream(SVAC2DecContext& context, SVAC2DecTileBuffer* tiles) {
    const s32 needed = context.tPps.tTiles.l32Rows * context.tPps.tTiles.l32Cols;
    s32 found = 0;
    VidNalWalk walk = context.tUnits.Walk();
    for (VidNalRecord unit; walk.Next(unit);) {
        const SVAC2DecNaluHeader header = HeaderOf(unit);
        if (header.IsSlice() && found < needed) tiles[found++] = unit;
        if (header.Type() == kUnitAuthentication) {
            SVAC2DecBitstream bits = SVAC2DecBitstreamInit(unit);
            SVAC2DecReadAuthData(context.tAuthData, bits, context.tSps.u8SpatialSvc);
        }
    }
    return found == needed ? 0 : kErrors["ERR_VID_SVAC2DEC_DROP_SLICE"];
}

}  // namespace

bool SVAC2DecDecodecTiles(SVAC2DecContext& context, const SVAC2DecTileBuffer* tiles) {
    const SVAC2DecTileLayout& layout = context.tPps.tTiles;
    SVAC2DecInitDecParam(context);
    SVAC2DecTileJob jobs[kMaxTileCols];
    for (s32 tileRow = 0; tileRow < layout.l32Rows; ++tileRow) {
        for (s32 i = 0; i < layout.l32Cols; ++i)
            jobs[i] = StartTile(context, tileRow, i, *tiles++);
        const TileSuperblocks rows = SuperblocksOfTile(context, tileRow, 0);
        for (s32 row = rows.rowStart; row < rows.rowEnd; ++row) {
            const s32 superblocks = (row + 1) * context.tSps.SbCols();
            WaitForLCURefReady(context, superblocks);
            for (s32 i = 0; i < layout.l32Cols; ++i)
                DecodeRowOfTile(context, jobs[i], row);
            context.ptFrame->l32DecodedLcuNum.Publish(superblocks);
            if (row > 0) FilterRow(context, row - 1);
        }
    }
    FilterRow(context, context.tSps.SbRows() - 1);
    return !context.tBlock.bCorrupted;
}

void SVAC2DecProcessContext(SVAC2DecContext& context) {
    SVAC2DecTileBuffer tiles[kMaxTileRows * kMaxTileCols];
    context.u32Status = SVAC2DecoderBitstream(context, tiles);
    if (context.u32Status != 0)
        FillLostPicture(context);
    else if (!SVAC2DecDecodecTiles(context, tiles))
        context.u32Status = kErrors["ERR_VID_SVAC2DEC_DROP_SLICE"];
    context.ptFrame->l32DecodedLcuNum.Finish();
    context.ptFrame->l32DecodedLcuRows.Finish();
}

}  // namespace orv::svac2dec
