// Where the planes of a picture lie, and how large it is.
#pragma once

#include <algorithm>

#include "imagelib/include/img_module.h"

namespace orv {

constexpr bool IsPlanar420(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_YV12;
}

// Only planar 4:2:0 pictures may have lines that are longer than the width; 0 means that they are not.
inline void SettleStrides(VidPictureDesc& picture) {
    if (IsPlanar420(picture.u32YuvType) && picture.l32YStride != 0) return;
    picture.l32YStride = picture.l32Width;
    picture.l32ChromaStride = picture.l32Width >> 1;
}

// The planes follow each other without a gap. Strides count bytes in every layout.
inline ImgPicture PlanesOf(u8* first, const VidPictureDesc& picture) {
    const bool packed = picture.u32YuvType == VID_YUV_422 || picture.u32YuvType == VID_YUV_YUYV;
    ImgPicture planes = {first, nullptr, nullptr, picture.l32YStride * (packed ? 2 : 1), 0, 0};
    ImgDeriveChroma(planes, static_cast<s32>(picture.u32YuvType), picture.l32Height);
    return planes;
}

// Saturates above everything that an arena can hold, so that sums of a few areas can't overflow.
inline s64 PictureArea(s64 width, s64 height) {
    return width <= 0 || height <= 0 ? 0 : std::min(width * height, s64{1} << 32);
}

}  // namespace orv
