// What the overlays share: the picture they draw on, and its lines.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

// l32PicMode of a frame picture whose odd lines show a later moment.
constexpr s32 IMG_PICMODE_FIELDS = 16;

constexpr bool ImgIsOverlayLayout(s32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_NV12 || ImgIsPacked(yuvType);
}

// Derives missing chroma planes. False when there is no picture or a stride is too short for its width.
inline bool ImgCompleteOverlayPlanes(const VidOverlayPicture& format, ImgPicture& planes) {
    if (!planes.pu8Y || planes.l32YStride < format.l32Width) return false;
    if (ImgIsPacked(format.l32YuvType)) return true;
    ImgDeriveChroma(planes, format.l32YuvType, format.l32Height);
    return planes.l32ChromaStride >= format.l32Width / 2 * (format.l32YuvType == VID_YUV_NV12 ? 2 : 1);
}

// A picture without gaps, of which only the start is given.
inline ImgPicture ImgContiguousPicture(const VidOverlayPicture& format, u8* start) {
    ImgPicture planes = {};
    planes.pu8Y = start;
    planes.l32YStride = format.l32Width;
    return planes;
}

// The lines of a plane by their place in the frame, also where the plane holds one field after the other.
class ImgLines {
 public:
    static ImgLines Luma(const VidOverlayPicture& format, const ImgPicture& planes) {
        const s32 pixelBytes = ImgIsPacked(format.l32YuvType) ? 2 : 1;
        return {planes.pu8Y, static_cast<ptrdiff_t>(planes.l32YStride) * pixelBytes, format.l32Height, format};
    }
    static ImgLines Chroma(const VidOverlayPicture& format, const ImgPicture& planes, u8* plane) {
        return {plane, planes.l32ChromaStride, format.l32Height / 2, format};
    }

    u8* operator[](s32 line) const {
        return plane_ + stride_ * (fields_ ? line / 2 + (line % 2 ? secondField_ : 0) : line);
    }

 private:
    ImgLines(u8* plane, ptrdiff_t stride, s32 lines, const VidOverlayPicture& format)
        : plane_(plane), stride_(stride), secondField_(lines / 2), fields_(format.l32ImageType == VID_IMAGE_FIELD) {}

    u8* plane_;
    ptrdiff_t stride_;
    s32 secondField_;  // its first line in the plane
    bool fields_;
};

}  // namespace orv
