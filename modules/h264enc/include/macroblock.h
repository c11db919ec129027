// What is known of a macroblock while it is coded, and what stays known.
#pragma once

#include <array>
#include <bit>

#include "common/base/types.h"
#include "common/h264/intra_modes.h"

namespace orv::h264enc {

// In quarter samples of luma: two 16-bit components, x first. They are kept in one word, because a compiler would store
// two fields one by one and then wait for both when it loads the pair.
class MotionVector {
 public:
    MotionVector() = default;
    constexpr MotionVector(s32 x, s32 y) : both_((static_cast<u32>(x) & 0xFFFF) | static_cast<u32>(y) << 16) {}

    constexpr s32 x() const { return static_cast<s16>(both_); }
    constexpr s32 y() const { return static_cast<s32>(both_) >> 16; }

    constexpr bool operator==(const MotionVector&) const = default;
    constexpr MotionVector operator+(MotionVector other) const { return {x() + other.x(), y() + other.y()}; }
    constexpr MotionVector operator-(MotionVector other) const { return {x() - other.x(), y() - other.y()}; }

    // To the nearest whole sample. A carry out of x ends in the two low bits of y.
    constexpr MotionVector Rounded() const {
        constexpr u32 kWhole = 0xFFFCFFFC, kHalves = 0x00020002;
        MotionVector rounded = *this;
        rounded.both_ = ((both_ & kWhole) + 2 * (both_ & kHalves)) & kWhole;
        return rounded;
    }

 private:
    u32 both_;
};

// The bits of a vector difference in CAVLC.
constexpr s32 DifferenceBits(s32 difference) {
    const u32 magnitude = static_cast<u32>(difference < 0 ? -difference : difference);
    return 2 * static_cast<s32>(std::bit_width(2 * magnitude + 1)) - 1;
}

enum MbType : u8 { kI4x4, kI16x16, kI8x8, kP16x16, kP16x8, kP8x16, kP8x8, kPSkip = 8 };

constexpr bool IsIntra(MbType type) {
    return type <= kI8x8;
}
constexpr bool IsIntraNxN(MbType type) {
    return type == kI4x4 || type == kI8x8;
}

// The 8x8 quarters at which the partitions of an inter macroblock begin, as bits in raster order.
constexpr u32 PartitionStarts(MbType type) {
    return type == kP8x8 ? 0b1111 : type == kP16x8 ? 0b0101 : type == kP8x16 ? 0b0011 : 0b0001;
}

// Bits for the neighbours of a macroblock or block.
enum Neighbours : u32 { kLeft = 0x01, kTop = 0x02, kTopRight = 0x04, kTopLeft = 0x10 };

// Modes of 4x4 and 8x8 blocks. The three behind kHorizontalUp are DC with neighbours missing, and are sent as DC.
using h264::intra_block::IntraMode;
using enum IntraMode;
constexpr s32 kIntraModes = kDc128 + 1;
enum Intra16x16Mode : u8 { kVertical16, kHorizontal16, kDc16, kPlane16 };
enum ChromaMode : u8 { kChromaDc, kChromaHorizontal, kChromaVertical };

// Above the four luma and two chroma bits of coded_block_pattern: the DC blocks that have levels.
enum CodedDcBlocks : u32 { kCodedLumaDc = 0x100, kCodedCbDc = 0x200, kCodedCrDc = 0x400 };

// One for each macroblock of the picture. Blocks and quarters are in raster order.
struct H264EncMBInfo {
    MotionVector mv[4];  // outlast the picture: the next search starts from them
    MbType mbType;
    u8 qp;  // as a decoder derives it
    bool transform8x8;
    ChromaMode intraChromaMode;
    u16 cbpWord;      // coded_block_pattern and CodedDcBlocks
    u16 codedBlocks;  // a bit for each luma 4x4 block that lies in a transform block with levels
    u8 totalCoeffLuma[16];
    u8 totalCoeffChroma[8];  // Cb, then Cr
    s8 bottomModes[4], rightModes[4];
    u8 mvd[4][2];  // CABAC: magnitudes of the vector differences, as far as contexts tell them apart
};

// Samples in a picture or buffer.
struct Block {
    const u8* samples;
    ptrdiff_t stride;
};

// The caches have rows of 8 entries. Block (x, y) of luma is at kLumaInCache + 8 * y + x, likewise those of Cb and Cr;
// the entries before and above are those of the neighbours.
constexpr s32 kCacheStride = 8, kLumaInCache = 9, kChromaInCache[2] = {14, 38};
constexpr u8 kCountUnavailable = 128;
constexpr s8 kModeUnavailable = -1;

// The place of each luma block in decoding order.
inline constexpr u8 kLumaBlockInCache[16] = {9, 10, 17, 18, 11, 12, 19, 20, 25, 26, 33, 34, 27, 28, 35, 36};

// The macroblock being coded.
struct H264EncMBContext {
    s32 x, y, address;
    s32 qp;
    s32 lambda;          // the weight of a bit in costs
    u32 neighbourAvail;  // Neighbours in the same slice
    u32 intraAvail;      // those of them that intra prediction may use
    H264EncMBInfo* info;

    MbType mbType;
    bool transform8x8;
    Intra16x16Mode intra16x16Mode;
    ChromaMode intraChromaMode;
    s8 intraModes[16];    // in raster order; an 8x8 block fills four
    MotionVector mvd[4];  // at the quarter where each partition begins
    MotionVector skipVector;
    Block lumaPred;
    const u8* chromaPred;  // 8 rows of 16 samples: Cb beside Cr

    s32 cost;          // of the decision, for rate control; in P pictures first that of the motion search
    s32 intraSadCost;  // of the best intra prediction so far
    s32 intraCostP;    // P pictures: the SATD cost that an intra prediction has to beat

    u32 cbpLuma, cbpChroma;
    u32 codedDc;  // CodedDcBlocks
    s32 qpDelta;
    alignas(16) u8 nzCache[6 * kCacheStride];  // levels in each block
    alignas(16) s8 modeCache[5 * kCacheStride];

    // The levels in scan order; only those of blocks with a count in nzCache are valid. Luma quadrants hold four blocks
    // or one of 8x8, which for CAVLC is already dealt out to four.
    alignas(16) s16 lumaLevels[4][64];
    alignas(16) s16 chromaLevels[2][64];
    alignas(16) s16 lumaDcLevels[16];
    alignas(16) s16 chromaDcLevels[2][4];

    u32 CodedBlockPattern() const { return cbpLuma | cbpChroma << 4; }
    bool SendsQpDelta() const { return CodedBlockPattern() != 0 || mbType == kI16x16; }
};

}  // namespace orv::h264enc
