// The cross filter, in plain C++.
#include "imagelib/include/img_crossfilter_kernels.h"
#include "imagelib/source/c/img_crossfilter_rows.h"

namespace orv {

// Hands FilterPlane a row body that goes from left to right, one pixel at a time, so that in place
// Mean reads a left neighbour already filtered.
void ImgCrossFilterPlane_c(const u8* source, ptrdiff_t sourceStride, u8* out, ptrdiff_t outStride, s32 width,
                           s32 height) {
    FilterPlane(source, sourceStride, out, outStride, width, height, [=](const u8* in, u8* result) {
        for (s32 x = 1; x < width - 1; ++x)
            result[x] = static_cast<u8>(Cross{in + x, sourceStride}.Mean(in[x - 1], in[x + 1]));
    });
}

}  // namespace orv
