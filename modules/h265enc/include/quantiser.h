// The scaling of the forward transforms, and the quantiser that goes with it.
#pragma once

#include <bit>

#include "common/base/types.h"

namespace orv::h265enc {

constexpr s32 FirstPassShift(u32 size) {
    return std::countr_zero(size) - 1;
}
constexpr s32 SecondPassShift(u32 size) {
    return std::countr_zero(size) + 6;
}

struct H265EncQuantiser {
    s32 qp;
    bool intraSlice;
    s32 threshold;  // levels up to it become 0
};

// level = (|coefficient| * scale + offset) >> shift; the shift is at least 16.
struct QuantiserStep {
    static constexpr s32 kScales[6] = {26214, 23302, 20560, 18396, 16384, 14564};
    static constexpr s32 kIntraRounding = 171, kInterRounding = 85;  // in 512ths of a step

    s32 scale, shift, offset;

    [[gnu::always_inline]] QuantiserStep(const H265EncQuantiser& quantiser, s32 log2Size)
        : scale(kScales[quantiser.qp % 6]),
          shift(21 + quantiser.qp / 6 - log2Size),
          offset((quantiser.intraSlice ? kIntraRounding : kInterRounding) << (shift - 9)) {}
};

}  // namespace orv::h265enc
