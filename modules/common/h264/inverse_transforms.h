// The inverse transforms of H.264, added to a prediction in place. Blocks are stored column by column: horizontal
// frequency u and vertical frequency v at 4u + v or 8u + v.
//
// Every stage wraps to 16 bits, so that vector forms with 16-bit lanes give the same result for any input.
#pragma once

#include "common/base/types.h"

namespace orv::h264 {
namespace {

// Inverse transform of four values; element k of the result goes to out[k * step].
inline void InverseTransform4(s16 d0, s16 d1, s16 d2, s16 d3, s16* out, ptrdiff_t step) {
    const s16 e0 = static_cast<s16>(d0 + d2);
    const s16 e1 = static_cast<s16>(d0 - d2);
    const s16 e2 = static_cast<s16>((d1 >> 1) - d3);
    const s16 e3 = static_cast<s16>(d1 + (d3 >> 1));
    out[0] = static_cast<s16>(e0 + e3);
    out[step] = static_cast<s16>(e1 + e2);
    out[2 * step] = static_cast<s16>(e1 - e2);
    out[3 * step] = static_cast<s16>(e0 - e3);
}

inline void InverseTransform8(const s16* d, ptrdiff_t inStep, s16* out, ptrdiff_t outStep) {
    const auto in = [&](s32 k) -> s32 { return d[k * inStep]; };
    const s16 e0 = static_cast<s16>(in(0) + in(4));
    const s16 e1 = static_cast<s16>(in(5) - in(3) - in(7) - (in(7) >> 1));
    const s16 e2 = static_cast<s16>(in(0) - in(4));
    const s16 e3 = static_cast<s16>(in(1) + in(7) - in(3) - (in(3) >> 1));
    const s16 e4 = static_cast<s16>((in(2) >> 1) - in(6));
    const s16 e5 = static_cast<s16>(in(7) - in(1) + in(5) + (in(5) >> 1));
    const s16 e6 = static_cast<s16>(in(2) + (in(6) >> 1));
    const s16 e7 = static_cast<s16>(in(3) + in(5) + in(1) + (in(1) >> 1));

    const s16 g[8] = {static_cast<s16>(e0 + e6), static_cast<s16>(e1 + (e7 >> 2)),
                      static_cast<s16>(e2 + e4), static_cast<s16>(e3 + (e5 >> 2)),
                      static_cast<s16>(e2 - e4), static_cast<s16>((e3 >> 2) - e5),
                      static_cast<s16>(e0 - e6), static_cast<s16>(e7 - (e1 >> 2))};
    constexpr s32 kEven[4] = {0, 2, 4, 6};
    constexpr s32 kOdd[4] = {7, 5, 3, 1};
    for (s32 k = 0; k < 4; ++k) {
        out[k * outStep] = static_cast<s16>(g[kEven[k]] + g[kOdd[k]]);
        out[(7 - k) * outStep] = static_cast<s16>(g[kEven[k]] - g[kOdd[k]]);
    }
}

inline u8 AddResidual(u8 prediction, s16 sum) {
    return ClipU8(prediction + (static_cast<s16>(sum + 32) >> 6));
}

inline void AddInverse4x4(const s16* coeff, u8* dst, ptrdiff_t stride) {
    s16 rows[16], sums[16];
    for (s32 v = 0; v < 4; ++v)
        InverseTransform4(coeff[v], coeff[4 + v], coeff[8 + v], coeff[12 + v], rows + 4 * v, 1);
    for (s32 x = 0; x < 4; ++x)
        InverseTransform4(rows[x], rows[4 + x], rows[8 + x], rows[12 + x], sums + x, 4);
    for (s32 y = 0; y < 4; ++y, dst += stride)
        for (s32 x = 0; x < 4; ++x)
            dst[x] = AddResidual(dst[x], sums[4 * y + x]);
}

inline void AddInverse8x8(const s16* coeff, u8* dst, ptrdiff_t stride) {
    s16 rows[64], sums[64];
    for (s32 v = 0; v < 8; ++v)
        InverseTransform8(coeff + v, 8, rows + 8 * v, 1);
    for (s32 x = 0; x < 8; ++x)
        InverseTransform8(rows + x, 8, sums + x, 8);
    for (s32 y = 0; y < 8; ++y, dst += stride)
        for (s32 x = 0; x < 8; ++x)
            dst[x] = AddResidual(dst[x], sums[8 * y + x]);
}

}  // namespace
}  // namespace orv::h264
