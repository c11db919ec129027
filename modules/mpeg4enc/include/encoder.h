// The MPEG-4 encoder's instance, and the steps that code a picture. The way of a picture:
//
//     module.cpp             a call of the host; rate_control.cpp drops the picture or chooses its quantiser
//     headers.cpp            the headers
//     picture.cpp            the macroblocks: levels and reconstruction, in P pictures behind motion_search.cpp
//     macroblock_writer.cpp  their syntax
#pragma once

#include "common/bits/bit_writer.h"
#include "common/mpegenc/motion.h"
#include "common/mpegenc/refresh_window.h"
#include "common/mpegenc/tools.h"
#include "common/rates/picture_counter.h"
#include "mpeg4enc/include/rate_control.h"
#include "runtime/include/video_manager.h"

namespace orv::mpeg4enc {

using namespace mpegenc;

using BlockVectors = std::array<MotionVector, 4>;

// The dequantised DCs of a macroblock that those below it predict from.
struct DcEntry {
    enum { BLOCK_2, BLOCK_3, U, V };
    s16 dc[4];
};

// What the macroblock that was coded last in a column leaves to its neighbours.
struct ColumnEntry {
    DcEntry lower;
    MotionVector block2, block3;  // I pictures leave them alone
};

struct Mp4EncMbInfo {
    alignas(16) s16 levels[6][64];  // of an inter block only when it is coded
    mpeg::MbType type;
    u32 pattern;  // block 0 in bit 5
    BlockVectors vectors;
    BlockVectors predictors;
    Samples predictions[4];
};

struct Mp4EncHandle {
    VideoManager* manager;
    Geometry geometry;
    Frames frames;
    u32 tools;
    bool userData;
    s32 imageType;
    PictureCounter counter;
    Mp4RcState rc;

    // The picture being coded.
    bool key;
    s32 rounding;
    BitWriter writer;
    Mp4EncMbInfo mb;

    // Prediction from the neighbours.
    ColumnEntry* columns;  // and one of zero vectors behind the last
    DcEntry leftDc, aboveLeftDc;
    s16 leftBlock1Dc;
    BlockVectors lastVectors;  // of the macroblock coded last, also across rows and pictures

    // The motion search.
    VectorCosts macroblockCosts, blockCosts;
    MotionVector grid[12];  // three rows of four blocks; 5, 6, 9 and 10 are those of the macroblock
    HalfSamplePlanes<16> macroblockPlanes;
    HalfSamplePlanes<8> blockPlanes[4];
    u8 chromaPredictions[2][64];
};

// They write the macroblocks behind the headers, and the reconstruction.
void MP4EncodeIFrame(Mp4EncHandle& encoder);
void MP4EncodePFrame(Mp4EncHandle& encoder);

void InitLambdaValue(Mp4EncHandle& encoder);
// Searches, and sets the type of encoder.mb and, unless that is intra, its vectors and predictions.
void DecideMacroblock(Mp4EncHandle& encoder, const MacroblockPlace& place);

void BsWriteVolHdr_c(Mp4EncHandle& encoder);
void BsWriteVopHdr_c(Mp4EncHandle& encoder);
// Ends a picture and answers its bytes.
s64 BsFlush_c(BitWriter& writer);
// The DC levels of an intra macroblock have been replaced by their differences.
void BsWriteMB_Intra(BitWriter& writer, const Mp4EncMbInfo& mb, bool key);
void BsWriteMB_Inter(BitWriter& writer, const Mp4EncMbInfo& mb);

// The events of a block with the given ScanMask; those of an intra block begin behind its DC.
void WriteBlockEvents(const s16* levels, u64 scanMask, bool intra, BitWriter& writer);

}  // namespace orv::mpeg4enc
