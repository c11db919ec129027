// What the encoders' rate controls owe: bits that were spent above the target, and are saved later.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

// A minute's worth: a night of noise that the coarsest quantiser cannot hold must not starve the pictures of the
// morning.
constexpr s64 LargestDebt(s64 bitRate) {
    return std::min<s64>(60 * bitRate, INT32_MAX);
}

}  // namespace orv
