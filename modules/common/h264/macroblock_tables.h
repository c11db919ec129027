// Small tables of H.264 macroblocks.
#pragma once

#include "common/base/types.h"
#include "common/scans/zigzag.h"

namespace orv::h264 {

// Raster position of each scan position.
using orv::kZigzag8x8;
// Raster position is 4 * row + column, so entry 2, which is 4, puts the third coefficient at the
// start of row 1.
inline constexpr u8 kZigzag4x4[16] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
// Runs down the columns sooner than the zigzag: entry 3 is already 8, the start of row 2, where
// the zigzag has 8 only at entry 4.. Indexed the same way, so the two can be exchanged.
inline constexpr u8 kFieldScan4x4[16] = {0, 4, 1, 8, 12, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};
// Raster positions here count rows of 8: entry 5 is 24, the start of row 3.
inline constexpr u8 kFieldScan8x8[64] = {0,  8,  16, 1,  9,  24, 32, 17, 2,  25, 40, 48, 56, 33, 10, 3,
                                         18, 41, 49, 57, 26, 11, 4,  19, 34, 42, 50, 58, 27, 12, 5,  20,
                                         35, 43, 51, 59, 28, 13, 6,  21, 36, 44, 52, 60, 29, 14, 22, 37,
                                         45, 53, 61, 30, 7,  15, 38, 46, 54, 62, 23, 31, 39, 47, 55, 63};

// coded_block_pattern of a code number.
inline constexpr u8 kIntraCodedBlockPattern[48] = {47, 31, 15, 0,  23, 27, 29, 30, 7,  11, 13, 14, 39, 43, 45, 46,
                                                   16, 3,  5,  10, 12, 19, 21, 26, 28, 35, 37, 42, 44, 1,  2,  4,
                                                   8,  17, 18, 20, 24, 6,  9,  22, 25, 32, 33, 34, 36, 40, 38, 41};
// The low four bits mark luma quarters with coefficients and the bits above hold the chroma kind
// 0..2, so 47 = 2 * 16 + 15 means everything. Code number 0 gives 0 here but 47 for intra. Both
// tables need a code number below 48.
inline constexpr u8 kInterCodedBlockPattern[48] = {0,  16, 1,  2,  4,  8,  32, 3,  5,  10, 12, 15, 47, 7,  11, 13,
                                                   14, 6,  9,  31, 35, 37, 42, 44, 33, 34, 36, 40, 39, 43, 45, 46,
                                                   17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41};

// Chroma quantiser of qPI, which is the luma quantiser plus the chroma offset, clipped to 0..51.
inline constexpr u8 kChromaQp[52] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17,
                                     18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 29, 30, 31, 32, 32, 33,
                                     34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};

}  // namespace orv::h264
