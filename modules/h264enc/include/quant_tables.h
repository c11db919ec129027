// What the quantisers and dequantisers need, ready for every QP. The scaling lists are flat, so luma and chroma share
// their tables.
#pragma once

#include "common/base/types.h"

namespace orv::h264enc {

constexpr s32 kMaxQp = 51;

// By position in a block of 16 or 64 coefficients, column by column.
template <s32 kCount>
struct alignas(16) Quantiser {
    s16 scale[kCount];     // |level| = (|coefficient| * scale + rounding) >> shift
    s16 deadZone[kCount];  // the largest magnitude that becomes 0
    s16 step[kCount];      // 4x4: coefficient = level * step; 8x8: four times the coefficient
    s32 rounding;
    s32 shift;
    s32 dcRounding;  // of the transformed DC blocks, whose shift is one more
};
using Quantiser4x4 = Quantiser<16>;
using Quantiser8x8 = Quantiser<64>;

// By QP, for inter [0] and intra [1] macroblocks.
struct H264EncQuantTables {
    Quantiser4x4 blocks4x4[kMaxQp + 1][2];
    Quantiser4x4 acOnly[kMaxQp + 1][2];  // makes the DC coefficient 0, for blocks that code it apart
    Quantiser8x8 blocks8x8[kMaxQp + 1][2];
};
extern const H264EncQuantTables kQuantTables;

// The largest level that the escape of CAVLC holds whatever came before it; only DC blocks can exceed it.
constexpr s32 kMaxDcLevel = 2063;

}  // namespace orv::h264enc
