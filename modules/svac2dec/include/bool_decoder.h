// The arithmetic decoder of the compressed header and of tiles. A probability is the chance of a 0, out of 256.
// Past the end of the data come zeros. Inner loops work on a local copy of the reader, which then lives in registers.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/base/types.h"

namespace orv::svac2dec {

struct SVAC2DecReader {
    using Window = size_t;
    static constexpr s32 kWindowBits = 8 * sizeof(Window), kBelowTop = kWindowBits - 8;

    Window uValue;  // the bits not yet used, from the top
    u32 u32Range;   // less one: 127 to 254
    s32 l32Count;   // bits of the window below its top byte; stays negative once the data has run out
    const u8* ptBuffer;
    const u8* ptBufferEnd;
};

constexpr s32 kMaxOverrunBits = 32;
constexpr u32 kEvenChance = 128;

[[gnu::always_inline]] inline void SVAC2DecReaderFill(SVAC2DecReader& reader) {
    using Window = SVAC2DecReader::Window;
    constexpr s32 kBits = SVAC2DecReader::kWindowBits;
    if (reader.ptBufferEnd - reader.ptBuffer >= kBits / 8) [[likely]] {
        Window word;
        std::memcpy(&word, reader.ptBuffer, sizeof word);
        word = static_cast<Window>(__builtin_bswap64(word) >> (64 - kBits));
        // The window holds up to seven bits, so one byte less than a whole word fits.
        reader.uValue |= (word & ~Window{0xFF}) >> (reader.l32Count + 8);
        reader.ptBuffer += kBits / 8 - 1;
        reader.l32Count += kBits - 8;
    } else if (reader.ptBuffer < reader.ptBufferEnd) {
        reader.uValue |= Window{*reader.ptBuffer++} << (kBits - 16 - reader.l32Count);
        reader.l32Count += 8;
    } else {
        reader.l32Count = std::max(reader.l32Count, -2 * kMaxOverrunBits);  // far enough, and never overflows
    }
}

// By a range less one: the shift that brings it to 128 or more, and the shifted range less one. Looking both up keeps
// the chain of steps from one decision to the next short.
struct Normalisation {
    u8 au8Shift[256], au8Range[256];
};
inline constexpr Normalisation kNormalisation = [] {
    Normalisation table = {};
    for (u32 range = 1; range < 256; ++range) {
        const s32 shift = std::countl_zero(static_cast<u8>(range));
        table.au8Shift[range - 1] = static_cast<u8>(shift);
        table.au8Range[range - 1] = static_cast<u8>((range << shift) - 1);
    }
    return table;
}();

[[gnu::always_inline]] inline void Normalise(SVAC2DecReader& reader, u32 rangeLessOne) {
    const s32 shift = kNormalisation.au8Shift[rangeLessOne];
    reader.u32Range = kNormalisation.au8Range[rangeLessOne];
    reader.uValue <<= shift;
    reader.l32Count -= shift;
}

// For decisions that the caller branches on. A 0 takes the values from 0 to `split` of the window's top byte.
// In skip mode every decision is 0, whatever the window holds: it only passes over bits.
template <s32 l32SkipMode = 0>
[[gnu::always_inline]] inline bool SVAC2DecRead(SVAC2DecReader& reader, u32 probability) {
    const u32 split = reader.u32Range * probability >> 8;
    if (reader.l32Count < 0) [[unlikely]]
        SVAC2DecReaderFill(reader);
    if (l32SkipMode || reader.uValue >> reader.kBelowTop <= split) {
        Normalise(reader, split);
        return false;
    }
    reader.uValue -= SVAC2DecReader::Window{split + 1} << reader.kBelowTop;
    Normalise(reader, reader.u32Range - split - 1);
    return true;
}

// The same without a branch, for decisions that become bits of a number.
[[gnu::always_inline]] inline s32 ReadDigit(SVAC2DecReader& reader, u32 probability) {
    const u32 split = reader.u32Range * probability >> 8;
    if (reader.l32Count < 0) [[unlikely]]
        SVAC2DecReaderFill(reader);
    const s32 bit = reader.uValue >> reader.kBelowTop > split;
    const u32 mask = static_cast<u32>(-bit);
    reader.uValue -= SVAC2DecReader::Window{(split + 1) & mask} << reader.kBelowTop;
    Normalise(reader, split + ((reader.u32Range - 2 * split - 1) & mask));
    return bit;
}

[[gnu::always_inline]] inline s32 SVAC2DecReadBit(SVAC2DecReader& reader) {
    return ReadDigit(reader, kEvenChance);
}

// Starts a reader and reads the marker bit; true when that is not the 0 it should be.
bool SVAC2DecReaderInit(SVAC2DecReader& reader, const u8* data, s32 size);

// Whether more than kMaxOverrunBits were taken beyond the data.
inline bool SVAC2ReaderHasError(const SVAC2DecReader& reader) {
    return -reader.l32Count - 8 > kMaxOverrunBits;
}

// Up to 31 bits, the most significant first.
s32 SVAC2DecReadLiteral(SVAC2DecReader& reader, s32 bits);

// A tree lists the two successors of each node: the index of another pair, or a symbol negated.
s32 SVAC2DecReadTree(SVAC2DecReader& reader, const s8* tree, const u8* probs);

// Exp-Golomb codes with a prefix of zeros and of ones. A prefix that is too long gives kBadCode.
constexpr s32 kBadCode = -1;
s32 SVAC2DecReadBoolUvlc(SVAC2DecReader& reader);
s32 SVAC2DecReadEPExGolomb(SVAC2DecReader& reader);

// Behind the last decision: passes over the bits that close the data, which began at `data`. False: these are missing,
// or more than these and padding is left, so the decisions were not those of the encoder.
bool SVAC2DecSkipEnd(SVAC2DecReader& reader, const u8* data);

// Behind the last byte of which the reader has used a bit.
const u8* SVAC2DecReaderFindEnd(const SVAC2DecReader& reader);

}  // namespace orv::svac2dec
