/*
 * Lays out the encoder's two bordered frames in one block of memory, takes in the host's picture
 * and extends the borders of a frame. LayOut has to come before TakeSource, which may copy the
 * picture into the reconstruction. Swap exchanges only the descriptions of the planes and moves no
 * samples.
 */
#include "common/mpegenc/frames.h"

#include <algorithm>
#include <utility>

#include "common/base/copy_plane.h"
#include "common/picture/borders.h"

namespace orv::mpegenc {
namespace {

// A picture of the coded size, one plane right behind the other.
Planes ContiguousPlanes(u8* picture, const Geometry& geometry) {
    const s32 width = geometry.CodedWidth(), pixels = geometry.CodedPixels();
    // With 25344 luma pixels, U begins at 25344 and V at 25344 * 5 / 4 = 31680.
    return {{picture, width}, {picture + pixels, width / 2}, {picture + pixels * 5 / 4, width / 2}};
}

// Copies a contiguous picture of the host's size into the top left corner of a frame, and fills the rest of its coded
// size.
void MemFrameCopy(const Planes& frame, const u8* picture, const Geometry& geometry, u8 padding) {
    // Each call moves picture on past the plane it has read, so the calls below must keep the
    // order Y, U, V.
    const auto copy = [&](const Samples& plane, s32 shift) {
        const s32 width = geometry.width >> shift, height = geometry.height >> shift;
        const s32 codedWidth = geometry.CodedWidth() >> shift, codedHeight = geometry.CodedHeight() >> shift;
        CopyPlane(picture, width, plane.first, plane.stride, width, height);
        picture += width * height;
        // Rows of the picture are filled from its right edge, those below it from column 0; at
        // full width only the latter need it. A plane of 180x136 in 192x144 gets 12 bytes in rows
        // 0 to 135 and 192 in the rest.
        for (s32 y = width < codedWidth ? 0 : height; y < codedHeight; ++y) {
            const s32 x = y < height ? width : 0;
            std::fill_n(plane.At(x, y).first, codedWidth - x, padding);
        }
    };
    copy(frame.y, 0);
    copy(frame.u, 1);
    copy(frame.v, 1);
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
        // Luma and two quarter-size chroma planes, margins included; block must hold twice this.
        next += lumaBytes * 3 / 2;
    }
}

void Frames::TakeSource(u8* picture, const Geometry& geometry, u8 padding) {
    // A padded source shares its memory with the reconstruction, so writing rebuilt samples there
    // overwrites it. Otherwise it points into the host's picture, which has to stay valid while it
    // is used.
    source = geometry.IsPadded() ? reconstruction : ContiguousPlanes(picture, geometry);
    if (geometry.IsPadded()) MemFrameCopy(source, picture, geometry, padding);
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
