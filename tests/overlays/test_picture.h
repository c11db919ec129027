// Pictures and logos of every layout, sample by sample.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "imagelib/include/img_overlay.h"

namespace orv::test {

// The record holds the image type before the YUV type, the reverse of the arguments here, with a 0
// between them.
constexpr VidOverlayPicture Format(s32 width, s32 height, s32 yuvType, s32 imageType = VID_IMAGE_FRAME) {
    return {width, height, imageType, 0, yuvType};
}

// Every layout and field arrangement that the overlays draw on.
constexpr VidOverlayPicture kFormats[] = {
    Format(64, 48, VID_YUV_420),  Format(64, 48, VID_YUV_420, VID_IMAGE_FIELD),
    Format(64, 48, VID_YUV_NV12), Format(64, 48, VID_YUV_NV12, VID_IMAGE_FIELD),
    Format(64, 48, VID_YUV_422),  Format(64, 48, VID_YUV_422, VID_IMAGE_FIELD),
    Format(64, 48, VID_YUV_YUYV),
};

class TestPicture {
 public:
    // Packed layouts take 2 bytes a pixel and planar ones 1.5, so 64 x 48 makes 6144 or 4608 bytes
    // without gaps. Packed() reads format_, which must therefore be declared before bytes_.
    explicit TestPicture(const VidOverlayPicture& format, u8 value = 0)
        : format_(format),
          bytes_(static_cast<size_t>(format.l32Width) * format.l32Height * (Packed() ? 4 : 3) / 2, value) {}

    u8* Data() { return bytes_.data(); }
    const VidOverlayPicture& Format() const { return format_; }
    bool Packed() const { return ImgIsPacked(format_.l32YuvType); }

    // Of component 0 (luma), 1 (U) or 2 (V).
    s32 Width(s32 component) const { return component ? format_.l32Width / 2 : format_.l32Width; }
    s32 Height(s32 component) const { return component && !Packed() ? format_.l32Height / 2 : format_.l32Height; }

    // Lines count in the order of the frame.
    u8& At(s32 component, s32 x, s32 y) {
        const s32 width = format_.l32Width, lines = Height(component);
        if (format_.l32ImageType == VID_IMAGE_FIELD) y = y / 2 + y % 2 * (lines / 2);
        const s32 luma = width * format_.l32Height;
        // Chroma positions count chroma samples, and nothing checks the range. V of sample 1 is
        // byte 6 of a UYVY line and byte 7 of a YUYV line; in NV12 it is byte 3 of the line behind
        // the luma.
        switch (format_.l32YuvType) {
            case VID_YUV_422:
                return bytes_[static_cast<size_t>(2 * width * y + (component ? 4 * x + 2 * component - 2 : 2 * x + 1))];
            case VID_YUV_YUYV:
                return bytes_[static_cast<size_t>(2 * width * y + (component ? 4 * x + 2 * component - 1 : 2 * x))];
            case VID_YUV_NV12:
                return bytes_[static_cast<size_t>(component ? luma + width * y + 2 * x + component - 1
                                                            : width * y + x)];
            default:
                return bytes_[static_cast<size_t>(component ? luma + luma / 4 * (component - 1) + width / 2 * y + x
                                                            : width * y + x)];
        }
    }

 private:
    VidOverlayPicture format_;
    std::vector<u8> bytes_;
};

// Owns the manager from which the tests open their handles. Close a handle before its arena ends,
// which is why the tests declare the arena first.
struct Arena {
    VideoManager* manager = nullptr;
    explicit Arena(s32 bytes) {
        const VideoManagerConfig config = {bytes};
        EXPECT_EQ(0, VideoManagerOpen(&manager, &config));
    }
    ~Arena() { VideoManagerClose(manager); }
};

}  // namespace orv::test
