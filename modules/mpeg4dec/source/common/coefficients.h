// The run-level codes of a block, with the three escapes of MPEG-4.
#pragma once

#include "common/mpeg/block_store.h"
#include "common/mpeg/tcoef_reader.h"

namespace orv::mpeg4dec {
namespace {

// 0 and a code: its level counts from the largest that has one. 10 and a code: its run does. 11: all in plain bits.
template <const mpeg::TcoefLookup& kLookup, const mpeg::TcoefLimits& kLimits>
[[gnu::always_inline]] inline bool ReadEscape(BitReader& reader, mpeg::RunLevel& escaped) {
    constexpr u32 kLongRun = 0b10, kPlainBits = 0b11;
    const u32 mode = reader.Held(2);
    if (mode == kPlainBits) {
        constexpr u32 kBits = 2 + 1 + 6 + 1 + 12 + 1;  // mode, last, run, and the level between markers
        const u32 bits = reader.Held(kBits);
        reader.Skip(kBits);
        const bool last = (bits >> 20 & 1) != 0;
        const s32 run = static_cast<s32>(bits >> 14 & 63);
        const s32 level = static_cast<s32>(bits << 19) >> 20;  // bits 12 to 1, with their sign
        escaped = {last, run, level};
        return true;
    }
    reader.Skip(mode == kLongRun ? 2 : 1);
    const mpeg::TcoefEntry& entry = kLookup[reader.Held(kLookup.kBits)];
    if (!entry.level) return false;
    escaped = {entry.last != 0, entry.run, entry.level};
    if (mode == kLongRun)
        escaped.run += kLimits.rmax[entry.last][entry.level] + 1;
    else
        escaped.level += kLimits.lmax[entry.last][entry.run];
    if (reader.Held(entry.length) & 1) escaped.level = -escaped.level;
    reader.Skip(entry.length);
    return true;
}

template <const mpeg::TcoefLookup& kLookup, const mpeg::TcoefLimits& kLimits>
[[gnu::always_inline]] inline bool ReadBlock(BitReader& reader, s16* block, const u8* scan, s32 first,
                                             mpeg::LevelScale scale) {
    const auto escape = [](BitReader& from, mpeg::RunLevel& escaped) {
        return ReadEscape<kLookup, kLimits>(from, escaped);
    };
    return mpeg::ReadRunLevels(reader, kLookup, scan, first, scale, block, escape) == mpeg::TcoefResult::kGood;
}

// The levels of a cleared block. Both readers return false for a wrong code.
[[gnu::always_inline]] inline bool MP4DecReadIntraCoeffs(BitReader& reader, s16* block, const u8* scan, s32 first) {
    return ReadBlock<mpeg::kTcoefIntraLookup, mpeg::kTcoefIntraLimits>(reader, block, scan, first, mpeg::kPlainLevels);
}

// The coded blocks of a macroblock, one behind the other.
[[gnu::noinline, gnu::flatten]] inline bool MP4DecReadInterCoeffs(BitReader& source, s16* blocks, const u8* scan,
                                                                  u32 cbp, mpeg::LevelScale scale) {
    BitReader reader = source;
    bool good = true;
    for (; cbp && good; cbp &= cbp - 1, blocks += 64) {
        mpeg::ClearBlock(blocks);
        good = ReadBlock<mpeg::kTcoefInterLookup, mpeg::kTcoefInterLimits>(reader, blocks, scan, 0, scale);
    }
    source = reader;
    return good;
}

}  // namespace
}  // namespace orv::mpeg4dec
