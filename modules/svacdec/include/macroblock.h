// The records that describe one macroblock. 8x8 blocks count in raster order; 4x4 blocks count 8x8 block by 8x8 block.
// "Nb" stands for neighbour, "Cbp" for the coded block pattern.
#pragma once

#include "common/base/types.h"

namespace orv::svacdec {

enum SVACDecMbType : s8 {
    kMbSkip = 0,
    kMb16x16 = 1,
    kMb16x16L1 = 2,
    kMb16x16Bi = 3,
    kMb16x8 = 4,
    kMb16x8L1 = 5,
    kMb8x16 = 7,
    kMb8x16L1 = 8,
    kMbP8x8 = 12,
    kMbDirect = 13,
    kMbB8x8 = 14,
    kMbIntra4x4 = 16,
    kMbIntra8x8 = 17
};

constexpr bool IsIntra(s32 type) {
    return type >= kMbIntra4x4;
}

// Which neighbours of a macroblock or block lie in its slice and are decoded.
enum SVACDecNeighbour : u8 {
    kNbLeft = 0x01,
    kNbTop = 0x02,
    kNbTopRight = 0x04,
    kNbTopLeft = 0x10,
    kNbBelowLeft = 0x20
};

// The stream has the first five; the others are what DC becomes where neighbours are missing.
enum SVACDecLumaMode : u8 {
    kLumaVertical = 0,
    kLumaHorizontal = 1,
    kLumaDc = 2,
    kLumaDownLeft = 3,
    kLumaDownRight = 4,
    kLumaDcLeft = 9,
    kLumaDcTop = 10,
    kLumaDc128 = 11
};

// Likewise with the first four.
enum SVACDecChromaMode : u8 {
    kChromaDc,
    kChromaHorizontal,
    kChromaVertical,
    kChromaPlane,
    kChromaDcLeft,
    kChromaDcTop,
    kChromaDc128
};

// Bits of a coded block pattern
constexpr u32 kCbpLuma = 15, kCbpCb = 16, kCbpCr = 32;

// The strengths of an edge above 0, by their causes.
enum SVACDecStrength : u8 { kMotionEdge = 1, kResidualEdge = 2, kStrongEdge = 3 };

// In quarters of a luma sample.
struct alignas(4) SVACDecMv {
    s16 x, y;
    bool operator==(const SVACDecMv&) const = default;
};

constexpr s8 kRefUnused = -1;  // by an intra block, or by one that is predicted from the other list
constexpr s8 kRefUnavailable = -2;

// The motion of the four 8x8 blocks in one list. Blocks without a reference have zero vectors.
struct SVACDecListMotion {
    SVACDecMv atMv[4];
    s8 as8Ref[4];

    static constexpr SVACDecListMotion Uniform(s8 ref, SVACDecMv mv = {}) {
        return {{mv, mv, mv, mv}, {ref, ref, ref, ref}};
    }
};

struct SVACDecMotionInfo {
    SVACDecListMotion atList[2];
};

// A macroblock as those to its right and below see it.
struct SVACDecMbNbInfo {
    SVACDecMotionInfo tMotion;
    s8 u8IntraMode[16];  // of an intra macroblock, as they stand in the stream
    u8 u8MbType;
    u8 u8Cbp;
    u8 u8Qp;
};

// A macroblock between parsing and reconstruction.
struct SVACDecMBInfo {
    // Strengths of the luma edges: entry 4 * e + k is part k of the edge at row or column 4 * e.
    alignas(16) u8 u8BsHor[16];
    u8 u8BsVer[16];
    SVACDecMotionInfo tMotion;
    u8 u8LumaPredMode[16];  // SVACDecLumaMode
    // The levels of the coded blocks only, one block after the other
    s32* l32LumaCoeff;
    s32* l32ChromaCoeff;
    u16 u16MbX;
    u8 u8MbY;
    s8 s8MbType;
    u8 u8Cbp;
    u8 u8SubCbp[4];       // Intra 4x4: the coded 4x4 blocks of each 8x8 block
    u8 u8SubMbTypes[4];   // of a B macroblock with four sub-macroblocks
    u8 u8ChromaPredMode;  // SVACDecChromaMode
    u8 u8IntraAvail;      // SVACDecNeighbour
    u8 u8WeightFlag;      // the slice's weights apply
    u8 u8Qp;
    u8 u8QpEdgeTop;
    u8 u8QpEdgeLeft;
    u8 u8QpChromaEdgeTop;
    u8 u8QpChromaEdgeLeft;
};

// The unfiltered samples around a block of kSize by kSize. Only those that its mode needs are filled in.
template <s32 kSize>
struct SVACDecIntraNb {
    u8 au8Top[2 * kSize];   // above and above right
    u8 au8Left[2 * kSize];  // to the left and below left
    u8 u8Corner;
};
using SVACDecIntraNb4 = SVACDecIntraNb<4>;
using SVACDecIntraNb8 = SVACDecIntraNb<8>;

}  // namespace orv::svacdec
