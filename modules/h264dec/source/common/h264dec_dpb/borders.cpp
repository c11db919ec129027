/*
 * Fills the borders around the planes of a stored picture by repeating its edge pixels.
 * H264DecFitBorders first interpolates the lower half of a store that has only its upper one, then
 * lays out the lines above and below for the requested kind of borders. Rows are copied over their
 * full stride, so the columns at the sides must be in place before the lines above and below are
 * made. The kind is kept in u8Borders, which also tells whether the lower half is still to be
 * made.
 */
#include <algorithm>
#include <cstring>

#include "h264dec/include/dpb.h"
#include "h264dec/include/kernels.h"

namespace orv::h264dec {
namespace {

// Repeats the first and the last line of a plane, or of each of its fields, into `border` lines above and below.
void PadPlane(u8* firstLine, s32 stride, s32 bytes, s32 lines, s32 border, bool fields) {
    // With fields the step skips the lines of the other field, so each field repeats its own edge
    // lines.
    const ptrdiff_t step = fields ? 2 * stride : stride;
    for (s32 field = 0; field <= fields; ++field) {
        u8* const first = firstLine + field * stride;
        // For 8 lines in two fields each field has 4, so the last lines are 0 + 3 * 2 = 6 and 1 +
        // 3 * 2 = 7.
        u8* const last = first + (lines / (1 + fields) - 1) * step;
        for (s32 i = 1; i <= border; ++i) {
            std::memcpy(first - i * step, first, static_cast<size_t>(bytes));
            std::memcpy(last + i * step, last, static_cast<size_t>(bytes));
        }
    }
}

void PadStore(const H264DecFrameStore& store, H264DecBorders borders) {
    const auto [width, frameHeight, yStride, uvStride] = store.tGeometry;
    // For half borders the lines below the picture land in the first lines of the lower half,
    // which hold no picture yet.
    const s32 height = borders == kHalfBorders ? frameHeight / 2 : frameHeight;
    const bool fields = borders == kFieldBorders;
    // Starting in the left border and copying a whole stride fills the corners too. With fields,
    // kBorderRows / 2 repeats in steps of two lines reach kBorderRows lines out; otherwise they
    // reach half as far.
    PadPlane(store.pu8Y - kBorderColumns, yStride, yStride, height, kBorderRows / 2, fields);
    PadPlane(store.pu8U - kBorderColumns / 2, uvStride, uvStride, height / 2, kBorderRows / 4, fields);
    PadPlane(store.pu8V - kBorderColumns / 2, uvStride, uvStride, height / 2, kBorderRows / 4, fields);
    if (store.pu8ValidMap)
        PadPlane(store.pu8ValidMap - kBorderColumns / 8, yStride / 8, yStride / 8, height, kBorderRows / 2, fields);
}

void PadSides(u8* line, s32 stride, s32 width, s32 lines, s32 border) {
    for (; lines > 0; --lines, line += stride) {
        std::memset(line - border, line[0], static_cast<size_t>(border));
        std::memset(line + width, line[width - 1], static_cast<size_t>(border));
    }
}

// Makes the lower half of a picture from the upper one, as the lines between its lines.
void FillLowerHalf(const H264DecFrameStore& store) {
    const auto [width, height, yStride, uvStride] = store.tGeometry;
    // The lowest blocks of the upper half need lines beneath them to interpolate from.
    PadStore(store, kHalfBorders);
    const ptrdiff_t lumaHalf = ptrdiff_t{height / 2} * yStride, chromaHalf = ptrdiff_t{height / 4} * uvStride;
    // From the bottom up, since the first rows still need the border that the last one overwrites.
    for (s32 y = height / 2 - 16; y >= 0; y -= 16) {
        for (s32 x = 0; x < width; x += 16) {
            u8* const luma = store.pu8Y + ptrdiff_t{y} * yStride + x;
            const ptrdiff_t chroma = ptrdiff_t{y / 2} * uvStride + x / 2;
            H264DecDspTable.H264DecInterpTwoLine16x16(luma, yStride, luma + lumaHalf, yStride);
            H264DecDspTable.H264DecMcChromaUV8x8(store.pu8U + chroma + chromaHalf, store.pu8V + chroma + chromaHalf,
                                                 uvStride, store.pu8U + chroma, store.pu8V + chroma, uvStride, {0, 2},
                                                 8);
        }
    }
    // The new lines have no side borders yet, and the PadStore call that follows in
    // H264DecFitBorders copies the bottom line together with its sides.
    PadSides(store.pu8Y + lumaHalf, yStride, width, height / 2, kBorderColumns);
    PadSides(store.pu8U + chromaHalf, uvStride, width / 2, height / 4, kBorderColumns / 2);
    PadSides(store.pu8V + chromaHalf, uvStride, width / 2, height / 4, kBorderColumns / 2);
}

}  // namespace

void H264DecCopyStore(const H264DecFrameStore& from, H264DecFrameStore& to) {
    std::memcpy(to.pu8Block, from.pu8Block, static_cast<size_t>(std::min(from.s64Bytes, to.s64Bytes)));
    to.u8Borders = from.u8Borders;
    for (RowProgress& rows : to.atRows)
        rows.Finish();
}

void H264DecFitBorders(H264DecFrameStore& store, H264DecBorders borders) {
    if (store.u8Borders == kHalfBorders) FillLowerHalf(store);
    PadStore(store, borders);
    store.u8Borders = borders;
}

}  // namespace orv::h264dec
