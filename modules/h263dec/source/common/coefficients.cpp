// The block layer: intra DC values and run-level codes.
#include "common/mpeg/block_store.h"
#include "common/mpeg/tcoef_reader.h"
#include "common/scans/zigzag.h"
#include "h263dec/include/blocks.h"

namespace orv::h263dec {
namespace {

using mpeg::TcoefResult;

// By TcoefResult.
constexpr u32 kIntraErrors[] = {0, kErrors["ERR_VID_H263DEC_INTRA_BLOCK_INVALID_VLC_CODE"],
                                kErrors["ERR_VID_H263DEC_INTRA_BLOCK_COEFF_MODIFIED_QUANT"],
                                kErrors["ERR_VID_H263DEC_INTRA_BLOCK_COEFF_INDEX_OUT_RANGE"]};
constexpr u32 kInterErrors[] = {0, kErrors["ERR_VID_H263DEC_INTER_BLOCK_INVALID_VLC_CODE"],
                                kErrors["ERR_VID_H263DEC_INTER_BLOCK_COEFF_MODIFIED_QUANT"],
                                kErrors["ERR_VID_H263DEC_INTER_BLOCK_COEFF_INDEX_OUT_RANGE"]};

// Last, run and a level of 8 bits. With Annex T a level of -128 announces one of 11 bits, the low five first.
bool ReadEscape(BitReader& reader, bool extended, mpeg::RunLevel& escaped) {
    constexpr u32 kBits = 1 + 6 + 8;  // last, run, level
    constexpr s32 kExtendedLevelFollows = -128;
    const u32 bits = reader.Held(kBits);
    reader.Skip(kBits);
    escaped = {(bits >> 14) != 0, static_cast<s32>(bits >> 8 & 63), static_cast<s8>(bits)};
    if (escaped.level != kExtendedLevelFollows) return true;
    const u32 rotated = reader.Held(11);  // the level's five low bits, then its six high ones
    reader.Skip(11);
    escaped.level = (static_cast<s32>(rotated << 26) >> 21) | static_cast<s32>(rotated >> 6);
    return extended;
}

TcoefResult ReadBlock(BitReader& reader, s32 first, mpeg::LevelScale scale, bool extended, s16* block) {
    const auto escape = [extended](BitReader& from, mpeg::RunLevel& escaped) {
        return ReadEscape(from, extended, escaped);
    };
    return mpeg::ReadRunLevels(reader, mpeg::kTcoefInterLookup, kZigzag8x8, first, scale, block, escape);
}

}  // namespace

[[gnu::flatten]] u32 H263DecDecodeIntraBlocks(H263DecHandle& decoder, u32 cbp) {
    BitReader reader = decoder.reader;
    TcoefResult result = TcoefResult::kGood;
    for (s32 index = 0; index < 6 && result == TcoefResult::kGood; ++index) {
        s16* const block = decoder.coefficients[index];
        mpeg::ClearBlock(block);
        const u32 dc = reader.Bits(8);
        block[0] = static_cast<s16>(8 * (dc == 255 ? 128 : dc));  // 128 is sent as 255
        if (mpeg::IsCoded(cbp, index))
            result = ReadBlock(reader, 1, mpeg::H263Scale(BlockQuant(decoder, index)),
                               decoder.header.modifiedQuantisation, block);
    }
    decoder.reader = reader;
    return kIntraErrors[static_cast<s32>(result)];
}

[[gnu::flatten]] u32 H263DecDecodeInterBlocks(H263DecHandle& decoder, u32 cbp) {
    // With Annex T the blocks have different quantisers, which the reconstruction applies.
    const bool modified = decoder.header.modifiedQuantisation;
    const mpeg::LevelScale scale = modified ? mpeg::kPlainLevels : mpeg::H263Scale(decoder.quant);
    BitReader reader = decoder.reader;
    TcoefResult result = TcoefResult::kGood;
    for (s32 index = 0; cbp && result == TcoefResult::kGood; cbp &= cbp - 1, ++index) {
        mpeg::ClearBlock(decoder.coefficients[index]);
        result = ReadBlock(reader, 0, scale, modified, decoder.coefficients[index]);
    }
    decoder.reader = reader;
    return kInterErrors[static_cast<s32>(result)];
}

}  // namespace orv::h263dec
