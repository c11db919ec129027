// An instance of the H.265 encoder, and the context in which one thread codes one tile of its pictures.
// The way of a picture:
//
//     process.cpp          chooses the picture's type, codes its tiles with a thread each, joins their bytes
//     tile_encoder.cpp     there: rows, slices and CTUs
//     intra_decision.cpp   chooses the coding units of a CTU, in P pictures inter_decision.cpp
//     transform_trees.cpp  their transform trees, levels and reconstruction
//     cu_syntax.cpp        the syntax of the CTU
//     deblocking.cpp       the filters, with sao.cpp; where that is on, the syntax comes last
#pragma once

#include <span>

#include "common/rates/picture_counter.h"
#include "h265enc/include/bit_stream.h"
#include "h265enc/include/cabac.h"
#include "h265enc/include/coding_unit.h"
#include "h265enc/include/planes.h"
#include "h265enc/include/reference.h"
#include "h265enc/include/sao.h"
#include "runtime/include/enc_workers.h"
#include "runtime/include/rate_control.h"
#include "runtime/include/video_manager.h"

namespace orv::h265enc {

struct H265EncContext;
struct H265EncHandle;

using H265EncRateCtrl = RateControl;

struct H265EncPicture {
    u8* memory;
    H265EncBlockBuf planes;  // at sample (0, 0), inside the border
};

// The reference's luma at half-sample positions, laid out like it; the pointers stand at the start of the border.
struct H265EncHalfPelPlanes {
    s16* intermediate;  // the horizontal filter's sums
    u8* horizontal;
    u8* vertical;
    u8* diagonal;
};

struct H265EncTile {  // in CTUs
    s32 column, row;
    s32 width, height;
};

// What the decisions of P pictures add for bits, at the QP of a row.
struct H265EncRates {
    u32 split;
    u32 merge[5];
    u32 mvp[2];
    u32 mvFactor;  // a bit of a vector difference, times 65,536
};

// The samples and partitions at the corner of a CTU.
struct H265EncCtuWindow {
    H265EncCTU* record;
    SourcePlanes source;
    H265EncBlockBuf reconstruction;
    H265EncBlockBuf reference;
    ConstPlane halfPel[2][2];  // by the halves of y and x; [0][0] is the reference itself
    PlaneOf<const s16> intermediate;
    PlaneOf<H265EncPartition> partitions;

    H265EncPartition& PartitionAt(s32 x, s32 y) const { return *partitions.At(x >> 2, y >> 2).samples; }
};

// Nothing in these outlasts a CTU. Rows of blocks are kMaxCtuSize apart unless a user says otherwise.
struct alignas(64) H265EncScratch {
    static constexpr s32 kArea = kMaxCtuSize * kMaxCtuSize, kTuArea = 32 * 32;
    static constexpr s32 kFilterRows = kMaxCtuSize + 8;

    u8 prediction[kArea * 3 / 2];  // of the CTU's inter CUs
    u8 trial[2][kArea];            // a candidate's prediction, and the best before it
    s16 filtered[2][kMaxCtuSize * kFilterRows];
    s16 coefficients[kTuArea];
    s16 trialLevels[kTuArea];
    struct {
        u8 samples[kTuArea];
        s16 levels[kTuArea];
    } unsplit[3];  // a TU of 8, 16 or 32, while its quadrants are tried
};

struct H265EncContext {
    H265EncHandle* encoder;
    H265EncConfig config;
    s32 index;
    H265EncTile tile;
    u8* output;  // tile 0 writes into the host's buffer instead
    s64 outputCapacity;

    // The picture
    bool intraSlice;
    u32 result;
    s32 slices;
    H265EncBitStream stream;

    // The slice
    s32 sliceAddress;
    H265EncCabac cabac;
    s32 predictedQp;  // what a decoder takes for the QP until a difference is written

    // The row
    s32 qp;
    s32 levelThreshold;  // 1 drops levels of 1
    H265EncRates rates;

    // The CTU
    H265EncCtuWindow ctu;
    u32 skipThreshold, quarterThreshold;
    H265EncScratch scratch;

    H265EncBlockBuf Prediction() { return H265EncBlockBuf::Packed(scratch.prediction, kMaxCtuSize, kMaxCtuSize); }
    Plane Trial(s32 i) { return {scratch.trial[i], kMaxCtuSize}; }
};

// A tile is coded in steps. Where the loop filters cross the borders of tiles, all tiles finish a step before any
// begins the next.
using H265EncTileStep = void (*)(H265EncContext& context);

// The decisions of intra_decision.cpp and inter_decision.cpp, and the steps of tile_encoder.cpp, that a configuration
// uses.
struct H265EncCUFuncTable {
    void (*PredictInterCUFunc)(H265EncContext& context);
    void (*PredictIntraCUFunc)(H265EncContext& context);
    std::span<const H265EncTileStep> EncodeISliceFunc, EncodePSliceFunc;
};

// When levels of 1 are dropped, for large pictures at low bitrates.
enum class LowRate { kNo, kWhenOverTarget, kAlways };

struct H265EncHandle {
    VideoManager* manager;
    H265EncConfig config;
    H265EncCUFuncTable functions;
    LowRate lowRate;
    H265EncContext* contexts;
    EncWorkers workers;
    H265EncRateCtrl rateControl;

    H265EncPicture reconstruction;
    H265EncPicture reference;  // after a picture: its reconstruction
    H265EncPicture deblocked;  // what SAO reads
    H265EncHalfPelPlanes halfPel;
    u8* paddedInput;  // unless the host's pictures have the coded size; what they leave of it stays 0

    H265EncCTU* ctus;
    H265EncCU* cus;
    H265EncPartition* partitions;
    H265EncTuNode* nodes;  // these two: of every CTU with SAO, where syntax waits for the filters; else one a tile
    s16* levels;
    H265EncSaoParam* sao;

    PictureCounter counter;

    // The picture being coded
    const u8* hostPicture;
    SourcePlanes source;  // that, or the padded input
    StripeQueue referenceStripes;
    bool saoChroma;
};

u32 H265EncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output);

H265EncCUFuncTable ChooseCUFunctions(const H265EncConfig& config);

// After a row or a picture.
void AdaptLevelThreshold(H265EncContext& context, s64 bits, s64 target);

// Moves the context's window to a CTU.
void EnterCTU(H265EncContext& context, s32 address);

// Calls visit(address) for the CTUs of the context's tile, in coding order.
template <class Visit>
void ForEachAddress(const H265EncContext& context, Visit visit) {
    const H265EncTile& tile = context.tile;
    for (s32 row = tile.row; row < tile.row + tile.height; ++row)
        for (s32 column = tile.column; column < tile.column + tile.width; ++column)
            visit(row * context.config.ctuColumns + column);
}

// The same with visit(record), each CTU in the window.
template <class Visit>
void ForEachCTU(H265EncContext& context, Visit visit) {
    ForEachAddress(context, [&](s32 address) {
        EnterCTU(context, address);
        visit(*context.ctu.record);
    });
}

// Calls change(partition) for the partitions of a rectangle of the CTU.
template <class Change>
void SetVarSubParts(const H265EncCtuWindow& ctu, const H265EncPuDesc& area, Change change) {
    H265EncPartition* row = &ctu.PartitionAt(area.x, area.y);
    const ptrdiff_t stride = ctu.partitions.stride;
    const s32 columns = area.width / 4;
    for (s32 rows = area.height / 4; rows > 0; --rows, row += stride)
        for (s32 i = 0; i < columns; ++i)
            change(row[i]);
}

inline H265EncSquare CtuSquare(const H265EncConfig& config) {
    return {0, 0, config.log2CtuSize, 0, 0};
}

inline H265EncPuDesc AreaOf(const H265EncSquare& square) {
    return {square.x, square.y, square.Size(), square.Size()};
}

}  // namespace orv::h265enc
