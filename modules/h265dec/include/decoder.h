// An open H.265 decoder. The way of a picture:
//
//     process.cpp         a call of the host
//     hand_over.cpp       reads the first headers, chooses the picture's frame and references, hands it to a worker
//     ctu_loop.cpp        there: slices and CTUs, and behind every row of them deblock.cpp and sao.cpp
//     coding_tree.cpp     the coding units; prediction_unit.cpp and motion_compensation.cpp predict inter ones
//     transform_tree.cpp  their blocks, with intra.cpp and residual.cpp
//     output_order.cpp    holds the picture until its turn
#pragma once

#include "h265dec/include/context.h"
#include "h265dec/include/output_order.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/frame_ring.h"

namespace orv::h265dec {

struct H265DecConfig {
    s32 l32MaxWidth, l32MaxHeight;
    s32 l32BufferBytes;  // the longest input
    s32 l32Contexts;     // one without workers
};

struct H265DecMTDecoder {
    VideoManager* ptManager;
    H265DecConfig tConfig;
    s32 l32HostWidth, l32HostHeight;  // the largest picture that the host's buffers take now
    H265DecContext* aptContext[kMaxRingMembers];
    FrameRing<H265DecContext> tRing;
    H265DecParamSets tSets;
    H265DecDpb tDpb;
    H265DecOutputOrder tOrder;
};

u32 H265DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output);

// Takes in an access unit and starts or decodes its picture. What comes of it turns up in the output order.
// False: it held parameter sets or other units alone.
bool H265DecHandOver(H265DecMTDecoder& decoder, const VidDecInput& input);

// Takes in the parameter sets of an access unit and tells the size of its picture, without decoding it.
u32 H265DecoderPreDecBs(H265DecMTDecoder& decoder, const VidDecInput& input, H265DecWindow& window);

// Judges the pictures in flight: those that are finished, or all.
void H265DecCollectFinished(H265DecMTDecoder& decoder);
void H265DecDrain(H265DecMTDecoder& decoder);

// 0, or the code for an input that the decoder's buffers cannot take, or a picture that the host's cannot.
u32 H265DecCheckInput(const H265DecMTDecoder& decoder, const VidDecInput& input);
u32 H265DecCheckWindow(const H265DecMTDecoder& decoder, const H265DecWindow& window);

}  // namespace orv::h265dec
