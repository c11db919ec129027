// The 8x8 inverse DCT of the MPEG-2 modules: cosines in 15 bits, and every rounding takes ties to the even number.
// The plain form defines the result; q15_idct_sse2.h has a form that leaves the block in registers.
#pragma once

#include "common/base/types.h"

namespace orv {

// In place, in raster order, for coefficients from -2048 to 2047. A DC of 8 stands for a flat block of 1.
void InverseDctQ15_c(s16* block);

// 32768 * cos(k * pi / 16)
inline constexpr s16 kQ15Cos1 = 32138, kQ15Cos2 = 30274, kQ15Cos3 = 27246, kQ15Cos4 = 23170, kQ15Cos5 = 18205,
                     kQ15Cos6 = 12540, kQ15Cos7 = 6393;

// What inputs 0, 2, 4, 6 and 1, 3, 5, 7 give to each of the first four outputs; the others mirror them.
inline constexpr s16 kQ15Even[4][4] = {{kQ15Cos4, kQ15Cos2, kQ15Cos4, kQ15Cos6},
                                       {kQ15Cos4, kQ15Cos6, -kQ15Cos4, -kQ15Cos2},
                                       {kQ15Cos4, -kQ15Cos6, -kQ15Cos4, kQ15Cos2},
                                       {kQ15Cos4, -kQ15Cos2, kQ15Cos4, -kQ15Cos6}};
inline constexpr s16 kQ15Odd[4][4] = {{kQ15Cos1, kQ15Cos3, kQ15Cos5, kQ15Cos7},
                                      {kQ15Cos3, -kQ15Cos7, -kQ15Cos1, -kQ15Cos5},
                                      {kQ15Cos5, -kQ15Cos1, kQ15Cos7, kQ15Cos3},
                                      {kQ15Cos7, -kQ15Cos5, kQ15Cos3, -kQ15Cos1}};

// The bits dropped from the sums of a row, from those of a column, and from the samples at the end.
inline constexpr s32 kQ15RowShift = 11, kQ15ColumnShift = 15, kQ15SampleShift = 6;

}  // namespace orv
