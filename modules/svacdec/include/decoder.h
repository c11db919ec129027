// A decoder instance. The way of a picture:
//
//     process.cpp      a call of the host; access_unit.cpp finds the pictures in its input
//     hand_over.cpp    chooses the frame store and the references of the picture, hands it to a worker
//     sub_decoder.cpp  there: the slices and their headers
//     slice_loop.cpp   parses macroblocks in batches, by macroblock_layer.cpp
//     recon_mb.cpp     predicts them with recon_intra.cpp or recon_inter.cpp, adds the residual, deblocks
//     answers.cpp      holds the picture until its turn
//
// Each call answers with one picture or one error. A picture that fails stays a reference, its holes filled, but the
// host is told its error in place of it.
#pragma once

#include "runtime/include/dec_output.h"
#include "runtime/include/frame_ring.h"
#include "svacdec/include/answers.h"
#include "svacdec/include/sub_decoder.h"

namespace orv::svacdec {

// What GetMemSize and Open derive from the parameter record.
struct SVACDecConfig {
    s32 l32CodedWidth;  // the largest picture, in whole macroblocks
    s32 l32CodedHeight;
    s32 l32InputBufSize;
    s32 l32ThreadNum;  // pictures in flight at a time
    s32 l32SubDecoderNum;
    s32 l32MTEnabled;  // large enough for workers
    u8 u8DiBuffers;
};

// What belongs to one picture of the input.
struct SVACDecAccessUnit {
    const u8* pu8Records;
    s32 l32Bytes;
    u8 u8HasSlice;
    u32 u32OutFlags;  // for its frame store
    SVACDecFirstSliceInfo tFirst;
    SVACDecSPS tSps;  // as the first slice found them
    SVACDecPPS tPps;
};

struct SVACDecMTDecoder {
    VideoManager* ptVideoManager;
    SVACDecConfig tConfig;
    u32 u32CodecId;
    u32 u32OpenWord;
    s32 l32MaxWidth;  // as given to Open
    s32 l32MaxHeight;
    s32 l32OutWidth;  // what the host's buffer takes: that size or the one of the latest SetParam
    s32 l32OutHeight;
    u8* pu8InputBuf;  // the units of the current input

    SVACDecSubDecoder* ptSubDecoder[kMaxRingMembers];
    u8* pu8Bitstream[kMaxRingMembers];  // one for each that has a worker
    FrameRing<SVACDecSubDecoder> tRing;
    SVACDecSubDecoder* ptCurSubDecoder;  // that of the latest picture, as long as it is in flight
    s32 l32Threading;  // pictures go to the ring; else the first sub-decoder decodes them in the calling thread

    SVACDecSPS atSps[kSpsCount];
    SVACDecPPS atPps[kPpsCount];
    SVACDecDpb tDpb;
    DecOutputStage tOutput;

    SVACDecAnswers tAnswers;
    s32 l32UnsettledCalls;  // they wait for pictures in flight
};

// Finds the next picture of the input, which begins at `records`, and takes in the parameter sets and SEI messages up
// to its end. Returns the error of the last unit when there is no picture.
u32 SVACDecDetectAccessUnit(SVACDecMTDecoder& decoder, const u8* records, s32 bytes, SVACDecAccessUnit& unit);

// Decodes a picture or gives it to a worker. Returns what keeps it from starting.
u32 SVACDecHandOver(SVACDecMTDecoder& decoder, const SVACDecAccessUnit& unit, const VidDecInput& input);

// The input of a call has been handed over: takes in the pictures that workers have finished, and settles the calls
// that waited for them.
void SVACDecEndCall(SVACDecMTDecoder& decoder);

// Waits for all pictures, and gives up a missing second field.
void SVACDecEndPictures(SVACDecMTDecoder& decoder);

// Lines an error of the current input up behind those of the pictures in flight.
void SVACDecFail(SVACDecMTDecoder& decoder, u32 error);

u32 SVACDecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output);

}  // namespace orv::svacdec
