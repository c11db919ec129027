// The kinds of residual blocks in H.264 CABAC and their contexts.
#pragma once

#include "common/base/types.h"

namespace orv::h264::cabac_blocks {

enum BlockCategory : u8 { kLumaDC16x16, kLumaAC16x16, kLuma4x4, kChromaDC, kChromaAC, kLuma8x8 };

// First contexts by category.
inline constexpr u16 kCodedBlockFlag[5] = {85, 89, 93, 97, 101};
inline constexpr u16 kSignificant[2][6] = {{277, 292, 306, 321, 324, 436},
                                           {105, 120, 134, 149, 152, 402}};  // fields, frames
inline constexpr u16 kLast[2][6] = {{338, 353, 367, 382, 385, 451}, {166, 181, 195, 210, 213, 417}};
inline constexpr u16 kAbsLevel[6] = {227, 237, 247, 257, 266, 426};

// Scan position of the last coefficient; blocks without DC count from 0 too.
template <BlockCategory kCategory>
inline constexpr u32 kLastPosition = kCategory == kLuma8x8                                 ? 63
                                     : kCategory == kChromaDC                              ? 3
                                     : kCategory == kLumaAC16x16 || kCategory == kChromaAC ? 14
                                                                                           : 15;

}  // namespace orv::h264::cabac_blocks
