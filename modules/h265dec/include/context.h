// All that one thread needs to decode one picture.
//
// A CTU is parsed and reconstructed in one go, in whatever order the tiles give. When a row of the picture is complete
// it is deblocked, offset, extended and published, up to the few lines that the next row will still change.
#pragma once

#include "common/cabac/cabac_decoder.h"
#include "common/h265/cabac_contexts.h"
#include "common/h265/sao_block.h"
#include "h265dec/include/dpb.h"

namespace orv::h265dec {

constexpr s32 kMaxCtbSize = 64;
constexpr s32 kLinesBehind = 8;  // luma lines of a CTU row that are final only with the next row

using H265DecCabac = CabacEngine<h265::kContextCount>;
using CabacReader = BasicCabacReader<H265DecCabac>;

// What later blocks ask of a part, a square of 4x4 luma samples.
struct alignas(16) H265DecPart {
    h265::Motion motion;
    u8 picture[2] = {kNoPicture, kNoPicture};  // the ids of the references, which hold across slices
    u8 intraMode = 1;                          // DC unless it is predicted from its neighbours
    u8 depth = 0;
    bool skipped = false;
    bool inter = false;

    static constexpr u8 kNoPicture = 0xFF;
};

enum EdgeDirection : s32 { kVertical, kHorizontal };

// For each line of the 8x8 grid of a CTU, its far border included, a bit for every four samples along it: in the low
// half where the boundary strength is above 0, in the high half where it is 2.
struct H265DecDeblockEdgeMaps {
    static constexpr u32 kWeak = 1, kIntra = 0x10001;

    u32 lines[2][kMaxCtbSize / 8 + 1];
};

struct H265DecSaoCtuParam {
    bool applied;
    h265::SaoOffsets offsets;
};

// What the loop filters need to know of a CTU.
struct H265DecCU {
    H265DecDeblockEdgeMaps tEdges;
    H265DecSaoCtuParam atSao[3];
    s32 l32Slice, l32Tile;  // counted in decoding order
    H265DecDeblocking tDeblocking;
    bool loopFilterAcrossSlices;
};

enum H265DecBlockKind : u8 { kBlockInter, kBlockIntra, kBlockUnfiltered };

// The parts of one heap block, made anew when the geometry changes.
struct H265DecTables {
    void* pvMemory;
    H265DecGeometry tGeometry;
    H265DecCU* ptCtu;
    // The part decoded last on each diagonal, by (x - y) / 4. Blocks are decoded before those right of and below them,
    // so these are all the neighbours that a block can have, across slices and tiles too.
    H265DecPart* ptFrontier;
    s8* ps8Qp;    // for each 8x8 samples
    u8* pu8Kind;  // likewise; kept only for constrained intra prediction and unfiltered PCM
    ptrdiff_t blockStride;
    u8* apu8IntraLine[2][3];  // the last line of even and odd CTU rows before any filter, by plane
    u8* apu8SaoLine[2][3];    // the line above a stripe before its offsets, and that for the next stripe
};

// One plane of a prediction unit as intermediates: interpolated samples of 14 bits, not yet rounded.
struct H265DecPredBufferSet {
    static constexpr s32 kStride = kMaxCtbSize;

    alignas(64) s16 values[(kMaxCtbSize + 8) * kStride];
};

// The coding unit being decoded.
struct H265DecCodingUnit {
    s32 x, y, log2Size, depth;
    bool intra, skipped;
    s32 partMode;
    s32 log2MinTuSize;
    u8 lumaModes[4], chromaMode;
};

struct H265DecContext {
    // Set by the calling thread
    u8* pu8Records;
    s32 l32RecordBytes;
    H265DecSPS tSps;
    H265DecPPS tPps;
    H265DecDpbFrame* ptPicture;
    H265DecReferenceSet tReferences;
    H265DecTables tTables;
    bool idr;
    bool startsSequence;  // an IDR or CRA picture
    u32 u32Result;

    // The picture
    s32 al32TileColumnStart[kMaxTilesAcross + 1], al32TileRowStart[kMaxTilesAcross + 1];
    s32 l32TileColumn, l32TileRow;
    s32 l32CtuColumn, l32CtuRow;  // the next CTU; the row is behind the picture when all are decoded
    s32 l32FilteredRows;
    bool keepsKinds;  // the picture needs H265DecTables::pu8Kind

    // The slice
    H265DecSliceHeader tHeader;
    H265DecRefPicLists tLists;
    const H265DecDpbFrame* ptCollocated;
    s32 l32Slice;
    H265DecCabac tCabac;
    CabacContext atWavefront[h265::kContextCount];
    bool H265DecEndOfSliceFlag;  // the segment ends with this CTU
    bool damaged;                // the slice data breaks a rule; noticed at the end of the CTU

    // The CTU
    H265DecCU* ptCtu;
    s32 ctuX, ctuY;
    bool hasLeft, hasAbove, hasAboveLeft, hasAboveRight;  // CTUs of the same slice and tile
    H265DecCodingUnit cu;
    s32 qp;                      // of the current CU, or of the last one
    bool H265DecQuantGroupFlag;  // the group's QP delta is still to come

    alignas(64) s16 H265DecDequantScratch[32 * 32];  // zeros between blocks
    H265DecPredBufferSet atPredBuf[3];               // the first filter pass, list 0, list 1
};

// The first fits the context's tables to its SPS and returns 0 or an error code; the second frees them.
u32 InitDecParam(H265DecContext& context, VideoManager* manager);
void UnitDec(H265DecContext& context, VideoManager* manager);

// Decodes the slices of the records into the picture and leaves the result in the context. The picture ends whole and
// published, also when it fails.
void H265DecoderProcessContext(H265DecContext& context);

}  // namespace orv::h265dec
