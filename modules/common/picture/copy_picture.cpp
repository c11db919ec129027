#include "common/picture/copy_picture.h"

#include "common/base/copy_plane.h"

namespace orv {

void CopyPicture420_c(const Picture420& picture, u8* out) {
    const s32 width = picture.width, height = picture.height;
    const ptrdiff_t lumaBytes = ptrdiff_t{width} * height;
    CopyPlane(picture.y, picture.lumaStride, out, width, width, height);
    CopyPlane(picture.u, picture.chromaStride, out + lumaBytes, width / 2, width / 2, height / 2);
    CopyPlane(picture.v, picture.chromaStride, out + lumaBytes + lumaBytes / 4, width / 2, width / 2, height / 2);
}

}  // namespace orv
