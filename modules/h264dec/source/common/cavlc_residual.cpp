// Coefficients of a macroblock in CAVLC slices.
#include <bit>
#include <cstdlib>

#include "common/h264/cavlc_codes.h"
#include "h264dec/source/common/cavlc_syntax.h"
#include "h264dec/source/common/residual.h"

namespace orv::h264dec {
namespace {

// One lookup gives a code's value and length; a length of 0 marks bits that start no code.
struct CoeffToken {
    u8 length;
    u8 coefficients : 5;
    u8 trailingOnes : 2;
};
struct ShortCode {
    u8 length : 4;
    u8 value : 4;
};

// Codes whose bits behind the first 1 are at most 3, by 8 x leading zeros + those bits.
constexpr u32 kZerosIndex = 16 * 8;
template <size_t kCount>
constexpr void AddTokens(std::array<CoeffToken, kZerosIndex>& table, const h264::VlcCode (&codes)[4][kCount]) {
    for (u32 ones = 0; ones < 4; ++ones) {
        for (u32 count = 0; count < kCount; ++count) {
            const h264::VlcCode code = codes[ones][count];
            if (code.length == 0) continue;
            const u32 width = static_cast<u32>(std::bit_width(code.code));  // 0 for the code of zeros alone
            const u32 zeros = code.length - width;
            const u32 free = width == 0 ? 3 : 4 - width;
            const u32 first = 8 * zeros + (width == 0 ? 0 : (code.code & ((1u << (width - 1)) - 1)) << free);
            for (u32 i = 0; i < 1u << free; ++i)
                table[first + i] = {code.length, static_cast<u8>(count), static_cast<u8>(ones)};
        }
    }
}
constexpr auto H264DecCavlcCoeffTokenTable = [] {
    std::array<std::array<CoeffToken, kZerosIndex>, 3> tables{};
    for (u32 i = 0; i < 3; ++i)
        AddTokens(tables[i], h264::kCoeffToken[i]);
    return tables;
}();
constexpr auto H264DecCavlcChromaDCTokenTable = [] {
    std::array<CoeffToken, kZerosIndex> table{};
    AddTokens(table, h264::kCoeffTokenChromaDC);
    return table;
}();
constexpr auto kCoeffTokens6Bits = [] {
    std::array<CoeffToken, 64> table{};
    for (u32 ones = 0; ones < 4; ++ones)
        for (u32 count = 0; count < 17; ++count)
            if (const h264::VlcCode code = h264::kCoeffToken[3][ones][count]; code.length)
                table[code.code] = {6, static_cast<u8>(count), static_cast<u8>(ones)};
    return table;
}();

// Codes of up to kBits bits, by the next kBits bits.
template <u32 kBits, size_t kRows, size_t kValues>
constexpr auto ShortCodes(const h264::VlcCode (&codes)[kRows][kValues]) {
    std::array<std::array<ShortCode, 1 << kBits>, kRows> tables{};
    for (u32 row = 0; row < kRows; ++row) {
        for (u32 value = 0; value < kValues; ++value) {
            const h264::VlcCode code = codes[row][value];
            if (code.length == 0 || code.length > kBits) continue;
            const u32 free = kBits - code.length;
            for (u32 i = 0; i < 1u << free; ++i)
                tables[row][(static_cast<u32>(code.code) << free) + i] = {static_cast<u8>(code.length & 15),
                                                                          static_cast<u8>(value & 15)};
        }
    }
    return tables;
}
constexpr auto H264DecCavlcTotalZerosTable = ShortCodes<9>(h264::kTotalZeros);
constexpr auto kTotalZerosChromaDC = ShortCodes<3>(h264::kTotalZerosChromaDC);
// By the zeros that are left, at most 7; none take no bits.
constexpr u8 kLongRun = 15;
constexpr auto H264DecCavlcRunBeforeTable = [] {
    const auto codes = ShortCodes<3>(h264::kRunBefore);
    std::array<std::array<ShortCode, 8>, 8> table{};
    std::copy(codes.begin(), codes.end(), table.begin() + 1);
    table[7][0] = {0, kLongRun};
    return table;
}();

// Class of coeff_token codes by the coefficients around the block; from 8 on come the 6-bit codes.
constexpr u8 H264DecCavlcCoeffTokenTableSel[8] = {0, 0, 1, 1, 2, 2, 2, 2};

// Makes sure of the longest token with its signs, and of the first level behind them.
[[gnu::always_inline]] inline CoeffToken ReadToken(BitReader& reader, const s8* cell) {
    const u32 sum = static_cast<u8>(cell[-1]) + static_cast<u8>(cell[-8]);  // kNnzUnavailable marks a missing one
    const u32 around = sum < kNnzUnavailable ? (sum + 1) >> 1 : sum & (kNnzUnavailable - 1u);
    reader.Fetch();
    const u32 next = reader.Held(32);
    if (around >= 8) return kCoeffTokens6Bits[next >> 26];
    const u32 zeros = static_cast<u32>(std::countl_zero(next | 1u << 16));
    return H264DecCavlcCoeffTokenTable[H264DecCavlcCoeffTokenTableSel[around]][8 * zeros + (next << zeros >> 28 & 7)];
}

[[gnu::always_inline]] inline CoeffToken ReadTokenChromaDC(BitReader& reader) {
    reader.Fetch();
    const u32 next = reader.Held(32);
    const u32 zeros = static_cast<u32>(std::countl_zero(next | 1u << 24));
    return H264DecCavlcChromaDCTokenTable[8 * zeros + (next << zeros >> 28 & 7)];
}

// level_prefix and level_suffix. `length` is 0 for an escape that no 8-bit stream needs.
struct Level {
    s32 value;
    u32 length;
};
constexpr Level DecodeLevel(u32 next, u32 suffixLength) {
    const u32 prefix = static_cast<u32>(std::countl_zero(next));
    if (prefix > 17) return {};
    u32 code = std::min(prefix, 15u) << suffixLength, suffixSize = suffixLength;
    if (prefix >= 15) {
        suffixSize = prefix - 3;
        if (suffixLength == 0) code += 15;
        if (prefix >= 16) code += (1u << suffixSize) - 4096;
    } else if (prefix == 14 && suffixLength == 0) {
        suffixSize = 4;
    }
    code += static_cast<u32>(static_cast<u64>(next << prefix << 1) << suffixSize >> 32);
    const s32 magnitude = static_cast<s32>(code >> 1) + 1;
    return {code & 1 ? -magnitude : magnitude, prefix + 1 + suffixSize};
}

// Those of up to 8 bits, by suffixLength and the next 8 bits.
struct ShortLevel {
    s8 value;
    u8 length;
};
constexpr auto kShortLevels = [] {
    std::array<std::array<ShortLevel, 256>, 7> tables{};
    for (u32 suffixLength = 0; suffixLength < 7; ++suffixLength)
        for (u32 next = 1; next < 256; ++next)
            if (const Level level = DecodeLevel(next << 24, suffixLength); level.length <= 8)
                tables[suffixLength][next] = {static_cast<s8>(level.value), static_cast<u8>(level.length)};
    return tables;
}();

// From 32 bits that have been fetched.
[[gnu::always_inline]] inline Level ReadLevel(BitReader& reader, u32 suffixLength) {
    const ShortLevel brief = kShortLevels[suffixLength][reader.Held(8)];
    Level level = {brief.value, brief.length};
    if (level.length == 0) [[unlikely]]
        level = DecodeLevel(reader.Held(32), suffixLength);
    reader.Skip(level.length);
    return level;
}

// Levels from the highest frequency down.
[[gnu::always_inline]] inline bool ReadLevels(BitReader& reader, CoeffToken token, s16* levels) {
    static constexpr s16 kOnes[8][4] = {{1, 1, 1},  {1, 1, -1},  {1, -1, 1},  {1, -1, -1},
                                        {-1, 1, 1}, {-1, 1, -1}, {-1, -1, 1}, {-1, -1, -1}};
    const u32 ones = token.trailingOnes;
    std::memcpy(levels, kOnes[reader.Held(3)], sizeof(kOnes[0]));
    reader.Skip(ones);
    if (ones == token.coefficients) return true;

    Level level = ReadLevel(reader, token.coefficients > 10 && ones < 3);
    if (level.length == 0) return false;
    if (ones < 3) level.value += level.value < 0 ? -1 : 1;  // 1 would have been a trailing one
    levels[ones] = static_cast<s16>(level.value);
    u32 suffixLength = std::abs(level.value) > 3 ? 2 : 1;
    for (u32 i = ones + 1; i < token.coefficients; ++i) {
        reader.Fetch();
        level = ReadLevel(reader, suffixLength);
        if (level.length == 0) return false;
        levels[i] = static_cast<s16>(level.value);
        static constexpr s32 kGrow[7] = {0, 3, 6, 12, 24, 48, INT32_MAX};  // larger levels make the next suffix longer
        suffixLength += std::abs(level.value) > kGrow[suffixLength];
    }
    return true;
}

// Reads what follows the token of a block of at most kMax coefficients and hands each to store(scan position, level).
template <u32 kMax, class Store>
[[gnu::always_inline]] inline bool ReadBlock(BitReader& reader, CoeffToken token, Store store) {
    s16 levels[16];
    const u32 count = token.coefficients;
    if (count > kMax || !ReadLevels(reader, token, levels)) return false;
    reader.Fetch();  // total_zeros and all runs take fewer bits
    u32 zeros = 0;
    if (count < kMax) {
        const ShortCode code = kMax == 4 ? kTotalZerosChromaDC[count - 1][reader.Held(3)]
                                         : H264DecCavlcTotalZerosTable[count - 1][reader.Held(9)];
        reader.Skip(code.length);
        zeros = code.value;
        if (code.length == 0 || count + zeros > kMax) return false;
    }
    u32 position = count + zeros - 1;
    store(position, levels[0]);
    for (u32 i = 1; i < count; ++i) {
        const ShortCode code = H264DecCavlcRunBeforeTable[std::min(zeros, 7u)][reader.Held(3)];
        u32 run = code.value, length = code.length;
        if (run == kLongRun) [[unlikely]] {
            run = static_cast<u32>(std::countl_zero(reader.Held(32))) + 4;  // 7 behind three 0 bits
            length = run - 3;
            if (run > zeros) return false;
        }
        reader.Skip(length);
        zeros -= run;
        position -= run + 1;
        store(position, levels[i]);
    }
    return true;
}

// A 4x4 block with its own count of coefficients; a first position of 1 leaves the DC out.
template <u32 kMax>
[[gnu::always_inline]] inline bool ReadBlock4x4(BitReader& reader, bool frame, const LevelScaler& scaler, s8* cell,
                                                s16* coeff) {
    const CoeffToken token = ReadToken(reader, cell);
    if (token.length == 0) return false;
    reader.Skip(token.length);
    *cell = token.coefficients;
    if (token.coefficients == 0) return true;
    const u8* const scan = H264DecScan4x4[frame].data() + (16 - kMax);
    return ReadBlock<kMax>(reader, token, [&](u32 position, s32 level) {
        coeff[scan[position]] = scaler.Scale<4>(level, scan[position]);
    });
}

// The walks below read through a copy of the reader, so that it stays in registers.
class ReaderCopy : public BitReader {
 public:
    explicit ReaderCopy(BitReader& reader) : BitReader(reader), original_(reader) {}
    ~ReaderCopy() { original_ = *this; }

 private:
    BitReader& original_;
};

template <u32 kMax>
[[gnu::noinline]] bool H264DecCavlcResidualLuma4x4(H264DecSliceContext& context, BitReader& contextReader,
                                                   const LevelScaler& scaler) {
    ReaderCopy reader(contextReader);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    if (kMax == 16) ClearCoefficients<256>(mb.as16Coeff);
    for (u32 blocks = BlocksOfPattern(mb.u8Cbp); blocks != 0; blocks &= blocks - 1) {
        const s32 b = std::countr_zero(blocks);
        s8* const cell = context.as8NnzCache + H264DecCachePos[b];
        if (!ReadBlock4x4<kMax>(reader, frame, scaler, cell, mb.as16Coeff + 16 * b)) return false;
        if (*cell != 0) mb.u16LumaCodedFlags |= static_cast<u16>(1 << b);
    }
    return true;
}

// Each 8x8 block comes as four interleaved blocks of 16 coefficients.
[[gnu::noinline]] bool H264DecCavlcResidualLuma8x8(H264DecSliceContext& context, BitReader& contextReader,
                                                   const LevelScaler& scaler) {
    ReaderCopy reader(contextReader);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const u8* const scan = H264DecScan8x8[context.tPic.l32CurPicStruct == kFrame].data();
    for (u32 quadrants = mb.u8Cbp & 15; quadrants != 0; quadrants &= quadrants - 1) {
        const s32 quadrant = std::countr_zero(quadrants);
        s16* const coeff = mb.as16Coeff + 64 * quadrant;
        ClearCoefficients<64>(coeff);
        u32 coefficients = 0;
        for (u32 part = 0; part < 4; ++part) {
            s8* const cell = context.as8NnzCache + H264DecCachePos[4 * quadrant + part];
            const CoeffToken token = ReadToken(reader, cell);
            if (token.length == 0) return false;
            reader.Skip(token.length);
            *cell = token.coefficients;
            coefficients += token.coefficients;
            if (token.coefficients == 0) continue;
            const bool good = ReadBlock<16>(reader, token, [&](u32 position, s32 level) {
                const u32 index = scan[4 * position + part];
                coeff[index] = scaler.Scale<6>(level, index);
            });
            if (!good) return false;
        }
        // Deblocking takes the pattern for the presence of coefficients.
        if (coefficients)
            mb.u16LumaCodedFlags |= static_cast<u16>(15 << 4 * quadrant);
        else
            mb.u8Cbp &= static_cast<u8>(~(1 << quadrant));
    }
    return true;
}

bool H264DecCavlcResidualLumaDC(H264DecSliceContext& context, BitReader& contextReader, const LevelScaler& scaler) {
    ReaderCopy reader(contextReader);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const CoeffToken token = ReadToken(reader, context.as8NnzCache + H264DecCachePos[0]);
    if (token.length == 0) return false;
    reader.Skip(token.length);
    if (token.coefficients == 0) return true;
    const u8* const scan = H264DecDCScan4x4[context.tPic.l32CurPicStruct == kFrame];
    s16 levels[16] = {};
    const auto store = [&](u32 position, s32 level) { levels[scan[position]] = static_cast<s16>(level); };
    if (!ReadBlock<16>(reader, token, store)) return false;
    mb.u16LumaCodedFlags = static_cast<u16>(PlaceLumaDC(levels, scaler, mb.as16Coeff));
    return true;
}

bool H264DecCavlcResidualChromaDC(H264DecSliceContext& context, BitReader& contextReader,
                                  const ChromaScalers& scalers) {
    ReaderCopy reader(contextReader);
    H264DecMBInfo& mb = *context.ptMBInfo;
    ClearCoefficients<128>(mb.as16Coeff + 256);
    for (u32 plane = 0; plane < 2; ++plane) {
        const CoeffToken token = ReadTokenChromaDC(reader);
        reader.Skip(token.length);
        if (token.coefficients == 0) continue;
        s16 levels[4] = {};
        const auto store = [&](u32 position, s32 level) { levels[position] = static_cast<s16>(level); };
        if (!ReadBlock<4>(reader, token, store)) return false;
        PlaceChromaDC(levels, scalers[plane], mb.as16Coeff + 256 + 64 * plane);
        mb.u32ChromaCodedFlags |= 1u << plane;
    }
    return true;
}

[[gnu::noinline]] bool H264DecCavlcResidualChromaAC(H264DecSliceContext& context, BitReader& contextReader,
                                                    const ChromaScalers& scalers) {
    ReaderCopy reader(contextReader);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    for (u32 b = 0; b < 8; ++b) {
        s8* const cell = context.as8NnzCache + H264DecCachePos[16 + b];
        if (!ReadBlock4x4<15>(reader, frame, scalers[b >> 2], cell, mb.as16Coeff + 256 + 16 * b)) return false;
        if (*cell != 0) mb.u32ChromaCodedFlags |= 1u << (8 + b);
    }
    return true;
}

}  // namespace

u32 H264DecCavlcResidual(H264DecSliceContext& context, BitReader& reader) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool intra = IsIntra(mb.s8MbType);
    u32 error = 0;
    if (mb.s8MbType == kMbIntra16x16) {
        const LevelScaler scaler = LumaScaler4x4(context, true, mb.u8QpY);
        ClearCoefficients<256>(mb.as16Coeff);
        if (!H264DecCavlcResidualLumaDC(context, reader, scaler))
            error = kErrors["ERR_VID_H264DEC_INTRA_LUMA_DC"];
        else if (mb.u8Cbp & 15 && !H264DecCavlcResidualLuma4x4<15>(context, reader, scaler))
            error = kErrors["ERR_VID_H264DEC_INTER_ELSE_LUMA"];
    } else if (mb.u8Cbp & 15) {
        const bool good =
            mb.u8Transform8x8Flag
                ? H264DecCavlcResidualLuma8x8(context, reader, LumaScaler8x8(context, intra, mb.u8QpY))
                : H264DecCavlcResidualLuma4x4<16>(context, reader, LumaScaler4x4(context, intra, mb.u8QpY));
        if (!good) error = kErrors["ERR_VID_H264DEC_INTER_ELSE_LUMA"];
    }
    if (error || mb.u8Cbp < 16) return error;
    const ChromaScalers scalers = ChromaScalersOf(context, intra);
    if (!H264DecCavlcResidualChromaDC(context, reader, scalers))
        return kErrors["ERR_VID_H264DEC_RESIDUAL_COEFF_PREFIX"];
    if (mb.u8Cbp >= 32 && !H264DecCavlcResidualChromaAC(context, reader, scalers))
        return kErrors["ERR_VID_H264DEC_INTER_CHROMA_AC"];
    return 0;
}

}  // namespace orv::h264dec
