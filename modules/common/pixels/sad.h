// Sums of absolute differences, the cost of the encoders' motion searches. These plain forms define the results of
// those in sad_simd.h.
#pragma once

#include <cstdlib>

#include "common/base/types.h"

namespace orv::pixels {
namespace {  // the including file may be compiled for another processor

template <s32 kWidth, s32 kHeight>
u32 Sad(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    s32 sum = 0;
    for (s32 y = 0; y < kHeight; ++y, cur += curStride, ref += refStride)
        for (s32 x = 0; x < kWidth; ++x)
            sum += std::abs(cur[x] - ref[x]);
    return static_cast<u32>(sum);
}

// The sums at the four neighbours of ref: one sample to the left, up, to the right and down.
template <s32 kWidth, s32 kHeight>
void SadAround(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    const ptrdiff_t offsets[4] = {-1, -refStride, 1, refStride};
    for (s32 i = 0; i < 4; ++i)
        sad[i] = static_cast<s32>(Sad<kWidth, kHeight>(cur, curStride, ref + offsets[i], refStride));
}

// The sum of a macroblock's differences from its own mean: a guess at the cost of intra coding.
inline u32 Deviation16x16(const u8* src, ptrdiff_t stride) {
    u8 flat[16] = {};
    const u8 mean = static_cast<u8>(Sad<16, 16>(src, stride, flat, 0) >> 8);
    for (u8& sample : flat)
        sample = mean;
    return Sad<16, 16>(src, stride, flat, 0);
}

}  // namespace
}  // namespace orv::pixels
