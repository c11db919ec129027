// The pool of frames and which of them are references. Only the calling thread uses it. A frame gets its memory when it
// is first needed, and is free when it is neither in use as a reference nor held.
#pragma once

#include "runtime/include/frame_ring.h"
#include "runtime/include/video_manager.h"
#include "svac2dec/include/frame.h"
#include "svac2dec/include/headers.h"

namespace orv::svac2dec {

// What a stream may keep in use, the current picture included, however many workers there are
constexpr s32 kMaxFramesInUse = 10;

struct SVAC2DecDpb {
    // Every picture that is not yet delivered keeps one frame more alive, and the oldest of them its predecessor.
    SVAC2DecDpbFrame atFrame[kMaxFramesInUse + kMaxRingMembers + 1];
    SVAC2DecDpbFrame* ptPrevious;  // the last picture, held for its vectors
    s64 s64DecodeCount;            // picture headers so far
};

// Takes a frame for the picture of this header and makes it a reference.
u32 GetFreeFrameTmp(SVAC2DecDpb& dpb, VideoManager* manager, const SVAC2DecSPS& sps, const SVAC2DecPPS& pps,
                    SVAC2DecDpbFrame*& frame);

// The reference at this distance from the picture whose header was read last, or null.
SVAC2DecDpbFrame* SVAC2DecGetRefBufferIdx(SVAC2DecDpb& dpb, s32 pictureNumber, s32 distance);

// Behind a picture: releases the references that its header names, and makes it the previous one.
void SVAC2SwapFrameBuffers(SVAC2DecDpb& dpb, SVAC2DecDpbFrame& current, const SVAC2DecRefSet& set);

void SVAC2DecSetPrevious(SVAC2DecDpb& dpb, SVAC2DecDpbFrame* frame);
void SVAC2DecForgetReferences(SVAC2DecDpb& dpb);  // and the previous picture
void SVAC2DecUninitDpbFrames(SVAC2DecDpb& dpb, VideoManager* manager);

// Inter pictures of a sequence with spatial layers may take the lower layer, scaled to their size, from this frame. No
// header can ask for that, so the decoding path does not come here. False: the picture or the frame cannot take it.
constexpr s32 kInterLayerFrame = 2;
bool SVAC2DecCopyInterLayerPicture(SVAC2DecDpb& dpb, const SVAC2DecSPS& sps, const SVAC2DecPPS& pps,
                                   const SVAC2DecPicPlanes& lower);

}  // namespace orv::svac2dec
