// The decoder instance. The calling thread reads the headers and keeps the frames; pictures are decoded in a context,
// by its worker or at once. The way of a picture:
//
//     process.cpp       a call of the host; access_unit.cpp reads the headers in its input
//     hand_over.cpp     chooses the frame and the references of the picture, hands it to a worker
//     picture_loop.cpp  there: tiles and superblocks, and behind every row deblocking.cpp, sao.cpp and alf.cpp
//     partition.cpp     divides a superblock into blocks
//     block.cpp         a block: its modes (mode_info.cpp), its prediction, and its residual (tokens.cpp, residual.cpp)
//
// Every access unit that holds a picture or a fault has one outcome, unless the host did not want the picture. Outcomes
// wait in a queue and reach the host in decoding order, one with each call, so workers delay them and change nothing
// else. A flush hands out the errors last.
#pragma once

#include "orvcodec/orvcodec.h"
#include "runtime/include/answer_queue.h"
#include "runtime/include/frame_ring.h"
#include "svac2dec/include/context.h"
#include "svac2dec/include/dpb.h"
#include "svac2dec/include/osd.h"

namespace orv::svac2dec {

struct SVAC2DecConfig {
    s32 l32MaxWidth, l32MaxHeight;
    s32 l32BufferBytes;  // the longest input
    s32 l32Workers;      // 0: none

    s32 Contexts() const { return l32Workers + 1; }
};

struct SVAC2DecOutcome {
    SVAC2DecDpbFrame* ptFrame;  // held; null for a fault in the headers
    u32 u32Status;
    bool bInFlight;
    bool bWanted;  // else the picture leaves the queue when it has ended well
};

struct SVAC2DecMTDecoder {
    VideoManager* ptManager;
    SVAC2DecConfig tConfig;
    s32 l32HostWidth, l32HostHeight;  // of Open, or less since SetParam: the host's buffer may hold no more
    u8* pu8Records;                   // the units of the current input

    SVAC2DecSPS tSps;  // the last good one
    bool bSpsValid;    // no bad one has followed it
    SVAC2DecHeaderState tHeaders;
    SVAC2DecSecParam tSecurity;
    SVAC2DecExtensionInfo tExtensions;  // of the current input
    u32 u32HeldError;                   // of a picture header: it answers all inputs up to one that can start a stream

    SVAC2DecDpb tDpb;
    u8* pu8SegmentMemory;
    SVAC2DecSegmentMaps tSegmentMaps;

    SVAC2DecContext* aptContext[kMaxRingMembers];
    FrameRing<SVAC2DecContext> tRing;
    AnswerQueue<SVAC2DecOutcome, kMaxRingMembers> tOutcomes;

    SVAC2DecOsdRenderer tOsd;
};

u32 SVAC2DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output);

// Unpacks an input that has start codes and tells the picture size of the sequence in use; no unit is read.
u32 SVAC2DecoderPreDecBs(SVAC2DecMTDecoder& decoder, const VidDecInput& input, s32& width, s32& height);

// 0 when the host can take pictures of this size.
u32 SVAC2DecCheckSize(const SVAC2DecMTDecoder& decoder, s32 width, s32 height);

// ---- The units that the calling thread reads

u32 SVAC2DecDetectAccessUnitSPS(SVAC2DecMTDecoder& decoder, SVAC2DecNaluChain units);

struct SVAC2DecAccessUnit {
    bool bHasHeader, bHasSlice;
    SVAC2DecNaluChain tBehindHeader;
    u32 u32Fault;  // the picture is decoded, for those that refer to it, but this is its answer
};

// Of several picture headers the last one counts; the pictures of the others are lost, and with them the vectors that
// the last one may need.
u32 SVAC2DecDetectAccessUnitPPS(SVAC2DecMTDecoder& decoder, SVAC2DecNaluChain units, SVAC2DecAccessUnit& unit);

// ---- Pictures on their way

// Starts the picture whose header was read last and queues its outcome; after an error nothing is queued.
u32 SVAC2DecHandOver(SVAC2DecMTDecoder& decoder, const SVAC2DecAccessUnit& unit, const VidDecInput& input);

// Take back the oldest picture in flight, those that have ended, or all.
void SVAC2DecoderThreadWaitFinish(SVAC2DecMTDecoder& decoder);
void SVAC2DecCollectFinished(SVAC2DecMTDecoder& decoder);
void SVAC2DecCollectAll(SVAC2DecMTDecoder& decoder);

// The host is done with an outcome's frame, if there is one.
void SVAC2DecMarkDpbFrameFree(SVAC2DecDpbFrame* frame);

// What follows does not refer to anything before.
void SVAC2DecStartAnew(SVAC2DecMTDecoder& decoder);

void SVAC2DecFreeTables(SVAC2DecTables& tables, VideoManager* manager);

}  // namespace orv::svac2dec
