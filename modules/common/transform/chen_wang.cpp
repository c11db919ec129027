/*
 * Computes an inverse DCT in place, rows first and then columns, with one template for both
 * passes. The row pass multiplies a lone DC by 8 to keep precision, and the column pass divides by
 * 64, so the two cannot be swapped. A DC of 8 becomes 64 along row 0 and then 1 in each sample.
 */
#include "common/transform/chen_wang.h"

namespace orv {
namespace {

// 2048 * sqrt(2) * cos(k * pi / 16)
constexpr s32 kW1 = 2841, kW2 = 2676, kW3 = 2408, kW5 = 1609, kW6 = 1108, kW7 = 565;

// Divides by sqrt(2). The product of a damaged block needs more than 32 bits.
s32 Rotate(s32 value) {
    // 181 / 256 is about 0.707, and the 128 rounds to nearest.
    return static_cast<s32>((s64{181} * value + 128) >> 8);
}

// One row or column. Columns drop three bits of each product, to make room.
template <bool kColumn>
void Transform(s16* line) {
    constexpr s32 kStep = kColumn ? 8 : 1;
    const auto x = [line](s32 i) -> s32 { return line[i * kStep]; };
    const auto product = [](s32 sum) { return kColumn ? (sum + 4) >> 3 : sum; };
    // The added constants are half of what the final shifts by 14 and 8 divide by. Columns scale
    // by 256 = 2048 / 8 to match the three bits that product drops.
    const auto whole = [](s32 sum) { return kColumn ? sum * 256 + 8192 : sum * 2048 + 128; };

    const s32 sum04 = whole(x(0) + x(4)), difference04 = whole(x(0) - x(4));
    const s32 sum26 = product(kW2 * x(2) + kW6 * x(6)), difference26 = product(kW6 * x(2) - kW2 * x(6));
    const s32 sum17 = product(kW1 * x(1) + kW7 * x(7)), difference17 = product(kW7 * x(1) - kW1 * x(7));
    const s32 sum35 = product(kW3 * x(3) + kW5 * x(5)), difference35 = product(kW3 * x(5) - kW5 * x(3));

    const s32 p = sum17 - sum35, q = difference17 - difference35;
    const s32 even[4] = {sum04 + sum26, difference04 + difference26, difference04 - difference26, sum04 - sum26};
    const s32 odd[4] = {sum17 + sum35, Rotate(p + q), Rotate(p - q), difference17 + difference35};
    const auto result = [](s32 sum) { return static_cast<s16>(kColumn ? Clip3(-256, 255, sum >> 14) : sum >> 8); };
    for (s32 k = 0; k < 4; ++k) {
        line[k * kStep] = result(even[k] + odd[k]);
        line[(7 - k) * kStep] = result(even[k] - odd[k]);
    }
}

}  // namespace

void IDCT8x8_c(s16* block) {
    for (s32 row = 0; row < 8; ++row)
        Transform<false>(block + 8 * row);
    for (s32 column = 0; column < 8; ++column)
        Transform<true>(block + column);
}

}  // namespace orv
