// The tables of a context, whose sizes follow the stream.
#include "h265dec/include/context.h"
#include "h265dec/include/errors.h"
#include "runtime/include/block_carver.h"

namespace orv::h265dec {
namespace {

// Runs twice for each allocation, first without memory to add up the bytes, then to set the
// pointers. Both passes must carve the same parts in the same order.
s64 Carve(BlockCarver carver, H265DecTables& tables) {
    constexpr s32 kMargin = kMaxCtbSize;  // lines are read in whole vectors, and for blocks twice their width
    const H265DecGeometry& geometry = tables.tGeometry;
    const s64 width = geometry.AlignedWidth(), height = geometry.AlignedHeight();
    tables.ptCtu = carver.Part<H265DecCU>(s64{geometry.CtbColumns()} * geometry.CtbRows());
    // PartAt indexes by (x >> 2) - (y >> 2), one record per diagonal of 4x4 blocks. With
    // neighbours just outside a 64x64 picture that runs from -17 to 17, hence 128 / 4 + 3 = 35
    // records and an origin 64 / 4 + 1 = 17 records in.
    tables.ptFrontier = carver.Part<H265DecPart>((width + height) / 4 + 3, height / 4 + 1);
    tables.blockStride = static_cast<ptrdiff_t>(width / 8);
    tables.ps8Qp = carver.Part<s8>(width * height / 64);
    tables.pu8Kind = carver.Part<u8>(width * height / 64);
    for (s32 i = 0; i < 2; ++i)
        for (s32 plane = 0; plane < 3; ++plane) {
            tables.apu8IntraLine[i][plane] = carver.Part<u8>(width + 2 * kMargin, kMargin);
            tables.apu8SaoLine[i][plane] = carver.Part<u8>(width + 2 * kMargin, kMargin);
        }
    return carver.Bytes();
}

void InitTiles(s32* starts, const H265DecTileSizes& sizes, bool uniform, s32 ctbs) {
    // Fills count + 1 entries; the last one marks the end of the last tile. Ten CTBs in three
    // uniform tiles give 0, 3, 6, 10.
    starts[0] = 0;
    for (s32 i = 1; i < sizes.count; ++i)
        starts[i] = uniform ? i * ctbs / sizes.count : starts[i - 1] + sizes.ctbs[i - 1];
    starts[sizes.count] = ctbs;
}

u32 UpdateTables(H265DecContext& context, VideoManager* manager) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    H265DecTables& tables = context.tTables;
    if (tables.pvMemory && tables.tGeometry == geometry) return 0;
    UnitDec(context, manager);
    // Carve takes its sizes from this geometry, so it is set before the first pass. If the
    // allocation fails, pvMemory stays null and the next call tries again.
    tables.tGeometry = geometry;
    tables.pvMemory = VideoManagerHeapMalloc(manager, Carve(BlockCarver(), tables), BlockCarver::kAlignment);
    if (!tables.pvMemory) return kErrors["ERR_VID_H265DEC_SLOW_MEM_TABLE_BUF"];
    Carve(BlockCarver(tables.pvMemory, BlockCarver::kClear), tables);
    return 0;
}

}  // namespace

u32 InitDecParam(H265DecContext& context, VideoManager* manager) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const H265DecPPS& pps = context.tPps;
    InitTiles(context.al32TileColumnStart, pps.tileColumns, pps.uniformSpacing, geometry.CtbColumns());
    InitTiles(context.al32TileRowStart, pps.tileRows, pps.uniformSpacing, geometry.CtbRows());
    context.keepsKinds = pps.constrainedIntraPred || context.tSps.pcmLoopFilterDisabled;
    return UpdateTables(context, manager);
}

void UnitDec(H265DecContext& context, VideoManager* manager) {
    if (context.tTables.pvMemory) VideoManagerHeapFree(manager, context.tTables.pvMemory);
    context.tTables = {};
}

}  // namespace orv::h265dec
