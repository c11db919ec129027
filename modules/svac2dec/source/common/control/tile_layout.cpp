// The part of the picture header that divides the picture into tiles.
#include "svac2dec/include/errors.h"
#include "svac2dec/include/headers.h"

namespace orv::svac2dec {
namespace {

// Fills the layout with the starts of tile columns and rows in units of kMiSize, each list closed
// by the picture's end as one extra entry. Tiles either share the superblocks evenly, in powers of
// two, or have their column widths spelled out. Without u8Tiles the whole picture is one tile.
// Column counts are checked before any start is written.
constexpr u32 kBadColumns = kErrors["ERR_VID_SVAC2DEC_ERROR_TILE_COL"];

// Shares the superblocks of a side out among 2^log2 tiles and returns their count.
s32 SpreadTiles(const SVAC2DecSPS& sps, s32 units, s32 log2, s32* starts) {
    // Ten superblocks in four tiles start at 0, 2, 5 and 7, which with u8SbLog2 at 3 is 0, 16, 40
    // and 56. The closing entry is cut to the real size where the last superblock is partial.
    for (s32 i = 0; i <= 1 << log2; ++i)
        starts[i] = std::min((i * sps.SbsCovering(units) >> log2) << sps.u8SbLog2, units);
    return 1 << log2;
}

struct Log2Range {
    s32 least, most;
};

// A tile column is at most 64 superblocks wide, and at least two where there are several.
Log2Range SVAC2DecGetTileNBits(s32 sbCols) {
    // For 100 superblocks least becomes 1 and most 5, so 2 to 32 columns.
    Log2Range range = {0, 0};
    while (64 << range.least < sbCols)
        ++range.least;
    while (sbCols >> (range.most + 1) > 1)
        ++range.most;
    return range;
}

u32 ReadUniformTiles(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecTileLayout& tiles) {
    const Log2Range range = SVAC2DecGetTileNBits(sps.SbCols());
    s32 columnsLog2 = range.least;
    // Each set bit doubles the columns; at the upper limit no closing bit is sent.
    while (columnsLog2 < range.most && bits.Flag())
        ++columnsLog2;
    if (1 << columnsLog2 > kMaxTileCols) return kBadColumns;
    const s32 rowsLog2 = bits.Flag() ? 1 + static_cast<s32>(bits.Flag()) : 0;
    tiles.l32Cols = SpreadTiles(sps, sps.MiCols(), columnsLog2, tiles.al32ColStart);
    tiles.l32Rows = SpreadTiles(sps, sps.MiRows(), rowsLog2, tiles.al32RowStart);
    return 0;
}

u32 ReadExplicitTiles(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecTileLayout& tiles) {
    const auto optionalValue = [&bits] { return bits.Flag() ? SVAC2DecReadUvlc(bits) : s8{0}; };
    tiles.l32Cols = static_cast<u8>(optionalValue()) + 1;
    if (tiles.l32Cols > kMaxExplicitTileCols) return kBadColumns;
    if (optionalValue() != 0) return kErrors["ERR_VID_SVAC2DEC_ERROR_TILE_ROW"];
    tiles.l32Rows = 1;
    tiles.al32RowStart[0] = tiles.al32ColStart[0] = 0;
    tiles.al32RowStart[1] = sps.l32Height / kMiSize;
    const s32 end = sps.l32Width / kMiSize;
    for (s32 i = 1; i < tiles.l32Cols; ++i) {
        const s32 width = optionalValue() + 1;
        tiles.al32ColStart[i] = tiles.al32ColStart[i - 1] + width;
        // Each column has to start short of the end, so the last one, which takes the rest, is
        // never empty.
        if (width < 1 || width % sps.SbUnits() != 0 || tiles.al32ColStart[i] >= end) return kBadColumns;
    }
    tiles.al32ColStart[tiles.l32Cols] = end;
    return 0;
}

}  // namespace

u32 SVAC2DecSetupTileInfo(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecTileLayout& tiles) {
    if (sps.u8Tiles) return bits.Flag() ? ReadUniformTiles(bits, sps, tiles) : ReadExplicitTiles(bits, sps, tiles);
    tiles.l32Cols = SpreadTiles(sps, sps.MiCols(), 0, tiles.al32ColStart);
    tiles.l32Rows = SpreadTiles(sps, sps.MiRows(), 0, tiles.al32RowStart);
    return 0;
}

}  // namespace orv::svac2dec
