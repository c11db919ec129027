// A decoder instance. The way of a picture:
//
//     process.cpp          a call of the host; access_unit.cpp finds the pictures in its input
//     hand_over.cpp        chooses the frame store and the references of the picture, hands it to a worker
//     sub_decoder.cpp      there: the slices, each with its header and its reference lists
//     macroblock_loop.cpp  parses macroblocks in batches, by macroblock_parser.h for both entropy codings
//     recon_mb.cpp         predicts them with recon_intra.cpp or recon_inter.cpp, adds the residual, deblocks
//     output_order.cpp     holds the picture until its turn; output.cpp writes it for the host
#pragma once

#include "h264dec/include/sei.h"
#include "h264dec/include/sub_decoder.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/dec_output.h"
#include "runtime/include/dec_workers.h"
#include "runtime/include/frame_ring.h"

namespace orv::h264dec {

constexpr s32 kNoBuffer = -1;
constexpr u32 kNoIdrPicture = ~0u;

// What GetMemSize and Open derive from the parameter record.
struct H264DecConfig {
    s32 l32MaxWidth;  // after cropping
    s32 l32MaxHeight;
    s32 l32CodedWidth;  // the largest before cropping
    s32 l32CodedHeight;
    s32 l32BufferBytes;       // the largest input
    s32 l32Threads;           // pictures in flight at a time
    u8 u8Threaded;            // large enough for workers
    s32 l32DeinterlaceWidth;  // 0: no buffers for deinterlacing
    s32 l32DeinterlaceHeight;
};

// What belongs to one picture of the input.
struct H264DecAccessUnit {
    s32 l32Bytes;  // of its records
    u8 u8HasSlice;
    u8 u8Intra;                // all its slices are I slices
    u8 u8HasLostSlice;         // one that names parameter sets which are not there
    u8 u8PrivateUnit;          // there was a unit of type 26
    s32 l32RecoveryFrameCnt;   // of an SEI message before the picture, or kNoRecovery
    H264DecSliceState tFirst;  // the first slice, as far as it tells pictures apart
    H264DecSPS tSps;           // the parameter sets as that slice found them
    H264DecPPS tPps;
};

struct H264DecMTDecoder {
    VideoManager* ptManager;
    H264DecConfig tConfig;
    u32 u32CodecId;
    s32 l32UserWord;
    s32 l32HostWidth;  // the largest picture that the host expects: that of Open, or of the latest SetParam
    s32 l32HostHeight;
    u8* pu8Records;  // the units of the current input

    H264DecSubDecoder* aptSub[kMaxRingMembers];
    FrameRing<H264DecSubDecoder> tRing;
    u8 u8Threading;  // pictures go to the ring; else they are decoded in the calling thread by the first sub-decoder
    H264DecSubDecoder* ptLatest;  // that of the latest picture, as long as it is in flight
    s32 l32UnsettledCalls;        // they wait for pictures in flight
    s64 s64Call;                  // counts the inputs, from 1

    H264DecParamSets tSets;
    H264DecDPB tDpb;
    s32 l32DpbRefs;  // the max_num_ref_frames that the picture buffer was made for, or kNoBuffer
    H264DecPocState tPoc;
    s32 l32PrevRefFrameNum;
    s32 l32PrevFrameNum;      // of the latest picture; 0 when it restarted the counts
    u32 u32PrevIdrPicId;      // of the latest picture, or kNoIdrPicture
    u8 u8PrevIsReference;     // the latest picture
    u8 u8Flushed;             // behind it
    s32 l32RecoveryFrameCnt;  // of an SEI message that waits for its picture, or kNoRecovery
    s32 l32RecoveryFrameNum;  // kNoRecovery, or the frame_num from which pictures are whole

    u8 u8Warned;  // a bit for each warning that has been printed

    H264DecOutputOrder tOrder;
    DecOutputStage tOutput;
};

// Finds where the next picture of the input ends. Takes in the parameter sets and SEI messages up to there.
u32 H264DecDetectAccessUnit(H264DecMTDecoder& decoder, const u8* records, s32 bytes, H264DecAccessUnit& unit);

// Decodes a picture or gives it to a worker. What comes of it is added to tOrder when it is collected.
void H264DecHandOver(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const u8* records,
                     const VidDecInput& input);

// In its place: the picture fails without being decoded, behind those in flight.
void H264DecRefusePicture(H264DecMTDecoder& decoder, u32 error, bool idr);

// The input of a call has been handed over: collects the pictures whose workers have finished, and settles the calls
// that waited for them.
void H264DecEndCall(H264DecMTDecoder& decoder);

// Waits for all pictures in flight.
void H264DecDrain(H264DecMTDecoder& decoder);

// No second field will come for a first one that waits for it.
void H264DecCloseFirstField(H264DecMTDecoder& decoder);

// Writes a complete picture into the host's buffer.
void H264DecVopOutput(H264DecMTDecoder& decoder, const H264DecFrameStore& store, const VidDecInput& input,
                      VidDecOutput& output);

u32 H264DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output);

}  // namespace orv::h264dec
