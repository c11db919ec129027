// A frame or field as its bands see it.
#pragma once

#include "h264enc/include/macroblock.h"

namespace orv::h264enc {

// The first samples inside the margins.
struct H264EncPicture {
    u8 *y, *u, *v;
};

// Luma margins; chroma has half of each. A search reads up to 22 rows beyond its frame or field.
constexpr s32 kMarginColumns = 32, kFrameMarginRows = 40, kFieldMarginRows = 24;

// Bits of the tool mask.
enum Tool : u32 {
    kToolPartitions = 0x08,
    kToolDeblocking = 0x10,
    kToolIntra4x4 = 0x40,
    kToolFullSearch = 0x80,
    kToolCabac = 0x200,  // only with kToolFullSearch
    kToolTransform8x8 = 0x400,
    kToolScalingLists = 0x1000
};

// What the parameter sets announce: it changes at key pictures only.
struct CodingTools {
    u32 mask;
    s32 profileIdc, levelIdc;
    bool constrainedIntra;

    bool Has(u32 anyOf) const { return mask & anyOf; }
};

// Macroblocks that a P picture codes as intra.
struct IntraRegions {
    static constexpr s32 kMax = 6;  // five regions and the run of the cyclic refresh
    s32 count;
    struct {
        s32 first, last;
    } runs[kMax];
};

// The host's picture; it ends where the picture does, also inside a macroblock.
struct SourcePicture {
    const u8 *y, *u, *v;
    ptrdiff_t lumaStride, chromaStride;
    s32 width, height;
};

// Does not change while the bands are coded.
struct PictureSetup {
    CodingTools tools;
    s32 mbWidth, mbHeight;
    SourcePicture source;
    H264EncPicture recon, reference;
    ptrdiff_t lumaStride, chromaStride;
    H264EncMBInfo* mbInfo;

    bool key;
    bool field, bottomField;
    bool refersToFirstField;
    s32 structure;  // the VidImageType that key pictures announce, or 0
    u32 frameCounter, orderCounter, idrPicId;

    s32 qp;
    bool rowSteps;      // rate control may move the QP from row to row
    bool fineFlatRuns;  // the first macroblock of a flat run gets a QP of its own
    IntraRegions intraRegions;
    s32 mbsPerSlice, sliceBytes, sliceLimit;
    bool bandsFinish;  // each band filters and extends its own rows; else that waits until all have ended

    H264EncPicture MacroblockOf(const H264EncPicture& picture, s32 x, s32 y) const {
        const ptrdiff_t chroma = 8 * (y * chromaStride + x);
        return {picture.y + 16 * (y * lumaStride + x), picture.u + chroma, picture.v + chroma};
    }
};

// Fills the margins of the reconstruction with its edge samples, as far as they follow from these luma lines and their
// chroma. Both numbers are even.
void PictureExtendBorder1(const PictureSetup& setup, s32 firstLine, s32 endLine);

}  // namespace orv::h264enc
