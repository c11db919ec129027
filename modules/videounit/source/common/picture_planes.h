// Where the planes of a picture lie, and how large it is.
#pragma once

#include <algorithm>

#include "imagelib/include/img_module.h"

namespace orv {

// Some format has such pictures. Codecs and image modules can add up a few of these sides in 32 bits.
constexpr bool IsPictureSize(s32 width, s32 height) {
    return width >= 0 && width <= 0xFFFF && height >= 0 && height <= 0xFFFF;
}

constexpr bool IsPlanar420(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_YV12;
}

// Only planar 4:2:0 pictures may have lines that are longer than the width; 0 means that they are not.
inline void SettleStrides(VidPictureDesc& picture) {
    if (IsPlanar420(picture.u32YuvType) && picture.l32YStride != 0) return;
    picture.l32YStride = picture.l32Width;
    picture.l32ChromaStride = picture.l32Width >> 1;
}

// The chroma planes follow the luma plane without a gap, where the image modules find them by themselves.
inline ImgPicture PictureAt(u8* first, const VidPictureDesc& picture) {
    return {first, nullptr, nullptr, picture.l32YStride, picture.l32ChromaStride, 0};
}

// Saturates above everything that an arena can hold, so that sums of a few areas can't overflow.
inline s64 PictureArea(s64 width, s64 height) {
    return width <= 0 || height <= 0 ? 0 : std::min(width * height, s64{1} << 32);
}

}  // namespace orv
