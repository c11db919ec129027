// Only tests reach this file.
#include "svac2dec/include/whole_picture_filters.h"

#include "common/base/copy_plane.h"

namespace orv::svac2dec {
namespace {

// As far as the filters go: the half-used last chroma sample of an odd side is left out.
void CopyFilteredArea(const SVAC2DecPicPlanes& from, const SVAC2DecPicPlanes& to, s32 plane) {
    // The shift rounds down: with a shift of 1, a height of 1081 gives 540 lines.
    CopyPlane(from.apu8Plane[plane], from.aStride[plane], to.apu8Plane[plane], to.aStride[plane],
              from.l32Width >> PlaneShift(plane), from.l32Height >> PlaneShift(plane));
}

SaoLines LinesOf(const SVAC2DecPicPlanes& copy, s32 plane) {
    return {copy.apu8Plane[plane], copy.aStride[plane], 0};
}

u8 FilteredSample(const SVAC2DecPicPlanes& source, const AlfBand& band, const AlfWeights& weights, s32 x, s32 y) {
    // Positions are clamped to the band, so at its edges the nearest line of the band stands in
    // for lines of the neighbouring superblock rows.
    const auto at = [&](s32 rows, s32 columns) {
        return *source.At(band.plane, Clip3(0, band.width - 1, x + columns),
                          band.first + Clip3(0, band.height - 1, y + rows));
    };
    // The last weight belongs to the sample itself. Half of the divisor is added so that the shift
    // at the end rounds to nearest.
    s32 sum = weights[kAlfPairs] * at(0, 0) + (1 << (kAlfBits - 1));
    for (s32 k = 0; k < kAlfPairs; ++k) {
        const auto [rows, columns] = kAlfPlaces[k];
        // Places come in pairs mirrored around the sample, and both share one weight.
        sum += weights[k] * (at(rows, columns) + at(-rows, -columns));
    }
    return ClipU8(sum >> kAlfBits);
}

void FilterBand(const AlfPicture& picture, s32 sbRow, s32 plane) {
    const SVAC2DecSPS& sps = picture.sps;
    AlfWeights weights[kAlfRegions];
    ReconstructAlfCoefficients(picture.params[plane], weights);
    const AlfBand band = AlfBandOf(sps, sbRow, plane);
    for (s32 x = 0; x < band.width; ++x) {
        // Superblocks are measured in luma samples, so a chroma position is scaled up first: with
        // a shift of 1 and superblocks of 64, x = 40 becomes 80 and lies in column 1.
        const s32 column = (x << PlaneShift(plane)) / sps.SbSize();
        // Where the filter is off, the destination keeps the samples it has.
        if (!picture.superblocks[sbRow * sps.SbCols() + column].au8AlfOn[plane]) continue;
        const AlfWeights& ofRegion = weights[AlfRegionOf(sps, sbRow, column)];
        for (s32 y = 0; y < band.height; ++y)
            *picture.destination.At(plane, x, band.first + y) = FilteredSample(picture.source, band, ofRegion, x, y);
    }
}

}  // namespace

void SVAC2DecSaoSaveFrame(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes (&copies)[2]) {
    for (const SVAC2DecPicPlanes& copy : copies)
        for (s32 plane = 0; plane < kPlanes; ++plane)
            CopyBufferForSao(LinesOf(copy, plane), picture, plane, picture.l32Height >> PlaneShift(plane));
}

void SVAC2DecRestoreBufForSAO(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes& copy, s32 plane) {
    CopyFilteredArea(copy, picture, plane);
}

void SVAC2DecSaoFrameProcessLine(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy, s32 sbRow) {
    for (s32 column = 0; column < context.tSps.SbCols(); ++column)
        for (s32 plane = 0; plane < kPlanes; ++plane)
            if (context.tPps.SVAC2DecSaoEnable[plane])
                SVAC2DecSaoOnSmb(context, LinesOf(copy, plane), plane, sbRow, column);
}

// Unlike SVAC2DecAlfDecodeProcess this does not fill the copy; the caller has to do so beforehand,
// as SVAC2DecSaoSaveFrame does.
void SVAC2DecSaoFrameProcess(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy) {
    for (s32 row = 0; row < context.tSps.SbRows(); ++row)
        SVAC2DecSaoFrameProcessLine(context, copy, row);
}

void CopyFrameForAlf(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes& copy) {
    for (s32 plane = 0; plane < kPlanes; ++plane)
        CopyFilteredArea(picture, copy, plane);
}

void SVAC2DecAlfProcessOneLine(const AlfPicture& picture, s32 sbRow) {
    for (s32 plane = 0; plane < kPlanes; ++plane)
        if (picture.params[plane].u8Enabled) FilterBand(picture, sbRow, plane);
}

// Filtering reads samples only from the source and writes only to the destination, so the rows do
// not depend on each other as long as the two are separate.
void SVAC2DecAlfProcess(const AlfPicture& picture) {
    for (s32 row = 0; row < picture.sps.SbRows(); ++row)
        SVAC2DecAlfProcessOneLine(picture, row);
}

void SVAC2DecAlfDecodeProcess(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy) {
    const SVAC2DecPicPlanes& planes = context.ptFrame->tPlanes;
    // The copy has to be taken first: it becomes the source and the frame itself the destination,
    // so no filtered sample is fed into the filtering of another.
    CopyFrameForAlf(planes, copy);
    SVAC2DecAlfProcess({context.tSps, context.tPps.atAlf, context.tTables.ptSuperblocks, copy, planes});
}

}  // namespace orv::svac2dec
