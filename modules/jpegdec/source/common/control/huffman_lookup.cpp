/*
 * Turns the code counts and symbols of a Huffman table into the tables that ReadCode looks into.
 * Codes are numbered in order of length; short ones fill direct entries, and limits and offsets
 * serve the longer ones.
 */
#include "jpegdec/include/huffman_lookup.h"

#include <cstring>

namespace orv::jpegdec {
namespace {

// Enters a code of up to kLookupBits with everything that may follow it.
void EnterShortCode(JpegDecHuffTable& lookup, u8 symbol, u32 code, s32 length) {
    const s32 freeBits = kLookupBits - length, size = symbol & 15;
    // A code of 3 bits leaves 7 free, so code 5 fills entries 640 to 767.
    HuffmanEntry* entries = lookup.entries + (code << freeBits);
    for (s32 next = 0; next < 1 << freeBits; ++next) {
        if (size == 0 || size > freeBits) {
            entries[next] = {0, symbol, static_cast<u8>(length)};
        } else {
            // The value bits come first among the free bits; what lies behind them does not
            // matter.
            const s32 value = ExtendJpegValue(next >> (freeBits - size), size);
            entries[next] = {static_cast<s16>(value), symbol, static_cast<u8>(length + size)};
        }
    }
}

}  // namespace

void JpegDecBuildHuffTable(const JpegHuffmanTable& table, JpegDecHuffTable& lookup) {
    std::memset(lookup.entries, 0, sizeof lookup.entries);
    // Only the pointer is kept, so the table must outlive the lookup.
    lookup.symbols = table.symbols;
    u32 code = 0;
    s32 index = 0;
    for (s32 length = 1; length <= 16; ++length, code <<= 1) {
        // Two codes of length 2 make length 3 start at code 4 with symbol 2, so its offset is -2.
        lookup.offsets[length] = index - static_cast<s32>(code);
        for (s32 i = 0; i < table.counts[length - 1]; ++i, ++code, ++index)
            if (length <= kLookupBits) EnterShortCode(lookup, table.symbols[index], code, length);
        // The limit is exclusive: code is already one past the last of this length.
        lookup.limits[length] = code << (16 - length);
    }
}

}  // namespace orv::jpegdec
