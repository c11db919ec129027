// The two methods of inverse quantisation: that of H.263, and that with matrices of MPEG-2 and MPEG-4.
// Blocks are in raster order; dst may be src.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg {
namespace {  // the including file may be compiled for another processor

constexpr s16 SaturateCoefficient(s32 value) {
    return static_cast<s16>(Clip3(-2048, 2047, value));
}

// What the H.263 method adds to the product 2 * qp * |level|: the quantiser, made odd.
constexpr s32 H263Offset(s32 qp) {
    return (qp - 1) | 1;
}

inline void Mp4DecH263DequantInter_c(s16* dst, const s16* src, s32 qp) {
    for (s32 i = 0; i < 64; ++i) {
        const s32 sign = (src[i] > 0) - (src[i] < 0);
        dst[i] = SaturateCoefficient(2 * qp * src[i] + sign * H263Offset(qp));
    }
}

inline void Mp4DecH263DequantIntra_c(s16* dst, const s16* src, s32 qp, s32 dcScaler) {
    const s16 dc = SaturateCoefficient(src[0] * dcScaler);
    Mp4DecH263DequantInter_c(dst, src, qp);
    dst[0] = dc;
}

// Makes the sum of a block odd, which keeps different inverse transforms from drifting apart.
inline void ControlMismatch(s16* block) {
    s32 parity = 1;
    for (s32 i = 0; i < 64; ++i)
        parity ^= block[i];
    block[63] = static_cast<s16>(block[63] ^ (parity & 1));
}

// The scale is MPEG-2's quantiser_scale, at most 112; MPEG-4 passes twice its quantiser. Weights are at most 255, inter
// levels -2048 to 2047. Both include mismatch control.
inline void Mp4DecIQuantIntra8x8_c(s16* dst, const s16* src, const u16* matrix, s32 scale, s32 dcScaler) {
    dst[0] = SaturateCoefficient(src[0] * dcScaler);
    for (s32 i = 1; i < 64; ++i)
        dst[i] = SaturateCoefficient(src[i] * matrix[i] * scale / 16);
    ControlMismatch(dst);
}

inline void Mp4DecIQuantNonIntra8x8_c(s16* dst, const s16* src, const u16* matrix, s32 scale) {
    for (s32 i = 0; i < 64; ++i) {
        const s32 sign = (src[i] > 0) - (src[i] < 0);
        dst[i] = SaturateCoefficient((2 * src[i] + sign) * matrix[i] * scale / 32);
    }
    ControlMismatch(dst);
}

}  // namespace
}  // namespace orv::mpeg
