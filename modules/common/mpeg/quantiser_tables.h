// Default quantiser matrices, in raster order, and the scales of MPEG-2 and MPEG-4.
#pragma once

#include <array>

#include "common/base/types.h"

namespace orv::mpeg {

using QuantMatrix = std::array<u16, 64>;

// clang-format off
inline constexpr QuantMatrix Mp4DecDefaultIntraMatrix = {
     8, 17, 18, 19, 21, 23, 25, 27,
    17, 18, 19, 21, 23, 25, 27, 28,
    20, 21, 22, 23, 24, 26, 28, 30,
    21, 22, 23, 24, 26, 28, 30, 32,
    22, 23, 24, 26, 28, 30, 32, 35,
    23, 24, 26, 28, 30, 32, 35, 38,
    25, 26, 28, 30, 32, 35, 38, 41,
    27, 28, 30, 32, 35, 38, 41, 45};

inline constexpr QuantMatrix Mp4DecDefaultInterMatrix = {
    16, 17, 18, 19, 20, 21, 22, 23,
    17, 18, 19, 20, 21, 22, 23, 24,
    18, 19, 20, 21, 22, 23, 24, 25,
    19, 20, 21, 22, 23, 24, 26, 27,
    20, 21, 22, 23, 25, 26, 27, 28,
    21, 22, 23, 24, 26, 27, 28, 30,
    22, 23, 24, 26, 27, 28, 30, 31,
    23, 24, 25, 27, 28, 30, 31, 33};

inline constexpr QuantMatrix kMpeg2IntraMatrix = {
     8, 16, 19, 22, 26, 27, 29, 34,
    16, 16, 22, 24, 27, 29, 34, 37,
    19, 22, 26, 27, 29, 34, 34, 38,
    22, 22, 26, 27, 29, 34, 37, 40,
    22, 26, 27, 29, 32, 35, 40, 48,
    26, 27, 29, 32, 35, 40, 48, 58,
    26, 27, 29, 34, 38, 46, 56, 69,
    27, 29, 35, 38, 46, 56, 69, 83};

// quantiser_scale by its code when q_scale_type is 1.
inline constexpr u8 kMpeg2NonLinearScale[32] = {
      0,   1,   2,   3,   4,   5,   6,   7,   8,  10,  12,  14,  16,  18,  20,  22,
     24,  28,  32,  36,  40,  44,  48,  52,  56,  64,  72,  80,  88,  96, 104, 112};
// clang-format on

inline constexpr QuantMatrix kMpeg2InterMatrix = [] {
    QuantMatrix flat = {};
    flat.fill(16);
    return flat;
}();

// The step of an intra DC in MPEG-4 at a quantiser of 1 to 31.
constexpr s32 LumaDcScaler(s32 qp) {
    return qp <= 4 ? 8 : qp <= 8 ? 2 * qp : qp <= 24 ? qp + 8 : 2 * qp - 16;
}
constexpr s32 ChromaDcScaler(s32 qp) {
    return qp <= 4 ? 8 : qp <= 24 ? (qp + 13) / 2 : qp - 6;
}

}  // namespace orv::mpeg
