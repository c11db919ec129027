// The header byte of a unit and the header of a slice.
#pragma once

#include "common/nal/nal_records.h"
#include "svacdec/include/param_sets.h"

namespace orv::svacdec {

enum SVACDecUnitType : u8 { kUnitSlice = 1, kUnitIdrSlice = 2, kUnitSei = 6, kUnitSps = 7, kUnitPps = 8 };
enum SVACDecSliceType : u8 { kSliceP, kSliceB, kSliceI };
enum SVACDecPicStructure : u8 { kTopField = 1, kBottomField = 2, kFrame = 3 };

struct SVACDecUnitHeader {
    explicit SVACDecUnitHeader(const VidNalRecord& unit)
        : reference(unit.pu8Unit[0] & 0x40),
          type(unit.pu8Unit[0] >> 2 & 15),
          encrypted(unit.pu8Unit[0] & 2),
          authenticated(unit.pu8Unit[0] & 1) {}

    bool IsSlice() const { return type == kUnitSlice || type == kUnitIdrSlice; }

    bool reference;
    u8 type;
    bool encrypted;      // such a slice never starts a picture, but is decoded as it stands
    bool authenticated;  // a slice then begins with a byte that nothing checks
};

// A reader at the first syntax element of the unit.
SVACDecBitReader SVACDecBitReaderInit(const VidNalRecord& unit);

// The beginning of a slice header, which tells pictures apart.
struct SVACDecFirstSliceInfo {
    s32 l32PpsId;
    s32 l32FrameNum;
    s32 l32IdrPicId;
    u8 u8IdrFlag;
    u8 u8RefFlag;
    u8 u8FieldPic;
    u8 u8BottomField;

    u8 Structure() const { return !u8FieldPic ? kFrame : u8BottomField ? kBottomField : kTopField; }
};

struct SVACDecWeight {
    u8 u8LumaWeight;  // in 32nds
    s8 s8LumaOffset;
    u8 u8ChromaWeight;
    s8 s8ChromaOffset;
};

constexpr s32 kMaxRefIndices = 2 * kMaxRefFrames;  // those of a field picture

struct SVACDecSliceState : SVACDecFirstSliceInfo {
    s32 l32FirstMb;
    u8 u8SliceType;
    u8 u8RefIdxAbsent;
    u8 u8FixedSliceQp;
    s8 s8SliceQpDelta;
    u8 u8WeightTable;
    u8 u8WeightNum;
    SVACDecWeight atWeight[kMaxRefIndices];
    u8 u8MbWeighting;  // coded macroblocks say whether the weights apply
    u8 u8DeblockDisable;
    s8 s8AlphaOffset;
    s8 s8BetaOffset;
    // B slices would need these, but no header carries them: their lists stay empty and they are refused.
    u8 au8NumRefActive[2];
    u8 u8DirectSpatial;
};

SVACDecFirstSliceInfo SVACDecReadSliceIdentity(SVACDecBitReader& reader, const SVACDecUnitHeader& header,
                                               const SVACDecSPS& sps);

// Leaves the reader at the first macroblock. Returns 0 or an error code.
u32 SVACDecDecodeSliceHeader(SVACDecBitReader& reader, const SVACDecUnitHeader& header, const SVACDecSPS& sps,
                             const SVACDecPPS& pps, SVACDecSliceState& slice);

}  // namespace orv::svacdec
