// Repeats the edge samples of a picture into its border.
#include "common/picture/borders.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {

void H264DecExtendMBBorder(const H264DecPictureState& picture, s32 mbRow) {
    // Deblocking the next macroblock row changes up to three luma lines and one chroma line of this one.
    constexpr s32 kUnfinished = 4;
    const s32 width = 16 * picture.u16PicWidthInMbs, height = 16 * picture.u16PicHeightInMbs;
    const s32 first = mbRow == 0 ? 0 : 16 * mbRow - kUnfinished;
    const s32 end = mbRow == picture.u16PicHeightInMbs - 1 ? height : 16 * mbRow + 16 - kUnfinished;
    ExtendPlaneRows(picture.pu8PicY, picture.l32YStride, width, height, kLumaBorder, first, end);
    ExtendPlaneRows(picture.pu8PicU, picture.l32UVStride, width / 2, height / 2, kLumaBorder / 2, first / 2, end / 2);
    ExtendPlaneRows(picture.pu8PicV, picture.l32UVStride, width / 2, height / 2, kLumaBorder / 2, first / 2, end / 2);
    ValidMapExtendRows(picture.Validity(), 16 * mbRow, 16 * mbRow + 16);
}

}  // namespace orv::h264dec
