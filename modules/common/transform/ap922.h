// The 8x8 transforms of Intel's application note AP-922: columns in 16-bit saturating arithmetic, rows in 32 bits.
// The plain forms define the results; ap922_sse2.h has forms that leave the block in registers.
#pragma once

#include "common/base/types.h"

namespace orv {

// In place, coefficients and samples in raster order. A DC of 8 stands for a flat block of 1.
void ForwardDctAp922_c(s16* block);
void InverseDctAp922_c(s16* block);
void ForwardDctAp922_sse2(s16* block);
void InverseDctAp922_sse2(s16* block);

// cos(k * pi / 16) * sqrt(2) in 14 bits for k = 1 to 7, times the scale that the column pass leaves in the row.
struct Ap922Factors {
    s16 c1, c2, c3, c4, c5, c6, c7;
};
inline constexpr Ap922Factors kAp922Row04 = {22725, 21407, 19266, 16384, 12873, 8867, 4520};
inline constexpr Ap922Factors kAp922Row17 = {31521, 29692, 26722, 22725, 17855, 12299, 6270};
inline constexpr Ap922Factors kAp922Row26 = {29692, 27969, 25172, 21407, 16819, 11585, 5906};
inline constexpr Ap922Factors kAp922Row35 = {26722, 25172, 22654, 19266, 15137, 10426, 5315};
inline constexpr Ap922Factors kAp922Factors[8] = {kAp922Row04, kAp922Row17, kAp922Row26, kAp922Row35,
                                                  kAp922Row04, kAp922Row35, kAp922Row26, kAp922Row17};

// Factors of the column pass in 16 bits.
inline constexpr s16 kAp922Tan1 = 13036;        // tan(pi / 16)
inline constexpr s16 kAp922Tan2 = 27146;        // tan(2 * pi / 16)
inline constexpr s16 kAp922Tan3Less1 = -21746;  // tan(3 * pi / 16) - 1
inline constexpr s16 kAp922Cos4 = 23170;        // cos(4 * pi / 16) / 2

inline constexpr s32 kAp922InverseRounders[8] = {65536, 3597, 2260, 1203, 0, 120, 512, 512};
inline constexpr s32 kAp922InverseShift = 11;

// The first index is the row, the second the coefficient's position in it.
alignas(16) inline constexpr s16 kAp922ForwardRounders[8][8] = {
    {6, 8, 8, 8, 6, 8, 8, 8}, {10, 8, 8, 8, 8, 8, 8, 8}, {8, 8, 8, 8, 8, 8, 8, 8}, {8, 8, 8, 8, 8, 8, 8, 8},
    {6, 8, 8, 8, 6, 8, 8, 8}, {8, 8, 8, 8, 8, 8, 8, 8},  {8, 8, 8, 8, 8, 8, 8, 8}, {8, 8, 8, 8, 8, 8, 8, 8}};

}  // namespace orv
