// Pictures whose samples lie in three planes.
#include <algorithm>
#include <cstring>
#include <new>

#include "imagelib/include/img_scale_plane.h"
#include "imagelib/source/c/resizer_scaler.h"

namespace orv::resizer {
namespace {

// The width counts elements, so it is multiplied by their size to get bytes; the row's padding up
// to the stride is left alone.
void CopyRow(const Plane& plane, u8* to, const u8* from) {
    std::memcpy(to, from, static_cast<size_t>(plane.width) * static_cast<size_t>(plane.elementBytes));
}

// Working memory for one strip: its column table and the two source rows kept by ScaledRows. It
// lies in the caller's scratch.
struct PlaneMemory {
    ColumnTable columns;
    ScaledRows<1> rows;
};
// ScalePlane constructs this in the scratch without a check at run time, so a larger strip or
// table has to fail here.
static_assert(sizeof(PlaneMemory) <= kScratchBytes);

// Works through the destination in upright strips, since the table and the row sums hold at most
// kStripColumns columns. A width of kStripColumns + 10 gives one full strip and one of 10 columns.
void ScalePlane(const ImgResizerWork& work, const Plane& source, const Plane& destination) {
    const Precision precision = {8, work.roundsWeights, true};
    const Axis across = AlignCorners(source.width, destination.width);
    const Axis down = AlignCorners(source.height, destination.height);
    for (s32 first = 0; first < destination.width; first += kStripColumns) {
        const s32 count = std::min(kStripColumns, destination.width - first);
        // Constructed anew for each strip, which sets the remembered row numbers back to -1. Sums
        // left from the strip before belong to other columns and must not be found again.
        auto& memory = *new (work.scratch) PlaneMemory;
        FillColumns(memory.columns, across, first, count, source.width, precision);
        const auto fetch = [&](s32 row, u16(&sums)[1][kStripColumns]) {
            u8 pair[2];
            work.rows->ScaleRow(memory.columns, PairedRow(source, row, pair), sums[0]);
        };
        for (s32 row = 0; row < destination.height; ++row)
            memory.rows.Write(*work.rows, MixAt(down[row], source.height, precision), precision, count, fetch,
                              {destination.Row(row) + first});
    }
}

// Adds the highest bit of the fraction to round to the nearest sample: 0x17FFF gives 1, 0x18000
// gives 2.
s32 NearestIndex(u32 position) {
    return static_cast<s32>((position >> 16) + ((position >> 15) & 1));
}

void ScalePlaneNearest(const Plane& source, const Plane& destination) {
    const Axis across = AlignCorners(source.width, destination.width);
    const Axis down = AlignCorners(source.height, destination.height);
    for (s32 row = 0; row < destination.height; ++row) {
        const u8* from = source.Row(NearestIndex(down[row]));
        u8* to = destination.Row(row);
        for (s32 column = 0; column < destination.width; ++column)
            to[column] = from[NearestIndex(across[column])];
    }
}

}  // namespace

// A plane of twice or half the height has its rows repeated, or loses every second one.
void CopyPlanes(const ImgResizerWork&, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i) {
        const Plane &from = source.planes[i], &to = destination.planes[i];
        for (s32 row = 0; row < to.height; ++row) {
            // With 5 rows made from 2, row 4 asks for source row 2 and is held at row 1, the last
            // one there is.
            const s32 sourceRow = to.height > from.height ? row / 2 : to.height < from.height ? row * 2 : row;
            CopyRow(to, to.Row(row), from.Row(std::min(sourceRow, from.height - 1)));
        }
    }
}

void ScalePlanes(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i)
        ScalePlane(work, source.planes[i], destination.planes[i]);
}

void ScalePlanesNearest(const ImgResizerWork&, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i)
        ScalePlaneNearest(source.planes[i], destination.planes[i]);
}

}  // namespace orv::resizer

namespace orv {

void ImgScalePlaneBilinear(u8* scratch, const ImgConstPlane& source, const ImgMutablePlane& destination) {
    resizer::ImgResizerWork work = resizer::WorkFor(scratch);
    // Weights are cut off instead of rounded here: a fraction of 0x1FFF weighs 0 eighths, where
    // rounding would make it 1.
    work.roundsWeights = false;
    // Plane has one pointer type for reading and writing; the cast is needed for that, and
    // ScalePlane reads from its source alone.
    const resizer::Plane from = {
        const_cast<u8*>(source.pu8Data), source.stride, source.l32Width, source.l32Height, 1, 0};
    const resizer::Plane to = {
        destination.pu8Data, destination.stride, destination.l32Width, destination.l32Height, 1, 0};
    resizer::ScalePlane(work, from, to);
}

}  // namespace orv
