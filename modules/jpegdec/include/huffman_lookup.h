// A Huffman table laid out for decoding: one look gives a short code with the value that follows it.
#pragma once

#include "common/jpeg/huffman_table.h"

namespace orv::jpegdec {

constexpr s32 kLookupBits = 10;

struct HuffmanEntry {
    s16 value;  // of the bits behind the code; 0 when they did not fit into the lookup
    u8 symbol;  // zero run and number of value bits
    u8 length;  // of the code, and of the value bits when value is not 0; 0 for longer codes
};

struct JpegDecHuffTable {
    HuffmanEntry entries[1 << kLookupBits];

    // Codes of more bits are found by their length: left-aligned in 16 bits they lie below the limit of their length,
    // and the symbol is symbols[offset + code].
    u32 limits[17];
    s32 offsets[17];
    const u8* symbols;
};

void JpegDecBuildHuffTable(const JpegHuffmanTable& table, JpegDecHuffTable& lookup);

// The value of a number of bits: those with a leading 0 stand for negative values.
constexpr s32 ExtendJpegValue(s32 bits, s32 count) {
    return count && bits >> (count - 1) == 0 ? bits - (1 << count) + 1 : bits;
}

}  // namespace orv::jpegdec
