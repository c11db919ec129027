// Copies a decoded 4:2:0 picture into a host's buffer: three planes one behind the other, without gaps between lines.
// Decoders put these forms into a slot of their kernel tables.
#pragma once

#include "common/base/types.h"

namespace orv {

// Where the samples of a 4:2:0 picture lie; a cropped picture starts at its first visible sample.
struct Picture420 {
    const u8 *y, *u, *v;
    ptrdiff_t lumaStride, chromaStride;
    s32 width, height;
};

// U begins at width * height, V at width * height * 5 / 4; their sides are halved and rounded down.
using CopyPicture420Kernel = void(const Picture420& picture, u8* out);

CopyPicture420Kernel CopyPicture420_c, CopyPicture420_sse2;

}  // namespace orv
