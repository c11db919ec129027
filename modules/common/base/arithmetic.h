// Small arithmetic that several codecs need.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

template <class T>
constexpr T MedianOfThree(T a, T b, T c) {
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

constexpr s16 ClipS16(s32 value) {
    return static_cast<s16>(Clip3<s32>(INT16_MIN, INT16_MAX, value));
}

}  // namespace orv
