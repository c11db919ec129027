/*
 * Computes a forward DCT on a 32-bit copy of the block, rows first and then columns, through one
 * shared template. The row pass leaves its results 4 times larger for precision, and the column
 * pass takes that out again. The last loop then divides by 8 and writes the block back. For a flat
 * block of 1 the DC goes from 32 to 64 to 8.
 */
#include "common/transform/forward_dct.h"

namespace orv {
namespace {

constexpr s32 kFactorBits = 13;
constexpr s32 kExtraBits = 2;  // of precision between the passes

constexpr s32 Descale(s32 value, s32 bits) {
    // Rounds to nearest, ties upwards: with 3 bits, 4 gives 1 and -4 gives 0. The number of bits
    // must be at least 1.
    return (value + (1 << (bits - 1))) >> bits;
}

// One pass over eight values, step apart. Factors are those of the method times 2^13; shift takes them out again.
template <class Plain>
void Dct8(s32* x, s32 step, s32 shift, Plain scalePlain) {
    const auto at = [&](s32 k) -> s32& { return x[k * step]; };
    const s32 t0 = at(0) + at(7), t7 = at(0) - at(7), t1 = at(1) + at(6), t6 = at(1) - at(6);
    const s32 t2 = at(2) + at(5), t5 = at(2) - at(5), t3 = at(3) + at(4), t4 = at(3) - at(4);
    const s32 t10 = t0 + t3, t13 = t0 - t3, t11 = t1 + t2, t12 = t1 - t2;
    at(0) = scalePlain(t10 + t11);
    at(4) = scalePlain(t10 - t11);
    // Shared by both outputs to save a multiplication: at(2) gets t13 times 4433 + 6270 = 10703
    // and t12 times 4433.
    const s32 z = (t12 + t13) * 4433;
    at(2) = Descale(z + t13 * 6270, shift);
    at(6) = Descale(z - t12 * 15137, shift);

    const s32 z5 = (t4 + t5 + t6 + t7) * 9633;
    const s32 z1 = -(t4 + t7) * 7373, z2 = -(t5 + t6) * 20995;
    const s32 z3 = z5 - (t4 + t6) * 16069, z4 = z5 - (t5 + t7) * 3196;
    at(7) = Descale(t4 * 2446 + z1 + z3, shift);
    at(5) = Descale(t5 * 16819 + z2 + z4, shift);
    at(3) = Descale(t6 * 25172 + z2 + z3, shift);
    at(1) = Descale(t7 * 12299 + z1 + z4, shift);
}

}  // namespace

void DCT8x8_c(s16* block) {
    s32 work[64];
    for (s32 i = 0; i < 64; ++i)
        work[i] = block[i];
    // A shift of 11 leaves two of the 13 factor bits in the products, so the plain sums are
    // multiplied by 4 to match.
    for (s32 row = 0; row < 8; ++row)
        Dct8(work + 8 * row, 1, kFactorBits - kExtraBits, [](s32 sum) { return sum * (1 << kExtraBits); });
    for (s32 column = 0; column < 8; ++column)
        Dct8(work + column, 8, kFactorBits + kExtraBits, [](s32 sum) { return Descale(sum, kExtraBits); });
    for (s32 i = 0; i < 64; ++i)
        block[i] = static_cast<s16>(Descale(work[i], 3));
}

}  // namespace orv
