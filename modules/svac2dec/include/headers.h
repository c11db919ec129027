// The sequence header and the picture header, and what their reader carries from picture to picture.
#pragma once

#include "svac2dec/include/probabilities.h"
#include "svac2dec/include/segmentation.h"
#include "svac2dec/include/units.h"

namespace orv::svac2dec {

struct SVAC2DecSPS {
    u8 u8Profile;
    u8 u8Level;
    s32 l32Width, l32Height;
    u8 u8RefCount;  // of every inter picture
    u8 u8SbLog2;    // the side of a superblock in units: 3 or 4
    u8 u8Tiles;
    u8 u8Sao;
    u8 u8Alf;
    u8 u8Segmentation;
    u8 u8TemporalWord;  // any but 0 switches the vectors of the previous picture off
    u8 u8SpatialSvc;    // only the base layer is decoded

    s32 MiCols() const { return (l32Width + kMiSize - 1) / kMiSize; }
    s32 MiRows() const { return (l32Height + kMiSize - 1) / kMiSize; }
    s32 SbUnits() const { return 1 << u8SbLog2; }
    s32 SbSize() const { return kMiSize << u8SbLog2; }
    s32 SbsCovering(s32 units) const { return (units + SbUnits() - 1) >> u8SbLog2; }
    s32 SbCols() const { return SbsCovering(MiCols()); }
    s32 SbRows() const { return SbsCovering(MiRows()); }
    BlockSize SbBlockSize() const { return SbSize() == kMaxBlockSide ? kBlock128x128 : kBlock64x64; }
    bool UsesPreviousVectors() const { return u8TemporalWord == 0; }
    bool SameGrid(const SVAC2DecSPS& other) const {
        return l32Width == other.l32Width && l32Height == other.l32Height && u8SbLog2 == other.u8SbLog2;
    }
};

inline s32 SVAC2DecMiColsAlignedToSB(const SVAC2DecSPS& sps, s32 miCols) {
    return AlignUp(miCols, sps.SbUnits());
}

u32 SVAC2DecodeSPS(SVAC2DecBitstream& bits, SVAC2DecSPS& sps);

constexpr s32 kMaxExtraRefs = 7;
constexpr s32 kStoredRefSets = 64;

// Pictures are named by their distance from the current one, in picture numbers.
struct SVAC2DecRefSet {
    s32 l32Count;
    s32 l32ExtraCount;  // behind the references: pictures that are only named to be released
    s8 as8Distance[kMaxRefs + kMaxExtraRefs];
    u8 u8RefreshMask;  // bit i: reference i is released behind this picture
};

constexpr s32 kMaxFilterLevel = 63;

struct SVAC2DecLoopFilterParam {
    u8 u8Level;  // 0: no deblocking
    u8 u8Sharpness;
    u8 u8DeltaEnabled;
    s8 as8RefDelta[kMaxRefs + 1];
    s8 as8ModeDelta[2];
};

constexpr s32 kAlfCoefs = 10;
constexpr s32 kAlfRegions = 16;

// Of one plane; chroma has a single filter.
struct SVAC2DecALFParam {
    u8 u8Enabled;
    u8 u8FilterCount;
    u16 u16Pattern;  // bit i: region i begins to use the next filter
    s8 as8Coef[kAlfRegions][kAlfCoefs];
};

constexpr s32 kMaxTileRows = 4;
constexpr s32 kMaxTileCols = 64;
constexpr s32 kMaxExplicitTileCols = 8;

// Where tile rows and columns begin, in units, and where the last ones end. Uniform tiles may be empty. Explicit ones
// end before a last unit that the picture does not fill; it is decoded with them all the same.
struct SVAC2DecTileLayout {
    s32 l32Rows, l32Cols;
    s32 al32RowStart[kMaxTileRows + 1];
    s32 al32ColStart[kMaxTileCols + 1];

    bool StartsRow(s32 miRow) const { return std::binary_search(al32RowStart, al32RowStart + l32Rows, miRow); }
    bool StartsColumn(s32 miCol) const { return std::binary_search(al32ColStart, al32ColStart + l32Cols, miCol); }
};

enum RefMode : u8 { kSingleRefs, kCompoundRefs, kRefsByBlock };
constexpr u8 kTxModeSelect = 4;  // smaller modes are the largest transform size, which every block then takes
constexpr u8 kSwitchableFilter = 5;

// Loop filter deltas and segment features last until a later header changes them.
struct SVAC2DecPPS {
    s32 l32PictureNumber;
    u8 u8Inter;
    u8 u8DeltaQ;
    u8 u8DeltaQSize;  // partition nodes from this BlockSize on may change the quantiser
    u8 u8HighPrecisionMv;
    u8 u8InterpFilter;
    u8 SVAC2DecSaoEnable[kPlanes];
    u8 u8BaseQIndex;
    s8 s8LumaDcDelta, s8ChromaDcDelta, s8ChromaAcDelta;
    u8 u8TxMode;
    u8 u8RefMode;
    SVAC2DecRefSet tRefSet;
    SVAC2DecLoopFilterParam tLoopFilter;
    SVAC2DecALFParam atAlf[kPlanes];
    SVAC2DecSegmentation tSegmentation;
    SVAC2DecTileLayout tTiles;

    // Whether vectors to this reference point the other way in time
    bool SignBias(s32 ref) const { return ref == kFixedRef && tRefSet.l32Count >= kFixedRef; }
};

struct SVAC2DecHeaderState {
    SVAC2DecPPS tPps;
    SVAC2DecProbContext tProbs;
    s8 as8StoredSets[kStoredRefSets][kMaxRefs];
    s32 l32LastRefCount;  // of the last inter picture
    bool bSound;          // neither this header nor one since the last key picture was misread or came twice
};

// Reads a picture header into the state, which is of no use after an error.
u32 SVAC2DecodePPS(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecHeaderState& state);

// Its parts in other files
u32 SVAC2DecSetupTileInfo(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecTileLayout& tiles);
void SVAC2DecReadCompressedHeader(SVAC2DecReader& reader, SVAC2DecPPS& pps, SVAC2DecProbContext& probs);

inline SVAC2DecTileInfo SVAC2TileInit(const SVAC2DecTileLayout& tiles, s32 row, s32 column) {
    return {tiles.al32RowStart[row], tiles.al32RowStart[row + 1], tiles.al32ColStart[column],
            tiles.al32ColStart[column + 1]};
}

}  // namespace orv::svac2dec
