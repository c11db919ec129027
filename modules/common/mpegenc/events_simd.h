// ScanMask of events.h with SSE2.
#pragma once

#include <array>

#include "common/scans/zigzag.h"
#include "common/simd/vectors.h"

namespace orv::simd {

// By row, and by the mask of its levels that are not 0: their places in the scan.
inline constexpr auto kScanMasksOfRows = [] {
    std::array<std::array<u64, 256>, 8> masks = {};
    for (s32 place = 0; place < 64; ++place) {
        const s32 row = kZigzag8x8[place] / 8, bit = 1 << kZigzag8x8[place] % 8;
        for (s32 pattern = bit; pattern < 256; pattern = (pattern + 1) | bit)
            masks[row][pattern] |= u64{1} << place;
    }
    return masks;
}();

namespace {

inline u64 ScanMask(const s16* levels) {
    u64 mask = 0;
    for (s32 row = 0; row < 8; row += 2) {
        const Vector bytes = _mm_packs_epi16(Load16(levels + 8 * row), Load16(levels + 8 * row + 8));
        const u32 present = static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128()))) ^ 0xFFFF;
        mask |= kScanMasksOfRows[row][present & 255] | kScanMasksOfRows[row + 1][present >> 8];
    }
    return mask;
}

}  // namespace
}  // namespace orv::simd
