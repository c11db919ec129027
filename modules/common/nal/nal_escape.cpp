#include "common/nal/nal_escape.h"

#include <cstring>

namespace orv {
namespace {

constexpr u8 kEmulationPreventionByte = 3;

// The first byte that needs a 3 in front of it, or the end.
const u8* NextEscape(const u8* from, const u8* end) {
    while (end - from > 2) {
        const auto* zero = static_cast<const u8*>(std::memchr(from, 0, static_cast<size_t>(end - from - 2)));
        if (!zero) break;
        if (zero[1] == 0 && zero[2] <= kEmulationPreventionByte) return zero + 2;
        from = zero + 1;
    }
    return end;
}

}  // namespace

s64 EscapeNalUnit(const u8* unit, s64 bytes, u8* out, s64 capacity) {
    const u8* const end = unit + bytes;
    s64 written = 0;
    while (unit < end) {
        const u8* const stop = NextEscape(unit, end);
        const bool escape = stop < end;
        if (written + (stop - unit) + escape > capacity) return kNalDoesNotFit;
        std::memcpy(out + written, unit, static_cast<size_t>(stop - unit));
        written += stop - unit;
        if (escape) out[written++] = kEmulationPreventionByte;
        unit = stop;
    }
    return written;
}

}  // namespace orv
