// Sample adaptive offset: its parameters, and the area of each superblock that they act on.
#include <cstring>

#include "common/base/copy_plane.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

bool ReadBandOffsets(SVAC2DecReader& reader, SVAC2DecSaoParam& param) {
    param.type = h265::kSaoBand;
    param.startBand = static_cast<u8>(SVAC2DecReadLiteral(reader, 5));
    for (s8& offset : param.offset) {
        const s32 magnitude = SVAC2DecReadBoolUvlc(reader);
        if (magnitude == kBadCode) return false;
        offset = static_cast<s8>(Clip3(-128, 127, magnitude != 0 && SVAC2DecReadBit(reader) ? -magnitude : magnitude));
    }
    return true;
}

bool ReadEdgeOffsets(SVAC2DecReader& reader, SVAC2DecSaoParam& param) {
    constexpr s8 kOffsetOfCode[] = {1, 0, 2, -1, 3, 4, 5, 6};
    param.type = static_cast<u8>(SVAC2DecReadLiteral(reader, 2));
    const u32 valley = static_cast<u32>(SVAC2DecReadBoolUvlc(reader));
    param.offset[1] = static_cast<s8>(SVAC2DecReadBit(reader));
    param.offset[2] = static_cast<s8>(SVAC2DecReadBit(reader) - 1);
    const u32 peak = static_cast<u32>(SVAC2DecReadBoolUvlc(reader));
    if (std::max(valley, peak) >= std::size(kOffsetOfCode)) return false;
    param.offset[0] = kOffsetOfCode[valley];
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
    return {!tiles.StartsColumn(column << sps.u8SbLog2),
            column + 1 < sps.SbCols() && !tiles.StartsColumn((column + 1) << sps.u8SbLog2),
            !tiles.StartsRow(row << sps.u8SbLog2),
            row + 1 < sps.SbRows() && !tiles.StartsRow((row + 1) << sps.u8SbLog2)};
}

// A plane as far as the filter goes, and the superblock row in it
struct PlaneRow {
    s32 plane;
    s32 width, height;
    s32 top, side;

    s32 FirstSaved() const { return top - kFilterLag - 1; }
};

// The first line is kept from the row before, which has changed it in the picture.
void SVAC2DecSaoSaveRows(const SVAC2DecContext& context, const PlaneRow& row) {
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    u8* const lines = context.tTables.apu8SaoLines[row.plane];
    const ptrdiff_t stride = context.tTables.lineStride;
    if (row.top > 0) std::memcpy(lines, lines + row.side * stride, static_cast<size_t>(row.width));
    const s32 first = std::max(row.top - kFilterLag, 0), end = std::min(row.top + row.side, row.height);
    CopyPlane(planes.At(row.plane, 0, first), planes.aStride[row.plane], lines + (first - row.FirstSaved()) * stride,
              stride, row.width, end - first);
}

struct Span {
    s32 start, end;
};

// One direction of a superblock's area: moved back where the tile goes on, and without the tile's outermost samples
// when these would be compared with samples beyond.
Span SpanOf(s32 start, s32 side, s32 limit, bool before, bool behind, bool compares) {
    return {before ? start - kFilterLag : start + compares,
            behind ? start + side - kFilterLag : std::min(start + side, limit) - compares};
}

void SVAC2DecSaoOnSmb(const SVAC2DecContext& context, const PlaneRow& row, s32 column, const SVAC2DecSaoNeighbours& has,
                      const SVAC2DecSaoParam& param) {
    const bool edge = param.type != h265::kSaoBand;
    const Span x =
        SpanOf(column * row.side, row.side, row.width, has.left, has.right, edge && param.type != h265::kSaoVertical);
    const Span y =
        SpanOf(row.top, row.side, row.height, has.top, has.bottom, edge && param.type != h265::kSaoHorizontal);
    if (x.start >= x.end || y.start >= y.end) return;
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    const ptrdiff_t stride = context.tTables.lineStride;
    const u8* const saved = context.tTables.apu8SaoLines[row.plane] + (y.start - row.FirstSaved()) * stride + x.start;
    SVAC2DecDspTable.SVAC2DecSaoOnBlock(param, saved, stride, planes.At(row.plane, x.start, y.start),
                                        planes.aStride[row.plane], x.end - x.start, y.end - y.start);
}

}  // namespace

bool SVAC2DecReadCTUSAO(SVAC2DecReader& reader, const u8 (&enable)[kPlanes], const SVAC2DecSuperblock* above,
                        const SVAC2DecSuperblock* left, SVAC2DecSuperblock& superblock) {
    if (!enable[0] && !enable[1] && !enable[2]) return true;
    if ((above || left) && SVAC2DecReadBit(reader)) {
        const bool mergeLeft = above && left ? SVAC2DecReadBit(reader) : left != nullptr;
        std::copy_n((mergeLeft ? left : above)->atSao, kPlanes, superblock.atSao);
        return true;
    }
    bool sound = true;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        SVAC2DecSaoParam& param = superblock.atSao[plane];
        param = {};
        param.u8On = enable[plane] && SVAC2DecReadBit(reader);
        if (param.u8On)
            sound &= SVAC2DecReadBit(reader) ? ReadEdgeOffsets(reader, param) : ReadBandOffsets(reader, param);
    }
    return sound;
}

void SVAC2DecSaoFrameProcessLine(const SVAC2DecContext& context, s32 sbRow) {
    const SVAC2DecSPS& sps = context.tSps;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        if (!context.tPps.SVAC2DecSaoEnable[plane]) continue;
        const s32 shift = PlaneShift(plane), side = sps.SbSize() >> shift;
        const PlaneRow row = {plane, sps.l32Width >> shift, sps.l32Height >> shift, sbRow * side, side};
        SVAC2DecSaoSaveRows(context, row);
        for (s32 column = 0; column < sps.SbCols(); ++column) {
            const SVAC2DecSaoParam& param = context.Superblock(sbRow, column).atSao[plane];
            if (param.u8On) SVAC2DecSaoOnSmb(context, row, column, CheckBoundaryProc(context, sbRow, column), param);
        }
    }
}

void SVAC2DecSaoFrameProcess(const SVAC2DecContext& context) {
    for (s32 row = 0; row < context.tSps.SbRows(); ++row)
        SVAC2DecSaoFrameProcessLine(context, row);
}

}  // namespace orv::svac2dec
