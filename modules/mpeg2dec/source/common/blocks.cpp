// The block layer. Coefficients are dequantised as they are read, since most of a block is zeros.
#include <cstdlib>

#include "common/mpeg/block_store.h"
#include "common/mpeg/dequantise.h"
#include "common/scans/alternate.h"
#include "common/scans/zigzag.h"
#include "mpeg2dec/include/macroblock.h"

namespace orv::mpeg2dec {
namespace {

enum class Symbol : u8 { kNoSuchCode, kCoefficient, kEndOfBlock, kEscape };

struct CoefficientEntry {
    u8 length;  // of a coefficient with its sign bit
    Symbol symbol;
    u8 run, level;
};
using CoefficientLookup = mpeg::SplitLookup<CoefficientEntry, 16, 8, 4>;

constexpr CoefficientLookup LookupOf(std::span<const mpeg::Mpeg2CoefficientCode> codes, mpeg::VlcCode endOfBlock) {
    CoefficientLookup lookup;
    for (const auto& c : codes)
        lookup.Add(c.code, {static_cast<u8>(c.code.length + 1), Symbol::kCoefficient, c.run, c.level});
    lookup.Add(endOfBlock, {endOfBlock.length, Symbol::kEndOfBlock, 0, 0});
    lookup.Add(mpeg::kMpeg2CoefficientEscape, {mpeg::kMpeg2CoefficientEscape.length, Symbol::kEscape, 0, 0});
    return lookup;
}
constexpr CoefficientLookup kTableZero = LookupOf(mpeg::kMpeg2CoefficientsZero, mpeg::kMpeg2EndOfBlockZero);
constexpr CoefficientLookup kTableOne = LookupOf(mpeg::kMpeg2CoefficientsOne, mpeg::kMpeg2EndOfBlockOne);

// No block ends before its first coefficient, so there a single 1 stands for a level of 1.
constexpr CoefficientEntry kFirstLevelOne = {2, Symbol::kCoefficient, 0, 1};

constexpr auto kDcSizeLumaLookup = mpeg::LookupOf<9>(mpeg::kMpeg2DcSizeLumaCodes);
constexpr auto kDcSizeChromaLookup = mpeg::LookupOf<10>(mpeg::kMpeg2DcSizeChromaCodes);

// An escaped coefficient: its run, then its level in two's complement. The levels 0 and -2048 are forbidden.
constexpr u32 kEscapeRunBits = 6, kEscapeLevelBits = 12, kEscapeMagnitudeMask = 0x7FF;

struct BlockCoding {
    const CoefficientLookup& lookup;
    const u8* scan;
    const u16* matrix;
    s32 scale;
    bool& damaged;
};

// Goes on from the entry of the first code, behind an intra block's DC. Ends with mismatch control. A forbidden level
// or a run that leaves the block damages the block alone; false for a code that is not in the table.
template <bool kIntra>
bool ReadCoefficients(BitReader& reader, const BlockCoding& coding, const CoefficientEntry* entry, s16* block,
                      u8& usedPlaces) {
    s32 parity = kIntra ? block[0] ^ 1 : 1, places = 0;
    for (s32 position = kIntra;; ++position) {
        s32 level = entry->level;
        s32 negative;  // 0 or -1
        if (entry->symbol == Symbol::kCoefficient) [[likely]] {
            negative = -static_cast<s32>(reader.Held(entry->length) & 1);
            reader.Skip(entry->length);
            position += entry->run;
        } else {
            reader.Skip(entry->length);
            if (entry->symbol == Symbol::kEndOfBlock) break;
            if (entry->symbol == Symbol::kNoSuchCode) return false;
            const u32 bits = reader.Held(kEscapeRunBits + kEscapeLevelBits);
            reader.Skip(kEscapeRunBits + kEscapeLevelBits);
            if ((bits & kEscapeMagnitudeMask) == 0) {
                coding.damaged = true;
                break;
            }
            position += static_cast<s32>(bits >> kEscapeLevelBits);
            level = static_cast<s32>(bits << (32 - kEscapeLevelBits)) >> (32 - kEscapeLevelBits);
            negative = level >> 31;
            level = std::abs(level);
        }
        if (position > 63) {
            coding.damaged = true;
            break;
        }
        const s32 place = coding.scan[position], step = coding.matrix[place] * coding.scale;
        const s32 scaled = kIntra ? level * step >> 4 : (2 * level + 1) * step >> 5;
        const s32 magnitude = std::min(scaled, 2047 - negative);  // saturates to -2048 .. 2047
        block[place] = static_cast<s16>((magnitude ^ negative) - negative);
        parity ^= magnitude;
        places |= place;
        reader.Fetch();
        entry = &coding.lookup[reader.Held(CoefficientLookup::kBits)];
    }
    block[63] = static_cast<s16>(block[63] ^ (parity & 1));
    usedPlaces = static_cast<u8>(places);
    return true;
}

// Every run of bits begins with a code of these two tables.
s32 Mpeg2DecGetLumaDCSize(BitReader& reader) {
    return mpeg::ReadCode<9>(reader, kDcSizeLumaLookup);
}
s32 Mpeg2DecGetChromaDCSize(BitReader& reader) {
    return mpeg::ReadCode<10>(reader, kDcSizeChromaLookup);
}

bool Mpeg2DecDecodeIntraBlock(BitReader& reader, const BlockCoding& coding, s32 component, u32 precision,
                              Macroblock& mb, s16* block, u8& usedPlaces) {
    const s32 size = component ? Mpeg2DecGetChromaDCSize(reader) : Mpeg2DecGetLumaDCSize(reader);
    s32& predictor = mb.dcPredictors[component];
    // Only damage leaves 16 bits; a long slice of it must not overflow the sum.
    if (size > 0) predictor = static_cast<s16>(predictor + mpeg::ReadDcDifference(reader, static_cast<u32>(size)));
    block[0] = mpeg::SaturateCoefficient(predictor * (8 >> precision));
    reader.Fetch();
    return ReadCoefficients<true>(reader, coding, &coding.lookup[reader.Held(CoefficientLookup::kBits)], block,
                                  usedPlaces);
}

bool Mpeg2DecDecodeNonIntraBlock(BitReader& reader, const BlockCoding& coding, s16* block, u8& usedPlaces) {
    reader.Fetch();
    const CoefficientEntry* const first[2] = {&coding.lookup[reader.Held(CoefficientLookup::kBits)], &kFirstLevelOne};
    return ReadCoefficients<false>(reader, coding, first[reader.Held(1)], block, usedPlaces);
}

template <bool kIntra>
bool DecodeBlocks(Mpeg2DecHandle& decoder, BitReader& reader, Macroblock& mb) {
    const Headers& headers = decoder.headers;
    const PictureHeader& picture = headers.picture;
    const mpeg::QuantMatrix* const matrices = kIntra ? headers.intraMatrices : headers.interMatrices;
    const bool chromaMatrices = headers.format.chroma_format != CHROMA_420;
    BlockCoding coding = {kIntra && picture.intra_vlc_format ? kTableOne : kTableZero,
                          picture.alternate_scan ? kAlternateVertical8x8 : kZigzag8x8, nullptr, mb.quantiserScale,
                          decoder.damaged};
    u32 pattern = mb.pattern;
    for (s32 packed = 0; pattern; ++packed) {
        const s32 index = mpeg::TakeCodedBlock(pattern, decoder.layout.blocksPerMacroblock);
        s16* const block = decoder.blocks[packed];
        mpeg::ClearBlock(block);
        coding.matrix = matrices[chromaMatrices & (index >= 4)].data();
        u8& usedPlaces = mb.places[packed];
        const bool good = kIntra ? Mpeg2DecDecodeIntraBlock(reader, coding, ComponentOf(index),
                                                            picture.intra_dc_precision, mb, block, usedPlaces)
                                 : Mpeg2DecDecodeNonIntraBlock(reader, coding, block, usedPlaces);
        if (!good) return false;
    }
    return true;
}

}  // namespace

[[gnu::flatten]] bool Mpeg2DecDecodeBlocks(Mpeg2DecHandle& decoder, BitReader& source, Macroblock& mb) {
    BitReader reader = source;
    const bool good = mb.flags & mpeg::MPEG2_MB_INTRA ? DecodeBlocks<true>(decoder, reader, mb)
                                                      : DecodeBlocks<false>(decoder, reader, mb);
    source = reader;
    return good;
}

}  // namespace orv::mpeg2dec
