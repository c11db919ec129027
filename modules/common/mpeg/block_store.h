// Turns a transformed 8x8 block into samples: as it is, or added to a prediction.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv::mpeg {
namespace {  // the including file may be compiled for another processor

// Row by row: for the whole block a compiler may choose a string instruction, which is slow to start.
inline void ClearBlock(s16* block) {
#pragma GCC unroll 8
    for (s32 y = 0; y < 8; ++y)
        std::memset(block + 8 * y, 0, 8 * sizeof(s16));
}

inline void Mp4DecPutBlock8x8_c(u8* dst, const s16* block, ptrdiff_t stride) {
    for (s32 y = 0; y < 8; ++y, dst += stride, block += 8)
        for (s32 x = 0; x < 8; ++x)
            dst[x] = ClipU8(block[x]);
}

inline void Mp4DecAddBlock8x8_c(u8* dst, const s16* block, ptrdiff_t stride) {
    for (s32 y = 0; y < 8; ++y, dst += stride, block += 8)
        for (s32 x = 0; x < 8; ++x)
            dst[x] = ClipU8(dst[x] + block[x]);
}

}  // namespace
}  // namespace orv::mpeg
