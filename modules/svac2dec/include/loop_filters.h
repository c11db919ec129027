// The three in-loop filters. Each takes the superblock rows in order, and a row goes through all three once the row
// below it is decoded: intra prediction needs unfiltered samples. The form that deblocks from masks gives the same
// result; the decoding path does not use it.
#pragma once

#include <array>

#include "svac2dec/include/context.h"

namespace orv::svac2dec {

// SAO and ALF work on superblocks moved up by this many samples of each plane, SAO also to the left: what lies below
// still waits for deblocking.
constexpr s32 kFilterLag = 4;

// ---- Deblocking

// The limits and the levels of the picture
void SVAC2DecLoopFilterFrameInit(SVAC2DecContext& context);

// The superblock rows that start in these units
struct SVAC2DecLoopFilterJob {
    s32 l32StartMiRow, l32StopMiRow;
    bool bLumaOnly;
};

void SVAC2LoopFilterRows(const SVAC2DecContext& context, const SVAC2DecLoopFilterJob& job);
void SVAC2DecLoopFilterFromMasks(const SVAC2DecContext& context, const SVAC2DecLoopFilterJob& job);

// The class of each mode: 1 for those that may move
inline constexpr std::array<u8, kModes> SVAC2DecModeLfLut = [] {
    std::array<u8, kModes> classes = {};
    classes[kModeNearest] = classes[kModeNear] = classes[kModeNew] = 1;
    return classes;
}();

inline u8 FilterLevelOf(const SVAC2DecContext& context, const SVAC2DecModeInfo& info) {
    return context.au8FilterLevels[info.u8SegmentId][info.Ref(0)][SVAC2DecModeLfLut[info.u8Mode]];
}

// The edges of a strip of 8x8 cells of one plane: bit k of a mask and level k belong to cell k. No picture has wide
// or inner edges; the latter lie 4 samples into their cell.
struct EdgeStrip {
    u32 wide, eight, four, inner;
    const u8* levels;

    u32 Any() const { return wide | eight | four | inner; }
};

// The top edges of one strip; the left edges of a strip and of the one below it.
void SVAC2DecFilterSelectivelyHoriz(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh* limits,
                                    const EdgeStrip& strip);
void SVAC2DecFilterSelectivelyVertRow2(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh* limits,
                                       const EdgeStrip& upper, const EdgeStrip& lower);

// ---- Sample adaptive offset

// `above` and `left` are the neighbours in the tile, or null. False: a code without meaning.
bool SVAC2DecReadCTUSAO(SVAC2DecReader& reader, const u8 (&enable)[kPlanes], const SVAC2DecSuperblock* above,
                        const SVAC2DecSuperblock* left, SVAC2DecSuperblock& superblock);
void SVAC2DecSaoDecodeRow(const SVAC2DecContext& context, s32 sbRow);

// Lines of one plane as they were before the filter
struct SaoLines {
    u8* first;
    ptrdiff_t stride;
    s32 firstNumber;  // in the plane

    u8* Line(s32 number) const { return first + (number - firstNumber) * stride; }
};

// Saves the first lines of a plane.
void CopyBufferForSao(const SaoLines& lines, const SVAC2DecPicPlanes& planes, s32 plane, s32 count);
void SVAC2DecSaoOnSmb(const SVAC2DecContext& context, const SaoLines& lines, s32 plane, s32 sbRow, s32 sbColumn);

// ---- Adaptive loop filter

void SVAC2DecReadALFLsbEnableProb(SVAC2DecContext& context, const SVAC2DecSuperblock* above,
                                  const SVAC2DecSuperblock* left, SVAC2DecSuperblock& superblock);
void ReconstructAlfCoefficients(const SVAC2DecALFParam& param, AlfWeights (&weights)[kAlfRegions]);
void SVAC2DecAlfDecodeProcessOneLine(const SVAC2DecContext& context, s32 sbRow);

// The lines of one plane that go with a superblock row
struct AlfBand {
    s32 plane;
    s32 first, height, width;
};

AlfBand AlfBandOf(const SVAC2DecSPS& sps, s32 sbRow, s32 plane);
s32 AlfRegionOf(const SVAC2DecSPS& sps, s32 sbRow, s32 sbColumn);

}  // namespace orv::svac2dec
