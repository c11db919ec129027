// The rate controls' memory of the last pictures.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

// The quantisers and sizes of the last 32 pictures; a longer look back meets the same ones again.
class PictureHistory {
 public:
    struct Entry {
        s32 qp, bits;
    };
    struct Summary {
        s64 bits, largest;
        bool gettingCoarser;  // the later half has more pictures above the given quantiser than the earlier
    };

    void Add(s32 qp, s32 bits) { ring_[next_++ % kEntries] = {qp, bits}; }
    const Entry& Back(s32 age) const { return ring_[(next_ - 1 - static_cast<u32>(age)) % kEntries]; }

    s32 CountCoarser(s32 pictures, s32 qp) const {
        return Count(pictures, [qp](const Entry& entry) { return entry.qp > qp; });
    }
    s32 CountLarger(s32 pictures, s32 bits) const {
        return Count(pictures, [bits](const Entry& entry) { return entry.bits > bits; });
    }

    Summary Summarise(s32 pictures, s32 highQp) const {
        Summary summary = {};
        s32 balance = 0;
        for (s32 age = 0; age < pictures; ++age) {
            summary.bits += Back(age).bits;
            summary.largest = std::max<s64>(summary.largest, Back(age).bits);
            // A picture in the very middle belongs to both halves.
            if (Back(age).qp > highQp) balance += (age < pictures - pictures / 2) - (age >= pictures / 2);
        }
        summary.gettingCoarser = balance > 0;
        return summary;
    }

 private:
    static constexpr u32 kEntries = 32;

    template <class Condition>
    s32 Count(s32 pictures, Condition holds) const {
        s32 count = 0;
        for (s32 age = 0; age < pictures; ++age)
            count += holds(Back(age));
        return count;
    }

    Entry ring_[kEntries] = {};
    u32 next_ = 0;
};

}  // namespace orv
