// Deblocking: the levels of a picture, and the edges of each superblock. Only the 8x8 grid of each plane is filtered,
// and never the boundary of a tile.
#include <cstring>

#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

// Turns the filter settings of a picture into tables, then smooths block edges one superblock at a
// time. SVAC2DecLoopFilterFrameInit fills the limits that the filters index by level, so it has to
// run before SVAC2LoopFilterRows. For each superblock and plane, FindEdges condenses the mode info
// into bit masks with one bit per cell of 8 samples. The two SVAC2DecFilterSelectively functions
// then walk the set bits, the vertical one on two rows of cells at once, the horizontal one on one
// row but two neighbouring cells where it can.
constexpr s32 kCell = 8;

// Level 32 with sharpness 0 gives an inner limit of 32, an edge limit of 2 * 34 + 32 = 100 and a
// threshold of 2. With sharpness 5 the inner limit is 32 >> 2 = 8, capped to 9 - 5 = 4, and the
// edge limit falls to 72.
void SVAC2DecLoopFilterInit(SVAC2DecContext& context) {
    const s32 sharpness = context.tPps.tLoopFilter.u8Sharpness;
    for (s32 level = 0; level <= kMaxFilterLevel; ++level) {
        s32 inner = level >> ((sharpness > 0) + (sharpness > 4));
        if (sharpness > 0) inner = std::min(inner, 9 - sharpness);
        // The shift can bring low levels to zero, as 3 >> 2 does, so 1 is the floor.
        inner = std::max(inner, 1);
        SVAC2DecLoopFilterThresh& limits = context.atFilterThresh[level];
        std::memset(limits.u8EdgeLimit, 2 * (level + 2) + inner, sizeof limits.u8EdgeLimit);
        std::memset(limits.u8InnerLimit, inner, sizeof limits.u8InnerLimit);
        std::memset(limits.u8HevThresh, level >> 4, sizeof limits.u8HevThresh);
    }
}

// The edges of one row of cells of a superblock
struct CellRow {
    EdgeStrip left, top;
    u8 levels[2 * kMaxSbUnits];  // twice the need, so that every block can write a fixed number
};

// `cells` are the units of the superblock in this row; chroma goes by the first of each four.
template <s32 kPlane>
void FindEdges(const SVAC2DecContext& context, const SVAC2DecModeInfo* const* cells, s32 units, s32 row,
               CellRow& edges) {
    constexpr s32 kShift = PlaneShift(kPlane);
    constexpr u32 kTransformColumns[kTxSizes] = {0xFFFF, 0xFFFF, 0x5555, 0x1111};  // where they begin; rows likewise
    constexpr u32 kStrongColumns = kTransformColumns[kTx32x32];  // here 4x4 transforms get the longer filter too
    u32 left = 0, top = 0, small = 0;
    for (s32 unit = 0; unit < units;) {
        const SVAC2DecModeInfo& info = *cells[unit];
        // A block one unit wide still covers a whole chroma cell: 1 >> 1 is 0, raised to 1, and
        // the step to the next block is then two units.
        const s32 column = unit >> kShift, count = std::max(kMiWidth[info.u8BlockSize] >> kShift, 1);
        unit += count << kShift;
        const u8 level = FilterLevelOf(context, info);
        // Writes a fixed number of levels past the block; the blocks further right overwrite the
        // surplus, as the loop goes from left to right.
        std::memset(edges.levels + column, level, kMaxSbUnits);
        // An edge belongs to the block on its right or below, so level 0 drops this block's left
        // and top edges but not those its neighbours contribute.
        if (level == 0) continue;

        const u32 span = ((1u << count) - 1) << column;
        const s32 txSize = info.TxSizeOf(kPlane);
        // An inter block without residual has no transform edges inside, so just its outline is
        // filtered.
        const bool outlineOnly = info.u8Skip && info.IsInter();
        // Works because heights are powers of two: for a block 4 units high, luma row 6 gives 6 &
        // 3 = 2, which is inside the block and not its top.
        const bool atTop = (row << kShift & (kMiHeight[info.u8BlockSize] - 1)) == 0;
        // With column 4, count 4 and 16x16 transforms, the span 0xF0 & 0x5555 leaves 0x50, the
        // edges at columns 4 and 6.
        left |= (outlineOnly ? 1u << column : span) & kTransformColumns[txSize];
        if ((atTop || !outlineOnly) && kTransformColumns[txSize] >> row & 1) top |= span;
        if (txSize == kTx4x4) small |= span;
    }
    // Drops cells to the right of the picture, which a block can reach into. Five units give three
    // chroma cells, (5 + 1) >> 1, and so the mask 0b111.
    const u32 inside = (1u << ((units + kShift) >> kShift)) - 1;
    // A 4x4 edge in a column or row divisible by four moves from the short filter to the longer
    // one: small = 0x0F leaves 0x0E for the short filter and column 0 for the longer.
    const u32 smallLeft = small & ~kStrongColumns, smallTop = kStrongColumns >> row & 1 ? 0 : small;
    left &= inside;
    top &= inside;
    // The strips point to the levels inside this same CellRow, so they must not outlive it or move
    // with a copy of it.
    edges.left = {.wide = 0, .eight = left & ~smallLeft, .four = left & smallLeft, .inner = 0, .levels = edges.levels};
    edges.top = {.wide = 0, .eight = top & ~smallTop, .four = top & smallTop, .inner = 0, .levels = edges.levels};
}

struct Superblock {
    s32 miRow, miCol;
    bool startsTileRow, startsTileColumn;
};

// All vertical edges, then all horizontal ones. Plane 1 stands for both chroma planes, which have the same edges.
template <s32 kPlane>
void SVAC2DecFilterBlockPlaneNon420(const SVAC2DecContext& context, const Superblock& at) {
    constexpr s32 kShift = PlaneShift(kPlane);
    const s32 units = std::min(context.tSps.SbUnits(), context.l32MiCols - at.miCol);
    const s32 rows = (std::min(context.tSps.SbUnits(), context.l32MiRows - at.miRow) + kShift) >> kShift;
    // One row more than a superblock can have, because the vertical pass reads rows in pairs: with
    // 5 rows, row 4 is paired with the empty row 5.
    CellRow edges[kMaxSbUnits + 1];
    for (s32 row = 0; row < rows; ++row) {
        FindEdges<kPlane>(context, context.Cell(at.miRow + (row << kShift), at.miCol), units, row, edges[row]);
        // Clearing `eight` is enough. Column 0 is one of the strong columns, so FindEdges cannot
        // have put it into `four`.
        if (at.startsTileColumn) edges[row].left.eight &= ~1u;
    }
    edges[rows].left = {};
    // An empty strip has no bits set, so the horizontal pass returns at once and never touches its
    // null levels.
    if (at.startsTileRow) edges[0].top = {};

    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    // Runs once for plane 0 and twice, for planes 1 and 2, when kPlane is 1.
    for (s32 plane = kPlane; plane <= 2 * kPlane; ++plane) {
        u8* const first = planes.At(plane, at.miCol * kMiSize >> kShift, at.miRow * kMiSize >> kShift);
        const ptrdiff_t pitch = planes.aStride[plane];
        for (s32 row = 0; row < rows; row += 2)
            SVAC2DecFilterSelectivelyVertRow2(first + row * kCell * pitch, pitch, context.atFilterThresh,
                                              edges[row].left, edges[row + 1].left);
        // Must follow the vertical pass over all rows of the plane, since the horizontal edges are
        // filtered on samples which that pass has already changed.
        for (s32 row = 0; row < rows; ++row)
            SVAC2DecFilterSelectivelyHoriz(first + row * kCell * pitch, pitch, context.atFilterThresh, edges[row].top);
    }
}

// Two segments along an edge, the second `step` bytes behind the first; either may be missing.
struct SegmentPair {
    ptrdiff_t pitch, step;
    const SVAC2DecLoopFilterThresh *first, *second;

    // The limits of a missing segment are not dereferenced, so they may be null. `dual` may be
    // null too if the caller rules out that both are present.
    void Filter(u8* s, bool hasFirst, bool hasSecond, EdgeKernel* single, DualEdgeKernel* dual) const {
        if (hasFirst && hasSecond)
            dual(s, pitch, *first, *second);
        else if (hasFirst)
            single(s, pitch, *first);
        else if (hasSecond)
            single(s + step, pitch, *second);
    }
};

}  // namespace

void SVAC2DecFilterSelectivelyHoriz(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh* limits,
                                    const EdgeStrip& strip) {
    const SVAC2DecKernelTable& table = SVAC2DecDspTable;
    for (u32 rest = strip.Any(); rest != 0;) {
        const s32 k = std::countr_zero(rest);
        const bool wide = strip.wide >> k & 1, eight = strip.eight >> k & 1, four = strip.four >> k & 1;
        // The next segment goes with this one when it has the same filter.
        const u32 sameFilter = wide ? strip.wide : eight ? strip.eight : four ? strip.four : 0;
        // Tests bit k + 1. With eight = 0b0111 and four = 0b1000, cells 0 and 1 go together, then
        // 2 alone, then 3 alone with the short filter.
        const bool two = sameFilter >> k & 2;
        const SegmentPair pair = {pitch, kCell, &limits[strip.levels[k]], &limits[strip.levels[k + two]]};
        u8* const at = s + k * kCell;
        if (wide) [[unlikely]]
            table.SVAC2DecLPFHorizontal16(at, pitch, *pair.first, 1 + two);
        else if (eight)
            pair.Filter(at, true, two, table.SVAC2DecLPFHorizontal8, table.SVAC2DecLPFHorizontal8Dual);
        else
            pair.Filter(at, four, two, table.SVAC2DecLPFHorizontal4, table.SVAC2DecLPFHorizontal4Dual);
        // Edges 4 rows further down, inside the cell. A next cell that did not join the pair keeps
        // its bit in `rest` and gets its inner edge on its own turn.
        if (strip.inner != 0 && !wide) [[unlikely]]
            pair.Filter(at + 4 * pitch, strip.inner >> k & 1, two && strip.inner >> k & 2, table.SVAC2DecLPFHorizontal4,
                        table.SVAC2DecLPFHorizontal4Dual);
        rest &= ~((two ? 3u : 1u) << k);
    }
}

void SVAC2DecFilterSelectivelyVertRow2(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh* limits,
                                       const EdgeStrip& upper, const EdgeStrip& lower) {
    const SVAC2DecKernelTable& table = SVAC2DecDspTable;
    for (u32 rest = upper.Any() | lower.Any(); rest != 0; rest &= rest - 1) {
        const s32 k = std::countr_zero(rest);
        const u32 bit = 1u << k;
        // The padding row below an odd last row has null levels; none of its bits are set, so the
        // null pointer goes unused.
        const auto limitsOf = [&](const EdgeStrip& strip) { return strip.levels ? &limits[strip.levels[k]] : nullptr; };
        const SegmentPair pair = {pitch, kCell * pitch, limitsOf(upper), limitsOf(lower)};
        u8* const at = s + k * kCell;
        // Both rows are wide here, which is why the next branch can pass a null dual kernel.
        if (upper.wide & lower.wide & bit) [[unlikely]]
            table.SVAC2DecLPFVertical16Dual(at, pitch, *pair.first);
        else if ((upper.wide | lower.wide) & bit) [[unlikely]]
            pair.Filter(at, upper.wide & bit, lower.wide & bit, table.SVAC2DecLPFVertical16, nullptr);
        pair.Filter(at, upper.eight & bit, lower.eight & bit, table.SVAC2DecLPFVertical8,
                    table.SVAC2DecLPFVertical8Dual);
        pair.Filter(at, upper.four & bit, lower.four & bit, table.SVAC2DecLPFVertical4, table.SVAC2DecLPFVertical4Dual);
        pair.Filter(at + 4, upper.inner & bit, lower.inner & bit, table.SVAC2DecLPFVertical4,
                    table.SVAC2DecLPFVertical4Dual);
    }
}

void SVAC2DecLoopFilterFrameInit(SVAC2DecContext& context) {
    SVAC2DecLoopFilterInit(context);
    const SVAC2DecLoopFilterParam& filter = context.tPps.tLoopFilter;
    // The scale comes from the level of the picture, not of the segment: level 40 gives 1 << 1 =
    // 2, so a reference delta of -1 with a mode delta of 0 lowers the level by 2. Disabled deltas
    // give scale 0.
    const s32 scale = filter.u8DeltaEnabled ? 1 << (filter.u8Level >> 5) : 0;
    for (s32 segment = 0; segment < kSegments; ++segment) {
        const s32 level = SegmentValue(context.tPps.tSegmentation, segment, kSegFilterLevel, filter.u8Level);
        for (s32 ref = 0; ref <= kMaxRefs; ++ref) {
            for (s32 modeClass = 0; modeClass < 2; ++modeClass) {
                // Intra blocks get no mode delta, so both of their mode classes end up with the
                // same level.
                const s32 delta = filter.as8RefDelta[ref] + (ref == kIntraRef ? 0 : filter.as8ModeDelta[modeClass]);
                context.au8FilterLevels[segment][ref][modeClass] =
                    static_cast<u8>(Clip3(0, kMaxFilterLevel, level + delta * scale));
            }
        }
    }
}

// The start row has to be a multiple of the superblock size, because the masks and the test for a
// block's top count rows from the superblock. Filtering left and top edges also changes samples of
// superblocks done before, so the order, left to right and downwards, affects the result.
void SVAC2LoopFilterRows(const SVAC2DecContext& context, const SVAC2DecLoopFilterJob& job) {
    const SVAC2DecTileLayout& tiles = context.tPps.tTiles;
    const s32 step = context.tSps.SbUnits();
    for (s32 miRow = job.l32StartMiRow; miRow < job.l32StopMiRow; miRow += step) {
        for (s32 miCol = 0; miCol < context.l32MiCols; miCol += step) {
            const Superblock at = {miRow, miCol, tiles.StartsRow(miRow), tiles.StartsColumn(miCol)};
            SVAC2DecFilterBlockPlaneNon420<0>(context, at);
            if (!job.bLumaOnly) SVAC2DecFilterBlockPlaneNon420<1>(context, at);
        }
    }
}

}  // namespace orv::svac2dec
