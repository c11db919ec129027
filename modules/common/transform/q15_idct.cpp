#include "common/transform/q15_idct.h"

#include "common/base/arithmetic.h"

namespace orv {
namespace {

// What to add before a shift so that it rounds ties to the even number.
u32 Rounder(u32 value, s32 shift) {
    return (1u << (shift - 1)) - 1 + (value >> shift & 1);
}

// Sums wrap around in 32 bits, which only damaged blocks reach.
s16 RoundedDot(const s16* x, s32 step, const s16 (&factors)[4], s32 shift) {
    u32 sum = 0;
    for (s32 i = 0; i < 4; ++i)
        sum += static_cast<u32>(x[i * step] * factors[i]);
    return ClipS16(static_cast<s32>(sum + Rounder(sum, shift)) >> shift);
}

void Transform(s16* line, s32 step, s32 shift) {
    s16 even[4], odd[4];
    for (s32 k = 0; k < 4; ++k) {
        even[k] = RoundedDot(line, 2 * step, kQ15Even[k], shift);
        odd[k] = RoundedDot(line + step, 2 * step, kQ15Odd[k], shift);
    }
    for (s32 k = 0; k < 4; ++k) {
        line[k * step] = ClipS16(even[k] + odd[k]);
        line[(7 - k) * step] = ClipS16(even[k] - odd[k]);
    }
}

}  // namespace

void InverseDctQ15_c(s16* block) {
    for (s32 row = 0; row < 8; ++row)
        Transform(block + 8 * row, 1, kQ15RowShift);
    for (s32 column = 0; column < 8; ++column)
        Transform(block + column, 8, kQ15ColumnShift);
    for (s32 i = 0; i < 64; ++i) {
        const s32 rounder = static_cast<s32>(Rounder(static_cast<u32>(block[i]), kQ15SampleShift));
        block[i] = static_cast<s16>(ClipS16(block[i] + rounder) >> kQ15SampleShift);
    }
}

}  // namespace orv
