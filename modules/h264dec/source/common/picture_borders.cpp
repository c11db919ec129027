#include <cstring>

#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// Lines from `first` to before `end`, of `height`, get `border` samples on both sides; the outermost lines of the plane
// also go into the lines above and below it.
void ExtendPlane(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 border, s32 first, s32 end) {
    for (s32 y = first; y < end; ++y) {
        u8* const line = plane + y * stride;
        std::memset(line - border, line[0], static_cast<size_t>(border));
        std::memset(line + width, line[width - 1], static_cast<size_t>(border));
    }
    const size_t bytes = static_cast<size_t>(width + 2 * border);
    for (s32 i = 1; first == 0 && i <= border; ++i)
        std::memcpy(plane - i * stride - border, plane - border, bytes);
    u8* const last = plane + (height - 1) * stride - border;
    for (s32 i = 1; end == height && i <= border; ++i)
        std::memcpy(last + i * stride, last, bytes);
}

void ExtendValidMap(const H264DecPictureState& picture, s32 mbRow) {
    constexpr s32 kBorder = kLumaBorder / 8;
    const ptrdiff_t stride = picture.l32YStride / 8;
    const s32 width = 2 * picture.u16PicWidthInMbs;
    for (s32 y = 16 * mbRow; y < 16 * mbRow + 16; ++y) {
        u8* const line = picture.pu8ValidMap + y * stride;
        std::memset(line - kBorder, line[0] & 1 ? 0xFF : 0, kBorder);
        std::memset(line + width, line[width - 1] & 0x80 ? 0xFF : 0, kBorder);
    }
    const size_t bytes = static_cast<size_t>(width + 2 * kBorder);
    const s32 height = 16 * picture.u16PicHeightInMbs;
    u8* const top = picture.pu8ValidMap - kBorder;
    u8* const bottom = top + (height - 1) * stride;
    for (s32 i = 1; i <= kLumaBorder; ++i) {
        if (mbRow == 0) std::memcpy(top - i * stride, top, bytes);
        if (mbRow == picture.u16PicHeightInMbs - 1) std::memcpy(bottom + i * stride, bottom, bytes);
    }
}

}  // namespace

void H264DecExtendBorders(const H264DecPictureState& picture, s32 mbRow) {
    // Deblocking the next macroblock row changes up to three luma lines and one chroma line of this one.
    constexpr s32 kUnfinished = 4;
    const s32 width = 16 * picture.u16PicWidthInMbs, height = 16 * picture.u16PicHeightInMbs;
    const s32 first = mbRow == 0 ? 0 : 16 * mbRow - kUnfinished;
    const s32 end = mbRow == picture.u16PicHeightInMbs - 1 ? height : 16 * mbRow + 16 - kUnfinished;
    ExtendPlane(picture.pu8PicY, picture.l32YStride, width, height, kLumaBorder, first, end);
    ExtendPlane(picture.pu8PicU, picture.l32UVStride, width / 2, height / 2, kLumaBorder / 2, first / 2, end / 2);
    ExtendPlane(picture.pu8PicV, picture.l32UVStride, width / 2, height / 2, kLumaBorder / 2, first / 2, end / 2);
    if (picture.pu8ValidMap) ExtendValidMap(picture, mbRow);
}

}  // namespace orv::h264dec
