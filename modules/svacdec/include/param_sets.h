// Sequence and picture parameter sets.
#pragma once

#include "common/bits/bit_reader.h"

namespace orv::svacdec {

using SVACDecBitReader = BitReader;

constexpr s32 kMaxWidth = 1920;
constexpr s32 kMaxMapUnitHeight = 1088;
constexpr s32 kMaxRefFrames = 2;
constexpr s32 kMaxRegions = 10;
constexpr u32 kSpsCount = 32, kPpsCount = 256;

struct SVACDecSPS {
    u16 u16Width;
    u16 u16FrameHeight;
    u16 u16MapUnitHeight;  // that of a field where fields may occur
    u8 u8Valid;
    u8 u8FrameMbsOnly;
    u8 u8SpsId;
    u8 u8ProfileIdc;
    u8 u8RoiFlag;     // picture parameter sets name regions of interest
    u8 u8RoiExtFlag;  // and have one more bit for them
    u8 u8WidthInMbs;
    u8 u8MapUnitHeightInMbs;
    u16 u16MapUnitMbs;
};

struct SVACDecPPS {
    u8 u8Valid;
    u8 u8WeightedPred;
    u8 u8SkipSliceData;  // slices of a picture without regions have no macroblocks
    u8 u8SpsId;
    u8 u8PpsId;
    u8 u8RoiCount;
    u8 u8RoiSkipBackground;  // P pictures take what lies outside the regions from their first reference
    u8 u8RoiExtBit;
    u8 u8PicQp;
    u8 u8RoiQp;
    u32 u32RoiTopLeft[kMaxRegions];  // macroblock addresses
    u32 u32RoiBottomRight[kMaxRegions];
    u8 u8FixedQp;
    u8 u8LoopFilterDisable;
};

// Both read from behind the unit's header byte and return 0 or an error code. All picture parameter sets belong to the
// sequence parameter set with id 0.
u32 SVACDecDecodeSPS(SVACDecBitReader& reader, SVACDecSPS& sps);
u32 SVACDecDecodePPS(SVACDecBitReader& reader, SVACDecPPS& pps, const SVACDecSPS& sps);

// The ids of the sets that stand there; larger than any when there is none.
u32 SVACDecReadSpsId(SVACDecBitReader reader);
u32 SVACDecReadPpsId(SVACDecBitReader reader);

// Whether every region is a rectangle inside the pictures of this sequence.
bool SVACDecRegionsFit(const SVACDecPPS& pps, const SVACDecSPS& sps);

}  // namespace orv::svacdec
