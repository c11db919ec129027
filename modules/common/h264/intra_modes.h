// The modes of H.264's intra predictors. Each set begins with the modes of the bitstream, under their numbers, and goes
// on with what these become where neighbours are missing.
#pragma once

#include "common/base/types.h"

namespace orv::h264 {

// Luma blocks of 4x4 and 8x8.
namespace intra_block {
enum IntraMode : u8 {
    kVertical,
    kHorizontal,
    kDc,
    kDownLeft,
    kDownRight,
    kVerticalRight,
    kHorizontalDown,
    kVerticalLeft,
    kHorizontalUp,
    kDcLeft,  // of the left samples alone
    kDcTop,
    kDc128,
    kDownLeftNoTopRight,
    kVerticalLeftNoTopRight,
};
}

namespace intra_16x16 {
enum : int { kVertical, kHorizontal, kDc, kPlane, kDcLeft, kDcTop, kDc128 };
}

namespace intra_chroma {
enum : int { kDc, kHorizontal, kVertical, kPlane, kDcLeft, kDcTop, kDc128 };
}

}  // namespace orv::h264
