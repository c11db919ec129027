// What the encoders' rate controls owe: bits that were spent above the target, and are saved later.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

// Eight seconds' worth, which take some ten to pay back: noise that the coarsest quantiser cannot hold must not starve
// the pictures that follow it for longer.
constexpr s64 LargestDebt(s64 bitRate) {
    return std::min<s64>(8 * bitRate, INT32_MAX);
}

// A lower rate takes over the seconds, not the bits, which would take many times as long to pay back.
constexpr s64 DebtAfterChange(s64 debt, s64 oldBitRate, s64 bitRate) {
    return bitRate < oldBitRate ? debt * bitRate / oldBitRate : debt;
}

}  // namespace orv
