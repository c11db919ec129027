// The grid in which the 4x4 blocks of a macroblock find their neighbours' vectors or intra modes: five rows of eight.
//
//      .  .  .  D  B  B  B  B
//      C  .  .  A  0  1  4  5      C continues the row above; the place two rows below it stands for the blocks to
//      .  .  .  A  2  3  6  7      the right, which are not decoded yet
//      -  .  .  A  8  9 12 13
//      .  .  .  A 10 11 14 15
#pragma once

#include "common/base/types.h"

namespace orv::svacdec {

constexpr s32 kCacheRow = 8;
constexpr s32 kCacheSize = 5 * kCacheRow;
constexpr u8 kCachePosition[16] = {12, 13, 20, 21, 14, 15, 22, 23, 28, 29, 36, 37, 30, 31, 38, 39};
constexpr s32 kCacheTopLeft = 3, kCacheTop = 4, kCacheTopRight = 8, kCacheLeft = 11, kCacheRight = 24;

}  // namespace orv::svacdec
