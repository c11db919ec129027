// The margins of a reference picture.
#include <cstring>

#include "h264enc/include/picture.h"

namespace orv::h264enc {
namespace {

template <s32 kColumns>
void ExtendPlane(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 rows) {
    u8 *const first = plane - kColumns, *const last = first + (height - 1) * stride;
    for (s32 y = 0; y < height; ++y, plane += stride) {
        std::memset(plane - kColumns, plane[0], kColumns);
        std::memset(plane + width, plane[width - 1], kColumns);
    }
    const size_t bytes = static_cast<size_t>(width + 2 * kColumns);
    for (s32 y = 1; y <= rows; ++y) {
        std::memcpy(first - y * stride, first, bytes);
        std::memcpy(last + y * stride, last, bytes);
    }
}

}  // namespace

void PictureExtendBorder1(const PictureSetup& setup, const H264EncPicture& picture) {
    const s32 rows = setup.field ? kFieldMarginRows : kFrameMarginRows;
    ExtendPlane<kMarginColumns>(picture.y, setup.lumaStride, 16 * setup.mbWidth, 16 * setup.mbHeight, rows);
    for (u8* plane : {picture.u, picture.v})
        ExtendPlane<kMarginColumns / 2>(plane, setup.chromaStride, 8 * setup.mbWidth, 8 * setup.mbHeight, rows / 2);
}

}  // namespace orv::h264enc
