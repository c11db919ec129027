// Windows into pictures and block buffers.
#pragma once

#include "common/base/copy_plane.h"
#include "common/base/types.h"

namespace orv::h265enc {

enum Component : s32 { kLuma = 0, kCb = 1, kCr = 2 };

template <class Sample>
struct PlaneOf {
    Sample* samples;
    ptrdiff_t stride;

    // The stride counts samples, not bytes, so the same arithmetic serves planes of any type.
    // Nothing checks the position, as the window carries no size; a negative x or y reaches the
    // samples to the left or above.
    PlaneOf At(s32 x, s32 y) const { return {samples + y * stride + x, stride}; }
    operator PlaneOf<const Sample>() const { return {samples, stride}; }
};
using Plane = PlaneOf<u8>;
using ConstPlane = PlaneOf<const u8>;

// The three planes of 4:2:0; positions count luma samples.
template <class Sample>
struct PlanesOf {
    PlaneOf<Sample> plane[3];

    PlaneOf<Sample> At(s32 component, s32 x, s32 y) const {
        // Callers pass luma positions for every component: (16, 8) becomes (8, 4) in a chroma
        // plane.
        return component == kLuma ? plane[kLuma].At(x, y) : plane[component].At(x / 2, y / 2);
    }
    PlanesOf At(s32 x, s32 y) const { return {{At(kLuma, x, y), At(kCb, x, y), At(kCr, x, y)}}; }

    // Of planes that follow each other without gaps.
    static PlanesOf Packed(Sample* start, ptrdiff_t width, ptrdiff_t height) {
        // For 64x64, Cb starts at sample 4096 and Cr at 5120, so the buffer must hold 6144
        // samples, one and a half times the luma.
        Sample* const cb = start + width * height;
        return {{{start, width}, {cb, width / 2}, {cb + width * height / 4, width / 2}}};
    }
};
using H265EncBlockBuf = PlanesOf<u8>;
using SourcePlanes = PlanesOf<const u8>;

// Of the first 1 or 3 components.
template <class Sample>
void CopyArea(const H265EncBlockBuf& to, const PlanesOf<Sample>& from, s32 components, s32 width, s32 height) {
    // Width and height are those of the luma; the comparison yields a shift of 1 for chroma, which
    // halves both.
    for (s32 c = kLuma; c < components; ++c)
        CopyPlane(from.plane[c].samples, from.plane[c].stride, to.plane[c].samples, to.plane[c].stride,
                  width >> (c != kLuma), height >> (c != kLuma));
}

}  // namespace orv::h265enc
