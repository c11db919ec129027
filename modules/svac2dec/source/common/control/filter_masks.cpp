// Only tests reach this file.
// A second way to deblock, outside the decoding path: the edges of each area of 64x64 samples are first collected
// block by block as masks. It gives the samples of SVAC2LoopFilterRows.
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

constexpr s32 kAreaUnits = 8;

// The cells of one plane of an area, 8x8 in luma and 4x4 in chroma: bit and index 8 * row + column.
struct PlaneMask {
    u64 left[2], above[2];  // for the 4-tap and the 8-tap filter
    u8 levels[kAreaUnits * kAreaUnits];
};

struct SVAC2DecLoopFilterMask {
    PlaneMask luma, chroma;
};

constexpr u64 kFirstColumn = 0x0101010101010101, kFirstRow = 0xFF;

// The first rows and columns of an area
u64 Cells(s32 rows, s32 columns) {
    return (kFirstColumn >> 8 * (kAreaUnits - rows)) * ((1u << columns) - 1);
}

// The cells at which transforms of each size begin
constexpr u64 kTransformColumns[kTxSizes] = {~u64{0}, ~u64{0}, 0x5555555555555555, 0x1111111111111111};
constexpr u64 kTransformRows[kTxSizes] = {~u64{0}, ~u64{0}, 0x00FF00FF00FF00FF, 0x000000FF000000FF};

// The part of a block that lies in an area, in units of that area
struct BlockInArea {
    const SVAC2DecModeInfo& info;
    u8 level;
    s32 row, column, rows, columns;
    bool hasLeftEdge, hasTopEdge;  // blocks of 128 samples go on from the area before
};

void AddBlock(const BlockInArea& block, s32 plane, PlaneMask& mask) {
    const s32 shift = PlaneShift(plane), first = (block.row >> shift) * kAreaUnits + (block.column >> shift);
    const s32 rows = (block.rows + shift) >> shift, columns = (block.columns + shift) >> shift;
    for (s32 row = 0; row < rows; ++row)
        std::fill_n(mask.levels + first + row * kAreaUnits, columns, block.level);
    const u64 whole = Cells(rows, columns);
    const s32 txSize = block.info.TxSizeOf(plane);
    const bool outlineOnly = block.info.u8Skip && block.info.IsInter();
    const u64 left = (block.hasLeftEdge ? kFirstColumn : 0) | (outlineOnly ? 0 : kTransformColumns[txSize]);
    const u64 above = (block.hasTopEdge ? kFirstRow : 0) | (outlineOnly ? 0 : kTransformRows[txSize]);
    mask.left[txSize > kTx4x4] |= (whole & left) << first;
    mask.above[txSize > kTx4x4] |= (whole & above) << first;
}

void SVAC2DecBuildYMask(const BlockInArea& block, SVAC2DecLoopFilterMask& mask) {
    AddBlock(block, 0, mask.luma);
}

// Chroma goes by the first of each four units.
void SVAC2DecBuildMasks(const BlockInArea& block, SVAC2DecLoopFilterMask& mask) {
    SVAC2DecBuildYMask(block, mask);
    if (block.row % 2 == 0 && block.column % 2 == 0) AddBlock(block, 1, mask.chroma);
}

// Edges of 4x4 transforms on the lines of 32 samples get the longer filter; those of tiles get none.
void Settle(u64 (&edges)[2], u64 strong, u64 boundary) {
    edges[1] = (edges[1] | (edges[0] & strong)) & ~boundary;
    edges[0] &= ~strong;
}

SVAC2DecLoopFilterMask SVAC2DecSetupMask(const SVAC2DecContext& context, s32 miRow, s32 miCol) {
    SVAC2DecLoopFilterMask mask = {};
    const s32 rows = std::min(kAreaUnits, context.l32MiRows - miRow),
              columns = std::min(kAreaUnits, context.l32MiCols - miCol);
    for (s32 row = 0; row < rows; ++row) {
        for (s32 column = 0; column < columns; ++column) {
            const SVAC2DecModeInfo& info = **context.Cell(miRow + row, miCol + column);
            const s32 width = kMiWidth[info.u8BlockSize], height = kMiHeight[info.u8BlockSize];
            const u8 level = FilterLevelOf(context, info);
            if (row % height != 0 || column % width != 0 || level == 0) continue;
            SVAC2DecBuildMasks(
                {info, level, row, column, std::min(height, rows - row), std::min(width, columns - column),
                 (miCol + column) % width == 0, (miRow + row) % height == 0},
                mask);
        }
    }
    const SVAC2DecTileLayout& tiles = context.tPps.tTiles;
    for (PlaneMask* plane : {&mask.luma, &mask.chroma}) {
        Settle(plane->left, kTransformColumns[kTx32x32], tiles.StartsColumn(miCol) ? kFirstColumn : 0);
        Settle(plane->above, kTransformRows[kTx32x32], tiles.StartsRow(miRow) ? kFirstRow : 0);
    }
    return mask;
}

EdgeStrip StripOf(const PlaneMask& mask, const u64 (&edges)[2], s32 row) {
    const auto bits = [row](u64 cells) { return static_cast<u32>(cells >> kAreaUnits * row & kFirstRow); };
    return {.wide = 0,
            .eight = bits(edges[1]),
            .four = bits(edges[0]),
            .inner = 0,
            .levels = mask.levels + kAreaUnits * row};
}

struct MaskedArea {
    s32 miRow, miCol;
    SVAC2DecLoopFilterMask mask;
};

void SVAC2DecFilterBlockPlane(const SVAC2DecContext& context, const MaskedArea& area, s32 plane, bool verticalEdges) {
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    const PlaneMask& mask = plane == 0 ? area.mask.luma : area.mask.chroma;
    const s32 shift = PlaneShift(plane);
    for (s32 row = 0; row < kAreaUnits >> shift; row += verticalEdges ? 2 : 1) {
        u8* const strip = planes.At(plane, area.miCol * kMiSize >> shift, (area.miRow * kMiSize >> shift) + 8 * row);
        if (verticalEdges)
            SVAC2DecFilterSelectivelyVertRow2(strip, planes.aStride[plane], context.atFilterThresh,
                                              StripOf(mask, mask.left, row), StripOf(mask, mask.left, row + 1));
        else
            SVAC2DecFilterSelectivelyHoriz(strip, planes.aStride[plane], context.atFilterThresh,
                                           StripOf(mask, mask.above, row));
    }
}

// The vertical edges of all areas of a superblock come before its horizontal ones.
void FilterSuperblock(const SVAC2DecContext& context, s32 miRow, s32 miCol, s32 planes) {
    MaskedArea areas[4];
    s32 count = 0;
    const s32 units = context.tSps.SbUnits();
    for (s32 row = miRow; row < std::min(miRow + units, context.l32MiRows); row += kAreaUnits)
        for (s32 column = miCol; column < std::min(miCol + units, context.l32MiCols); column += kAreaUnits)
            areas[count++] = {row, column, SVAC2DecSetupMask(context, row, column)};
    for (const bool verticalEdges : {true, false})
        for (s32 i = 0; i < count; ++i)
            for (s32 plane = 0; plane < planes; ++plane)
                SVAC2DecFilterBlockPlane(context, areas[i], plane, verticalEdges);
}

}  // namespace

void SVAC2DecLoopFilterFromMasks(const SVAC2DecContext& context, const SVAC2DecLoopFilterJob& job) {
    for (s32 miRow = job.l32StartMiRow; miRow < job.l32StopMiRow; miRow += context.tSps.SbUnits())
        for (s32 miCol = 0; miCol < context.l32MiCols; miCol += context.tSps.SbUnits())
            FilterSuperblock(context, miRow, miCol, job.bLumaOnly ? 1 : kPlanes);
}

}  // namespace orv::svac2dec
