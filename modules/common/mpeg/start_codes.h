// Finds the start codes of MPEG-2 and MPEG-4: the bytes 00 00 01, and one that tells what follows.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv::mpeg {

constexpr s32 kStartCodeBytes = 4;

// The first byte of the next whole start code, or the end.
inline const u8* FindStartCode(const u8* at, const u8* end) {
    while (end - at >= kStartCodeBytes) {
        const auto* one = static_cast<const u8*>(std::memchr(at + 2, 1, static_cast<size_t>(end - at - 3)));
        if (!one) break;
        if (one[-1] == 0 && one[-2] == 0) return one - 2;
        at = one + 1;
    }
    return end;
}

}  // namespace orv::mpeg
