// The parameter sets of a stream. Every stored value lies in the range that the standard allows.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/h265/motion_prediction.h"

namespace orv::h265dec {

using h265::kMaxReferences;

constexpr s32 kMaxShortTermSets = 20;
constexpr s32 kMaxLongTermCandidates = 32;
constexpr s32 kMaxTilesAcross = 256;
constexpr s32 kMaxSide = 32768;

struct H265DecVPS {
    u8 vpsId;
    bool valid;
    bool temporalIdNesting;
};

// The pictures before the current one, closest first, then those after it.
struct H265DecShortTermRps {
    s32 numNegative;
    s32 numDeltaPocs;
    s32 deltaPoc[kMaxReferences];
    bool used[kMaxReferences];
};

// What the sizes of frames and tables depend on.
struct H265DecGeometry {
    s32 picWidth, picHeight;
    s32 log2CtbSize;

    s32 CtbSize() const { return 1 << log2CtbSize; }
    s32 CtbColumns() const { return (picWidth + CtbSize() - 1) >> log2CtbSize; }
    s32 CtbRows() const { return (picHeight + CtbSize() - 1) >> log2CtbSize; }
    s32 AlignedWidth() const { return CtbColumns() << log2CtbSize; }
    s32 AlignedHeight() const { return CtbRows() << log2CtbSize; }
    s32 Border() const { return CtbSize() + 16; }
    bool operator==(const H265DecGeometry&) const = default;
};

// In luma samples.
struct H265DecWindow {
    s32 left, top, width, height;
};

struct H265DecSPS {
    u8 vpsId, spsId;
    bool valid;
    bool temporalIdNesting;
    H265DecGeometry geometry;
    H265DecWindow window;
    s32 log2MaxPocLsb;
    s32 maxNumReorderPics;  // of the highest sub-layer
    s32 log2MinCbSize, log2MinTbSize, log2MaxTbSize;
    s32 maxTrDepthInter, maxTrDepthIntra;
    bool ampEnabled, saoEnabled, pcmEnabled, pcmLoopFilterDisabled;
    s32 pcmBitDepthLuma, pcmBitDepthChroma;
    s32 log2MinPcmCbSize, log2MaxPcmCbSize;
    s32 numShortTermRps;
    H265DecShortTermRps shortTermRps[kMaxShortTermSets];
    bool longTermRefPicsPresent;
    s32 numLongTermRefPicsSps;
    u16 ltRefPicPocLsbSps[kMaxLongTermCandidates];
    bool usedByCurrPicLtSps[kMaxLongTermCandidates];
    bool temporalMvpEnabled, strongIntraSmoothing;
};

// The tile columns or the tile rows.
struct H265DecTileSizes {
    s32 count;
    u16 ctbs[kMaxTilesAcross];  // of all but the last, without uniform spacing
};

struct H265DecDeblocking {
    bool disabled;
    s8 betaOffsetDiv2, tcOffsetDiv2;
};

struct H265DecPPS {
    u8 spsId, ppsId;
    bool valid;
    bool dependentSliceSegmentsEnabled, signDataHiding, cabacInitPresent;
    s32 numRefIdxDefault[2];
    s32 initQp;
    bool constrainedIntraPred, transformSkipEnabled, cuQpDeltaEnabled;
    s32 diffCuQpDeltaDepth;
    s32 chromaQpOffset[2];
    bool sliceChromaQpOffsetsPresent, weightedPred, weightedBipred;
    bool tilesEnabled, entropyCodingSync, uniformSpacing;
    H265DecTileSizes tileColumns, tileRows;
    bool loopFilterAcrossTiles, loopFilterAcrossSlices;
    bool deblockingOverrideEnabled;
    H265DecDeblocking deblocking;
    bool listsModificationPresent, sliceHeaderExtensionPresent;
    s32 log2ParallelMergeLevel;
};

struct H265DecParamSets {
    H265DecVPS atVps[16];
    H265DecSPS atSps[16];
    H265DecPPS atPps[64];
};

// Reads values with a range. One outside it counts as the lowest allowed, and Bad() tells.
class H265DecBitstream : public BitReader {
 public:
    explicit H265DecBitstream(const BitReader& reader) : BitReader(reader) {}

    s32 UeUpTo(s32 high) { return InRange(Ue(), 0, high); }
    s32 SeIn(s32 low, s32 high) { return InRange(Se(), low, high); }
    // An index below `count`, in as few bits as hold it.
    s32 Index(s32 count) {
        return InRange(count > 1 ? Bits(std::bit_width(static_cast<u32>(count - 1))) : 0, 0, count - 1);
    }
    void SkipBits(s64 bits) {
        for (; bits > 0 && !Overrun(); bits -= 32)
            Bits(static_cast<u32>(std::min<s64>(bits, 32)));
    }

    s32 InRange(s64 value, s32 low, s32 high) {
        Require(value >= low && value <= high);
        return value >= low && value <= high ? static_cast<s32>(value) : low;
    }
    void Require(bool condition) { bad_ |= !condition; }
    bool Bad() const { return bad_ || Overrun(); }

 private:
    bool bad_ = false;
};

// Each reads the payload of its unit and stores the set when it is accepted. A refused one still replaces the old one
// of its id, which no picture may use any more. They return 0 or an error code.
u32 DecodeVPS(H265DecBitstream& reader, H265DecParamSets& sets);
u32 DecodeSPS(H265DecBitstream& reader, H265DecParamSets& sets);
u32 DecodePPS(H265DecBitstream& reader, H265DecParamSets& sets);

// Set `index` of the SPS; an index of numShortTermRps stands for that of a slice header.
H265DecShortTermRps DecodeShortTermRefPicSets(H265DecBitstream& reader, s32 index, const H265DecSPS& sps);

// The ranges of a PPS that depend on its SPS, which may be replaced after the PPS has come.
bool H265DecPpsFitsSps(const H265DecPPS& pps, const H265DecSPS& sps);

}  // namespace orv::h265dec
