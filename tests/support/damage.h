// Damages streams at random, the same way for the same seed.
#pragma once

#include <algorithm>
#include <random>
#include <utility>

#include "support/stream_files.h"

namespace orv::test {

class Damage {
 public:
    explicit Damage(u32 seed) : random_(seed) {}

    size_t Below(size_t limit) { return random_() % limit; }

    // Cuts, repeats or changes something in every third access unit or so; now and then one is late or lost.
    void Apply(std::vector<Bytes>& units) {
        for (Bytes& unit : units)
            if (Below(3) == 0) Apply(unit);
        if (Below(4) == 0) std::swap(units[Below(units.size())], units[Below(units.size())]);
        if (Below(4) == 0) units.erase(units.begin() + static_cast<ptrdiff_t>(Below(units.size())));
    }

 private:
    void Apply(Bytes& unit) {
        const auto first = unit.begin() + static_cast<ptrdiff_t>(Below(unit.size()));
        const auto last = first + std::min<ptrdiff_t>(unit.end() - first, static_cast<ptrdiff_t>(Below(64)) + 1);
        const Bytes piece(first, last);
        switch (Below(4)) {
            case 0:
                unit.erase(first, last);
                break;
            case 1:
                unit.insert(first, piece.begin(), piece.end());
                break;
            case 2:
                unit.erase(first + 1, unit.end());
                break;
            default:
                for (size_t i = Below(8) + 1; i > 0; --i)
                    unit[Below(unit.size())] ^= static_cast<u8>(1 << Below(8));
                break;
        }
    }

    std::mt19937 random_;
};

}  // namespace orv::test
