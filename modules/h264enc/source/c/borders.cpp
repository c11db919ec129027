// The margins of a reference picture.
#include "common/picture/borders.h"

#include "h264enc/include/picture.h"

namespace orv::h264enc {

void PictureExtendBorder1(const PictureSetup& setup, const H264EncPicture& picture) {
    const auto extend = [&](u8* plane, ptrdiff_t stride, s32 shrink) {
        const s32 width = 16 * setup.mbWidth / shrink, height = 16 * setup.mbHeight / shrink;
        const s32 columns = kMarginColumns / shrink,
                  rows = (setup.field ? kFieldMarginRows : kFrameMarginRows) / shrink;
        ExtendSides(plane, stride, width, height, columns);
        ExtendTopAndBottom(plane, stride, width, height, columns, rows, false);
    };
    extend(picture.y, setup.lumaStride, 1);
    extend(picture.u, setup.chromaStride, 2);
    extend(picture.v, setup.chromaStride, 2);
}

}  // namespace orv::h264enc
