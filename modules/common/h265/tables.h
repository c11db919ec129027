// The numbers of H.265 that quantisation, prediction and deblocking look up.
#pragma once

#include "common/base/types.h"

namespace orv::h265 {

// The chroma QP of 4:2:0, by the luma QP with its offsets.
inline constexpr u8 kChromaQp[58] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19,
                                     20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 29, 30, 31, 32, 33, 33, 34, 34, 35, 35,
                                     36, 36, 37, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51};

// By QP % 6.
inline constexpr u8 kLevelScale[6] = {40, 45, 51, 57, 64, 72};

// The thresholds of the deblocking filter, by QP with their offsets.
inline constexpr u8 kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  7,
                                 8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 22, 24, 26, 28, 30, 32,
                                 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
inline constexpr u8 kTc[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                               1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                               4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

// By intra mode: the shift from row to row in 32nds of a sample, and 8,192 divided by it where it is negative.
inline constexpr s8 kIntraAngle[35] = {0,   0,   32,  26,  21,  17, 13, 9,  5, 2, 0, -2, -5, -9, -13, -17, -21, -26,
                                       -32, -26, -21, -17, -13, -9, -5, -2, 0, 2, 5, 9,  13, 17, 21,  26,  32};
inline constexpr s16 kInverseAngle[35] = {0,     0,     0,    0,    0,    0,    0,    0,    0,    0,    0,    -4096,
                                          -1638, -910,  -630, -482, -390, -315, -256, -315, -390, -482, -630, -910,
                                          -1638, -4096, 0,    0,    0,    0,    0,    0,    0,    0,    0};

// By quarter and eighth samples; the taps start 3 samples and 1 sample before the position.
inline constexpr s8 kLumaFilter[4][8] = {{0, 0, 0, 64, 0, 0, 0, 0},
                                         {-1, 4, -10, 58, 17, -5, 1, 0},
                                         {-1, 4, -11, 40, 40, -11, 4, -1},
                                         {0, 1, -5, 17, 58, -10, 4, -1}};
inline constexpr s8 kChromaFilter[8][4] = {{0, 64, 0, 0},    {-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4},
                                           {-4, 36, 36, -4}, {-4, 28, 46, -6}, {-2, 16, 54, -4}, {-2, 10, 58, -2}};

}  // namespace orv::h265
