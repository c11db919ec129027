#include "imagelib/source/common/img_resizer/resizer_picture.h"

#include <algorithm>
#include <cstring>

namespace orv::resizer {
namespace {

// One element of a plane: its bytes, and how many luma samples (as a power of two) it covers each way.
struct Element {
    s32 bytes, shiftX, shiftY;
};

struct Layout {
    Element first, others;
    s32 planeCount;
};

constexpr Layout LayoutOf(s32 yuvType) {
    switch (yuvType) {
        case VID_YUV_422:
        case VID_YUV_YUYV:
            return {{4, 1, 0}, {}, 1};
        case VID_YUV_NV12:
        case VID_YUV_NV21:
            return {{1, 0, 0}, {2, 1, 1}, 2};
        case VID_YUV_422P:
            return {{1, 0, 0}, {1, 1, 0}, 3};
        default:
            return {{1, 0, 0}, {1, 1, 1}, 3};
    }
}

// The memory's planes in the order Y, U, V, or Y and pairs.
struct Memory {
    u8* data[3];
    ptrdiff_t strides[3];
};

Memory FindPlanes(s32 yuvType, ImgPicture picture, s32 fullHeight) {
    const ptrdiff_t luma = picture.l32YStride;
    if (ImgIsPacked(yuvType)) return {{picture.pu8Y}, {2 * luma}};
    ImgDeriveChroma(picture, yuvType, fullHeight);
    const ptrdiff_t chroma = picture.l32ChromaStride;
    if (yuvType == VID_YUV_NV12) return {{picture.pu8Y, picture.pu8U}, {luma, chroma}};
    if (yuvType == VID_YUV_NV21) return {{picture.pu8Y, picture.pu8V}, {luma, chroma}};
    return {{picture.pu8Y, picture.pu8U, picture.pu8V}, {luma, chroma, chroma}};
}

void PaintElements(u8* row, const u8* element, s32 bytes, s32 count) {
    const ptrdiff_t end = ptrdiff_t{bytes} * count;
    if (end <= 0) return;
    std::memcpy(row, element, static_cast<size_t>(bytes));
    for (ptrdiff_t done = bytes; done < end; done *= 2)
        std::memcpy(row + done, row, static_cast<size_t>(std::min(done, end - done)));
}

Plane PaintPlane(const Plane& plane, const Element& element, const Margins& margins, const u8* colour) {
    const s32 top = margins.top >> element.shiftY, bottom = margins.bottom >> element.shiftY;
    const s32 left = margins.left >> element.shiftX, right = margins.right >> element.shiftX;
    Plane inside = plane;
    inside.data = plane.Row(top) + left * element.bytes;
    inside.width -= left + right;
    inside.height -= top + bottom;
    for (s32 row = 0; row < plane.height; ++row) {
        u8* data = plane.Row(row);
        if (row < top || row >= plane.height - bottom) {
            PaintElements(data, colour, element.bytes, plane.width);
        } else {
            PaintElements(data, colour, element.bytes, left);
            PaintElements(data + (left + inside.width) * element.bytes, colour, element.bytes, right);
        }
    }
    return inside;
}

Plane FieldOf(const Plane& plane, Fields fields, s32 field, s32 height) {
    Plane result = plane;
    if (fields == Fields::Whole) return result;
    result.woven = fields == Fields::Woven;
    if (result.woven) return result;
    result.height = height;
    result.data += field * (fields == Fields::Stacked ? plane.secondField : plane.stride);
    if (fields == Fields::Alternate) result.stride *= 2;
    return result;
}

}  // namespace

Picture MakePicture(s32 yuvType, const ImgPicture& memory, s32 fullHeight, const Rectangle& area, s32 fieldRows) {
    const Layout layout = LayoutOf(yuvType);
    const Memory found = FindPlanes(yuvType, memory, fullHeight);
    Picture picture = {yuvType, layout.planeCount, {}};
    for (s32 i = 0; i < layout.planeCount; ++i) {
        const Element& element = i ? layout.others : layout.first;
        Plane& plane = picture.planes[i];
        plane.stride = found.strides[i];
        plane.elementBytes = element.bytes;
        plane.data =
            found.data[i] + (area.top >> element.shiftY) * plane.stride + (area.left >> element.shiftX) * element.bytes;
        plane.width = area.width >> element.shiftX;
        plane.height = area.height >> element.shiftY;
        plane.secondField = (fieldRows >> element.shiftY) / 2 * plane.stride;
    }
    return picture;
}

Picture SourceField(const Picture& picture, Fields fields, s32 field) {
    Picture result = picture;
    for (Plane& plane : result.planes)
        if (plane.height > 1) plane = FieldOf(plane, fields, field, plane.height / 2);
    return result;
}

Picture DestinationField(const Picture& picture, Fields fields, s32 field) {
    Picture result = picture;
    for (Plane& plane : result.planes)
        plane = FieldOf(plane, fields, field, (plane.height + 1 - field) / 2);
    return result;
}

Picture PaintMargins(const Picture& picture, const Margins& margins, const Colour& colour) {
    const s32 yuvType = picture.yuvType;
    const Layout layout = LayoutOf(yuvType);
    const auto [y, u, v] = colour;
    const u8 luma[] = {y}, uyvy[] = {u, y, v, y}, yuyv[] = {y, u, y, v}, uv[] = {u, v}, vu[] = {v, u}, vOnly[] = {v};
    const u8* first = yuvType == VID_YUV_422 ? uyvy : yuvType == VID_YUV_YUYV ? yuyv : luma;
    const u8* colours[] = {first, yuvType == VID_YUV_NV21 ? vu : uv, vOnly};
    Picture inside = picture;
    for (s32 i = 0; i < picture.planeCount; ++i)
        inside.planes[i] = PaintPlane(picture.planes[i], i ? layout.others : layout.first, margins, colours[i]);
    return inside;
}

}  // namespace orv::resizer
