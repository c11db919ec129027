// A variable-length code, and the look-up that a decoder makes of a list of them at compile time.
#pragma once

#include <array>
#include <span>

#include "common/base/types.h"

namespace orv::mpeg {

struct VlcCode {
    u16 bits;  // in the low places
    u8 length;
};

// Puts an entry wherever a look-up of 2^n entries is indexed by n bits that begin with the code.
template <class Entry, size_t kSize>
constexpr void Spread(std::array<Entry, kSize>& lookup, VlcCode code, const Entry& entry) {
    const size_t count = kSize >> code.length;
    for (size_t i = 0; i < count; ++i)
        lookup[code.bits * count + i] = entry;
}

struct VlcEntry {
    s8 value;
    u8 length;  // 0: no code begins like this
};

// Indexed by the next kBits bits; the value is the code's place in the list. Longer codes are left out.
template <u32 kBits>
constexpr auto LookupOf(std::span<const VlcCode> codes) {
    std::array<VlcEntry, 1u << kBits> lookup = {};
    for (size_t i = 0; i < codes.size(); ++i)
        Spread(lookup, codes[i], {static_cast<s8>(i), codes[i].length});
    return lookup;
}

}  // namespace orv::mpeg
