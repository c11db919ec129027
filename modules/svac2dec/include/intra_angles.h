// The directions of the angular intra modes, and the constants of the plane mode.
#pragma once

#include <bit>

#include "svac2dec/include/block_types.h"

namespace orv::svac2dec {

// A displacement of multiplier / 2^shift samples for each row or column.
struct IntraSlope {
    s16 s16Multiplier;
    u16 u16Shift;

    // Where the direction has got after some steps: whole samples, and the thirty-seconds left over
    constexpr s32 Whole(s32 steps) const { return steps * s16Multiplier >> u16Shift; }
    constexpr s32 Fraction(s32 steps) const { return (steps * s16Multiplier * 32 >> u16Shift) & 31; }
};

// Modes below the vertical one come from above-right and use Dx; those beyond the horizontal one come from below-left
// and use Dy; those between come from above-left and use both.
inline constexpr IntraSlope SVAC2DecIntraAngleDx[kIntraModes] = {
    {0, 0},   {0, 0},   {0, 0},  {11, 2},  {2, 0},   {11, 3},  {1, 0},   {13, 4}, {5, 3},   {7, 4},
    {5, 4},   {3, 4},   {3, 5},  {0, 0},   {3, 5},   {3, 4},   {5, 4},   {7, 4},  {5, 3},   {13, 4},
    {1, 0},   {315, 8}, {13, 3}, {9, 2},   {205, 6}, {171, 5}, {171, 4}, {0, 0},  {171, 4}, {171, 5},
    {205, 6}, {9, 2},   {13, 3}, {315, 8}, {1, 0},   {93, 7},  {1, 1}};
inline constexpr IntraSlope SVAC2DecIntraAngleDy[kIntraModes] = {
    {0, 0},   {0, 0},   {0, 0},   {93, 8}, {1, 1},   {93, 7},  {1, 0},   {79, 6}, {13, 3}, {9, 2},
    {205, 6}, {171, 5}, {171, 4}, {0, 0},  {171, 4}, {171, 5}, {205, 6}, {9, 2},  {13, 3}, {315, 8},
    {1, 0},   {13, 4},  {5, 3},   {7, 4},  {5, 4},   {3, 4},   {3, 5},   {0, 0},  {3, 5},  {3, 4},
    {5, 4},   {7, 4},   {5, 3},   {13, 4}, {1, 0},   {11, 3},  {2, 0}};

// By size index: what turns the weighted differences along an edge into a gradient
inline constexpr s32 SVAC2DecIntraPlaneMult[5] = {13, 17, 5, 11, 23};
inline constexpr s32 SVAC2DecIntraPlaneShift[5] = {7, 10, 11, 15, 19};

// In thirty-seconds: the first sample with its rounding, and the change from column to column and from row to row
struct IntraPlane {
    s32 base, across, down;
};

[[gnu::always_inline]] inline IntraPlane FitIntraPlane(s32 side, const u8* above, const u8* left) {
    const s32 half = side / 2, size = std::countr_zero(static_cast<u32>(side)) - 2;
    const auto gradient = [=](const u8* edge) {
        s32 sum = half * (edge[side - 1] - above[-1]);
        for (s32 k = 1; k < half; ++k)
            sum += k * (edge[half - 1 + k] - edge[half - 1 - k]);
        const s32 shift = SVAC2DecIntraPlaneShift[size];
        return (32 * SVAC2DecIntraPlaneMult[size] * sum + (1 << (shift - 1))) >> shift;
    };
    const s32 across = gradient(above), down = gradient(left);
    return {16 * (above[side - 1] + left[side - 1] + 1) - (half - 1) * (across + down), across, down};
}

}  // namespace orv::svac2dec
