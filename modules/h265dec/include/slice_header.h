// NAL units and slice segment headers.
#pragma once

#include "common/nal/nal_records.h"
#include "h265dec/include/param_sets.h"

namespace orv::h265dec {

enum H265DecNalType : u8 {
    kNalTrailN = 0,
    kNalTrailR = 1,
    kNalRaslR = 9,
    kNalBlaWLp = 16,
    kNalIdrWRadl = 19,
    kNalIdrNLp = 20,
    kNalCra = 21,
    kNalVps = 32,
    kNalSps = 33,
    kNalPps = 34,
    kNalUnspecified = 63
};

struct H265DecNalUnit {
    static constexpr s32 kHeaderBytes = 2;

    explicit H265DecNalUnit(const VidNalRecord& record)
        : type(record.l32Bytes < kHeaderBytes ? kNalUnspecified : record.pu8Unit[0] >> 1 & 63),
          baseSubLayer(record.l32Bytes >= kHeaderBytes && (record.pu8Unit[1] & 7) <= 1),
          payload(record.pu8Unit + std::min(record.l32Bytes, kHeaderBytes)),
          end(record.pu8Unit + record.l32Bytes) {}

    bool IsIdr() const { return type == kNalIdrWRadl || type == kNalIdrNLp; }
    bool IsRandomAccess() const { return IsIdr() || type == kNalCra; }
    bool IsSlice() const { return type <= kNalTrailR || IsRandomAccess(); }
    bool StartsPicture() const { return IsSlice() && payload < end && (*payload & 0x80); }  // by its first flag
    // Sub-layer switching points, leading pictures and broken links
    bool IsRefusedSlice() const { return !IsSlice() && (type <= kNalRaslR || (type >= kNalBlaWLp && type < kNalCra)); }

    u8 type;
    bool baseSubLayer;
    const u8 *payload, *end;
};

// A reader over the payload, up to its stop bit.
inline H265DecBitstream H265DecBitstreamInit(const H265DecNalUnit& unit) {
    return H265DecBitstream(BitReader::Rbsp(unit.payload, unit.end - unit.payload));
}

enum H265DecSliceType : u8 { kSliceB, kSliceP, kSliceI };

// For one plane of one reference: -128 to 255, and -128 to 127.
struct H265DecWpEntry {
    s16 weight, offset;
};

struct H265DecLongTermEntry {
    s32 pocLsb;
    bool used, msbPresent;
    s64 msbCycle;
};

struct H265DecRefPicListModification {
    bool modified[2];
    u8 listEntry[2][kMaxReferences];
};

// A dependent segment replaces the first two fields alone.
struct H265DecSliceHeader {
    bool dependentSliceSegment;
    s32 sliceSegmentAddress;

    u8 sliceType;
    s32 slicePocLsb;
    H265DecShortTermRps rps;
    s32 numLongTerm;
    H265DecLongTermEntry longTerm[kMaxReferences];
    bool sliceTemporalMvp, saoLuma, saoChroma;
    s32 numRefIdxActive[2];
    H265DecRefPicListModification listModification;
    bool mvdL1Zero, cabacInit, collocatedFromL0;
    s32 collocatedRefIdx;
    bool weighted;
    s32 log2WeightDenominator[2];  // luma, chroma
    H265DecWpEntry weights[2][kMaxReferences][3];
    s32 maxNumMergeCand;
    s32 sliceQpY;
    s32 chromaQpOffset[2];  // with those of the PPS
    H265DecDeblocking deblocking;
    bool loopFilterAcrossSlices;
};

// Reads as far as the id of the PPS. Like the next, it returns 0 or an error code.
u32 H265DecPeekPpsId(const H265DecNalUnit& unit, u32& ppsId);

// Leaves `data` at the first byte of the slice data.
u32 H265DecDecodeSliceHeader(const H265DecNalUnit& unit, const H265DecSPS& sps, const H265DecPPS& pps,
                             H265DecSliceHeader& header, const u8*& data);

}  // namespace orv::h265dec
