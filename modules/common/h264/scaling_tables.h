// Scaling lists and quantiser steps of H.264.
#pragma once

#include "common/base/types.h"

namespace orv::h264 {

// In scan order
inline constexpr u8 kDefaultScaling4x4[2][16] = {
    {6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},    // intra
    {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34}};  // inter
inline constexpr u8 kDefaultScaling8x8[2][64] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35}};

// normAdjust by qP % 6; columns: both coordinates even, both odd, one of each.
inline constexpr u8 kNormAdjust4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                            {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};

// Columns: both coordinates multiples of 4, both odd, both odd multiples of 2, a multiple of 4 with an odd one, a
// multiple of 4 with an odd multiple of 2, an odd one with an odd multiple of 2.
inline constexpr u8 kNormAdjust8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                            {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                            {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};

// The column of a coefficient in those tables.
constexpr s32 PositionClass4x4(s32 x, s32 y) {
    return (x | y) & 1 ? (x & y & 1 ? 1 : 2) : 0;
}

constexpr s32 PositionClass8x8(s32 x, s32 y) {
    constexpr u8 kColumn[4][4] = {{0, 3, 4, 3}, {3, 1, 5, 1}, {4, 5, 2, 5}, {3, 1, 5, 1}};
    return kColumn[x & 3][y & 3];
}

constexpr s32 NormAdjust4x4(s32 qpMod6, s32 x, s32 y) {
    return kNormAdjust4x4[qpMod6][PositionClass4x4(x, y)];
}

constexpr s32 NormAdjust8x8(s32 qpMod6, s32 x, s32 y) {
    return kNormAdjust8x8[qpMod6][PositionClass8x8(x, y)];
}

}  // namespace orv::h264
