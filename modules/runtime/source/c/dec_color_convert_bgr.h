// Only tests reach this file.
// From planar 4:2:0 to blue, green and red, at the precision that the including file chooses.
#pragma once

#include "runtime/include/dec_color_convert.h"

namespace orv {
namespace {

// Factors of the colour differences, as multiples of 1 << shift.
struct BgrFactors {
    s32 luma, blueU, greenU, greenV, redV, shift;
};

// What fits into words of 16 bits.
constexpr BgrFactors kCoarseBgrFactors = {74, 129, 25, 52, 102, 6};

// A fourth byte of a pixel is 0.
template <BgrFactors kFactors, s32 kPixelBytes = 3>
void ConvertToBgr(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    constexpr BgrFactors f = kFactors;
    for (s32 row = 0; row < picture.height; ++row) {
        const u8 *y = picture.y + row * picture.lumaStride, *u = picture.u + row / 2 * picture.chromaStride;
        const u8* v = picture.v + row / 2 * picture.chromaStride;
        u8* out = packed + row * packedStride;
        for (s32 x = 0; x < picture.width; ++x, out += kPixelBytes) {
            const s32 light = f.luma * (y[x] - 16), cb = u[x / 2] - 128, cr = v[x / 2] - 128;
            out[0] = ClipU8((light + f.blueU * cb) >> f.shift);
            out[1] = ClipU8((light - f.greenU * cb - f.greenV * cr) >> f.shift);
            out[2] = ClipU8((light + f.redV * cr) >> f.shift);
            if constexpr (kPixelBytes == 4) out[3] = 0;
        }
    }
}

}  // namespace
}  // namespace orv
