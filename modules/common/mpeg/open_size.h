// The largest picture that a host names to the H.263, MPEG-2 or MPEG-4 decoder.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg {

// Whether the memory for it is sure to be counted in 31 bits: it stays below 8 bytes for each sample, borders included.
constexpr bool IsCountableSize(s32 width, s32 height) {
    constexpr s64 kMargin = 80;
    return width > 0 && height > 0 && (width + kMargin) * (height + kMargin) <= INT32_MAX / 8;
}

constexpr bool IsOpenSize(s32 width, s32 height) {
    return IsCountableSize(width, height) && width % 16 == 0 && height % 8 == 0;
}

// What the host's buffer holds: the size of Open or of the latest SetParam, in whole macroblocks.
struct HostRoom {
    s32 width, height;

    bool Holds(s32 pictureWidth, s32 pictureHeight) const {
        return pictureWidth <= AlignUp<s64>(width, 16) && pictureHeight <= AlignUp<s64>(height, 16);
    }
};

}  // namespace orv::mpeg
