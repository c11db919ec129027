// What is fixed from Open to Close: the picture's geometry and the coding tools.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv::h265enc {

constexpr s32 kMaxCtuSize = 64;
constexpr s32 kMaxTiles = 8;
constexpr s32 kSaoWidth = 1280, kSaoHeight = 720;  // the one size that passes SAO

struct H265EncConfig {
    s32 width, height;            // of the host's pictures
    s32 codedWidth, codedHeight;  // in whole CTUs
    s32 log2CtuSize;
    s32 ctuColumns, ctuRows;
    s32 splitDepth;  // how often a CTU may be split
    s32 log2MaxTu, log2MinTu;
    s32 interTuDepth, intraTuDepth;  // 1: no choice of TU sizes
    bool amp, rectangular, intraNxN;
    bool only16x16;  // the fast decisions, which leave out larger CUs
    bool deblocking, sao;
    bool acrossTiles, acrossSlices;  // of both loop filters
    s32 tileColumns, tileRows;
    s32 cpu[kMaxTiles];

    s32 maxSliceBytes, maxSlices, maxPictureBytes;
    s32 keySizeMode;
    bool fields;

    bool Padded() const { return width != codedWidth || height != codedHeight; }
    s32 CtuSize() const { return 1 << log2CtuSize; }
    s32 CtuCount() const { return ctuColumns * ctuRows; }
    s32 TileCount() const { return tileColumns * tileRows; }
    s32 MaxTileSlices() const { return maxSlices / TileCount(); }  // the last of them runs on to the tile's end

    // Around the luma of a reference: room for a CTU that lies wholly outside, with the taps of its filters.
    s32 Border() const { return CtuSize() + 16; }
    ptrdiff_t Stride() const { return codedWidth + 2 * Border(); }
};

// These answer 0 or the code of the first thing that is wrong.
u32 CheckParam(const VidEncCodecPart& codec);
u32 CheckRates(const VidEncCodecPart& codec);  // the part of it that SetParam may change
u32 H265EncConfigure(H265EncConfig& config, const VidEncCodecPart& codec);

// What GetMemSize refuses, and what Open refuses besides, of the items.
u32 CheckThreadItem(const void* extension);
u32 CheckForeignItems(const void* extension);

}  // namespace orv::h265enc
