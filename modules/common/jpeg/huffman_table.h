// Huffman tables in the form in which JPEG files carry them.
#pragma once

#include "common/base/types.h"

namespace orv {

struct JpegHuffmanTable {
    u8 counts[16];  // codes of each length from 1 to 16
    u8 symbols[256];

    constexpr s32 SymbolCount() const {
        s32 sum = 0;
        for (const u8 count : counts)
            sum += count;
        return sum;
    }
};

// Calls visit(symbol, code, length) in the order of the codes. Answers false when the codes do not fit their lengths.
template <class Visit>
constexpr bool ForEachHuffmanCode(const JpegHuffmanTable& table, Visit visit) {
    u32 code = 0;
    s32 index = 0;
    for (s32 length = 1; length <= 16; ++length, code <<= 1) {
        if (code + table.counts[length - 1] > 1u << length) return false;
        for (s32 i = 0; i < table.counts[length - 1]; ++i)
            visit(table.symbols[index++], code++, length);
    }
    return true;
}

}  // namespace orv
