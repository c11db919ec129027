// The integer names that the whole library uses, and arithmetic that is the same everywhere.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orv {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;
using s8 = int8_t;
using s16 = int16_t;
using s32 = int32_t;
using s64 = int64_t;

// Rounds up to a multiple of a power of two.
template <class T>
constexpr T AlignUp(T value, T alignment) {
    return (value + alignment - 1) & ~(alignment - 1);
}

template <class T>
constexpr T Clip3(T low, T high, T value) {
    return value < low ? low : value > high ? high : value;
}

constexpr u8 ClipU8(s32 value) {
    return static_cast<u8>(value < 0 ? 0 : value > 255 ? 255 : value);
}

}  // namespace orv
