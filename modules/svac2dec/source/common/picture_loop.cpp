// The schedule of one picture: tiles, superblock rows, and the filters behind them.
#include <cstring>

#include "svac2dec/include/block_layer.h"
#include "svac2dec/include/errors.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

// The slice units of a picture, one for each tile in raster order
using SVAC2DecTileBuffer = VidNalRecord;

// The rows or columns of superblocks of a tile; the end is not part of it. The last tiles reach the picture's edges.
struct SuperblockSpan {
    s32 start, end;
};

SuperblockSpan SVAC2DecTileSetRow(const SVAC2DecContext& context, s32 tileRow) {
    const SVAC2DecSPS& sps = context.tSps;
    const SVAC2DecTileLayout& tiles = context.tPps.tTiles;
    return {sps.SbsCovering(tiles.al32RowStart[tileRow]),
            tileRow + 1 == tiles.l32Rows ? sps.SbRows() : sps.SbsCovering(tiles.al32RowStart[tileRow + 1])};
}

SuperblockSpan SVAC2DecTileSetCol(const SVAC2DecContext& context, s32 tileColumn) {
    const SVAC2DecSPS& sps = context.tSps;
    const SVAC2DecTileLayout& tiles = context.tPps.tTiles;
    return {sps.SbsCovering(tiles.al32ColStart[tileColumn]),
            tileColumn + 1 == tiles.l32Cols ? sps.SbCols() : sps.SbsCovering(tiles.al32ColStart[tileColumn + 1])};
}

// What lasts of a tile from one superblock row to the next
struct SVAC2DecTileJob {
    const u8* pu8Data;
    SVAC2DecReader tReader;
    SVAC2DecTileInfo tTile;
    SuperblockSpan tRows, tColumns;
};

void SVAC2DecInitDecParam(SVAC2DecContext& context) {
    const SVAC2DecSPS& sps = context.tSps;
    const SVAC2DecPPS& pps = context.tPps;
    SVAC2DecTables& tables = context.tTables;
    context.l32MiCols = sps.MiCols();
    context.l32MiRows = sps.MiRows();
    context.ptNextBlock = tables.ptBlocks;
    context.tDeltaQ = {pps.u8BaseQIndex, false, false};
    context.tBlock.bCorrupted = context.bMisread = false;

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
    SVAC2DecTileJob job = {.pu8Data = unit.pu8Unit + 1,
                           .tReader = {},
                           .tTile = SVAC2TileInit(context.tPps.tTiles, row, column),
                           .tRows = SVAC2DecTileSetRow(context, row),
                           .tColumns = SVAC2DecTileSetCol(context, column)};
    SVAC2DecReaderInit(job.tReader, job.pu8Data, unit.l32Bytes - 1);
    if (context.tSps.u8Tiles) SVAC2DecReadEPExGolomb(job.tReader);  // the tile's number
    return job;
}

void DecodeSuperblock(SVAC2DecContext& context, const SVAC2DecTileJob& tile, s32 row, s32 column) {
    SVAC2DecBlockContext& block = context.tBlock;
    SVAC2DecSuperblock& superblock = context.Superblock(row, column);
    const SVAC2DecSuperblock* above = row > tile.tRows.start ? &context.Superblock(row - 1, column) : nullptr;
    const SVAC2DecSuperblock* left = column > tile.tColumns.start ? &superblock - 1 : nullptr;
    if (!SVAC2DecReadCTUSAO(block.tReader, context.tPps.SVAC2DecSaoEnable, above, left, superblock))
        block.bCorrupted = true;
    SVAC2DecReadALFLsbEnableProb(context, above, left, superblock);
    const SVAC2DecSPS& sps = context.tSps;
    SVAC2DecPartition(context, row << sps.u8SbLog2, column << sps.u8SbLog2, sps.SbBlockSize());
}

// The tiles of a row take turns in the one block context.
void SVAC2DecInitMB(SVAC2DecBlockContext& block, const SVAC2DecTileJob& job) {
    block.tReader = job.tReader;
    block.tTile = job.tTile;
    std::memset(block.au8LeftContext, 0, sizeof block.au8LeftContext);
    std::memset(block.au8LeftPartition, 0, sizeof block.au8LeftPartition);
}

void DecodeRowOfTile(SVAC2DecContext& context, SVAC2DecTileJob& job, s32 row) {
    SVAC2DecBlockContext& block = context.tBlock;
    SVAC2DecInitMB(block, job);
    for (s32 column = job.tColumns.start; column < job.tColumns.end; ++column)
        DecodeSuperblock(context, job, row, column);
    job.tReader = block.tReader;
    block.bCorrupted |= SVAC2ReaderHasError(block.tReader);
    if (row + 1 == job.tRows.end) context.bMisread |= !SVAC2DecSkipEnd(job.tReader, job.pu8Data);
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
        std::memset(frame.tPlanes.apu8Plane[plane], kGrey,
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

void SVAC2DecDecodecTiles(SVAC2DecContext& context, const SVAC2DecTileBuffer* tiles) {
    const SVAC2DecTileLayout& layout = context.tPps.tTiles;
    SVAC2DecTileJob jobs[kMaxTileCols];
    for (s32 tileRow = 0; tileRow < layout.l32Rows; ++tileRow) {
        for (s32 i = 0; i < layout.l32Cols; ++i)
            jobs[i] = StartTile(context, tileRow, i, *tiles++);
        const SuperblockSpan rows = SVAC2DecTileSetRow(context, tileRow);
        for (s32 row = rows.start; row < rows.end; ++row) {
            const s32 superblocks = (row + 1) * context.tSps.SbCols();
            WaitForLCURefReady(context, superblocks);
            for (s32 i = 0; i < layout.l32Cols; ++i)
                DecodeRowOfTile(context, jobs[i], row);
            context.ptFrame->l32DecodedLcuNum.Publish(superblocks);
            if (row > 0) FilterRow(context, row - 1);
        }
    }
    FilterRow(context, context.tSps.SbRows() - 1);
}

// Damaged data in a tile fails the picture, which is complete all the same.
u32 SVAC2DecBitstreamSliceOther(SVAC2DecContext& context, const SVAC2DecTileBuffer* tiles) {
    SVAC2DecInitDecParam(context);
    SVAC2DecDecodecTiles(context, tiles);
    return context.tBlock.bCorrupted ? kErrors["ERR_VID_SVAC2DEC_DROP_SLICE"] : 0;
}

}  // namespace

void SVAC2DecProcessContext(SVAC2DecContext& context) {
    SVAC2DecTileBuffer tiles[kMaxTileRows * kMaxTileCols];
    context.u32Status = SVAC2DecoderBitstream(context, tiles);
    if (context.u32Status != 0)
        FillLostPicture(context);
    else
        context.u32Status = SVAC2DecBitstreamSliceOther(context, tiles);
    context.ptFrame->l32DecodedLcuNum.Finish();
    context.ptFrame->l32DecodedLcuRows.Finish();
}

}  // namespace orv::svac2dec
