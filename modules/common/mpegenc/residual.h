// Between samples and levels: the residual of an 8x8 block, its quantisation with an even step, its reconstruction.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>

#include "common/base/types.h"

namespace orv::mpegenc {

// 65536 / (2 * qp), rounded up: a large value just below a multiple of the step reaches it.
inline constexpr auto Mp4EncQuantRecipTable = [] {
    std::array<u16, 32> reciprocals = {};
    for (s32 qp = 1; qp < 32; ++qp)
        reciprocals[qp] = static_cast<u16>(32768 / qp + 1);
    return reciprocals;
}();

constexpr s32 kAnyLevel = 2047;

// In H.263 and MPEG-4: what an inter coefficient loses before it is divided, and the least that leaves a level.
constexpr s32 InterDeadZone(s32 qp) {
    return qp / 2;
}
constexpr s32 SmallestCodedInter(s32 qp) {
    return 2 * qp + InterDeadZone(qp);
}

// The prediction of intra blocks in H.263 and MPEG-4, read with a stride of 0.
inline constexpr u8 kZeroRow[8] = {};

namespace {  // the including file may be compiled for another processor

constexpr s32 DivideRounded(s32 value, s32 divisor) {
    return (value > 0 ? value + divisor / 2 : value - divisor / 2) / divisor;
}

// No coefficient exceeds the root of the residual's energy, and no transform of ours errs by 2: up to this energy all
// coefficients stay below `smallestCoded`, and the transform can be spared.
constexpr s32 FaintEnergy(s32 smallestCoded) {
    return (smallestCoded - 2) * (smallestCoded - 2);
}

inline void Subtract8x8(s16* block, const u8* cur, ptrdiff_t curStride, const u8* pred, ptrdiff_t predStride) {
    for (s32 y = 0; y < 8; ++y, cur += curStride, pred += predStride)
        for (s32 x = 0; x < 8; ++x)
            block[8 * y + x] = static_cast<s16>(cur[x] - pred[x]);
}

inline void Reconstruct8x8(const s16* block, u8* rec, ptrdiff_t recStride, const u8* pred, ptrdiff_t predStride) {
    for (s32 y = 0; y < 8; ++y, rec += recStride, pred += predStride)
        for (s32 x = 0; x < 8; ++x)
            rec[x] = ClipU8(pred[x] + block[8 * y + x]);
}

// Takes the dead zone off the magnitudes from place `first` on and divides them by 2 * qp. Answers whether a level is
// left; dst may be src.
inline bool Quantise(s16* dst, const s16* src, s32 first, s32 qp, s32 deadZone, s32 largestLevel) {
    s32 any = 0;
    for (s32 i = first; i < 64; ++i) {
        const s32 level =
            std::min(std::max(std::abs(src[i]) - deadZone, 0) * Mp4EncQuantRecipTable[qp] >> 16, largestLevel);
        dst[i] = static_cast<s16>(src[i] < 0 ? -level : level);
        any |= level;
    }
    return any != 0;
}

}  // namespace
}  // namespace orv::mpegenc
