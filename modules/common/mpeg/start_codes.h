// Finds the start codes of MPEG-2 and MPEG-4: the bytes 00 00 01, and one that tells what follows.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg {

constexpr s32 kStartCodeBytes = 4;

// The first byte of the next whole start code, or the end.
inline const u8* FindStartCode(const u8* at, const u8* end) {
    for (; end - at >= kStartCodeBytes; at += at[2] ? 3 : 1)
        if (at[2] == 1 && at[1] == 0 && at[0] == 0) return at;
    return end;
}

}  // namespace orv::mpeg
