// Only tests reach this file.
// The inverse Walsh-Hadamard transform of lossless 4x4 blocks.
#include <array>

#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

using Line = std::array<s16, 4>;
constexpr s32 kUnitShift = 2;  // the smallest quantiser step is 4

// Takes the coefficients in their stored order. A lone 4 becomes 2 2 2 2, and a lone 5 becomes 3 2
// 2 2: the odd unit stays in the first output.
Line Lift(s32 a, s32 c, s32 d, s32 b) {
    a += c;
    d -= b;
    const s32 half = (a - d) >> 1;
    b = half - b;
    c = half - c;
    return {static_cast<s16>(a - b), static_cast<s16>(b), static_cast<s16>(c), static_cast<s16>(d + c)};
}

void AddColumn(const Line& residual, u8* dst, ptrdiff_t stride) {
    for (s32 y = 0; y < 4; ++y)
        dst[y * stride] = ClipU8(dst[y * stride] + residual[y]);
}

// The four rows must be finished first, since each column takes one value from every row.
void SVAC2DecIWht4x416Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    Line rows[4];
    for (Line& row : rows) {
        row = Lift(coefs[0] >> kUnitShift, coefs[1] >> kUnitShift, coefs[2] >> kUnitShift, coefs[3] >> kUnitShift);
        coefs += 4;
    }
    for (s32 x = 0; x < 4; ++x)
        AddColumn(Lift(rows[0][x], rows[1][x], rows[2][x], rows[3][x]), dst + x, stride);
}

// The short form for a lone first coefficient: 16 is scaled to 4, the row becomes 2 2 2 2, and
// each column then adds 1 to its samples.
void SVAC2DecIWht4x41Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    const Line row = Lift(coefs[0] >> kUnitShift, 0, 0, 0);
    for (s32 x = 0; x < 4; ++x)
        AddColumn(Lift(row[x], 0, 0, 0), dst + x, stride);
}

}  // namespace

// With `eob` of 1 or less, coefficients after the first are ignored, so they have to be zero.
void SVAC2DecIWht4x4Add(const s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    (eob <= 1 ? SVAC2DecIWht4x41Add_c : SVAC2DecIWht4x416Add_c)(coefs, dst, stride);
}

}  // namespace orv::svac2dec
