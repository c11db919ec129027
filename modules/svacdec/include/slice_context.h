// All that the macroblocks of one picture need, from the bits to the samples. Each sub-decoder has its own.
#pragma once

#include "svacdec/include/ref_pic.h"

namespace orv::svacdec {

constexpr s32 kMaxMbColumns = kMaxWidth / 16;
constexpr s32 kMaxMbRows = 2 * kMaxMapUnitHeight / 16;
constexpr s32 kMbBatch = 40;  // macroblocks are parsed this many at a time, then reconstructed
constexpr s32 kMbCoefficients = 6 * 64;
constexpr s16 kNoSlice = -1;

// In macroblocks, both corners included.
struct SVACDecRoiRect {
    s32 l32Left, l32Top, l32Right, l32Bottom;
};

// Samples from before deblocking, for intra prediction: the last lines of a macroblock row, and the last columns of a
// macroblock.
struct SVACDecTopLines {
    u8 au8Y[kMaxWidth];
    u8 au8UV[2][kMaxWidth / 2];
};
struct SVACDecLeftColumns {
    u8 au8Y[16];
    u8 au8UV[2][8];
};

struct SVACDecSliceContext {
    // The picture; set by the calling thread
    SVACDecSPS tSps;
    SVACDecPPS tPps;
    SVACDecRefPicEntry tCurPic;
    SVACDecRefPicList atRefList[2];
    u8 u8Referenced;  // later pictures may read it: it gets borders

    // Its progress
    s32 l32WidthInMbs;
    s32 l32PicMbNum;
    s32 l32DecodedMbs;  // different ones
    s32 l32VisitedMbs;  // decoded or passed over, as often as that happened
    s32 l32LeadingMbs;  // those from the first on that are reconstructed without a gap; stays 0 with regions
    s32 l32FinalLines;  // these have their borders and are published
    SVACDecRoiRect atRoi[kMaxRegions];
    u32 u32UsedRefs;        // bits of the references that validity was inherited from
    u8 u8BackgroundCopied;  // what lies outside the regions is taken from the first reference in the end

    // The slice
    SVACDecSliceState tSliceState;
    SVACDecBitReader tReader;
    const SVACDecRoiRect* ptRoi;  // the region that it fills, or null
    s16 s16SliceNum;
    s32 l32SkipRun;  // -1: the next run is still to be read
    u8 u8Qp;

    // The macroblock that is parsed
    s32 l32MbX;
    s32 l32MbY;
    u8 u8NbAvail;  // SVACDecNeighbour; the record of a missing neighbour is kMissingNeighbour
    SVACDecMbNbInfo* ptCurMbNb;
    const SVACDecMbNbInfo* ptLeftMbNb;
    const SVACDecMbNbInfo* ptTopMbNb;
    const SVACDecMbNbInfo* ptTopLeftMbNb;
    const SVACDecMbNbInfo* ptTopRightMbNb;

    // The one that is parsed or reconstructed; the first samples of the latter
    SVACDecMBInfo* ptMBInfo;
    u8* pu8MbY;
    u8* pu8MbU;
    u8* pu8MbV;
    u8 u8IntraFollows;  // the next one may need its last columns

    // The batch
    s32 l32BatchIndex;
    s32 l32MaxMvY;
    s32* pl32FreeCoeff;
    SVACDecMBInfo atBatch[kMbBatch];
    alignas(64) s32 al32Coeff[kMbBatch * kMbCoefficients];

    // Neighbours; even and odd macroblock rows take turns
    SVACDecMbNbInfo ptMbNb[2][kMaxMbColumns];
    SVACDecTopLines atTopLines[2];
    SVACDecLeftColumns tLeftColumns;
    // The slice that decoded each macroblock, with a row above the picture and a column before it
    s16 as16SliceNum[(kMaxMbRows + 1) * (kMaxMbColumns + 1) + 1];

    s16* SliceNumAt(s32 x, s32 y) { return as16SliceNum + (y + 1) * (l32WidthInMbs + 1) + x + 1; }
};

inline constexpr SVACDecMbNbInfo kMissingNeighbour = {
    {SVACDecListMotion::Uniform(kRefUnavailable), SVACDecListMotion::Uniform(kRefUnavailable)}, {}, kMbSkip, 0, 0};

}  // namespace orv::svacdec
