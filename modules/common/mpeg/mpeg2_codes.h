// The variable-length codes of ISO/IEC 13818-2 Annex B, from which decoder and encoder derive their look-ups.
#pragma once

#include "common/mpeg/vlc.h"

namespace orv::mpeg {

// Bits that combine into the type of a macroblock. In the tables below INTRA stands alone or with
// QUANT, and QUANT comes only with INTRA or PATTERN, where there are coefficients to scale.
enum Mpeg2MbFlags : u8 {
    MPEG2_MB_INTRA = 0x01,
    // A coded block pattern follows. Intra types lack this bit although their blocks are coded, so
    // its absence means no coefficients only where INTRA is clear too.
    MPEG2_MB_PATTERN = 0x02,
    MPEG2_MB_BACKWARD = 0x04,
    MPEG2_MB_FORWARD = 0x08,
    // The macroblock brings a quantiser scale code of its own, which also holds for those after it
    // until another replaces it.
    MPEG2_MB_QUANT = 0x10
};

struct Mpeg2MbTypeCode {
    VlcCode code;
    u8 flags;
};

// A sign bit follows the code, 1 for a negative level.
struct Mpeg2CoefficientCode {
    // Its length leaves out the sign bit. In table B-14, level -2 with run 0 is 0100 and then 1,
    // five bits in all. The longest codes have 16 bits, so a reader needs 17 at hand.
    VlcCode code;
    // The run counts the zeros before the coefficient in scan order; the level is a magnitude from
    // 1 to 40. A pair that the table lacks, such as run 2 with level 6, takes the escape code.
    u8 run, level;
};

// clang-format off
// Table B-1, by the increment less 1. Each escape adds 33.
inline constexpr VlcCode kMpeg2AddressIncrementCodes[33] = {
    {0x1, 1}, {0x3, 3}, {0x2, 3}, {0x3, 4}, {0x2, 4}, {0x3, 5}, {0x2, 5}, {0x7, 7},
    {0x6, 7}, {0xB, 8}, {0xA, 8}, {0x9, 8}, {0x8, 8}, {0x7, 8}, {0x6, 8}, {0x17, 10},
    {0x16, 10}, {0x15, 10}, {0x14, 10}, {0x13, 10}, {0x12, 10}, {0x23, 11}, {0x22, 11}, {0x21, 11},
    {0x20, 11}, {0x1F, 11}, {0x1E, 11}, {0x1D, 11}, {0x1C, 11}, {0x1B, 11}, {0x1A, 11}, {0x19, 11},
    {0x18, 11}};
// May come several times before the code that ends the increment. An increment of 40 is one escape
// and 00010, the code for 7; 66 is one escape and the code for 33, as the last part is at least 1.
inline constexpr VlcCode kMpeg2AddressEscape = {0x8, 11};
// MPEG-1's stuffing code, which differs from the escape in its last three bits. It adds nothing to
// the increment.
inline constexpr VlcCode kMpeg2AddressStuffing = {0xF, 11};

// Tables B-2 to B-4.
inline constexpr Mpeg2MbTypeCode kMpeg2MbTypesI[] = {
    {{0x1, 1}, MPEG2_MB_INTRA},
    {{0x1, 2}, MPEG2_MB_QUANT | MPEG2_MB_INTRA}};
// PATTERN without FORWARD still predicts from the reference picture, with a vector of zero that is
// not in the stream. Six zero bits are no code here, so a look-up needs a way to report failure.
inline constexpr Mpeg2MbTypeCode kMpeg2MbTypesP[] = {
    {{0x1, 1}, MPEG2_MB_FORWARD | MPEG2_MB_PATTERN},
    {{0x1, 2}, MPEG2_MB_PATTERN},
    {{0x1, 3}, MPEG2_MB_FORWARD},
    {{0x3, 5}, MPEG2_MB_INTRA},
    {{0x2, 5}, MPEG2_MB_QUANT | MPEG2_MB_FORWARD | MPEG2_MB_PATTERN},
    {{0x1, 5}, MPEG2_MB_QUANT | MPEG2_MB_PATTERN},
    {{0x1, 6}, MPEG2_MB_QUANT | MPEG2_MB_INTRA}};
// Each type that is not intra names at least one direction, unlike in P pictures. Without QUANT,
// the last bit of such a code tells whether a pattern follows: 0010 is FORWARD alone, 0011 is
// FORWARD with PATTERN.
inline constexpr Mpeg2MbTypeCode kMpeg2MbTypesB[] = {
    {{0x2, 2}, MPEG2_MB_FORWARD | MPEG2_MB_BACKWARD},
    {{0x3, 2}, MPEG2_MB_FORWARD | MPEG2_MB_BACKWARD | MPEG2_MB_PATTERN},
    {{0x2, 3}, MPEG2_MB_BACKWARD},
    {{0x3, 3}, MPEG2_MB_BACKWARD | MPEG2_MB_PATTERN},
    {{0x2, 4}, MPEG2_MB_FORWARD},
    {{0x3, 4}, MPEG2_MB_FORWARD | MPEG2_MB_PATTERN},
    {{0x3, 5}, MPEG2_MB_INTRA},
    {{0x2, 5}, MPEG2_MB_QUANT | MPEG2_MB_FORWARD | MPEG2_MB_BACKWARD | MPEG2_MB_PATTERN},
    {{0x3, 6}, MPEG2_MB_QUANT | MPEG2_MB_FORWARD | MPEG2_MB_PATTERN},
    {{0x2, 6}, MPEG2_MB_QUANT | MPEG2_MB_BACKWARD | MPEG2_MB_PATTERN},
    {{0x1, 6}, MPEG2_MB_QUANT | MPEG2_MB_INTRA}};

// Table B-9, by pattern. 4:2:0 forbids the code of 0.
inline constexpr VlcCode kMpeg2PatternCodes[64] = {
    {0x1, 9}, {0xB, 5}, {0x9, 5}, {0xD, 6}, {0xD, 4}, {0x17, 7}, {0x13, 7}, {0x1F, 8},
    {0xC, 4}, {0x16, 7}, {0x12, 7}, {0x1E, 8}, {0x13, 5}, {0x1B, 8}, {0x17, 8}, {0x13, 8},
    {0xB, 4}, {0x15, 7}, {0x11, 7}, {0x1D, 8}, {0x11, 5}, {0x19, 8}, {0x15, 8}, {0x11, 8},
    {0xF, 6}, {0xF, 8}, {0xD, 8}, {0x3, 9}, {0xF, 5}, {0xB, 8}, {0x7, 8}, {0x7, 9},
    {0xA, 4}, {0x14, 7}, {0x10, 7}, {0x1C, 8}, {0xE, 6}, {0xE, 8}, {0xC, 8}, {0x2, 9},
    {0x10, 5}, {0x18, 8}, {0x14, 8}, {0x10, 8}, {0xE, 5}, {0xA, 8}, {0x6, 8}, {0x6, 9},
    {0x12, 5}, {0x1A, 8}, {0x16, 8}, {0x12, 8}, {0xD, 5}, {0x9, 8}, {0x5, 8}, {0x5, 9},
    {0xC, 5}, {0x8, 8}, {0x4, 8}, {0x4, 9}, {0x7, 3}, {0xA, 5}, {0x8, 5}, {0xC, 6}};

// Table B-10, by magnitude; a sign bit follows unless it is 0.
inline constexpr VlcCode kMpeg2MotionCodes[17] = {
    {0x1, 1}, {0x1, 2}, {0x1, 3}, {0x1, 4}, {0x3, 6}, {0x5, 7}, {0x4, 7}, {0x3, 7},
    {0xB, 9}, {0xA, 9}, {0x9, 9}, {0x11, 10}, {0x10, 10}, {0xF, 10}, {0xE, 10}, {0xD, 10},
    {0xC, 10}};

// Tables B-12 and B-13, by the size of an intra DC difference.
inline constexpr VlcCode kMpeg2DcSizeLumaCodes[12] = {
    {0x4, 3}, {0x0, 2}, {0x1, 2}, {0x5, 3}, {0x6, 3}, {0xE, 4},
    {0x1E, 5}, {0x3E, 6}, {0x7E, 7}, {0xFE, 8}, {0x1FE, 9}, {0x1FF, 9}};
// The index is the number of bits that follow with the difference itself; size 0 has none. A
// leading 0 in them marks a negative one: after 110 for size 3, 101 gives 5 and 010 gives 2 - 7 =
// -5. The longest code has ten bits, against nine for luma.
inline constexpr VlcCode kMpeg2DcSizeChromaCodes[12] = {
    {0x0, 2}, {0x1, 2}, {0x2, 2}, {0x6, 3}, {0xE, 4}, {0x1E, 5},
    {0x3E, 6}, {0x7E, 7}, {0xFE, 8}, {0x1FE, 9}, {0x3FE, 10}, {0x3FF, 10}};

// Table B-14. As the first coefficient of a non-intra block, run 0 with level 1 is a single 1 and the sign.
inline constexpr Mpeg2CoefficientCode kMpeg2CoefficientsZero[111] = {
    {{0x3, 2}, 0, 1}, {{0x4, 4}, 0, 2}, {{0x5, 5}, 0, 3}, {{0x6, 7}, 0, 4}, {{0x26, 8}, 0, 5},
    {{0x21, 8}, 0, 6}, {{0xA, 10}, 0, 7}, {{0x1D, 12}, 0, 8}, {{0x18, 12}, 0, 9}, {{0x13, 12}, 0, 10},
    {{0x10, 12}, 0, 11}, {{0x1A, 13}, 0, 12}, {{0x19, 13}, 0, 13}, {{0x18, 13}, 0, 14}, {{0x17, 13}, 0, 15},
    {{0x1F, 14}, 0, 16}, {{0x1E, 14}, 0, 17}, {{0x1D, 14}, 0, 18}, {{0x1C, 14}, 0, 19}, {{0x1B, 14}, 0, 20},
    {{0x1A, 14}, 0, 21}, {{0x19, 14}, 0, 22}, {{0x18, 14}, 0, 23}, {{0x17, 14}, 0, 24}, {{0x16, 14}, 0, 25},
    {{0x15, 14}, 0, 26}, {{0x14, 14}, 0, 27}, {{0x13, 14}, 0, 28}, {{0x12, 14}, 0, 29}, {{0x11, 14}, 0, 30},
    {{0x10, 14}, 0, 31}, {{0x18, 15}, 0, 32}, {{0x17, 15}, 0, 33}, {{0x16, 15}, 0, 34}, {{0x15, 15}, 0, 35},
    {{0x14, 15}, 0, 36}, {{0x13, 15}, 0, 37}, {{0x12, 15}, 0, 38}, {{0x11, 15}, 0, 39}, {{0x10, 15}, 0, 40},
    {{0x3, 3}, 1, 1}, {{0x6, 6}, 1, 2}, {{0x25, 8}, 1, 3}, {{0xC, 10}, 1, 4}, {{0x1B, 12}, 1, 5},
    {{0x16, 13}, 1, 6}, {{0x15, 13}, 1, 7}, {{0x1F, 15}, 1, 8}, {{0x1E, 15}, 1, 9}, {{0x1D, 15}, 1, 10},
    {{0x1C, 15}, 1, 11}, {{0x1B, 15}, 1, 12}, {{0x1A, 15}, 1, 13}, {{0x19, 15}, 1, 14}, {{0x13, 16}, 1, 15},
    {{0x12, 16}, 1, 16}, {{0x11, 16}, 1, 17}, {{0x10, 16}, 1, 18}, {{0x5, 4}, 2, 1}, {{0x4, 7}, 2, 2},
    {{0xB, 10}, 2, 3}, {{0x14, 12}, 2, 4}, {{0x14, 13}, 2, 5}, {{0x7, 5}, 3, 1}, {{0x24, 8}, 3, 2},
    {{0x1C, 12}, 3, 3}, {{0x13, 13}, 3, 4}, {{0x6, 5}, 4, 1}, {{0xF, 10}, 4, 2}, {{0x12, 12}, 4, 3},
    {{0x7, 6}, 5, 1}, {{0x9, 10}, 5, 2}, {{0x12, 13}, 5, 3}, {{0x5, 6}, 6, 1}, {{0x1E, 12}, 6, 2},
    {{0x14, 16}, 6, 3}, {{0x4, 6}, 7, 1}, {{0x15, 12}, 7, 2}, {{0x7, 7}, 8, 1}, {{0x11, 12}, 8, 2},
    {{0x5, 7}, 9, 1}, {{0x11, 13}, 9, 2}, {{0x27, 8}, 10, 1}, {{0x10, 13}, 10, 2}, {{0x23, 8}, 11, 1},
    {{0x1A, 16}, 11, 2}, {{0x22, 8}, 12, 1}, {{0x19, 16}, 12, 2}, {{0x20, 8}, 13, 1}, {{0x18, 16}, 13, 2},
    {{0xE, 10}, 14, 1}, {{0x17, 16}, 14, 2}, {{0xD, 10}, 15, 1}, {{0x16, 16}, 15, 2}, {{0x8, 10}, 16, 1},
    {{0x15, 16}, 16, 2}, {{0x1F, 12}, 17, 1}, {{0x1A, 12}, 18, 1}, {{0x19, 12}, 19, 1}, {{0x17, 12}, 20, 1},
    {{0x16, 12}, 21, 1}, {{0x1F, 13}, 22, 1}, {{0x1E, 13}, 23, 1}, {{0x1D, 13}, 24, 1}, {{0x1C, 13}, 25, 1},
    {{0x1B, 13}, 26, 1}, {{0x1F, 16}, 27, 1}, {{0x1E, 16}, 28, 1}, {{0x1D, 16}, 29, 1}, {{0x1C, 16}, 30, 1},
    {{0x1B, 16}, 31, 1}};
// No sign bit follows. As the first bits of a non-intra block, 10 is a coefficient of +1 instead,
// so the end can be looked for only after that: 1010 is +1 and then the end. After an intra DC it
// may come at once.
inline constexpr VlcCode kMpeg2EndOfBlockZero = {0x2, 2};

// Table B-15: intra blocks with intra_vlc_format.
inline constexpr Mpeg2CoefficientCode kMpeg2CoefficientsOne[111] = {
    {{0x2, 2}, 0, 1}, {{0x6, 3}, 0, 2}, {{0x7, 4}, 0, 3}, {{0x1C, 5}, 0, 4}, {{0x1D, 5}, 0, 5},
    {{0x5, 6}, 0, 6}, {{0x4, 6}, 0, 7}, {{0x7B, 7}, 0, 8}, {{0x7C, 7}, 0, 9}, {{0x23, 8}, 0, 10},
    {{0x22, 8}, 0, 11}, {{0xFA, 8}, 0, 12}, {{0xFB, 8}, 0, 13}, {{0xFE, 8}, 0, 14}, {{0xFF, 8}, 0, 15},
    {{0x1F, 14}, 0, 16}, {{0x1E, 14}, 0, 17}, {{0x1D, 14}, 0, 18}, {{0x1C, 14}, 0, 19}, {{0x1B, 14}, 0, 20},
    {{0x1A, 14}, 0, 21}, {{0x19, 14}, 0, 22}, {{0x18, 14}, 0, 23}, {{0x17, 14}, 0, 24}, {{0x16, 14}, 0, 25},
    {{0x15, 14}, 0, 26}, {{0x14, 14}, 0, 27}, {{0x13, 14}, 0, 28}, {{0x12, 14}, 0, 29}, {{0x11, 14}, 0, 30},
    {{0x10, 14}, 0, 31}, {{0x18, 15}, 0, 32}, {{0x17, 15}, 0, 33}, {{0x16, 15}, 0, 34}, {{0x15, 15}, 0, 35},
    {{0x14, 15}, 0, 36}, {{0x13, 15}, 0, 37}, {{0x12, 15}, 0, 38}, {{0x11, 15}, 0, 39}, {{0x10, 15}, 0, 40},
    {{0x2, 3}, 1, 1}, {{0x6, 5}, 1, 2}, {{0x79, 7}, 1, 3}, {{0x27, 8}, 1, 4}, {{0x20, 8}, 1, 5},
    {{0x16, 13}, 1, 6}, {{0x15, 13}, 1, 7}, {{0x1F, 15}, 1, 8}, {{0x1E, 15}, 1, 9}, {{0x1D, 15}, 1, 10},
    {{0x1C, 15}, 1, 11}, {{0x1B, 15}, 1, 12}, {{0x1A, 15}, 1, 13}, {{0x19, 15}, 1, 14}, {{0x13, 16}, 1, 15},
    {{0x12, 16}, 1, 16}, {{0x11, 16}, 1, 17}, {{0x10, 16}, 1, 18}, {{0x5, 5}, 2, 1}, {{0x7, 7}, 2, 2},
    {{0xFC, 8}, 2, 3}, {{0xC, 10}, 2, 4}, {{0x14, 13}, 2, 5}, {{0x7, 5}, 3, 1}, {{0x26, 8}, 3, 2},
    {{0x1C, 12}, 3, 3}, {{0x13, 13}, 3, 4}, {{0x6, 6}, 4, 1}, {{0xFD, 8}, 4, 2}, {{0x12, 12}, 4, 3},
    {{0x7, 6}, 5, 1}, {{0x4, 9}, 5, 2}, {{0x12, 13}, 5, 3}, {{0x6, 7}, 6, 1}, {{0x1E, 12}, 6, 2},
    {{0x14, 16}, 6, 3}, {{0x4, 7}, 7, 1}, {{0x15, 12}, 7, 2}, {{0x5, 7}, 8, 1}, {{0x11, 12}, 8, 2},
    {{0x78, 7}, 9, 1}, {{0x11, 13}, 9, 2}, {{0x7A, 7}, 10, 1}, {{0x10, 13}, 10, 2}, {{0x21, 8}, 11, 1},
    {{0x1A, 16}, 11, 2}, {{0x25, 8}, 12, 1}, {{0x19, 16}, 12, 2}, {{0x24, 8}, 13, 1}, {{0x18, 16}, 13, 2},
    {{0x5, 9}, 14, 1}, {{0x17, 16}, 14, 2}, {{0x7, 9}, 15, 1}, {{0x16, 16}, 15, 2}, {{0xD, 10}, 16, 1},
    {{0x15, 16}, 16, 2}, {{0x1F, 12}, 17, 1}, {{0x1A, 12}, 18, 1}, {{0x19, 12}, 19, 1}, {{0x17, 12}, 20, 1},
    {{0x16, 12}, 21, 1}, {{0x1F, 13}, 22, 1}, {{0x1E, 13}, 23, 1}, {{0x1D, 13}, 24, 1}, {{0x1C, 13}, 25, 1},
    {{0x1B, 13}, 26, 1}, {{0x1F, 16}, 27, 1}, {{0x1E, 16}, 28, 1}, {{0x1D, 16}, 29, 1}, {{0x1C, 16}, 30, 1},
    {{0x1B, 16}, 31, 1}};
// Four bits, 0110, without a sign. The end code of the other table, 10, is run 0 with level 1 in
// this one, so the end code and the coefficients have to be chosen together.
inline constexpr VlcCode kMpeg2EndOfBlockOne = {0x6, 4};

// Six bits of run and twelve of level follow.
inline constexpr VlcCode kMpeg2CoefficientEscape = {0x1, 6};
// clang-format on

}  // namespace orv::mpeg
