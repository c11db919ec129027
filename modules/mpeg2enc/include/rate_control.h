// The same target for every picture, and a quantiser that follows it from row to row and from picture to picture.
#pragma once

#include "common/mpegenc/output_fit.h"

namespace orv::mpeg2enc {

struct Mpeg2EncRates {
    s32 bitRate, frameRate, minQp, maxQp;

    bool operator==(const Mpeg2EncRates&) const = default;
};

struct Mpeg2EncRateControl {
    Mpeg2EncRates rates;
    s64 averageBits, pictureTarget;
    s64 excess;  // spent above the average
    s32 qp;
    mpegenc::OutputFit fit;

    // The picture being coded.
    s32 referenceQp, qpSum;
    s32 rows, rowsCoded;
    s64 rowTarget, savedBits, lastRowBits, rowStart;
};

void Mpeg2EncRcInit(Mpeg2EncRateControl& rc, const Mpeg2EncRates& rates);
// The quantiser and what is owed outlast a change. Hosts send the same rates again with every new overlay text: that
// changes nothing.
void Mpeg2EncRcChange(Mpeg2EncRateControl& rc, const Mpeg2EncRates& rates);

// The steps of a picture, in their order. Positions count the bits written so far.
void Mpeg2EncRcClampQP(Mpeg2EncRateControl& rc, bool key);
void Mpeg2EncRcPictureInit(Mpeg2EncRateControl& rc, s32 rows, s64 position);
s32 Mpeg2EncRcRowQp(Mpeg2EncRateControl& rc);
void Mpeg2EncRcRowEnd(Mpeg2EncRateControl& rc, s64 position);
void Mpeg2EncRcPictureEnd(Mpeg2EncRateControl& rc);
void Mpeg2EncRcFrameUpdate(Mpeg2EncRateControl& rc, s64 bits, bool key);
// In place of the last step when the picture was too large.
void Mpeg2EncRcRefusePicture(Mpeg2EncRateControl& rc, s64 bytes, bool key);

}  // namespace orv::mpeg2enc
