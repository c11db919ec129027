#include "common/mpegenc/frames.h"

#include <utility>

#include "common/base/copy_plane.h"
#include "common/picture/borders.h"

namespace orv::mpegenc {
namespace {

// A picture of the coded size, one plane right behind the other.
Planes ContiguousPlanes(u8* picture, const Geometry& geometry) {
    const s32 width = geometry.CodedWidth(), pixels = geometry.CodedPixels();
    return {{picture, width}, {picture + pixels, width / 2}, {picture + pixels * 5 / 4, width / 2}};
}

void MemFrameCopy(const Planes& padded, const u8* picture, const Geometry& geometry) {
    const auto copy = [&picture](const Samples& plane, s32 width, s32 height) {
        CopyPlane(picture, width, plane.first, plane.stride, width, height);
        picture += width * height;
    };
    copy(padded.y, geometry.width, geometry.height);
    copy(padded.u, geometry.width / 2, geometry.height / 2);
    copy(padded.v, geometry.width / 2, geometry.height / 2);
}

}  // namespace

void Frames::LayOut(const Geometry& geometry) {
    u8* next = block;
    const s32 stride = geometry.FrameStride(), lumaBytes = geometry.FrameLumaBytes();
    const auto chroma = [&](u8* plane) { return Samples{plane, stride / 2}.At(kMarginColumns / 2, kMarginRows / 2); };
    for (Planes* frame : {&reconstruction, &reference}) {
        frame->y = Samples{next, stride}.At(kMarginColumns, kMarginRows);
        frame->u = chroma(next + lumaBytes);
        frame->v = chroma(next + lumaBytes * 5 / 4);
        next += lumaBytes * 3 / 2;
    }
}

void Frames::TakeSource(u8* picture, const Geometry& geometry) {
    source = ContiguousPlanes(paddedCopy ? paddedCopy : picture, geometry);
    if (paddedCopy) MemFrameCopy(source, picture, geometry);
}

void Frames::Swap() {
    std::swap(reconstruction, reference);
}

void MP4EncPictureExtendBorder(const Planes& frame, const Geometry& geometry) {
    const auto extend = [&geometry](const Samples& plane, s32 shift) {
        const s32 width = geometry.CodedWidth() >> shift, height = geometry.CodedHeight() >> shift;
        ExtendSides(plane.first, plane.stride, width, height, kMarginColumns >> shift);
        ExtendTopAndBottom(plane.first, plane.stride, width, height, kMarginColumns >> shift, kMarginRows >> shift,
                           false);
    };
    extend(frame.y, 0);
    extend(frame.u, 1);
    extend(frame.v, 1);
}

}  // namespace orv::mpegenc
