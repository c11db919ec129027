// One quantiser a picture, the dropping of pictures, and the frame rate and bit rate between the host's limits.
#pragma once

#include "common/mpegenc/pacing.h"

namespace orv::mpeg4enc {

// The quantiser, its model and what is owed outlast a change of the limits.
struct Mp4RcState : mpegenc::Pacing {
    bool ignoreKeySize;  // I pictures stay out of the model
    s32 lowBitRate;

    s32 qp;      // 0 before the first picture
    s32 nextQp;  // not yet within the limits
    s32 previousQp;
    s32 modelPeriod;  // pictures over which the model follows the quantiser and pays back the excess
    s32 averageBytes;
    s64 excessBytes;
    float quality;      // moving average of 2 / qp
    float carries[31];  // by quantiser: the fractions that were cut off so far
};

// The record has passed the module's checks.
void MP4RateControlChange(Mp4RcState& rc, const VidEncCodecPart& codec, s32 codedPixels);
// Whether the picture is to be dropped; else rc.qp is its quantiser.
bool MP4RateControlBeforePicture(Mp4RcState& rc, bool key);
void MP4RateControlAfterPicture(Mp4RcState& rc, s32 bits, bool key, s64 earlierPictures);
// In place of the above when the picture was too large.
void MP4RateControlRefusePicture(Mp4RcState& rc, s64 bytes, bool key);

}  // namespace orv::mpeg4enc
