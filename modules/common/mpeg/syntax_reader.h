// Reads the codes that H.263 and MPEG-4 have in common. A code that is not in its table consumes nothing.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/mpeg/mpeg4_codes.h"

namespace orv::mpeg {

constexpr s32 kNoSuchCode = -1;

// The place of the next code in the list that the look-up was made of.
template <u32 kBits, class Lookup>
[[gnu::always_inline]] inline s32 ReadCode(BitReader& reader, const Lookup& lookup) {
    const VlcEntry entry = lookup[reader.Peek(kBits)];
    reader.Skip(entry.length);
    return entry.length ? entry.value : kNoSuchCode;
}

[[gnu::always_inline]] inline bool SkipCode(BitReader& reader, VlcCode code) {
    if (reader.Peek(code.length) != code.bits) return false;
    reader.Skip(code.length);
    return true;
}

inline void SkipRepeatedCode(BitReader& reader, VlcCode code) {
    while (reader.Peek(code.length) == code.bits)
        reader.Skip(code.length);
}

// A DC difference of 1 to 12 bits, in MPEG-2 and MPEG-4: those that begin with 0 are negative.
[[gnu::always_inline]] inline s32 ReadDcDifference(BitReader& reader, u32 size) {
    const s32 bits = static_cast<s32>(reader.Bits(size));
    return bits >> (size - 1) ? bits : bits + 1 - (1 << size);
}

inline constexpr auto kMcbpcIntraLookup = LookupOf<6>(kMcbpcIntraCodes);
inline constexpr auto kMcbpcInterLookup = SplitLookupOf<13, 6, 4>(kMcbpcInterCodes);
inline constexpr auto kCbpyLookup = LookupOf<6>(kCbpyCodes);
inline constexpr auto Mp4DecMvdVlcFastTable = SplitLookupOf<12, 7, 3>(kMvdCodes);

// Stuffing where a macroblock of a P picture would begin: the bit for "coded", and the stuffing code.
inline constexpr VlcCode kInterStuffing = {kMcbpcStuffing.bits, kMcbpcStuffing.length + 1};

// Both give 4 * MbType + CBPC.
[[gnu::always_inline]] inline s32 MP4DecReadMcbpcIntra(BitReader& reader) {
    const s32 index = ReadCode<6>(reader, kMcbpcIntraLookup);
    return index == kNoSuchCode ? kNoSuchCode : 4 * MB_INTRA + index;
}
[[gnu::always_inline]] inline s32 MP4DecReadMcbpcInter(BitReader& reader) {
    return ReadCode<13>(reader, kMcbpcInterLookup);
}

[[gnu::always_inline]] inline s32 MP4DecReadCbpy(BitReader& reader, bool intra) {
    const s32 cbpy = ReadCode<6>(reader, kCbpyLookup);
    return intra || cbpy == kNoSuchCode ? cbpy : 15 - cbpy;
}

constexpr bool IsIntra(s32 type) {
    return type == MB_INTRA || type == MB_INTRA_Q;
}
constexpr bool ChangesQuantiser(s32 type) {
    return type == MB_INTER_Q || type == MB_INTRA_Q;
}

// Bit 5 of a coded block pattern belongs to the first luma block, bit 0 to Cr.
constexpr bool IsCoded(u32 pattern, s32 block) {
    return pattern >> (5 - block) & 1;
}

// The first block of a pattern that is not empty, which then loses it.
constexpr s32 TakeCodedBlock(u32& pattern, s32 blocks = 6) {
    const s32 bit = 31 - std::countl_zero(pattern);
    pattern ^= 1u << bit;
    return blocks - 1 - bit;
}

// Whether a reader that met something wrong has in fact come to the end of its data, and sees the zeros behind it.
inline bool RanDry(BitReader& reader) {
    return reader.Overrun() || (reader.BitsLeft() < 16 && reader.Peek(16) == 0);
}

}  // namespace orv::mpeg
