// The forms of the cross filter. They round differently, and in place they see other neighbours already filtered.
#pragma once

#include "common/base/types.h"

namespace orv {

// Filters one plane into another or in place.
using ImgCrossFilterKernel = void(const u8* source, ptrdiff_t sourceStride, u8* out, ptrdiff_t outStride, s32 width,
                                  s32 height);

ImgCrossFilterKernel ImgCrossFilterPlane_c, ImgCrossFilterPlane_sse2;

}  // namespace orv
