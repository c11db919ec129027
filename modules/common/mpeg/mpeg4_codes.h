// The variable-length codes of H.263 and ISO/IEC 14496-2, from which decoders and encoders derive their look-ups.
#pragma once

#include <algorithm>
#include <span>

#include "common/mpeg/vlc.h"

namespace orv::mpeg {

// The values are places in the code tables: 4 * type + CBPC indexes kMcbpcInterCodes, and the
// intra list begins at MB_INTRA. Place 13, for example, is type 13 / 4 = 3, MB_INTRA, with CBPC 13
// % 4 = 1. Reordering the types would silently give them each other's codes. MB_NOT_CODED lies
// outside the tables and must not index them.
enum MbType : s8 { MB_NOT_CODED = -1, MB_INTER, MB_INTER_Q, MB_INTER4V, MB_INTRA, MB_INTRA_Q, MB_INTER4V_Q };

// A sign bit follows the code, 1 for a negative level.
struct TcoefCode {
    // The length leaves the sign bit out, so a decoder's look-up stores one more. The first inter
    // code, 10, is sent as 100 for +1 and as 101 for -1.
    VlcCode code;
    // The level is a magnitude and must not be 0 here, since a look-up entry of level 0 stands for
    // the escape or for no code.
    u8 last, run, level;
};

// clang-format off
// MCBPC of I pictures by 4 * (type - MB_INTRA) + CBPC.
inline constexpr VlcCode kMcbpcIntraCodes[8] = {
    {0x1, 1}, {0x1, 3}, {0x2, 3}, {0x3, 3},
    {0x1, 4}, {0x1, 6}, {0x2, 6}, {0x3, 6}};

// MCBPC of P pictures by 4 * type + CBPC. Only H.263 has the last four.
inline constexpr VlcCode kMcbpcInterCodes[24] = {
    {0x1, 1}, {0x3, 4}, {0x2, 4}, {0x5, 6},
    {0x3, 3}, {0x7, 7}, {0x6, 7}, {0x5, 9},
    {0x2, 3}, {0x5, 7}, {0x4, 7}, {0x5, 8},
    {0x3, 5}, {0x4, 8}, {0x3, 8}, {0x3, 7},
    {0x4, 6}, {0x4, 9}, {0x3, 9}, {0x2, 9},
    {0x2, 11}, {0xC, 13}, {0xE, 13}, {0xF, 13}};
// Eight zeros and a 1. Neither MCBPC list has it, so a look-up answers kNoSuchCode and consumes
// nothing, and a reader has to compare with this code itself.
inline constexpr VlcCode kMcbpcStuffing = {0x1, 9};

// By the luma pattern of an intra macroblock; that of an inter macroblock is 15 less the index.
inline constexpr VlcCode kCbpyCodes[16] = {
    {0x3, 4}, {0x5, 5}, {0x4, 5}, {0x9, 4}, {0x3, 5}, {0x7, 4}, {0x2, 6}, {0xB, 4},
    {0x2, 5}, {0x3, 6}, {0x5, 4}, {0xA, 4}, {0x4, 4}, {0x8, 4}, {0x6, 4}, {0x3, 2}};

// The change of the quantiser by its two bits.
inline constexpr s8 kDquant[4] = {-1, -2, 1, 2};

// By magnitude; a sign bit follows unless it is 0.
inline constexpr VlcCode kMvdCodes[33] = {
    {0x1, 1}, {0x1, 2}, {0x1, 3}, {0x1, 4}, {0x3, 6}, {0x5, 7}, {0x4, 7}, {0x3, 7},
    {0xB, 9}, {0xA, 9}, {0x9, 9}, {0x11, 10}, {0x10, 10}, {0xF, 10}, {0xE, 10}, {0xD, 10},
    {0xC, 10}, {0xB, 10}, {0xA, 10}, {0x9, 10}, {0x8, 10}, {0x7, 10}, {0x6, 10}, {0x5, 10},
    {0x4, 10}, {0x7, 11}, {0x6, 11}, {0x5, 11}, {0x4, 11}, {0x3, 11}, {0x2, 11}, {0x3, 12},
    {0x2, 12}};

// By the size of an intra DC difference.
inline constexpr VlcCode kDcSizeLumaCodes[13] = {
    {0x3, 3}, {0x3, 2}, {0x2, 2}, {0x2, 3}, {0x1, 3}, {0x1, 4}, {0x1, 5}, {0x1, 6},
    {0x1, 7}, {0x1, 8}, {0x1, 9}, {0x1, 10}, {0x1, 11}};
// From size 2 on, the code is size - 1 zeros and a 1, followed by as many bits as the size says. A
// difference of -5 has size 3 and is sent as -5 + 8 - 1 = 2, so 001 and then 010. Size 0 has no
// further bits and must not reach ReadDcDifference, which shifts by size - 1.
inline constexpr VlcCode kDcSizeChromaCodes[13] = {
    {0x3, 2}, {0x2, 2}, {0x1, 2}, {0x1, 3}, {0x1, 4}, {0x1, 5}, {0x1, 6}, {0x1, 7},
    {0x1, 8}, {0x1, 9}, {0x1, 10}, {0x1, 11}, {0x1, 12}};

// All blocks of H.263, and the inter blocks of MPEG-4.
inline constexpr TcoefCode kTcoefInterCodes[102] = {
    {{0x2, 2}, 0, 0, 1}, {{0xF, 4}, 0, 0, 2}, {{0x15, 6}, 0, 0, 3}, {{0x17, 7}, 0, 0, 4},
    {{0x1F, 8}, 0, 0, 5}, {{0x25, 9}, 0, 0, 6}, {{0x24, 9}, 0, 0, 7}, {{0x21, 10}, 0, 0, 8},
    {{0x20, 10}, 0, 0, 9}, {{0x7, 11}, 0, 0, 10}, {{0x6, 11}, 0, 0, 11}, {{0x20, 11}, 0, 0, 12},
    {{0x6, 3}, 0, 1, 1}, {{0x14, 6}, 0, 1, 2}, {{0x1E, 8}, 0, 1, 3}, {{0xF, 10}, 0, 1, 4},
    {{0x21, 11}, 0, 1, 5}, {{0x50, 12}, 0, 1, 6}, {{0xE, 4}, 0, 2, 1}, {{0x1D, 8}, 0, 2, 2},
    {{0xE, 10}, 0, 2, 3}, {{0x51, 12}, 0, 2, 4}, {{0xD, 5}, 0, 3, 1}, {{0x23, 9}, 0, 3, 2},
    {{0xD, 10}, 0, 3, 3}, {{0xC, 5}, 0, 4, 1}, {{0x22, 9}, 0, 4, 2}, {{0x52, 12}, 0, 4, 3},
    {{0xB, 5}, 0, 5, 1}, {{0xC, 10}, 0, 5, 2}, {{0x53, 12}, 0, 5, 3}, {{0x13, 6}, 0, 6, 1},
    {{0xB, 10}, 0, 6, 2}, {{0x54, 12}, 0, 6, 3}, {{0x12, 6}, 0, 7, 1}, {{0xA, 10}, 0, 7, 2},
    {{0x11, 6}, 0, 8, 1}, {{0x9, 10}, 0, 8, 2}, {{0x10, 6}, 0, 9, 1}, {{0x8, 10}, 0, 9, 2},
    {{0x16, 7}, 0, 10, 1}, {{0x55, 12}, 0, 10, 2}, {{0x15, 7}, 0, 11, 1}, {{0x14, 7}, 0, 12, 1},
    {{0x1C, 8}, 0, 13, 1}, {{0x1B, 8}, 0, 14, 1}, {{0x21, 9}, 0, 15, 1}, {{0x20, 9}, 0, 16, 1},
    {{0x1F, 9}, 0, 17, 1}, {{0x1E, 9}, 0, 18, 1}, {{0x1D, 9}, 0, 19, 1}, {{0x1C, 9}, 0, 20, 1},
    {{0x1B, 9}, 0, 21, 1}, {{0x1A, 9}, 0, 22, 1}, {{0x22, 11}, 0, 23, 1}, {{0x23, 11}, 0, 24, 1},
    {{0x56, 12}, 0, 25, 1}, {{0x57, 12}, 0, 26, 1}, {{0x7, 4}, 1, 0, 1}, {{0x19, 9}, 1, 0, 2},
    {{0x5, 11}, 1, 0, 3}, {{0xF, 6}, 1, 1, 1}, {{0x4, 11}, 1, 1, 2}, {{0xE, 6}, 1, 2, 1},
    {{0xD, 6}, 1, 3, 1}, {{0xC, 6}, 1, 4, 1}, {{0x13, 7}, 1, 5, 1}, {{0x12, 7}, 1, 6, 1},
    {{0x11, 7}, 1, 7, 1}, {{0x10, 7}, 1, 8, 1}, {{0x1A, 8}, 1, 9, 1}, {{0x19, 8}, 1, 10, 1},
    {{0x18, 8}, 1, 11, 1}, {{0x17, 8}, 1, 12, 1}, {{0x16, 8}, 1, 13, 1}, {{0x15, 8}, 1, 14, 1},
    {{0x14, 8}, 1, 15, 1}, {{0x13, 8}, 1, 16, 1}, {{0x18, 9}, 1, 17, 1}, {{0x17, 9}, 1, 18, 1},
    {{0x16, 9}, 1, 19, 1}, {{0x15, 9}, 1, 20, 1}, {{0x14, 9}, 1, 21, 1}, {{0x13, 9}, 1, 22, 1},
    {{0x12, 9}, 1, 23, 1}, {{0x11, 9}, 1, 24, 1}, {{0x7, 10}, 1, 25, 1}, {{0x6, 10}, 1, 26, 1},
    {{0x5, 10}, 1, 27, 1}, {{0x4, 10}, 1, 28, 1}, {{0x24, 11}, 1, 29, 1}, {{0x25, 11}, 1, 30, 1},
    {{0x26, 11}, 1, 31, 1}, {{0x27, 11}, 1, 32, 1}, {{0x58, 12}, 1, 33, 1}, {{0x59, 12}, 1, 34, 1},
    {{0x5A, 12}, 1, 35, 1}, {{0x5B, 12}, 1, 36, 1}, {{0x5C, 12}, 1, 37, 1}, {{0x5D, 12}, 1, 38, 1},
    {{0x5E, 12}, 1, 39, 1}, {{0x5F, 12}, 1, 40, 1}};

// The intra blocks of MPEG-4. The code words are the same 102 as in the inter list but mean other
// events: 110 is run 0 and level 2 here, run 1 and level 1 there. A mix-up of the two lists is
// therefore not noticed at the code; it just yields other coefficients.
inline constexpr TcoefCode kTcoefIntraCodes[102] = {
    {{0x2, 2}, 0, 0, 1}, {{0x6, 3}, 0, 0, 2}, {{0xF, 4}, 0, 0, 3}, {{0xD, 5}, 0, 0, 4},
    {{0xC, 5}, 0, 0, 5}, {{0x15, 6}, 0, 0, 6}, {{0x13, 6}, 0, 0, 7}, {{0x12, 6}, 0, 0, 8},
    {{0x17, 7}, 0, 0, 9}, {{0x1F, 8}, 0, 0, 10}, {{0x1E, 8}, 0, 0, 11}, {{0x1D, 8}, 0, 0, 12},
    {{0x25, 9}, 0, 0, 13}, {{0x24, 9}, 0, 0, 14}, {{0x23, 9}, 0, 0, 15}, {{0x21, 9}, 0, 0, 16},
    {{0x21, 10}, 0, 0, 17}, {{0x20, 10}, 0, 0, 18}, {{0xF, 10}, 0, 0, 19}, {{0xE, 10}, 0, 0, 20},
    {{0x7, 11}, 0, 0, 21}, {{0x6, 11}, 0, 0, 22}, {{0x20, 11}, 0, 0, 23}, {{0x21, 11}, 0, 0, 24},
    {{0x50, 12}, 0, 0, 25}, {{0x51, 12}, 0, 0, 26}, {{0x52, 12}, 0, 0, 27}, {{0xE, 4}, 0, 1, 1},
    {{0x14, 6}, 0, 1, 2}, {{0x16, 7}, 0, 1, 3}, {{0x1C, 8}, 0, 1, 4}, {{0x20, 9}, 0, 1, 5},
    {{0x1F, 9}, 0, 1, 6}, {{0xD, 10}, 0, 1, 7}, {{0x22, 11}, 0, 1, 8}, {{0x53, 12}, 0, 1, 9},
    {{0x55, 12}, 0, 1, 10}, {{0xB, 5}, 0, 2, 1}, {{0x15, 7}, 0, 2, 2}, {{0x1E, 9}, 0, 2, 3},
    {{0xC, 10}, 0, 2, 4}, {{0x56, 12}, 0, 2, 5}, {{0x11, 6}, 0, 3, 1}, {{0x1B, 8}, 0, 3, 2},
    {{0x1D, 9}, 0, 3, 3}, {{0xB, 10}, 0, 3, 4}, {{0x10, 6}, 0, 4, 1}, {{0x22, 9}, 0, 4, 2},
    {{0xA, 10}, 0, 4, 3}, {{0xD, 6}, 0, 5, 1}, {{0x1C, 9}, 0, 5, 2}, {{0x8, 10}, 0, 5, 3},
    {{0x12, 7}, 0, 6, 1}, {{0x1B, 9}, 0, 6, 2}, {{0x54, 12}, 0, 6, 3}, {{0x14, 7}, 0, 7, 1},
    {{0x1A, 9}, 0, 7, 2}, {{0x57, 12}, 0, 7, 3}, {{0x19, 8}, 0, 8, 1}, {{0x9, 10}, 0, 8, 2},
    {{0x18, 8}, 0, 9, 1}, {{0x23, 11}, 0, 9, 2}, {{0x17, 8}, 0, 10, 1}, {{0x19, 9}, 0, 11, 1},
    {{0x18, 9}, 0, 12, 1}, {{0x7, 10}, 0, 13, 1}, {{0x58, 12}, 0, 14, 1}, {{0x7, 4}, 1, 0, 1},
    {{0xC, 6}, 1, 0, 2}, {{0x16, 8}, 1, 0, 3}, {{0x17, 9}, 1, 0, 4}, {{0x6, 10}, 1, 0, 5},
    {{0x5, 11}, 1, 0, 6}, {{0x4, 11}, 1, 0, 7}, {{0x59, 12}, 1, 0, 8}, {{0xF, 6}, 1, 1, 1},
    {{0x16, 9}, 1, 1, 2}, {{0x5, 10}, 1, 1, 3}, {{0xE, 6}, 1, 2, 1}, {{0x4, 10}, 1, 2, 2},
    {{0x11, 7}, 1, 3, 1}, {{0x24, 11}, 1, 3, 2}, {{0x10, 7}, 1, 4, 1}, {{0x25, 11}, 1, 4, 2},
    {{0x13, 7}, 1, 5, 1}, {{0x5A, 12}, 1, 5, 2}, {{0x15, 8}, 1, 6, 1}, {{0x5B, 12}, 1, 6, 2},
    {{0x14, 8}, 1, 7, 1}, {{0x13, 8}, 1, 8, 1}, {{0x1A, 8}, 1, 9, 1}, {{0x15, 9}, 1, 10, 1},
    {{0x14, 9}, 1, 11, 1}, {{0x13, 9}, 1, 12, 1}, {{0x12, 9}, 1, 13, 1}, {{0x11, 9}, 1, 14, 1},
    {{0x26, 11}, 1, 15, 1}, {{0x27, 11}, 1, 16, 1}, {{0x5C, 12}, 1, 17, 1}, {{0x5D, 12}, 1, 18, 1},
    {{0x5E, 12}, 1, 19, 1}, {{0x5F, 12}, 1, 20, 1}};
// No code of either list begins with these seven bits, 0000011. The look-up thus has level 0
// there, and the reader compares with this code to tell an escape from an error.
inline constexpr VlcCode kTcoefEscape = {0x3, 7};
// clang-format on

// What the first two escapes of MPEG-4 add; 0 where the table has no code.
struct TcoefLimits {
    // The first escape sends a level less this limit. For inter codes with last 0 and run 0 it is
    // 12, so level 13 goes out as the code of level 1.
    u8 lmax[2][64];  // by last and run: the largest level that has a code
    // The second escape sends a run less this limit and less 1 more, which is not included here.
    // For inter codes with last 0 and level 1 it is 26, so run 27 goes out as run 0. A 0 can also
    // be a true limit: inter level 12 has a code with run 0 only.
    u8 rmax[2][64];  // by last and level: the longest run that has a code
};

// Runs at compile time, so a run or level of 64 or more in a list stops the build instead of
// writing past the arrays.
consteval TcoefLimits LimitsOf(std::span<const TcoefCode> codes) {
    TcoefLimits limits = {};
    for (const TcoefCode& c : codes) {
        // The maximum makes the order of the list irrelevant. Intra codes with last 1 and run 0
        // have levels 1 to 8, so lmax[1][0] ends at 8.
        limits.lmax[c.last][c.run] = std::max(limits.lmax[c.last][c.run], c.level);
        limits.rmax[c.last][c.level] = std::max(limits.rmax[c.last][c.level], c.run);
    }
    return limits;
}
inline constexpr TcoefLimits kTcoefInterLimits = LimitsOf(kTcoefInterCodes);
inline constexpr TcoefLimits kTcoefIntraLimits = LimitsOf(kTcoefIntraCodes);

}  // namespace orv::mpeg
