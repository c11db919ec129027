// Reads the run-level codes of a block in H.263 and MPEG-4. Only what follows an escape differs between the two.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/mpeg/dequantise.h"
#include "common/mpeg/mpeg4_codes.h"

namespace orv::mpeg {

struct TcoefEntry {
    u8 length;  // with the sign bit
    u8 last, run;
    u8 level;  // 0: the escape, or no code
};

using TcoefLookup = SplitLookup<TcoefEntry, 12, 8, 0x13>;

constexpr TcoefLookup MP4DecBuildCoeffVlcTables(std::span<const TcoefCode> codes) {
    TcoefLookup lookup;
    for (const TcoefCode& c : codes)
        lookup.Add(c.code, {static_cast<u8>(c.code.length + 1), c.last, c.run, c.level});
    return lookup;
}
inline constexpr TcoefLookup kTcoefInterLookup = MP4DecBuildCoeffVlcTables(kTcoefInterCodes);
inline constexpr TcoefLookup kTcoefIntraLookup = MP4DecBuildCoeffVlcTables(kTcoefIntraCodes);

struct RunLevel {
    bool last;
    s32 run, level;
};

// What is stored for a level: its magnitude times the factor plus the offset, with its sign.
struct LevelScale {
    s32 factor, offset;
};
constexpr LevelScale kPlainLevels = {1, 0};

enum class TcoefResult { kGood, kNoSuchCode, kBadEscape, kBeyondBlock };

namespace {

constexpr LevelScale H263Scale(s32 qp) {
    return {2 * qp, H263Offset(qp)};
}

// Fills in the coded places of a cleared block, from a position of the scan on. readEscape(reader, runLevel) finds
// the escape code consumed and 49 bits fetched; it tells whether they made sense.
template <class ReadEscape>
[[gnu::always_inline]] inline TcoefResult ReadRunLevels(BitReader& reader, const TcoefLookup& lookup, const u8* scan,
                                                        s32 position, LevelScale scale, s16* block,
                                                        ReadEscape readEscape) {
    for (;; ++position) {
        reader.Fetch();
        const TcoefEntry& entry = lookup[reader.Held(TcoefLookup::kBits)];
        bool last = entry.last;
        s32 value;
        if (entry.level) [[likely]] {
            // No level that has a code is large enough to saturate.
            const s32 negative = -static_cast<s32>(reader.Held(entry.length) & 1);
            reader.Skip(entry.length);
            value = ((entry.level * scale.factor + scale.offset) ^ negative) - negative;
            position += entry.run;
        } else {
            if (reader.Held(kTcoefEscape.length) != kTcoefEscape.bits) return TcoefResult::kNoSuchCode;
            reader.Skip(kTcoefEscape.length);
            RunLevel escaped;
            if (!readEscape(reader, escaped)) return TcoefResult::kBadEscape;
            value = SaturateCoefficient(escaped.level * scale.factor + (escaped.level < 0 ? -1 : 1) * scale.offset);
            position += escaped.run;
            last = escaped.last;
        }
        if (position > 63) return TcoefResult::kBeyondBlock;
        block[scan[position]] = static_cast<s16>(value);
        if (last) return TcoefResult::kGood;
    }
}

}  // namespace
}  // namespace orv::mpeg
