// Sums and differences of four 16-bit values that stop at the ends of their range: a transform's butterflies.
#pragma once

#include <array>

#include "common/base/arithmetic.h"
#include "common/base/types.h"

namespace orv::mpeg {

using Lanes = std::array<s16, 4>;

constexpr Lanes Mp4DecAddSat16x4_c(const Lanes& a, const Lanes& b) {
    Lanes sums = {};
    for (size_t k = 0; k < sums.size(); ++k)
        sums[k] = ClipS16(a[k] + b[k]);
    return sums;
}

constexpr Lanes Mp4DecSubSat16x4_c(const Lanes& a, const Lanes& b) {
    Lanes differences = {};
    for (size_t k = 0; k < differences.size(); ++k)
        differences[k] = ClipS16(a[k] - b[k]);
    return differences;
}

}  // namespace orv::mpeg
