// A variable-length code, and the look-up that a decoder makes of a list of them at compile time.
#pragma once

#include <algorithm>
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

// A small look-up for long codes, indexed by the next kLongBits bits. Where their first kShortBits make kFirstShort or
// more, no code is longer than that, and one entry serves for all that may follow.
template <class Entry, u32 kLongBits, u32 kShortBits, u32 kFirstShort>
class SplitLookup {
 public:
    static constexpr u32 kBits = kLongBits;

    constexpr void Add(VlcCode code, const Entry& entry) {
        const u32 free = kLongBits - code.length;
        for (u32 i = Index(u32{code.bits} << free); i <= Index(((code.bits + 1u) << free) - 1); ++i)
            entries_[i] = entry;
    }
    constexpr const Entry& operator[](u32 bits) const { return entries_[Index(bits)]; }

 private:
    static constexpr u32 kLongEntries = kFirstShort << (kLongBits - kShortBits);

    // The lesser of the two candidates is the right one, which spares a branch.
    static constexpr u32 Index(u32 bits) {
        return std::min(bits, (bits >> (kLongBits - kShortBits)) + kLongEntries - kFirstShort);
    }

    Entry entries_[kLongEntries + (1u << kShortBits) - kFirstShort] = {};
};

template <u32 kLongBits, u32 kShortBits, u32 kFirstShort>
constexpr auto SplitLookupOf(std::span<const VlcCode> codes) {
    SplitLookup<VlcEntry, kLongBits, kShortBits, kFirstShort> lookup;
    for (size_t i = 0; i < codes.size(); ++i)
        lookup.Add(codes[i], {static_cast<s8>(i), codes[i].length});
    return lookup;
}

}  // namespace orv::mpeg
