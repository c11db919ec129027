// Rate control before and after a picture.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "common/base/bit_debt.h"
#include "runtime/source/common/rate_control/rate_model.h"

namespace orv {
namespace {

constexpr s32 kMaxQp = 51;
constexpr s32 kUpperOffset = 12;
constexpr s32 kNeutralWeight = 1024;

// By QP % 6: the deviation from the target, in thousandths, that is worth one step.
constexpr s32 H264EncRcStepThreshold[6] = {100, 182, 77, 143, 125, 111};

s64 AddDebt(const RateControl& rc, s64 fullness, s64 bits) {
    return Clip3<s64>(0, LargestDebt(rc.upperBitrate), fullness + bits - rc.bitsPerPicture);
}

bool ChargesKeyPictures(const RateControl& rc) {
    return rc.keySizeMode != kKeySizeNearlyFixedQp && rc.keySizeMode != kKeySizeFixedQp;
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

// Key pictures are finer than the others, but only while the bucket can pay for it: close together they would otherwise
// drive each other down to the least QP. Where all are key pictures, each follows the last one.
s32 AverageModeKeyQp(const RateControl& rc, s32 qp) {
    const s32 overdrawn = 2 * static_cast<s32>(rc.bucket.fullness / rc.bucket.size);
    if (rc.picturesSinceKey == 1) return qp + overdrawn;
    if (BucketNearlyFull(rc)) return std::max(qp, rc.currentQp) + 1 + overdrawn;
    return qp - 3;
}

// By what the last key picture took: a QP less adds a seventh at most, one more saves a ninth at least. While nothing
// moves the QP sinks, and the next key picture would not fit, or would take many times what the bucket holds.
s32 FinestKeyQp(const RateControl& rc, s64 limit) {
    const s64 wanted = rc.mode == RateMode::kAverage ? std::min(limit, 2 * rc.bucket.size) : limit;
    auto [qp, bits] = rc.lastKey;
    for (s64 size = bits; size > limit; size -= size / 9)
        ++qp;
    for (s64 size = bits + bits / 7; size <= wanted && qp > rc.minQp; size += size / 7)
        --qp;
    return qp;
}

// The QP follows the last picture's bits; a key picture's count only for another one right behind it.
s32 LatestQp(const RateControl& rc) {
    const bool behindKey = rc.picturesSinceKey == 1 && !rc.failed;
    return behindKey ? RcModifyFrameQP(rc, rc.history.Back(0).bits, rc.currentQp) : rc.currentQp;
}

// Half a second's worth for each picture since the last key picture, less what was owed before that one: a limit only
// where key pictures are close together. An eighth of the last one is owed, too, so that their sizes do not swing.
s64 AffordableKeyBits(const RateControl& rc) {
    const s64 owed = rc.fullness - s64{rc.lastKey.bits} * 7 / 8;
    return std::max<s64>(rc.picturesSinceKey * rc.targetBitrate / 2 - owed, rc.bitsPerPicture);
}

// Follows the pictures since the last key picture; also sets how far the rows may go above it.
s32 KeyPictureQp(RateControl& rc) {
    const s32 latest = LatestQp(rc);
    const s32 mean = static_cast<s32>(rc.qpSumSinceKey / rc.picturesSinceKey);
    s32 qp = mean;
    if (rc.failed || rc.picturesSinceKey == 1) {
        qp = latest;
    } else if (ChargesKeyPictures(rc)) {
        // The mean is steady, but where key pictures are so close that hardly a picture has moved the QP since the last
        // one, they would keep theirs, whatever they take.
        const s32 moves = static_cast<s32>(std::min<s64>(rc.picturesSinceKey - 2, kMaxQp));
        qp = Clip3(latest - moves, latest + moves, qp);
        // While nothing moves, the pictures in between are nearly free, and only key pictures can hold the rate.
        qp = std::max(qp, FinestKeyQp(rc, AffordableKeyBits(rc)));
        // But one that a host asks for right behind another is to be looked at, whatever that one took.
        const bool nothingMoves = rc.history.Back(0).bits < rc.lastKey.bits / 4;
        if (nothingMoves) qp = static_cast<s32>(std::min<s64>(qp, mean + 3 * rc.picturesSinceKey));
        // The few pictures behind it start at its mean. Were that far above, they could not come down to their share.
        rc.upperOffset = static_cast<s32>(std::min<s64>(rc.picturesSinceKey, kUpperOffset));
    }
    if (rc.mode == RateMode::kAverage) qp = std::min(qp, latest);
    if (rc.keyFloorIsInitial) qp = std::max(qp, rc.initialQp);

    if (rc.keySizeMode == kKeySizeNearlyFixedQp) rc.upperOffset = 1;
    if (rc.keySizeMode == kKeySizeFixedQp || rc.mode == RateMode::kAverage)
        rc.upperOffset = 0;
    else
        qp = std::max(qp, rc.keyQpFloor);
    if (rc.mode == RateMode::kAverage) qp = AverageModeKeyQp(rc, qp);
    if (rc.fixedKeyQp >= 0 && !rc.failed) qp = rc.fixedKeyQp;
    return std::max(qp, FinestKeyQp(rc, rc.keyLimit));
}

void ChoosePictureQp(RateControl& rc) {
    ++rc.picturesSinceKey;
    rc.upperOffset = kUpperOffset;
    if (rc.picture.key && rc.picture.picturesCoded > 0) {
        rc.currentQp = KeyPictureQp(rc);
        // In variable mode it gets a part of what the pictures since the last one have left of the upper bitrate.
        const s64 left = rc.mode == RateMode::kVariable ? rc.upperBitrate - rc.targetBitrate : 0;
        rc.pictureTarget += std::min(left / 4, left / rc.frameRate * rc.picturesSinceKey);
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
    const s32 busy = rc.history.CountCoarser(rc.frameRate, rc.busyQp);
    if (rc.targetBitrate < rc.upperBitrate && busy > 0) SetTargetBitrate(rc, rc.upperBitrate);
    if (rc.lowerBitrate < rc.targetBitrate && busy <= 1 && rc.history.Back(0).qp < rc.busyQp)
        SetTargetBitrate(rc, std::max(rc.targetBitrate - (rc.upperBitrate - rc.lowerBitrate) / 16, rc.lowerBitrate));
}

// One picture a second fewer when the largest QP does not hold the bitrate, one more when bits are left.
void RcModifyFrameRate(RateControl& rc) {
    const s32 old = rc.frameRate;
    const PictureHistory::Summary second = rc.history.Summarise(old, rc.maxQp - 3);
    const PictureHistory::Entry current = rc.history.Back(0);
    s32 rate = old;
    const bool overspent = second.bits * 100 > rc.windowLimit &&
                           rc.history.CountLarger(old, rc.bitsPerPicture) >= std::min((old + 1) / 2, 2);
    if (overspent && old > rc.lowerFrameRate && current.qp == rc.maxQp) {
        const s64 largestPercent = second.largest * 100 / rc.targetBitrate;
        const s64 secondExcess = (second.bits - rc.targetBitrate) * 100 / rc.targetBitrate;
        const s64 pictureExcess = (s64{current.bits} - rc.bitsPerPicture) * 100 / rc.bitsPerPicture;
        if ((largestPercent >= 20 || secondExcess >= 20) && pictureExcess > 40) rate = old - 1;
    }
    // More than the camera delivers would only shrink the pictures' share of the bitrate.
    const s32 highest = std::min(rc.upperFrameRate, rc.captureRate * rc.picturesPerFrame);
    if (!second.gettingCoarser && old < highest && second.bits < rc.targetBitrate) rate = old + 1;
    if (rate == old) return;
    rc.frameRate = rate;
    SetTargetBitrate(rc, rc.targetBitrate);
    rc.clock.SetRates(rc.captureRate * rc.picturesPerFrame, rate, rc.picturesPerFrame, rate < old);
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
    if (bucket.fullness > bucket.size && !std::exchange(bucket.overflowTold, true))
        std::printf("frame %d buffer overflow, buffer = %d\n", static_cast<s32>(rc.picture.picturesCoded),
                    static_cast<s32>(bucket.fullness));
}

}  // namespace

bool RateControlBeforePicture(RateControl& rc, const RateControlPicture& picture) {
    rc.qpSum = 0;
    if (!picture.secondField && !rc.clock.Accept(picture.key)) return true;
    rc.picture = picture;
    ChoosePictureQp(rc);
    PlanRows(rc);
    return false;
}

void RateControlAfterPicture(RateControl& rc, s32 bits) {
    const bool key = rc.picture.key;
    if (rc.picturesPerFrame == 1) ++rc.picture.picturesCoded;  // a pair of fields counts when it has been delivered
    const s32 averageQp = rc.qpSum / rc.picture.blocks;
    if (key) {
        rc.picturesSinceKey = 0;
        rc.lastKey = {rc.pictureQp, bits};
    }
    rc.history.Add(averageQp, bits);
    if (rc.frameRate <= rc.picture.picturesCoded) {
        if (rc.mode == RateMode::kVariable) ModifyTargetBitrate(rc);
        if (rc.lowerFrameRate != rc.upperFrameRate) RcModifyFrameRate(rc);
    }

    if (!key || ChargesKeyPictures(rc)) rc.fullness = AddDebt(rc, rc.fullness, bits);
    const s64 leastTarget = std::max(rc.targetBitrate / (rc.frameRate * 10), 1);
    rc.pictureTarget = std::max(leastTarget, rc.bitsPerPicture - rc.fullness / rc.frameRate);

    const s32 wanted = key ? averageQp : RcModifyFrameQP(rc, bits, averageQp);
    if (rc.mode == RateMode::kAverage)
        UpdateBucket(rc, bits, averageQp, wanted);
    else
        rc.currentQp = wanted;
    rc.failed = false;
}

void RateControlAfterFailure(RateControl& rc, s32 failedBands) {
    if (rc.picture.key || (rc.picture.secondField && rc.picturesSinceKey == 1))
        rc.lastKey = {rc.pictureQp, static_cast<s32>(std::min<s64>(2 * rc.keyLimit, INT32_MAX))};
    rc.failed = true;
    rc.clock.GiveBack();
    constexpr s32 kDoubleStep = 6;  // of the quantiser
    rc.currentQp += (2 + failedBands) * kDoubleStep;
    ForgetMeasuredRows(rc);
}

}  // namespace orv
