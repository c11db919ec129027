// The levels of a macroblock: pairs of level and run from the last coefficient to the first, then an end code.
#include <bit>
#include <cstdlib>
#include <cstring>

#include "common/h264/macroblock_tables.h"
#include "common/scans/zigzag.h"
#include "svacdec/include/errors.h"
#include "svacdec/source/common/code_tables.h"
#include "svacdec/source/common/macroblock_layer.h"

namespace orv::svacdec {
namespace {

// What a code number means, and how the next one is read.
struct Symbol {
    s8 level;  // 0: the end of the block
    u8 step;   // the run plus one
    u8 nextTable;
    u8 nextOrder;
};

// A family of code tables in the form that reading needs.
struct Family {
    static constexpr s32 kTables = 7, kRuns = 32;
    static constexpr u8 kBeyondBlock = 255;

    Symbol symbols[kTables][64] = {};
    u8 escapeBase[kTables][kRuns] = {};  // by run: the first level that has no code of its own
    const CoefficientCodes* codes;
    s32 lastTable;
    u32 escapeOrder;
    u32 escapeZeros;  // the longest prefix of an escaped level, which ends without its 1 bit

    template <size_t kCount>
    constexpr Family(const CoefficientCodes (&tables)[kCount], u32 order, u32 zeros)
        : codes(tables), lastTable(kCount - 1), escapeOrder(order), escapeZeros(zeros) {
        for (s32 table = 0; table <= lastTable; ++table)
            Add(table);
    }

    constexpr s32 TableFor(s32 table, s32 magnitude) const {
        while (table < lastTable && magnitude > codes[table].largestLevel)
            ++table;
        return table;
    }

    constexpr void Add(s32 table) {
        for (u8& base : escapeBase[table])
            base = 1;
        for (u32 code = 0; code < kFirstEscapeCode; ++code) {
            if (code == codes[table].endOfBlock) continue;
            const u32 index = code - (code > codes[table].endOfBlock);
            // Without an end code the last number is left over: it makes the block fail.
            const LevelRun pair =
                index / 2 < kPairsPerTable ? codes[table].pairs[index / 2] : LevelRun{1, kBeyondBlock - 1};
            const s32 next = TableFor(table, pair.level);
            symbols[table][code] = {static_cast<s8>(index % 2 ? -pair.level : pair.level),
                                    static_cast<u8>(pair.run + 1), static_cast<u8>(next), codes[next].order};
            if (pair.run < kRuns && pair.level >= escapeBase[table][pair.run])
                escapeBase[table][pair.run] = static_cast<u8>(pair.level + 1);
        }
    }
};

constexpr u32 kUnlimited = 32;
constexpr Family kIntraFamily(kIntraCodes, 1, kUnlimited), kInterFamily(kInterCodes, 0, kUnlimited);
constexpr u32 kChromaEscapeZeros = 11;
constexpr Family kChromaFamily(kChromaCodes, 0, kChromaEscapeZeros);

constexpr u32 kTooLong = ~0u;

// Codes have at most 32 bits.
[[gnu::always_inline]] inline u32 SVACDecReadExpGolombK(SVACDecBitReader& reader, u32 order) {
    const u32 next = reader.Peek(32);
    const u32 bits = 2 * static_cast<u32>(std::countl_zero(next | 1)) + order + 1;
    if (bits > 32) [[unlikely]] {
        reader.Skip(32);  // what is missing behind the end looks like such a code
        return kTooLong;
    }
    reader.Skip(bits);
    return (next >> (32 - bits)) - (1u << order);
}

[[gnu::always_inline]] inline u32 SVACDecReadEscapeLevel(SVACDecBitReader& reader, const Family& family) {
    if (family.escapeZeros == kUnlimited || reader.Peek(family.escapeZeros) != 0)
        return SVACDecReadExpGolombK(reader, family.escapeOrder);
    reader.Skip(family.escapeZeros);
    const u32 bits = family.escapeZeros + family.escapeOrder;
    return (1u << bits) - (1u << family.escapeOrder) + reader.Bits(bits);
}

// Fills a block of kCount levels; false for codes that mean nothing and for runs that leave the block.
template <s32 kCount>
[[gnu::always_inline]] inline bool ReadBlock(SVACDecBitReader& reader, const Family& family, s32* block) {
#pragma GCC unroll 16
    for (s32 i = 0; i < kCount; i += 4)  // in pieces, or the compiler takes a slow string instruction
        std::memset(block + i, 0, 4 * sizeof *block);

    s32 levels[kCount + 1], before[kCount + 1];  // the steps of the pairs read earlier
    s32 pairs = 0, steps = 0;
    for (u32 table = 0, order = family.codes[0].order;;) {
        const u32 code = SVACDecReadExpGolombK(reader, order);
        before[pairs] = steps;
        if (code < kFirstEscapeCode) [[likely]] {
            const Symbol symbol = family.symbols[table][code];
            if (symbol.level == 0) break;
            levels[pairs] = symbol.level;
            steps += symbol.step;
            table = symbol.nextTable;
            order = symbol.nextOrder;
        } else {
            const u32 run = static_cast<u8>((code - kFirstEscapeCode) / 2);
            const u32 excess = SVACDecReadEscapeLevel(reader, family);
            if (code == kTooLong || excess == kTooLong) return false;
            const s32 level = static_cast<s16>(excess + (run < Family::kRuns ? family.escapeBase[table][run] : 1));
            levels[pairs] = code % 2 ? -level : level;
            steps += static_cast<s32>(run) + 1;
            table = static_cast<u32>(family.TableFor(static_cast<s32>(table), std::abs(level)));
            order = family.codes[table].order;
        }
        if (++pairs > kCount) return true;  // a block without an end stays empty
    }
    if (steps > kCount) return false;
    const u8* const scan = kCount == 64 ? kZigzag8x8 : h264::kZigzag4x4;
    for (s32 i = 0; i < pairs; ++i)
        block[scan[steps - 1 - before[i]]] = levels[i];
    return true;
}

// A block for every set bit of the pattern, into the batch's next free places.
template <s32 kCount, const Family& kFamily>
u32 ReadBlocks(SVACDecSliceContext& context, u32 pattern) {
    SVACDecBitReader reader = context.tReader;
    bool good = true;
    for (; good && pattern != 0; pattern &= pattern - 1, context.pl32FreeCoeff += kCount)
        good = ReadBlock<kCount>(reader, kFamily, context.pl32FreeCoeff);
    context.tReader = reader;
    return good ? 0 : kErrors["ERR_VID_SVACDEC_RESIDUAL_COEFF_PREFIX"];
}

}  // namespace

u32 SVACDecDecodeIntraResidual(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    mb.l32LumaCoeff = context.pl32FreeCoeff;
    if (mb.s8MbType == kMbIntra8x8) return ReadBlocks<64, kIntraFamily>(context, mb.u8Cbp & kCbpLuma);
    return ReadBlocks<16, kIntraFamily>(
        context, mb.u8SubCbp[0] | mb.u8SubCbp[1] << 4 | mb.u8SubCbp[2] << 8 | mb.u8SubCbp[3] << 12);
}

u32 SVACDecDecodeInterResidual(SVACDecSliceContext& context) {
    context.ptMBInfo->l32LumaCoeff = context.pl32FreeCoeff;
    return ReadBlocks<64, kInterFamily>(context, context.ptMBInfo->u8Cbp & kCbpLuma);
}

u32 SVACDecDecodeChromaResidual(SVACDecSliceContext& context) {
    context.ptMBInfo->l32ChromaCoeff = context.pl32FreeCoeff;
    return ReadBlocks<64, kChromaFamily>(context, context.ptMBInfo->u8Cbp & (kCbpCb | kCbpCr));
}

}  // namespace orv::svacdec
