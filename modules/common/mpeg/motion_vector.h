// Motion vectors: their median, their range, and the reading of a difference in H.263, MPEG-2 and MPEG-4.
#pragma once

#include <algorithm>

#include "common/base/arithmetic.h"
#include "common/mpeg/syntax_reader.h"

namespace orv::mpeg {

struct alignas(4) MotionVector {
    s16 x, y;
};

constexpr MotionVector VectorOf(s32 x, s32 y) {
    return {static_cast<s16>(x), static_cast<s16>(y)};
}

// A chroma component from the sum of four luma components, which counts sixteenths of a chroma sample. For four equal
// ones this is the rule of a single vector.
constexpr s32 ChromaOfFour(s32 sum) {
    constexpr u8 kRounding[16] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1};
    return (sum >> 3) + kRounding[sum & 15];
}

constexpr MotionVector Median(MotionVector a, MotionVector b, MotionVector c) {
    return VectorOf(MedianOfThree<s32>(a.x, b.x, c.x), MedianOfThree<s32>(a.y, b.y, c.y));
}

// Components wrap around like signed numbers of so many bits.
constexpr s32 WrapComponent(s32 value, u32 bits) {
    return static_cast<s32>(static_cast<u32>(value) << (32 - bits)) >> (32 - bits);
}

// A motion code of at most kMostMagnitude, its sign and its residual bits; false for no such code. MPEG-2 has the
// first 17 of the codes. Nothing branches on whether the code is 0, which no processor could foresee.
template <s32 kMostMagnitude = 32>
[[gnu::always_inline]] inline bool ReadVectorDifference(BitReader& reader, u32 residualBits, s32& difference) {
    reader.Fetch();
    const VlcEntry entry = Mp4DecMvdVlcFastTable[reader.Held(Mp4DecMvdVlcFastTable.kBits)];
    if (entry.length == 0 || entry.value > kMostMagnitude) return false;
    const s32 moves = -(entry.value != 0);  // a mask
    const u32 length = entry.length + ((1 + residualBits) & static_cast<u32>(moves));
    const u32 bits = reader.Held(length);
    reader.Skip(length);
    const s32 residual = static_cast<s32>(bits & ((1u << residualBits) - 1));
    const s32 magnitude = ((entry.value - 1) * (1 << residualBits) + residual + 1) & moves;
    const s32 negative = -static_cast<s32>(bits >> residualBits & 1);
    difference = (magnitude ^ negative) - negative;
    return true;
}

}  // namespace orv::mpeg
