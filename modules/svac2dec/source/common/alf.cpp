// The adaptive loop filter. It works on bands of lines, one for each superblock row, and reads nothing outside the band
// or the picture: there the nearest sample inside stands. Tiles do not stop it.
#include <cstring>

#include "common/base/copy_plane.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

s32 SVAC2DecGetALFEnableCtx(const SVAC2DecSuperblock* above, const SVAC2DecSuperblock* left, s32 plane) {
    if (!above && !left) return 1;
    const s32 on = (above && above->au8AlfOn[plane]) + (left && left->au8AlfOn[plane]);
    if (!above || !left) return 2 * on;
    return on == 2 ? 3 : on;
}

// The centre is sent as its difference from the weight that makes the sum 64.
void ReconstructAlfCoef(const s8 (&coded)[kAlfCoefs], AlfWeights& weights) {
    s32 centre = coded[kAlfPairs] + (1 << kAlfBits);
    for (s32 i = 0; i < kAlfPairs; ++i) {
        weights[i] = coded[i];
        centre -= 2 * coded[i];
    }
    weights[kAlfPairs] = static_cast<s16>(centre);
}

// Whether there are superblock rows above and below one; to the sides the band's own width sets the limit.
struct RowsAround {
    bool above, below;
};

RowsAround GetBoundaryAvail(const SVAC2DecSPS& sps, s32 sbRow) {
    return {sbRow > 0, sbRow + 1 < sps.SbRows()};
}

// Copies the band with the margin that the filter reaches into; returns its first sample.
const u8* CopyFrameForAlfOneLine(const SVAC2DecContext& context, const AlfBand& band) {
    const ptrdiff_t stride = context.tTables.lineStride;
    u8* const copy = context.tTables.pu8AlfLines + kAlfRows * stride;
    for (s32 y = -kAlfRows; y < band.height + kAlfRows; ++y) {
        const u8* const line = context.ptFrame->tPlanes.At(band.plane, 0, band.first + Clip3(0, band.height - 1, y));
        u8* const out = copy + y * stride;
        std::memset(out - kAlfColumns, line[0], kAlfColumns);
        std::memcpy(out, line, static_cast<size_t>(band.width));
        std::memset(out + band.width, line[band.width - 1], kAlfColumns);
    }
    return copy;
}

void SVAC2DecFilterOneSbComp(const SVAC2DecContext& context, const AlfBand& band, const u8* copy, s32 row, s32 column) {
    constexpr s32 kPiece = 16;  // the kernel takes no narrower one
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    const s32 side = context.tSps.SbSize() >> PlaneShift(band.plane), x = column * side;
    const s16* const weights = context.aAlfWeights[band.plane][AlfRegionOf(context.tSps, row, column)];
    const ptrdiff_t srcStride = context.tTables.lineStride, dstStride = planes.aStride[band.plane];
    u8* const dst = planes.At(band.plane, x, band.first);
    const s32 width = std::min(side, band.width - x), rest = width % kPiece, whole = width - rest;
    SVAC2DecDspTable.SVAC2DecFilterCompRegion(weights, copy + x, srcStride, dst, dstStride, whole, band.height);
    if (rest == 0) return;
    u8 last[kPiece * (kMaxBlockSide + kFilterLag)];
    SVAC2DecDspTable.SVAC2DecFilterCompRegion(weights, copy + x + whole, srcStride, last, kPiece, kPiece, band.height);
    CopyPlane(last, kPiece, dst + whole, dstStride, rest, band.height);
}

}  // namespace

void SVAC2DecReadALFLsbEnableProb(SVAC2DecContext& context, const SVAC2DecSuperblock* above,
                                  const SVAC2DecSuperblock* left, SVAC2DecSuperblock& superblock) {
    for (s32 plane = 0; plane < kPlanes; ++plane)
        superblock.au8AlfOn[plane] =
            context.tPps.atAlf[plane].u8Enabled &&
            SVAC2DecRead(context.tBlock.tReader,
                         context.tProbs.au8Alf[plane][SVAC2DecGetALFEnableCtx(above, left, plane)]);
}

void ReconstructAlfCoefficients(const SVAC2DecALFParam& param, AlfWeights (&weights)[kAlfRegions]) {
    s32 filter = 0;
    for (s32 region = 0; region < kAlfRegions; ++region) {
        if (region > 0) filter += param.u16Pattern >> region & 1;
        ReconstructAlfCoef(param.as8Coef[filter], weights[region]);
    }
}

// The picture is divided into 4x4 regions of whole superblocks, numbered along a path from neighbour to neighbour.
s32 AlfRegionOf(const SVAC2DecSPS& sps, s32 sbRow, s32 sbColumn) {
    constexpr u8 kRegions[4][4] = {{0, 1, 4, 5}, {15, 2, 3, 6}, {14, 11, 10, 7}, {13, 12, 9, 8}};
    const auto quarter = [](s32 position, s32 count) {
        const s32 size = (count + 1) / 4;
        return size > 0 ? std::min(position / size, 3) : 3;
    };
    return kRegions[quarter(sbRow, sps.SbRows())][quarter(sbColumn, sps.SbCols())];
}

AlfBand AlfBandOf(const SVAC2DecSPS& sps, s32 sbRow, s32 plane) {
    const s32 shift = PlaneShift(plane), side = sps.SbSize() >> shift;
    const RowsAround has = GetBoundaryAvail(sps, sbRow);
    const s32 first = has.above ? sbRow * side - kFilterLag : 0;
    const s32 end = has.below ? (sbRow + 1) * side - kFilterLag : sps.l32Height >> shift;
    return {plane, first, end - first, sps.l32Width >> shift};
}

void SVAC2DecAlfDecodeProcessOneLine(const SVAC2DecContext& context, s32 sbRow) {
    const SVAC2DecSPS& sps = context.tSps;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        const AlfBand band = AlfBandOf(sps, sbRow, plane);
        if (!context.tPps.atAlf[plane].u8Enabled || band.width == 0 || band.height == 0) continue;
        const u8* copy = nullptr;
        for (s32 column = 0; column < sps.SbCols(); ++column) {
            if (!context.Superblock(sbRow, column).au8AlfOn[plane]) continue;
            if (!copy) copy = CopyFrameForAlfOneLine(context, band);
            SVAC2DecFilterOneSbComp(context, band, copy, sbRow, column);
        }
    }
}

}  // namespace orv::svac2dec
