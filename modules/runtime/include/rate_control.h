// The rate control of the H.264 and H.265 encoders: whether a picture is coded, at which QP, and how the QP moves from
// row to row. The record's two bitrates choose the mode.
//
//     RateControlChange(rc, codec, setup);                                  // at Open and SetParam
//     if (RateControlBeforePicture(rc, picture)) return;                    // dropped; else code at rc.pictureQp
//     qp += RateControlBeforeRow(rc, band, row, bits, cost);                // in every band or tile, side by side
//     RateControlAfterMB(rc, qps);
//     RateControlAfterPicture(rc, bits);                                    // or RateControlAfterFailure
//
// The routines of rows and macroblocks may run in several threads; all others run while no picture is being coded.
#pragma once

#include <atomic>

#include "common/base/types.h"
#include "common/rates/frame_clock.h"
#include "common/rates/picture_history.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/os_utility.h"

namespace orv {

// The QP to start with, by bits a pixel: in four steps, and from a curve. The curve's answer may lie outside 0 to 51.
s32 InitalQp(s32 width, s32 height, s32 frameRate, s32 bitrate);
s32 InitalQp4DynamicKeyFrame(s32 width, s32 height, s32 frameRate, s32 bitrate);

enum class RateMode {
    kConstant,  // equal bitrates
    kVariable,  // the target moves between the two
    kAverage    // the lower is the upper less 1: a bucket of one second bounds the deviation
};

// How key pictures are sized; with the last two their bits are not charged to the pictures that follow.
enum KeySizeMode : s32 { kKeySizeDefault = 0, kKeySizeNearlyFixedQp = 1, kKeySizeFixedQp = 2 };

struct RateControlRow {
    s32 weight;     // the row's cost in the last picture
    bool measured;  // average mode: its bits in this picture are known
};

struct RateControlSetup {
    s32 initialQp;
    s64 pixels;                   // of the coded frame
    bool fields;                  // every frame is coded as two pictures
    s64 outputLimit = INT32_MAX;  // bytes of a frame
};

struct RateControlPicture {
    bool key;
    bool secondField;  // follows its first field whatever the clock says
    s64 picturesCoded;
    s32 rows;
    s32 blocks;  // macroblocks or coding tree units
};

// What one band or tile keeps between its rows.
struct RateControlBand {
    s32 firstRow;
    s32 expectedBits;  // of the row being coded
};

constexpr s32 kSmoothedQpUnit = 65536;

struct RateControl {
    // Set by the encoder before the first RateControlChange
    RateControlRow* rows = nullptr;   // one for each row of a frame, cleared
    OSCritiSecHandle lock = nullptr;  // guards all that the row routines change; null with one thread
    s32 keySizeMode = kKeySizeDefault;
    s32 keyQpFloor = 24;
    s32 fixedKeyQp = -1;            // from 0 on: the QP of every key picture but the first
    bool stepsDownFromQp0 = false;  // whether a picture a little under its target lowers the QP when the last row had 0
    bool keyFloorIsInitial = false;  // RateControlIFrameSize

    // From the parameter record; frame rates count fields when those are coded
    RateMode mode = RateMode::kConstant;
    s32 lowerBitrate = 0, upperBitrate = 0;
    s32 lowerFrameRate = 0, upperFrameRate = 0;
    s32 captureRate = 0;  // frames
    s32 picturesPerFrame = 1;
    s32 minQp = 0, maxQp = 0, initialQp = 0;
    s32 lowerOffset = 0;  // how far rows may go below the picture's QP
    s32 busyQp = 0;       // variable mode: pictures above it ask for the upper bitrate
    s64 windowLimit = 0;  // 100 times the bits of a second above which the frame rate may drop

    s32 targetBitrate = 0;
    s32 frameRate = 0;
    s32 bitsPerPicture = 0;
    s64 pictureTarget = 0;
    s64 fullness = 0;  // bits spent above bitsPerPicture
    s32 currentQp = 0;
    bool failed = false;  // the last picture that was coded
    s64 picturesSinceKey = 0;
    s64 qpSumSinceKey = 0;
    s64 keyLimit = 0;                    // bits that a key picture should not exceed
    PictureHistory::Entry lastKey = {};  // of which the next one's size is foretold

    FrameClock clock;  // counts frames, so that a pair of fields is dropped or coded as one
    PictureHistory history;

    // The picture being coded
    RateControlPicture picture = {};
    s32 pictureQp = 0;
    s32 upperOffset = 0;  // how far rows may go above it
    s64 remainingBits = 0, remainingWeight = 0;
    s32 nearEmptyRows = 0;
    std::atomic<s32> qpSum = 0;

    // Average mode
    struct Bucket {
        s64 size, fullness;
        s64 pictureTarget, pictureBits;
        s64 modelSum, modelCount;  // bits * quantiser step / cost, over all rows so far
        s32 smoothedQp;            // times kSmoothedQpUnit
        s32 qpChange;              // within the picture
        bool overflowTold;
    } bucket = {};
};

// Takes a checked record. The current QP, the buffers and the row model outlast a change, the clock too while the frame
// rates stay. Hosts send the same rates again with every new overlay text: that changes nothing.
void RateControlChange(RateControl& rc, const VidEncCodecPart& codec, const RateControlSetup& setup);

// Mode 1 keeps key pictures at or above the initial QP.
void RateControlIFrameSize(RateControl& rc, s32 mode);

// True when the picture is dropped; else pictureQp is set, within the record's range.
bool RateControlBeforePicture(RateControl& rc, const RateControlPicture& picture);

// The change of QP for this row, from the bits and the cost of the band's row before it. With several bands the sum
// of a band's changes may leave the record's range. The bands also share the steps that a picture may take from its QP,
// so each gets only a part of them: key pictures, which take all, stay finer and are larger.
s32 RateControlBeforeRow(RateControl& rc, RateControlBand& band, s32 row, s32 bits, s32 cost);
void RateControlAfterLastRow(RateControl& rc, s32 row, s32 cost);

// Adds the QP of a macroblock or coding tree unit, or the sum of several.
inline void RateControlAfterMB(RateControl& rc, s32 qps) {
    rc.qpSum.fetch_add(qps, std::memory_order_relaxed);
}

void RateControlAfterPicture(RateControl& rc, s32 bits);
void RateControlAfterFailure(RateControl& rc, s32 failedBands);

}  // namespace orv
