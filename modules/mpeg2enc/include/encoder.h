// The MPEG-2 encoder's instance, and the steps that code a picture. The way of a picture:
//
//     module.cpp             a call of the host
//     headers.cpp            the headers
//     picture.cpp            the macroblocks: levels and reconstruction, in P pictures behind motion_search.cpp
//     macroblock_writer.cpp  their syntax
#pragma once

#include "common/bits/bit_writer.h"
#include "common/mpegenc/motion.h"
#include "common/rates/picture_counter.h"
#include "mpeg2enc/include/rate_control.h"
#include "runtime/include/video_manager.h"

namespace orv::mpeg2enc {

using namespace mpegenc;

// Macroblocks of P pictures between two that are coded intra in any case.
constexpr s32 kRefreshDistance = 132;

struct Mpeg2EncMBInfo {
    alignas(16) s16 levels[6][64];  // of an inter block only when it is coded
    bool intra;
    u32 pattern;  // block 0 in bit 5
    MotionVector vector;
};

// What a macroblock's syntax takes from those before it; a slice begins with the defaults.
struct SliceContext {
    s32 skipped = 0;
    MotionVector predictor = {};
    s16 dcPredictors[3] = {};  // like the levels, counted from grey
};

struct Mpeg2EncHandle {
    VideoManager* manager;
    Geometry geometry;
    Frames frames;  // their margins are looked at, but never chosen
    bool halfSamples;
    PictureCounter counter;
    Mpeg2EncRateControl rc;
    s32 refreshCountdown;
    s32 toldFrameRate;  // by the stream's last sequence header

    // The picture being coded.
    bool key;
    BitWriter writer;
    Mpeg2EncMBInfo mb;
    HalfSamplePlanes<16> planes;
    u8 chromaPredictions[2][64];
};

// They write the slices, and the reconstruction.
void Mpeg2EncCodeIFrame(Mpeg2EncHandle& encoder);
void Mpeg2EncCodePFrame(Mpeg2EncHandle& encoder);

Match SearchMacroblock(Mpeg2EncHandle& encoder, const MacroblockPlace& place);

void Mpeg2EncWriteSequenceHeader(BitWriter& writer, const Geometry& geometry, s32 frameRate);
void Mpeg2EncWriteSequenceEnd(BitWriter& writer);
void Mpeg2EncWriteGOPHeader(BitWriter& writer);
void Mpeg2EncWritePictureHeader(BitWriter& writer, bool key);
void Mpeg2EncWriteSliceHeader(BitWriter& writer, const Geometry& geometry, s32 row, s32 qp);
// Skips the macroblock when there is nothing to tell of it, unless it begins or ends the slice.
void Mpeg2EncWriteMacroblock(BitWriter& writer, SliceContext& slice, const Mpeg2EncMBInfo& mb, bool key, bool atEdge);

}  // namespace orv::mpeg2enc
