// Copies the lines of a plane into another.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv {
namespace {  // the including file may be compiled for another processor

inline void CopyPlane(const u8* source, ptrdiff_t sourceStride, u8* out, ptrdiff_t outStride, s32 width, s32 height) {
    for (s32 y = 0; y < height; ++y)
        std::memcpy(out + y * outStride, source + y * sourceStride, static_cast<size_t>(width));
}

}  // namespace
}  // namespace orv
