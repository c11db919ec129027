/*
 * Fills the border memory around a decoded picture and, for a picture of which only the upper half
 * was decoded, first makes the lower half from it. H264DecExtendBorderRow is the way in. PadStore
 * extends the top and bottom of the three planes and of the valid map. The kind of borders is kept
 * in the store's u8Borders, and the next call reads it there to learn whether the lower half is
 * still to be made.
 */
#include "common/picture/borders.h"
#include "h264dec/include/dpb.h"
#include "h264dec/include/kernels.h"

namespace orv::h264dec {
namespace {

void PadStore(const H264DecFrameStore& store, H264DecBorders borders) {
    const auto [width, frameHeight, yStride, uvStride] = store.tGeometry;
    const s32 height = borders == kHalfBorders ? frameHeight / 2 : frameHeight;
    const bool fields = borders == kFieldBorders;
    ExtendTopAndBottom(store.pu8Y, yStride, width, height, kBorderColumns, kBorderRows / 2, fields);
    for (u8* chroma : {store.pu8U, store.pu8V})
        ExtendTopAndBottom(chroma, uvStride, width / 2, height / 2, kBorderColumns / 2, kBorderRows / 4, fields);
    ValidMapExtendTopAndBottom({store.pu8ValidMap, yStride / 8, width, height}, fields);
}

// Makes the lower half of a picture from the upper one, as the lines between its lines.
void H264DecMode26FinishPicture(const H264DecFrameStore& store) {
    const auto [width, height, yStride, uvStride] = store.tGeometry;
    PadStore(store, kHalfBorders);
    // Chroma has half the rows of luma, so its lower half starts at height / 4: for 1088 rows,
    // luma row 544 and chroma row 272.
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
    // These rows are new, so their side borders are filled here, before the caller pads the whole
    // picture.
    ExtendSides(store.pu8Y + lumaHalf, yStride, width, height / 2, kBorderColumns);
    ExtendSides(store.pu8U + chromaHalf, uvStride, width / 2, height / 4, kBorderColumns / 2);
    ExtendSides(store.pu8V + chromaHalf, uvStride, width / 2, height / 4, kBorderColumns / 2);
}

}  // namespace

void H264DecExtendBorderRow(H264DecFrameStore& store, H264DecBorders borders) {
    // Looks at the borders of the previous call, so it has to come before u8Borders is
    // overwritten.
    if (store.u8Borders == kHalfBorders) H264DecMode26FinishPicture(store);
    PadStore(store, borders);
    store.u8Borders = borders;
}

}  // namespace orv::h264dec
