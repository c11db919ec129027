// Sample adaptive offset: its parameters, and the area of each superblock that they act on.
#include <cstring>

#include "common/base/copy_plane.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

// Returns false at a bad code. The offsets read until then stay in `param`, and the caller reports
// the failure.
bool ReadBandOffsets(SVAC2DecReader& reader, SVAC2DecSaoParam& param) {
    param.type = h265::kSaoBand;
    param.startBand = static_cast<u8>(SVAC2DecReadLiteral(reader, 5));
    for (s8& offset : param.offset) {
        const s32 magnitude = SVAC2DecReadBoolUvlc(reader);
        if (magnitude == kBadCode) return false;
        // The sign bit exists only for a magnitude other than 0, so the test has to come before
        // the read. The clip makes the value fit into s8: 200 becomes 127, or -128 with the sign.
        offset = static_cast<s8>(Clip3(-128, 127, magnitude != 0 && SVAC2DecReadBit(reader) ? -magnitude : magnitude));
    }
    return true;
}

// The outer offsets, 0 and 3, come from the code table; the inner ones take one bit each, which
// makes offset 1 either 0 or 1 and offset 2 either -1 or 0. The reads must keep this order, with
// the first outer code before the two bits and the second after them.
bool ReadEdgeOffsets(SVAC2DecReader& reader, SVAC2DecSaoParam& param) {
    constexpr s8 kOffsetOfCode[] = {1, 0, 2, -1, 3, 4, 5, 6};
    param.type = static_cast<u8>(SVAC2DecReadLiteral(reader, 2));
    const u32 valley = static_cast<u32>(SVAC2DecReadBoolUvlc(reader));
    param.offset[1] = static_cast<s8>(SVAC2DecReadBit(reader));
    param.offset[2] = static_cast<s8>(SVAC2DecReadBit(reader) - 1);
    const u32 peak = static_cast<u32>(SVAC2DecReadBoolUvlc(reader));
    // Must precede the table lookups. As the codes are unsigned here, a negative result has become
    // a huge one and fails this test as well.
    if (std::max(valley, peak) >= std::size(kOffsetOfCode)) return false;
    param.offset[0] = kOffsetOfCode[valley];
    // The same table with the sign turned: code 0 gives -1, and code 3 gives 1.
    param.offset[3] = static_cast<s8>(-kOffsetOfCode[peak]);
    return true;
}

// Whether the tile goes on beyond each side of a superblock
struct SVAC2DecSaoNeighbours {
    bool left, right, top, bottom;
};

SVAC2DecSaoNeighbours CheckBoundaryProc(const SVAC2DecContext& context, s32 row, s32 column) {
    const SVAC2DecSPS& sps = context.tSps;
    const SVAC2DecTileLayout& tiles = context.tPps.tTiles;
    // Left and top need only the tile starts, given that the first tile starts at 0. Right and
    // bottom also need the picture's edge, where no further tile starts.
    return {!tiles.StartsColumn(column << sps.u8SbLog2),
            column + 1 < sps.SbCols() && !tiles.StartsColumn((column + 1) << sps.u8SbLog2),
            !tiles.StartsRow(row << sps.u8SbLog2),
            row + 1 < sps.SbRows() && !tiles.StartsRow((row + 1) << sps.u8SbLog2)};
}

// The filter leaves out the half-used last chroma sample of an odd side.
void CopyBufferForSao3Line(const SaoLines& lines, const SVAC2DecPicPlanes& planes, s32 plane, s32 first, s32 end) {
    // `first` and `end` are lines of the plane, and `end` may lie below the picture in the last
    // superblock row; the copy stops at the plane's height.
    CopyPlane(planes.At(plane, 0, first), planes.aStride[plane], lines.Line(first), lines.stride,
              planes.l32Width >> PlaneShift(plane), std::min(end, planes.l32Height >> PlaneShift(plane)) - first);
}

// The context's room for the lines of the superblock row that starts at `top`, and for those above that it reads
SaoLines LinesOfRow(const SVAC2DecContext& context, s32 plane, s32 top) {
    return {context.tTables.apu8SaoLines[plane], context.tTables.lineStride, top - kFilterLag - 1};
}

SaoLines SVAC2DecSaoSaveFirstRows(const SVAC2DecContext& context, s32 plane) {
    const SaoLines lines = LinesOfRow(context, plane, 0);
    CopyBufferForSao(lines, context.ptFrame->tPlanes, plane, context.tSps.SbSize() >> PlaneShift(plane));
    return lines;
}

// The first line is kept from the row before, which has changed it in the picture.
SaoLines SVAC2DecSaoSaveRows(const SVAC2DecContext& context, s32 plane, s32 sbRow) {
    const s32 side = context.tSps.SbSize() >> PlaneShift(plane), top = sbRow * side;
    const SaoLines lines = LinesOfRow(context, plane, top);
    // The row before started `side` lines higher, so its copy holds this line `side` lines further
    // down. The move must come before the copy below, which writes over that place. It also means
    // that the superblock rows have to be handled in order, without a gap.
    std::memcpy(lines.first, lines.first + side * lines.stride,
                static_cast<size_t>(context.tSps.l32Width >> PlaneShift(plane)));
    // The lines above `top` were already copied with the row before, but the loop filter has since
    // run over this superblock row, so they are taken from the picture again.
    CopyBufferForSao3Line(lines, context.ptFrame->tPlanes, plane, top - kFilterLag, top + side);
    return lines;
}

struct Span {
    s32 start, end;
};

// One direction of a superblock's area: moved back where the tile goes on, and without the tile's outermost samples
// when these would be compared with samples beyond.
Span SpanOf(s32 start, s32 side, s32 limit, bool before, bool behind, bool compares) {
    // Where the tile goes on, one area ends at the same sample where the next begins, so they meet
    // without gap or overlap. With a start of 64, a side of 64, a limit of 100, a neighbour
    // before, none behind and `compares` set, the span runs from 64 - kFilterLag to 99, the end
    // excluded.
    return {before ? start - kFilterLag : start + compares,
            behind ? start + side - kFilterLag : std::min(start + side, limit) - compares};
}

void SVACDec2CopySaoParamForBlk(SVAC2DecSuperblock& to, const SVAC2DecSuperblock& from) {
    std::copy_n(from.atSao, kPlanes, to.atSao);
}

}  // namespace

bool SVAC2DecReadCTUSAO(SVAC2DecReader& reader, const u8 (&enable)[kPlanes], const SVAC2DecSuperblock* above,
                        const SVAC2DecSuperblock* left, SVAC2DecSuperblock& superblock) {
    // The parameters stay untouched here. SVAC2DecSaoDecodeRow skips planes that are not enabled,
    // so it does not look at them.
    if (!enable[0] && !enable[1] && !enable[2]) return true;
    if ((above || left) && SVAC2DecReadBit(reader)) {
        // The second bit is read only when there is a choice; with one neighbour the merge can
        // only mean that one.
        const bool mergeLeft = above && left ? SVAC2DecReadBit(reader) : left != nullptr;
        SVACDec2CopySaoParamForBlk(superblock, mergeLeft ? *left : *above);
        return true;
    }
    bool sound = true;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        SVAC2DecSaoParam& param = superblock.atSao[plane];
        // Without this, a plane that is off would keep the parameters that were stored here
        // before.
        param = {};
        param.u8On = enable[plane] && SVAC2DecReadBit(reader);
        // A bad code does not end the loop: the planes after it are still read, and `sound` stays
        // false, so the caller can mark the data as corrupted.
        if (param.u8On)
            sound &= SVAC2DecReadBit(reader) ? ReadEdgeOffsets(reader, param) : ReadBandOffsets(reader, param);
    }
    return sound;
}

void CopyBufferForSao(const SaoLines& lines, const SVAC2DecPicPlanes& planes, s32 plane, s32 count) {
    CopyBufferForSao3Line(lines, planes, plane, 0, count);
}

// Reads the saved lines and writes into the picture, so a superblock never takes its neighbours'
// results as input.
void SVAC2DecSaoOnSmb(const SVAC2DecContext& context, const SaoLines& lines, s32 plane, s32 sbRow, s32 sbColumn) {
    const SVAC2DecSaoParam& param = context.Superblock(sbRow, sbColumn).atSao[plane];
    if (!param.u8On) return;
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    const SVAC2DecSaoNeighbours has = CheckBoundaryProc(context, sbRow, sbColumn);
    const s32 shift = PlaneShift(plane), side = context.tSps.SbSize() >> shift;
    const bool edge = param.type != h265::kSaoBand;
    // Columns at the tile's sides are left out unless the comparison is purely vertical, and rows
    // below unless it is purely horizontal. The remaining edge types lose both; bands compare
    // nothing and lose none.
    const Span x = SpanOf(sbColumn * side, side, planes.l32Width >> shift, has.left, has.right,
                          edge && param.type != h265::kSaoVertical);
    const Span y = SpanOf(sbRow * side, side, planes.l32Height >> shift, has.top, has.bottom,
                          edge && param.type != h265::kSaoHorizontal);
    // A narrow rest at the picture's edge can leave nothing. If a tile starts at 64 and the plane
    // is 65 wide, a horizontal comparison gives a start of 65 and an end of 64.
    if (x.start >= x.end || y.start >= y.end) return;
    SVAC2DecDspTable.SVAC2DecSaoOnBlock(param, lines.Line(y.start) + x.start, lines.stride,
                                        planes.At(plane, x.start, y.start), planes.aStride[plane], x.end - x.start,
                                        y.end - y.start);
}

void SVAC2DecSaoDecodeRow(const SVAC2DecContext& context, s32 sbRow) {
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        if (!context.tPps.SVAC2DecSaoEnable[plane]) continue;
        // The lines are saved once for the whole row, before the first superblock changes the
        // picture.
        const SaoLines lines =
            sbRow == 0 ? SVAC2DecSaoSaveFirstRows(context, plane) : SVAC2DecSaoSaveRows(context, plane, sbRow);
        for (s32 column = 0; column < context.tSps.SbCols(); ++column)
            SVAC2DecSaoOnSmb(context, lines, plane, sbRow, column);
    }
}

}  // namespace orv::svac2dec
