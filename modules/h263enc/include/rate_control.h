// A quantiser for each picture and a step for each row, the dropping of pictures, and the frame rate and bit rate
// between the host's limits.
#pragma once

#include "common/mpegenc/frames.h"
#include "common/mpegenc/pacing.h"

namespace orv::h263enc {

// Of every row of an I picture; that of a P picture's row is the sum of its macroblocks' costs.
constexpr s32 kIntraRowComplexity = 1024;
constexpr s32 kMaxRows = 72;

// The frame rates of the limits are cut to a byte.
struct H263EncRateControl : mpegenc::Pacing {
    s32 captureRate;
    bool television;  // captured at 25 or 30; any other source gets wide swings of the quantiser and spare bits
    s32 rows;

    bool variable;
    s32 averageBits;
    s64 pictureTarget;
    s64 fullness;

    s32 nextQp;     // not yet within the limits
    s32 pictureQp;  // 0 before the first picture; it outlasts a change of the limits
    s32 rowQp, rowQpSum;
    s64 rowBudget, remainingBits, remainingComplexity;
    s32 plainRows;  // of next to no complexity
    s32 complexity[kMaxRows];
};

// The record has passed the module's checks.
void H263RateControlChange(H263EncRateControl& rc, const VidEncCodecPart& codec, const mpegenc::Geometry& geometry);
// Whether the picture is to be dropped; else rc.pictureQp is its quantiser.
bool H263RateControlBeforePicture(H263EncRateControl& rc, bool key);
// Given the figures of the row above, moves rc.rowQp by one step at most.
void H263RateControlBeforeRow(H263EncRateControl& rc, s32 row, s64 bits, s32 complexity);
void H263RateControlAfterPicture(H263EncRateControl& rc, s32 bits, bool key, s64 earlierPictures);
// In place of the above when the picture was too large.
void H263RateControlRefusePicture(H263EncRateControl& rc, s64 bytes, bool key);

}  // namespace orv::h263enc
