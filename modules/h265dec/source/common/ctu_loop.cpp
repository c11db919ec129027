// A picture from its slices: the walk over tiles and CTUs, substreams, and the finishing of rows.
#include "common/picture/borders.h"
#include "h265dec/include/errors.h"
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

void H265CabacInitCtx(H265DecContext& context) {
    const H265DecSliceHeader& header = context.tHeader;
    const bool valuesOfP = (header.sliceType == kSliceP) != header.cabacInit;  // the flag swaps those of P and B
    const s32 initType = header.sliceType == kSliceI ? 0 : valuesOfP ? 1 : 2;
    for (s32 i = 0; i < kContextCount; ++i) {
        const s32 value = kContextInitValues[initType][i];
        context.tCabac.atContext[i] = CabacContextAtStart(ContextSlope(value), ContextOffset(value), header.sliceQpY);
    }
}

// The luma lines that are final when so many CTU rows have been filtered.
s32 FinalLines(const H265DecGeometry& geometry, s32 rows) {
    if (rows == geometry.CtbRows()) return geometry.picHeight;
    // The filtering of the next row still changes the last lines of this one, so they are held
    // back. With no rows filtered the difference would be negative, hence the lower bound of 0.
    return std::max(rows * geometry.CtbSize() - kLinesBehind, 0);
}

void H265DecExtendOneLineBorder(const H265DecDpbFrame& frame, s32 top, s32 bottom) {
    const H265DecGeometry& geometry = frame.tGeometry;
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0;
        ExtendPlaneRows(frame.apu8Origin[plane], frame.Stride(plane), geometry.picWidth >> shift,
                        geometry.picHeight >> shift, geometry.Border() >> shift, top >> shift, bottom >> shift);
    }
}

void FinishRow(H265DecContext& context) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const s32 row = context.l32FilteredRows++, rowTop = row * geometry.CtbSize();
    const s32 top = FinalLines(geometry, row), bottom = FinalLines(geometry, row + 1);
    // The whole row is deblocked before SAO, which works on deblocked samples.
    H265DecDeblockRow(context, row);
    if (context.tSps.saoEnabled) {
        if (row > 0) H265DecProcessSAOStripe(context, top, rowTop);
        H265DecProcessSAOStripe(context, rowTop, bottom);
    }
    H265DecExtendOneLineBorder(*context.ptPicture, top, bottom);
    // Comes last, because other pictures waiting on this progress may read the lines and their
    // borders as soon as they are published.
    context.ptPicture->tProgress.Publish(bottom);
}

// Later pictures may predict from a failed one. What is not final yet is taken from its first reference, or is grey.
void ConcealRest(H265DecContext& context) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const H265DecDpbFrame &frame = *context.ptPicture, *reference = context.tReferences.atEntry[0].ptFrame;
    // Lines above this have been published and may be in use as a reference, so they must not be
    // written again.
    const s32 top = FinalLines(geometry, context.l32FilteredRows);
    if (reference) reference->tProgress.WaitFor(geometry.picHeight);
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0, width = geometry.picWidth >> shift;
        for (s32 y = top >> shift; y < geometry.picHeight >> shift; ++y) {
            if (reference)
                std::copy_n(reference->Sample(plane, 0, y), width, frame.Sample(plane, 0, y));
            else
                std::fill_n(frame.Sample(plane, 0, y), width, u8{128});
        }
    }
    H265DecExtendOneLineBorder(frame, top, geometry.picHeight);
    // Motion is kept for whole CTU rows, so clearing starts at the first unfiltered row rather
    // than at the first line that is not final. Otherwise temporal prediction could pick up motion
    // left from an earlier use or from a damaged row.
    std::fill(frame.MotionAt(0, context.l32FilteredRows * geometry.CtbSize()),
              frame.MotionAt(0, geometry.AlignedHeight()), CollocatedMotion{});
}

s32 ColumnInTile(const H265DecContext& context) {
    return context.l32CtuColumn - context.al32TileColumnStart[context.l32TileColumn];
}

bool StartsTile(const H265DecContext& context) {
    return ColumnInTile(context) == 0 && context.l32CtuRow == context.al32TileRowStart[context.l32TileRow];
}

bool StartsSubstream(const H265DecContext& context) {
    return StartsTile(context) || (context.tPps.entropyCodingSync && ColumnInTile(context) == 0);
}

bool PictureComplete(const H265DecContext& context) {
    return context.l32TileRow == context.tPps.tileRows.count;
}

// Goes right within the tile, then down within it, then to the next tile. With tile columns of 3
// and 2 CTUs, columns 0 to 2 are walked in all rows of the first tile before column 3 is entered.
// After the last tile, the tile row equals the tile count and the CTU row takes the closing entry
// of the starts.
void AdvanceCtu(H265DecContext& context) {
    if (++context.l32CtuColumn < context.al32TileColumnStart[context.l32TileColumn + 1]) return;
    if (++context.l32CtuRow == context.al32TileRowStart[context.l32TileRow + 1]) {
        if (++context.l32TileColumn == context.tPps.tileColumns.count) {
            context.l32TileColumn = 0;
            ++context.l32TileRow;
        }
        context.l32CtuRow = context.al32TileRowStart[context.l32TileRow];
    }
    context.l32CtuColumn = context.al32TileColumnStart[context.l32TileColumn];
}

// Inside the tile, all CTUs above and to the left have been decoded in this picture.
void H265DecInitNeighbourOfLCU(H265DecContext& context) {
    const s32 columns = context.tSps.geometry.CtbColumns();
    const bool left = ColumnInTile(context) > 0;
    const bool above = context.l32CtuRow > context.al32TileRowStart[context.l32TileRow];
    const bool right = context.l32CtuColumn + 1 < context.al32TileColumnStart[context.l32TileColumn + 1];
    // Evaluated only after the tile checks, so it does not reach outside the table or into CTUs
    // that are not decoded yet. Dependent segments share the slice number of the segment they
    // continue, so their neighbours remain available.
    const auto sameSlice = [&](s32 offset) { return context.ptCtu[offset].l32Slice == context.l32Slice; };
    context.hasLeft = left && sameSlice(-1);
    context.hasAbove = above && sameSlice(-columns);
    context.hasAboveLeft = above && left && sameSlice(-columns - 1);
    context.hasAboveRight = above && right && sameSlice(-columns + 1);
}

void H265DecInitCU(H265DecContext& context) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    context.ctuX = context.l32CtuColumn << geometry.log2CtbSize;
    context.ctuY = context.l32CtuRow << geometry.log2CtbSize;
    context.ptCtu = context.tTables.ptCtu + context.l32CtuRow * geometry.CtbColumns() + context.l32CtuColumn;
    H265DecCU& ctu = *context.ptCtu;
    ctu = {};
    ctu.l32Slice = context.l32Slice;
    ctu.l32Tile = context.l32TileRow * context.tPps.tileColumns.count + context.l32TileColumn;
    // Kept for each CTU because its row is deblocked later, when the header may already belong to
    // another slice.
    ctu.tDeblocking = context.tHeader.deblocking;
    ctu.loopFilterAcrossSlices = context.tHeader.loopFilterAcrossSlices;
    H265DecInitNeighbourOfLCU(context);
    if (!context.tPps.cuQpDeltaEnabled)
        H265DecSetSubPartS8(context, context.tTables.ps8Qp, context.ctuX, context.ctuY, geometry.log2CtbSize,
                            context.tHeader.sliceQpY);
}

// Wavefront rows go on from the contexts of the row above, where it reaches far enough.
void BeginSubstream(H265DecContext& context) {
    context.qp = context.tHeader.sliceQpY;
    // The contexts were saved after the second CTU of the row above. If that CTU is missing, or
    // belongs to another slice or tile, the row starts from the initial values.
    if (context.tPps.entropyCodingSync && context.hasAboveRight)
        std::copy_n(context.atWavefront, kContextCount, context.tCabac.atContext);
    else
        H265CabacInitCtx(context);
}

// The row below predicts from these samples after the loop filters have changed them in the picture.
void SaveIntraLines(H265DecContext& context) {
    const s32 size = context.tSps.geometry.CtbSize();
    if (context.ctuY + size >= context.tSps.geometry.picHeight) return;
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0, x = context.ctuX >> shift;
        std::copy_n(context.ptPicture->Sample(plane, x, ((context.ctuY + size) >> shift) - 1), size >> shift,
                    context.tTables.apu8IntraLine[context.l32CtuRow & 1][plane] + x);
    }
}

void DecompressLCU(H265DecContext& context) {
    H265DecInitCU(context);
    if (StartsSubstream(context)) BeginSubstream(context);
    // Asking for one line of this row makes sure that the collocated picture has finished the
    // whole row, with its motion. With CTBs of 64 and ctuY = 64 it waits for 65 lines, while one
    // filtered row yields at most 64.
    if (context.ptCollocated) context.ptCollocated->tProgress.WaitFor(context.ctuY + 1);
    if (context.tHeader.saoLuma || context.tHeader.saoChroma) H265DecDecodeSaoOneLcuInterleaving(context);
    H265DecDecodeCU(context, context.ctuX, context.ctuY, 0);
    SaveIntraLines(context);
    if (context.tPps.entropyCodingSync && ColumnInTile(context) == 1)
        std::copy_n(context.tCabac.atContext, kContextCount, context.atWavefront);
}

void H265DecDecodeSliceEnd(H265DecContext& context) {
    context.H265DecEndOfSliceFlag = GetCabacTerminate(context);
    context.damaged |= CabacOverrun(context.tCabac);
}

u32 DecodeSliceData(H265DecContext& context, const BitReader& data) {
    constexpr u32 kDamaged = kErrors["ERR_VID_H265DEC_ERROR_FRAME"];
    H265DecCabac& cabac = context.tCabac;
    InitCabacDecoder(cabac, data);
    for (;;) {
        DecompressLCU(context);
        H265DecDecodeSliceEnd(context);
        if (context.damaged) return kDamaged;
        // Tiles further left have been decoded by now, so reaching the last column of the picture
        // means that the whole CTU row is there, whatever the tile layout.
        if (context.l32CtuColumn + 1 == context.tSps.geometry.CtbColumns()) FinishRow(context);
        AdvanceCtu(context);
        if (context.H265DecEndOfSliceFlag) return 0;
        if (PictureComplete(context)) return kDamaged;
        if (!StartsSubstream(context)) continue;
        // A substream ends with a terminating bin of 1. The next one starts at the byte behind it
        // with a new arithmetic decoder, and its contexts are set in DecompressLCU.
        if (!GetCabacTerminate(context) || CabacOverrun(cabac)) return kDamaged;
        InitCabacDecoder(cabac, BehindArithmeticCode(cabac));
    }
}

u32 BeginSlice(H265DecContext& context) {
    const H265DecSliceHeader& header = context.tHeader;
    if (const u32 error = H265DecInitRefPicList(context.tReferences, header, context.tLists)) return error;
    const bool temporal = header.sliceTemporalMvp && header.sliceType != kSliceI;
    context.ptCollocated =
        temporal ? context.tLists.atEntry[!header.collocatedFromL0][header.collocatedRefIdx].ptFrame : nullptr;
    // Slices count from 1, so 0 tells that the picture has none yet. Dependent segments do not
    // come here and go on with the number, lists, QP and contexts of the slice before.
    ++context.l32Slice;
    context.qp = header.sliceQpY;
    H265CabacInitCtx(context);
    return 0;
}

// Whether the segment whose header has just been read goes on where the picture stands. After a loss the address alone
// may fit, though the segment is one of a later picture.
bool ContinuesPicture(const H265DecContext& context, const H265DecNalUnit& unit, s32 pocLsb) {
    const H265DecSliceHeader& header = context.tHeader;
    if (unit.IsIdr() != context.idr || header.slicePocLsb != pocLsb) return false;
    if (header.dependentSliceSegment && context.l32Slice == 0) return false;
    // The address counts CTUs in raster order: row 2, column 5 in a picture 10 CTUs wide is 25.
    return header.sliceSegmentAddress == context.l32CtuRow * context.tSps.geometry.CtbColumns() + context.l32CtuColumn;
}

u32 H265DecBitstreamSlice(H265DecContext& context, const H265DecNalUnit& unit) {
    if (unit.StartsPicture() && context.l32Slice > 0) return kErrors["ERR_VID_H265DEC_SLICE_SEGMENT_ADDRESS"];
    H265DecSliceHeader& header = context.tHeader;
    // Taken before the parser overwrites the header. The first slice is compared as well, so the
    // header must already hold the value of this picture when decoding starts.
    const s32 pocLsb = header.slicePocLsb;
    const u8* data;
    if (const u32 error = H265DecDecodeSliceHeader(unit, context.tSps, context.tPps, header, data)) return error;
    if (!ContinuesPicture(context, unit, pocLsb)) return kErrors["ERR_VID_H265DEC_DROP_SLICE"];
    if (!header.dependentSliceSegment) {
        if (const u32 error = BeginSlice(context)) return error;
    }
    return DecodeSliceData(context, BitReader(data, unit.end - data));
}

u32 H265DecoderBitstream(H265DecContext& context) {
    VidNalWalk walk(context.pu8Records, context.l32RecordBytes);
    for (VidNalRecord record; walk.Next(record);) {
        const H265DecNalUnit unit(record);
        if (unit.IsRefusedSlice()) return kErrors["ERR_VID_H265DEC_NALU_TYPE"];
        if (!unit.IsSlice() || PictureComplete(context)) continue;
        if (const u32 error = H265DecBitstreamSlice(context, unit)) return error;
    }
    return PictureComplete(context) ? 0 : kErrors["ERR_VID_H265DEC_DROP_SLICE"];
}

}  // namespace

void H265DecoderProcessContext(H265DecContext& context) {
    context.l32TileColumn = context.l32TileRow = context.l32CtuColumn = context.l32CtuRow = 0;
    context.l32FilteredRows = context.l32Slice = 0;
    context.damaged = false;
    context.u32Result = H265DecoderBitstream(context);
    if (!PictureComplete(context)) ConcealRest(context);
    // Done on failure too, after concealment has filled the rest, since pictures that wait for
    // this one would otherwise wait forever.
    context.ptPicture->tProgress.Finish();
}

}  // namespace orv::h265dec
