// Everything that one thread needs to decode one picture.
#pragma once

#include "svac2dec/include/frame.h"
#include "svac2dec/include/headers.h"
#include "svac2dec/include/kernels.h"

namespace orv::svac2dec {

// A block's place in one plane. Entropy contexts are one flag for every 4 samples: the transform block that lay there
// last had coefficients.
struct SVAC2DecPlaneDesc {
    u8* pu8Dst;
    ptrdiff_t stride;
    u8* pu8AboveContext;
    u8* pu8LeftContext;
};

// The block that is being decoded, and the state of its tile.
struct SVAC2DecBlockContext {
    SVAC2DecReader tReader;
    SVAC2DecTileInfo tTile;
    bool bCorrupted;

    s32 l32MiRow, l32MiCol;
    s32 l32MiWidth, l32MiHeight;
    s32 l32MiColsInside, l32MiRowsInside;  // as much of that as lies in the picture
    SVAC2DecModeInfo* ptInfo;
    const SVAC2DecModeInfo *ptAbove, *ptLeft;  // null outside the tile
    // How far the block can move before it touches an edge of the picture, in eighths of a luma sample
    s32 l32ToLeft, l32ToRight, l32ToTop, l32ToBottom;
    SVAC2DecPlaneDesc atPlane[kPlanes];

    u8 au8LeftContext[kPlanes][2 * kMaxSbUnits];
    u8 au8LeftPartition[kMaxSbUnits];
    alignas(64) s16 as16Coefs[32 * 32];  // all zeros between transform blocks
    // For reference areas that reach outside their picture; at the largest step they are twice the block's size.
    static constexpr s32 kEdgeStride = 2 * kMaxBlockSide + 32;
    alignas(64) u8 au8Edge[kEdgeStride * (2 * kMaxBlockSide + kFilterTaps)];
};

// Quantiser deltas add up from superblock to superblock in decoding order, across tiles.
struct SVAC2DecDeltaQState {
    s64 s64RunningQIndex;
    bool bLastNonZero;
    bool bPending;  // the next block with a residual brings one
};

// By segment, first reference and mode class
using SVAC2DecLoopFilterLevels = u8[kSegments][kMaxRefs + 1][2];

// Of one plane
struct SVAC2DecSaoParam : h265::SaoOffsets {
    u8 u8On;
};

struct SVAC2DecSuperblock {
    SVAC2DecSaoParam atSao[kPlanes];
    u8 au8AlfOn[kPlanes];
};

// What depends on the picture's size: parts of one heap block.
struct SVAC2DecTables {
    u8* pu8Memory;
    SVAC2DecSPS tFor;
    SVAC2DecModeInfo* ptBlocks;        // in decoding order
    const SVAC2DecModeInfo** pptGrid;  // the block of each unit
    SVAC2DecSuperblock* ptSuperblocks;
    u8* apu8AboveContext[kPlanes];
    u8* pu8AbovePartition;
    // The lines of one superblock row as they were before a filter
    u8* apu8SaoLines[kPlanes];
    u8* pu8AlfLines;
    ptrdiff_t lineStride;
};

// One byte for each unit. Pictures with segmentation are decoded one after the other.
struct SVAC2DecSegmentMaps {
    u8* pu8Current;
    u8* pu8Previous;
};

struct SVAC2DecContext {
    // Set by the calling thread before the picture starts
    SVAC2DecSPS tSps;
    SVAC2DecPPS tPps;
    SVAC2DecProbContext tProbs;
    SVAC2DecNaluChain tUnits;  // those behind the picture header
    SVAC2DecDpbFrame* ptFrame;
    SVAC2DecDpbFrame* ptPrevious;  // null when its vectors are not to be used
    SVAC2DecRefBuffer atRef[kMaxRefs];
    SVAC2DecSegmentMaps tSegmentMaps;
    SVAC2DecTables tTables;
    u8* pu8UnitCopy;  // a worker's own copy of the units

    u32 u32Status;
    bool bMisread;  // a tile did not end where its data does
    SVAC2DecAuthData tAuthData;

    s32 l32MiCols, l32MiRows;
    SVAC2DecModeInfo* ptNextBlock;
    SVAC2DecDeltaQState tDeltaQ;
    SVAC2DecLoopFilterLevels au8FilterLevels;
    SVAC2DecLoopFilterThresh atFilterThresh[kMaxFilterLevel + 1];
    AlfWeights aAlfWeights[kPlanes][kAlfRegions];  // by region; chroma has the same in all
    SVAC2DecBlockContext tBlock;

    ptrdiff_t UnitIndex(s32 miRow, s32 miCol) const { return ptrdiff_t{miRow} * l32MiCols + miCol; }
    const SVAC2DecModeInfo** Cell(s32 miRow, s32 miCol) const { return tTables.pptGrid + UnitIndex(miRow, miCol); }
    SVAC2DecSuperblock& Superblock(s32 row, s32 column) const {
        return tTables.ptSuperblocks[ptrdiff_t{row} * tSps.SbCols() + column];
    }
};

// Decodes the picture, leaves its result in u32Status and always publishes the frame as finished.
void SVAC2DecProcessContext(SVAC2DecContext& context);

}  // namespace orv::svac2dec
