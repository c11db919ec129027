#include "access_units.h"

#include <algorithm>

namespace {

// The place of the next 00 00 01 from the given place on, or the end.
size_t FindStartCode(Bytes bytes, size_t from) {
    static constexpr uint8_t kCode[] = {0, 0, 1};
    const auto found = std::search(bytes.begin() + static_cast<ptrdiff_t>(std::min(from, bytes.size())), bytes.end(),
                                   std::begin(kCode), std::end(kCode));
    return static_cast<size_t>(found - bytes.begin());
}

}  // namespace

UnitRole H264UnitRole(Bytes unit) {
    const int type = unit.empty() ? 0 : unit[0] & 31;
    if (type == 1 || type == 2 || type == 5) {
        // The slice header starts with the number of its first macroblock; 0 is a single 1 bit.
        const bool first = unit.size() > 1 && unit[1] & 0x80;
        return first ? UnitRole::kFirst : UnitRole::kMore;
    }
    return (type >= 6 && type <= 9) || (type >= 14 && type <= 18) ? UnitRole::kPrefix : UnitRole::kMore;
}

Bytes AccessUnits::Next() {
    size_t end = rest_.size();
    if (role_) {
        bool hasPicture = false;
        for (size_t start = FindStartCode(rest_, 0); start < rest_.size();) {
            const size_t next = FindStartCode(rest_, start + 3);
            const UnitRole role = role_(rest_.subspan(start + 3, next - start - 3));
            if (hasPicture && role != UnitRole::kMore) {
                // A start code of four bytes begins with the zero before it.
                end = start > 0 && rest_[start - 1] == 0 ? start - 1 : start;
                break;
            }
            hasPicture |= role == UnitRole::kFirst;
            start = next;
        }
    }
    const Bytes unit = rest_.first(end);
    rest_ = rest_.subspan(end);
    return unit;
}
