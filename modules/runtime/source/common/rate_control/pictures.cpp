// Rate control before and after a picture.
#include <algorithm>
#include <cstdio>

#include "common/base/bit_debt.h"
#include "runtime/source/common/rate_control/rate_model.h"

namespace orv {
namespace {

constexpr s32 kClockRate = 1024000;
constexpr s32 kPUpperOffset = 12;
constexpr s32 kNeutralWeight = 1024;

// By QP % 6: the deviation from the target, in thousandths, that is worth one step.
constexpr s32 H264EncRcStepThreshold[6] = {100, 182, 77, 143, 125, 111};

s64 AddDebt(const RateControl& rc, s64 fullness, s64 bits) {
    return Clip3<s64>(0, LargestDebt(rc.upperBitrate), fullness + bits - rc.bitsPerPicture);
}

// The clock counts frames, so that a pair of fields is dropped or coded as one.
bool DropsFrame(RateControl& rc, const RateControlPicture& picture) {
    const s32 captured = rc.captureRate * rc.picturesPerFrame;
    if (rc.frameRate >= captured) return false;
    RateControl::Clock& clock = rc.clock;
    clock.time += kClockRate / captured * rc.picturesPerFrame;
    if (rc.failed) {
        --clock.codedFrames;
        clock.lastCoded = clock.previousCoded;
    }
    const s64 interval = kClockRate / rc.frameRate * rc.picturesPerFrame;
    const bool due = clock.time - clock.lastCoded >= interval || clock.time >= interval * clock.codedFrames;
    // Key pictures come before their time; those of a short interval would add up to a multiple of the frame rate.
    const bool secondAhead = interval * clock.codedFrames - clock.time > kClockRate;
    if (!due && (!picture.key || (picture.mayWait && secondAhead))) return true;
    clock.previousCoded = clock.lastCoded;
    clock.lastCoded = clock.time;
    ++clock.codedFrames;
    return false;
}

// Key pictures are finer than the others, but only while the bucket can pay for it: close together they would otherwise
// drive each other down to the least QP.
s32 AverageModeKeyQp(const RateControl& rc, s32 qp) {
    if (BucketNearlyFull(rc)) return std::max(qp, rc.currentQp) + 1;
    return rc.picturesSinceKey > 1 ? qp - 3 : qp - BucketNearlyEmpty(rc);
}

// Follows the pictures since the last key picture; also sets how far the rows may go above it.
s32 KeyPictureQp(RateControl& rc) {
    const s32 mean = static_cast<s32>(rc.qpSumSinceKey / rc.picturesSinceKey);
    s32 qp = rc.mode == RateMode::kAverage ? std::min(mean, rc.currentQp) : mean;
    // Right after another key picture there is nothing to take the mean of.
    if (rc.failed || rc.picturesSinceKey == 1) qp = rc.currentQp;
    if (rc.keyFloorIsInitial) qp = std::max(qp, rc.initialQp);

    if (rc.keySizeMode == kKeySizeNearlyFixedQp) rc.upperOffset = 1;
    if (rc.keySizeMode == kKeySizeFixedQp || rc.mode == RateMode::kAverage)
        rc.upperOffset = 0;
    else
        qp = std::max(qp, rc.keyQpFloor);
    if (rc.mode == RateMode::kAverage) qp = AverageModeKeyQp(rc, qp);
    return rc.fixedKeyQp >= 0 ? rc.fixedKeyQp : qp;
}

void ChoosePictureQp(RateControl& rc) {
    ++rc.picturesSinceKey;
    if (rc.picture.key && rc.picture.picturesCoded > 0) {
        if (rc.mode == RateMode::kVariable) rc.pictureTarget += (rc.upperBitrate - rc.targetBitrate) / 4;
        rc.currentQp = KeyPictureQp(rc);
    } else {
        rc.upperOffset = kPUpperOffset;
    }
    if (rc.picture.key) rc.qpSumSinceKey = 0;
    rc.pictureQp = rc.currentQp = Clip3(rc.minQp, rc.maxQp, rc.currentQp);
    rc.qpSumSinceKey += rc.pictureQp;
}

void PlanRows(RateControl& rc) {
    const bool average = rc.mode == RateMode::kAverage;
    rc.remainingBits = rc.pictureTarget;
    if (average && rc.picture.key) {
        rc.remainingBits *= 2;
        if (rc.bucket.fullness + 2 * rc.bucket.pictureTarget < 4 * rc.bucket.size / 5) rc.bucket.pictureTarget *= 2;
    }
    const bool reset = (rc.captureRate > 30 && rc.nearEmptyRows > rc.picture.rows / 8) || (rc.picture.key && !average);
    rc.remainingWeight = 0;
    for (s32 row = 0; row < rc.picture.rows; ++row) {
        if (reset) rc.rows[row].weight = kNeutralWeight;
        rc.remainingWeight += rc.rows[row].weight;
    }
    rc.nearEmptyRows = 0;
}

void ForgetMeasuredRows(RateControl& rc) {
    rc.bucket.pictureBits = 0;
    rc.bucket.qpChange = 0;
    for (s32 row = 0; row < rc.picture.rows; ++row)
        rc.rows[row].measured = false;
}

// Entry 0 is the oldest picture of the last second. Above 32 pictures a second some are seen twice.
const RateControl::HistoryEntry& WindowEntry(const RateControl& rc, s32 index) {
    return rc.history[(rc.historyIndex - rc.frameRate + 1 + index) & (RateControl::kHistory - 1)];
}

void SetTargetBitrate(RateControl& rc, s32 bitrate) {
    rc.targetBitrate = bitrate;
    rc.bitsPerPicture = std::max(bitrate / rc.frameRate, 1);
}

// Variable mode: up at once when a picture is busy, down in sixteen steps while they are calm.
void ModifyTargetBitrate(RateControl& rc) {
    if (rc.frameRate < rc.upperFrameRate) {
        rc.targetBitrate = rc.upperBitrate;
        return;
    }
    s32 busy = 0;
    for (s32 i = 0; i < rc.frameRate; ++i)
        busy += WindowEntry(rc, i).qp > rc.busyQp;
    if (rc.targetBitrate < rc.upperBitrate && busy > 0) SetTargetBitrate(rc, rc.upperBitrate);
    if (rc.lowerBitrate < rc.targetBitrate && busy <= 1 && rc.history[rc.historyIndex].qp < rc.busyQp)
        SetTargetBitrate(rc, std::max(rc.targetBitrate - (rc.upperBitrate - rc.lowerBitrate) / 16, rc.lowerBitrate));
}

struct WindowStatistics {
    s64 bits = 0, largest = 0;
    s32 overTarget = 0;
    s32 coarseOlder = 0, coarseNewer = 0;  // pictures near the largest QP; a middle one counts in both halves
};

WindowStatistics MeasureWindow(const RateControl& rc) {
    WindowStatistics window;
    for (s32 i = 0; i < rc.frameRate; ++i) {
        const RateControl::HistoryEntry& entry = WindowEntry(rc, i);
        window.bits += entry.bits;
        window.largest = std::max<s64>(window.largest, entry.bits);
        window.overTarget += entry.bits > rc.bitsPerPicture;
        const bool coarse = entry.qp > rc.maxQp - 3;
        window.coarseOlder += coarse && i < (rc.frameRate + 1) / 2;
        window.coarseNewer += coarse && i >= rc.frameRate / 2;
    }
    return window;
}

// One picture a second fewer when the largest QP does not hold the bitrate, one more when bits are left.
void RcModifyFrameRate(RateControl& rc) {
    const WindowStatistics window = MeasureWindow(rc);
    const RateControl::HistoryEntry& current = rc.history[rc.historyIndex];
    const s32 old = rc.frameRate;
    s32 rate = old;
    const bool overspent = window.bits * 100 > rc.windowLimit && window.overTarget >= std::min((old + 1) / 2, 2);
    if (overspent && old > rc.lowerFrameRate && current.qp == rc.maxQp) {
        const s64 largestPercent = window.largest * 100 / rc.targetBitrate;
        const s64 windowExcess = (window.bits - rc.targetBitrate) * 100 / rc.targetBitrate;
        const s64 pictureExcess = (s64{current.bits} - rc.bitsPerPicture) * 100 / rc.bitsPerPicture;
        if ((largestPercent >= 20 || windowExcess >= 20) && pictureExcess > 40) rate = old - 1;
    }
    // More than the camera delivers would only shrink the pictures' share of the bitrate.
    const s32 highest = std::min(rc.upperFrameRate, rc.captureRate * rc.picturesPerFrame);
    if (window.coarseNewer <= window.coarseOlder && old < highest && window.bits < rc.targetBitrate) rate = old + 1;
    if (rate == old) return;
    rc.frameRate = rate;
    SetTargetBitrate(rc, rc.targetBitrate);
    rc.clock = {.time = 0, .lastCoded = 0, .previousCoded = 0, .codedFrames = rate < old};
}

// As many steps as the picture missed its target by times, up to 3; below twice, one or none.
s32 RcModifyFrameQP(const RateControl& rc, s64 bits, s32 qp) {
    if (bits <= 0) return qp;
    const bool over = bits > rc.pictureTarget;
    const s64 larger = std::max(bits, rc.pictureTarget), smaller = std::min(bits, rc.pictureTarget);
    s32 steps = static_cast<s32>(std::min<s64>(larger / smaller, 3));
    if (steps == 1) {
        const s32 from = std::max(rc.currentQp, 0);
        if (!over && from == 0 && !rc.stepsDownFromQp0) return qp;
        const s64 thousandths = larger % smaller * 1000 / smaller;
        const s32 lowerQpOfStep = (over ? from : from + 5) % 6;
        steps = thousandths > H264EncRcStepThreshold[lowerQpOfStep] ? 1 : 0;
    }
    return over ? qp + steps : qp - steps;
}

// Average mode: the QP resists going up while the bucket has room, and going down until it is nearly empty.
s32 DampQpChange(const RateControl& rc, s64 bits, s32 averageQp, s32 wanted) {
    const RateControl::Bucket& bucket = rc.bucket;
    if (wanted <= averageQp) return BucketNearlyEmpty(rc) ? wanted : averageQp;
    if (BucketNearlyFull(rc) || wanted <= bucket.smoothedQp / kSmoothedQpUnit) return wanted;
    const s64 tolerated = ScaleBits(2 * bucket.size - bucket.fullness, bucket.pictureTarget, bucket.size);
    return tolerated > bits ? averageQp : wanted - 1;
}

void UpdateBucket(RateControl& rc, s64 bits, s32 averageQp, s32 wanted) {
    RateControl::Bucket& bucket = rc.bucket;
    constexpr s32 kMemory = 256;  // pictures
    bucket.smoothedQp =
        averageQp * (kSmoothedQpUnit / kMemory) + static_cast<s32>(s64{bucket.smoothedQp} * (kMemory - 1) / kMemory);
    rc.currentQp = DampQpChange(rc, bits, averageQp, wanted);
    bucket.fullness = AddDebt(rc, bucket.fullness, bits);
    ForgetMeasuredRows(rc);
    bucket.pictureTarget = std::max(rc.pictureTarget, EstimatePictureBits(rc, rc.currentQp));
    if (bucket.fullness > bucket.size)
        std::printf("frame %d buffer overflow, buffer = %d\n", static_cast<s32>(rc.picture.picturesCoded),
                    static_cast<s32>(bucket.fullness));
}

}  // namespace

bool RateControlBeforePicture(RateControl& rc, const RateControlPicture& picture) {
    rc.qpSum = 0;
    if (!picture.secondField && DropsFrame(rc, picture)) {
        rc.failed = false;
        return true;
    }
    rc.picture = picture;
    ChoosePictureQp(rc);
    PlanRows(rc);
    return false;
}

void RateControlAfterPicture(RateControl& rc, s32 bits) {
    const bool key = rc.picture.key;
    if (rc.picturesPerFrame == 1) ++rc.picture.picturesCoded;  // a pair of fields counts when it has been delivered
    if (key) rc.picturesSinceKey = 0;
    const s32 averageQp = rc.qpSum / rc.picture.blocks;
    rc.history[rc.historyIndex] = {averageQp, bits};
    if (rc.frameRate <= rc.picture.picturesCoded) {
        if (rc.mode == RateMode::kVariable) ModifyTargetBitrate(rc);
        if (rc.lowerFrameRate != rc.upperFrameRate) RcModifyFrameRate(rc);
    }

    if (!key || (rc.keySizeMode != kKeySizeNearlyFixedQp && rc.keySizeMode != kKeySizeFixedQp))
        rc.fullness = AddDebt(rc, rc.fullness, bits);
    const s64 leastTarget = std::max(rc.targetBitrate / (rc.frameRate * 10), 1);
    rc.pictureTarget = std::max(leastTarget, rc.bitsPerPicture - rc.fullness / rc.frameRate);

    const s32 wanted = key ? averageQp : RcModifyFrameQP(rc, bits, averageQp);
    if (rc.mode == RateMode::kAverage)
        UpdateBucket(rc, bits, averageQp, wanted);
    else
        rc.currentQp = wanted;
    rc.historyIndex = (rc.historyIndex + 1) % RateControl::kHistory;
    rc.failed = false;
}

void RateControlAfterFailure(RateControl& rc, s32 failedBands) {
    rc.failed = true;
    constexpr s32 kDoubleStep = 6;  // of the quantiser
    rc.currentQp += (2 + failedBands) * kDoubleStep;
    ForgetMeasuredRows(rc);
}

}  // namespace orv
