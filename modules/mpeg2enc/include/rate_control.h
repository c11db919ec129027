// The same target for every picture, and a quantiser that follows it from row to row and from picture to picture.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg2enc {

struct Mpeg2EncRateControl {
    s32 bitRate, frameRate, minQp, maxQp;
    s64 averageBits, pictureTarget;
    s64 excess;  // spent above the average
    s32 qp;

    // The picture being coded.
    s32 referenceQp, qpSum;
    s32 rows, rowsCoded;
    s64 rowTarget, savedBits, lastRowBits, rowStart;
};

void Mpeg2EncRcInit(Mpeg2EncRateControl& rc, s32 bitRate, s32 frameRate, s32 minQp, s32 maxQp);

// The steps of a picture, in their order. Positions count the bits written so far.
void Mpeg2EncRcClampQP(Mpeg2EncRateControl& rc);
void Mpeg2EncRcPictureInit(Mpeg2EncRateControl& rc, s32 rows, s64 position);
s32 Mpeg2EncRcRowQp(Mpeg2EncRateControl& rc);
void Mpeg2EncRcRowEnd(Mpeg2EncRateControl& rc, s64 position);
void Mpeg2EncRcPictureEnd(Mpeg2EncRateControl& rc);
void Mpeg2EncRcFrameUpdate(Mpeg2EncRateControl& rc, s64 bits);
// In place of the last step when the picture was too large.
void Mpeg2EncRcRefusePicture(Mpeg2EncRateControl& rc);

}  // namespace orv::mpeg2enc
