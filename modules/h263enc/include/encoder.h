// The H.263 encoder's instance, and the steps that code a picture. The way of a picture:
//
//     module.cpp         a call of the host; rate_control.cpp drops the picture or chooses its quantiser
//     picture.cpp        the macroblocks: levels and reconstruction, in P pictures behind motion_search.cpp
//     stream_writer.cpp  headers and syntax
//     packets.cpp        where a host may cut the stream
#pragma once

#include "common/bits/bit_writer.h"
#include "common/mpegenc/motion.h"
#include "common/mpegenc/refresh_window.h"
#include "common/mpegenc/tools.h"
#include "common/rates/picture_counter.h"
#include "h263enc/include/rate_control.h"
#include "runtime/include/video_manager.h"

namespace orv::h263enc {

using namespace mpegenc;

constexpr u32 kCustomFormat = 6;  // 1 to 5 are the standard ones
enum PacketMode : s32 { PACKETS_RFC_2190, PACKETS_PIECES };

struct H263EncMbRecord {
    alignas(16) s16 levels[6][64];  // AC levels only of the blocks that are coded
    bool intra;
    s32 qp;
    s32 streamQp;  // the last that the stream told
    u32 pattern;   // block 0 in bit 5
    MotionVector vector, predictor;
};

// What a packet that begins or ends with a macroblock has to know of it.
struct H263EncRtpInfo {
    s32 endBit;
    u8 qp;
    s8 predictorX, predictorY;
};

// What the picture headers carry from one to the next.
struct H263EncPicHeader {
    u32 sourceFormat;
    u32 pwi, phi;          // of the custom format: its width in steps of 4 less one, and its height in such steps
    u8 temporalReference;  // counts headers
};

// The vectors from which those of a macroblock are predicted; I pictures leave them alone.
struct H263EncMvStore {
    MotionVector last;      // also across rows and pictures
    MotionVector* columns;  // of the macroblock coded last in each column, and a zero vector behind them
};

struct H263EncHandle {
    VideoManager* manager;
    Geometry geometry;
    H263EncPicHeader header;
    s32 gobRows;
    Frames frames;
    u32 toolWord, tools;
    bool raw;
    s32 packetMode;
    PictureCounter counter;
    H263EncRateControl rc;

    // The picture being coded.
    bool key;
    BitWriter writer;
    H263EncMbRecord mb;
    H263EncRtpInfo* rtpInfo;  // by macroblock

    // The motion search.
    H263EncMvStore vectors;
    VectorCosts costs;
    HalfSamplePlanes<16> planes;
    u8 chromaPredictions[2][64];
};

// They write all behind the picture header, and the reconstruction.
void H263EncodeIFrame(H263EncHandle& encoder);
void H263EncodePFrame(H263EncHandle& encoder);

// Sets the predictor of encoder.mb, and finds a prediction that lies within the picture.
Match SearchMacroblock(H263EncHandle& encoder, const MacroblockPlace& place);

void WritePictHeader_c(H263EncHandle& encoder);
void WriteGobHeader_c(BitWriter& writer, s32 number, s32 qp);
void WriteMacroblock(BitWriter& writer, H263EncMbRecord& mb, bool key);
// The events of a block with the given ScanMask; an intra block begins with its DC.
void WriteBlockEvents(const s16* levels, u64 scanMask, bool intra, BitWriter& writer);

// They describe the picture that was just coded; false when it needs more packets than there are.
bool AddH263RTPHeader(const H263EncHandle& encoder, VidH263Packets& packets);
void AddPieces(s32 bytes, VidH263Packets& packets);

}  // namespace orv::h263enc
