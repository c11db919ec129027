// Quantiser steps by quantiser index.
#pragma once

#include <algorithm>
#include <array>

#include "common/base/types.h"

namespace orv::svac2dec {

// Turns a quantiser index from 0 to 255 into the step that scales coefficient levels back up. A
// picture or segment index plus a small delta is clipped and looked up in one of two tables, one
// for the DC coefficient and one for the AC ones, and the step then goes with a level into the
// dequantising function. A separate pair converts between these indices and a coarser scale of 64
// numbers. Everything here is constant or a pure function, so there is no state to set up.
constexpr s32 kMaxQIndex = 255;

// Neighbouring indices may share a step: 1 and 2 both give 8. The last index gives 1336, against
// 1828 in the AC table.
inline constexpr s16 SVAC2DecDcQLookup[kMaxQIndex + 1] = {
    4,   8,   8,   9,   10,  11,  12,   12,   13,   14,   15,   16,   17,   18,  19,  19,  20,  21,  22,  23,  24,  25,
    26,  26,  27,  28,  29,  30,  31,   32,   32,   33,   34,   35,   36,   37,  38,  38,  39,  40,  41,  42,  43,  43,
    44,  45,  46,  47,  48,  48,  49,   50,   51,   52,   53,   53,   54,   55,  56,  57,  57,  58,  59,  60,  61,  62,
    62,  63,  64,  65,  66,  66,  67,   68,   69,   70,   70,   71,   72,   73,  74,  74,  75,  76,  77,  78,  78,  79,
    80,  81,  81,  82,  83,  84,  85,   85,   87,   88,   90,   92,   93,   95,  96,  98,  99,  101, 102, 104, 105, 107,
    108, 110, 111, 113, 114, 116, 117,  118,  120,  121,  123,  125,  127,  129, 131, 134, 136, 138, 140, 142, 144, 146,
    148, 150, 152, 154, 156, 158, 161,  164,  166,  169,  172,  174,  177,  180, 182, 185, 187, 190, 192, 195, 199, 202,
    205, 208, 211, 214, 217, 220, 223,  226,  230,  233,  237,  240,  243,  247, 250, 253, 257, 261, 265, 269, 272, 276,
    280, 284, 288, 292, 296, 300, 304,  309,  313,  317,  322,  326,  330,  335, 340, 344, 349, 354, 359, 364, 369, 374,
    379, 384, 389, 395, 400, 406, 411,  417,  423,  429,  435,  441,  447,  454, 461, 467, 475, 482, 489, 497, 505, 513,
    522, 530, 539, 549, 559, 569, 579,  590,  602,  614,  626,  640,  654,  668, 684, 700, 717, 736, 755, 775, 796, 819,
    843, 869, 896, 925, 955, 988, 1022, 1058, 1098, 1139, 1184, 1232, 1282, 1336};

// From index 1 to 95 the step is the index plus 7; after that it grows by ever larger amounts.
inline constexpr s16 SVAC2DecAcQLookup[kMaxQIndex + 1] = {
    4,    8,    9,    10,   11,   12,   13,   14,   15,   16,   17,   18,   19,   20,   21,   22,   23,   24,   25,
    26,   27,   28,   29,   30,   31,   32,   33,   34,   35,   36,   37,   38,   39,   40,   41,   42,   43,   44,
    45,   46,   47,   48,   49,   50,   51,   52,   53,   54,   55,   56,   57,   58,   59,   60,   61,   62,   63,
    64,   65,   66,   67,   68,   69,   70,   71,   72,   73,   74,   75,   76,   77,   78,   79,   80,   81,   82,
    83,   84,   85,   86,   87,   88,   89,   90,   91,   92,   93,   94,   95,   96,   97,   98,   99,   100,  101,
    102,  104,  106,  108,  110,  112,  114,  116,  118,  120,  122,  124,  126,  128,  130,  132,  134,  136,  138,
    140,  142,  144,  146,  148,  150,  152,  155,  158,  161,  164,  167,  170,  173,  176,  179,  182,  185,  188,
    191,  194,  197,  200,  203,  207,  211,  215,  219,  223,  227,  231,  235,  239,  243,  247,  251,  255,  260,
    265,  270,  275,  280,  285,  290,  295,  300,  305,  311,  317,  323,  329,  335,  341,  347,  353,  359,  366,
    373,  380,  387,  394,  401,  408,  416,  424,  432,  440,  448,  456,  465,  474,  483,  492,  501,  510,  520,
    530,  540,  550,  560,  571,  582,  593,  604,  615,  627,  639,  651,  663,  676,  689,  702,  715,  729,  743,
    757,  771,  786,  801,  816,  832,  848,  864,  881,  898,  915,  933,  951,  969,  988,  1007, 1026, 1046, 1066,
    1087, 1108, 1129, 1151, 1173, 1196, 1219, 1243, 1267, 1292, 1317, 1343, 1369, 1396, 1423, 1451, 1479, 1508, 1537,
    1567, 1597, 1628, 1660, 1692, 1725, 1759, 1793, 1828};

constexpr s16 SVAC2DecDcQuant(s32 qIndex, s32 delta) {
    // The clip comes after the sum, so a delta cannot read outside the table: index 250 with delta
    // 10 uses entry 255, and index 3 with delta -5 uses entry 0.
    return SVAC2DecDcQLookup[Clip3(0, kMaxQIndex, qIndex + delta)];
}

constexpr s16 SVAC2DecAcQuant(s32 qIndex, s32 delta) {
    return SVAC2DecAcQLookup[Clip3(0, kMaxQIndex, qIndex + delta)];
}

// The size of a coefficient: that of its level times the step, within 16 bits. The largest transform shifts by 1.
[[gnu::always_inline]] inline s32 SVAC2DecDequantise(s32 level, s32 step, s32 shift) {
    // The product is formed in 32 bits and shifted before the cap. Level 40 with step 1828 and
    // shift 1 gives 36560, which becomes 32767; stored in 16 bits without the cap it would turn
    // negative.
    return std::min(level * step >> shift, s32{INT16_MAX});
}

// The index of each of the 64 quantizer numbers that encoders show to people
inline constexpr std::array<s32, 64> SVAC2DecQuantizerToQindex = [] {
    std::array<s32, 64> indices = {};
    // Stops at number 61, index 244, because the last two entries leave the spacing of four.
    for (s32 k = 0; k < 62; ++k)
        indices[k] = 4 * k;
    indices[62] = 249;
    // Four times 63 would be only 252, so the last entry is set to the top index.
    indices[63] = kMaxQIndex;
    return indices;
}();

// The first quantizer number that reaches the index.
constexpr s32 SVAC2DecQindextoQuantizer(s32 qIndex) {
    const auto first = SVAC2DecQuantizerToQindex.begin();
    // The search needs the table in ascending order. It leaves out the last entry, so an index
    // above 249 ends on 63 and not past the table. Index 5 gives 2, whose entry is 8; index 250
    // gives 63.
    return static_cast<s32>(std::lower_bound(first, SVAC2DecQuantizerToQindex.end() - 1, qIndex) - first);
}

}  // namespace orv::svac2dec
