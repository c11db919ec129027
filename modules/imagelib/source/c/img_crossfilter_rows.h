// What the forms of the cross filter share. Names are local to the including file, which may be compiled for another
// processor.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv {
namespace {

// Five pixels in the shape of a cross, all read when asked for: in place, those above and to the left are filtered.
struct Cross {
    const u8* pixel;
    ptrdiff_t stride;

    s32 Mean(s32 left, s32 right) const { return (4 * pixel[0] + left + right + pixel[-stride] + pixel[stride]) >> 3; }
};

// Copies the first and the last row and runs Row(source, out) on those between. At the sides the one neighbour counts
// twice; Row does the pixels between the sides.
template <class Row>
void FilterPlane(const u8* source, ptrdiff_t sourceStride, u8* out, ptrdiff_t outStride, s32 width, s32 height,
                 Row row) {
    for (s32 y = 0; y < height; ++y, source += sourceStride, out += outStride) {
        if (y == 0 || y == height - 1 || width < 2) {
            if (out != source) std::memcpy(out, source, static_cast<size_t>(width));
            continue;
        }
        out[0] = static_cast<u8>(Cross{source, sourceStride}.Mean(source[1], source[1]));
        row(source, out);
        const u8* last = source + width - 1;
        out[width - 1] = static_cast<u8>(Cross{last, sourceStride}.Mean(last[-1], last[-1]));
    }
}

}  // namespace
}  // namespace orv
