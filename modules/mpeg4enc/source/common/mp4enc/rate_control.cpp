/*
 * Settles whether a captured picture is coded and with which quantiser, so that the output keeps
 * to the configured bit rates. A change of limits rebuilds the model from scratch. After that,
 * MP4RateControlBeforePicture consults the schedule and clamps nextQp into qp; then either
 * MP4RateControlAfterPicture records the coded size, adapts bit rate and frame rate and derives
 * the next nextQp, or MP4RateControlRefusePicture coarsens it and leaves a flag for the following
 * call. These steps share Mp4RcState, whose history and debt assume that a coded picture is
 * reported once and in order.
 */
#include "mpeg4enc/include/rate_control.h"

#include <cstdlib>
#include <iterator>

namespace orv::mpeg4enc {
namespace {

using mpegenc::PictureHistory;

constexpr s32 kAveragePeriod = 12;
constexpr float kLeastQuality = 0.06452f;  // 2 / 31
constexpr s32 kFinestKeyQp = 5;

s32 TargetBytes(const Mp4RcState& rc) {
    // At 300000 bit/s and 15 pictures a second this is 20000 bits, or 2500 bytes. The frame rate
    // must not be zero.
    return rc.bitRate / rc.frameRate >> 3;
}

// Beyond the capture rate, the bits would be shared among pictures that never come.
s32 HighestFrameRate(const Mp4RcState& rc) {
    return std::min(rc.limits.upperFrameRate, rc.captureRate);
}

// 2 Mbit/s at 720x576, or as much for each pixel, are good for every captured picture.
s32 FirstFrameRate(const RateLimits& limits, s32 captureRate, s32 codedPixels) {
    // For 352x288 at 300000 bit/s this gives 1227272; with 30 captured pictures a second, 18 are
    // affordable. The products exceed 32 bits, hence s64.
    const s64 scaledBitRate = s64{limits.upperBitRate} * (720 * 576) / codedPixels;
    const s64 affordable = (scaledBitRate * captureRate + 1000000) / 2000000;
    return static_cast<s32>(
        std::min<s64>(std::clamp<s64>(affordable, limits.lowerFrameRate, limits.upperFrameRate), captureRate));
}

void SetBitRates(Mp4RcState& rc, bool ample) {
    const s64 upper = rc.limits.upperBitRate, lower = rc.limits.lowerBitRate;
    rc.highBitRate = static_cast<s32>(upper == lower ? upper : upper * (ample ? 90 : 85) / 100);
    rc.lowBitRate = std::min(rc.limits.lowerBitRate, rc.highBitRate);
    rc.bitRate = rc.highBitRate;
    // A hundred times a bit count, to match 100 * second.bits in LoweredFrameRate. With an upper
    // rate of 1000000, a lower one of 500000 and 25 pictures a second the factor is 96, so a
    // second above 960000 bits counts as overloaded.
    rc.overloadThreshold = rc.lowBitRate == rc.highBitRate
                               ? s64{rc.highBitRate} * 110
                               : std::max(upper * std::max(90, (100 * rc.frameRate - 100) / rc.frameRate), lower * 100);
}

// Saves bits while the pictures are fine anyway, and spends all again as soon as they are not.
void AdaptBitRate(Mp4RcState& rc) {
    const s32 coarse = rc.history.CountCoarse(rc.frameRate);
    const bool fullRate = rc.frameRate >= HighestFrameRate(rc);
    // With exactly one coarse picture in the last second and a fine qp now, both steps apply: back
    // to the full rate, then down by a sixteenth of the range.
    if (!fullRate || coarse > 0) rc.bitRate = rc.highBitRate;
    if (fullRate && coarse <= 1 && rc.qp <= PictureHistory::kFineQp)
        rc.bitRate = std::max(rc.lowBitRate, rc.bitRate - ((rc.highBitRate - rc.lowBitRate) >> 4));
}

s32 LoweredFrameRate(const Mp4RcState& rc, const PictureHistory::Summary& second) {
    const s32 maxQp = rc.limits.maxQp;
    // A steep climb counts as overload before the quantiser nears its limit: three steps since the
    // last picture and fifteen within the second.
    const bool rising = rc.qp - rc.previousQp >= 3 && rc.qp - rc.history.Back(rc.frameRate - 1).qp >= 15;
    const bool overloaded = 100 * second.bits > rc.overloadThreshold && (rc.qp >= maxQp - 3 || rising);
    // Leaving at the lower limit here is what allows a plain frameRate - 1 at the end.
    if (!overloaded || rc.frameRate <= rc.limits.lowerFrameRate) return rc.frameRate;

    const s64 peakPercent = 100 * second.largest / rc.bitRate;
    const s64 excessPercent = 100 * (second.bits - rc.bitRate) / rc.bitRate;
    // At 25% too many bits and a quantiser of maxQp - 1 the rate drops by two; with the quantiser
    // lower, 25% costs nothing unless one picture alone took half a second's bits.
    if (excessPercent >= 100 || (excessPercent >= 20 && rc.qp >= maxQp - 1))
        return std::max(rc.frameRate - 2, rc.limits.lowerFrameRate);
    return excessPercent >= 30 || peakPercent >= 50 ? rc.frameRate - 1 : rc.frameRate;
}

void Mp4RcModifyFramerate(Mp4RcState& rc) {
    const PictureHistory::Summary second = rc.history.Summarise(rc.frameRate, rc.limits.maxQp - 4);
    // The rate climbs one picture at a time, and only after a second that stayed below the bit
    // rate without getting coarser.
    const bool room = !second.gettingCoarser && rc.frameRate < HighestFrameRate(rc) && second.bits < rc.bitRate;
    const s32 rate = room ? rc.frameRate + 1 : LoweredFrameRate(rc, second);
    // Returning here keeps the schedule's position; a restart is reserved for a real change.
    if (rate == rc.frameRate) return;
    rc.schedule.Restart(rc.captureRate, rate, rate < rc.frameRate);
    rc.frameRate = rate;
}

// The quality at which the average picture would meet the target, corrected to pay back the excess.
float WantedQuality(const Mp4RcState& rc, s64 excessBytes) {
    const s32 targetBytes = TargetBytes(rc);
    const float target = static_cast<float>(targetBytes), perByte = 1.0f / static_cast<float>(rc.averageBytes);
    const float headroom = target * perByte * target * perByte;
    const float wanted = headroom >= 1.0f ? 1.0f - (1.0f - rc.quality) / headroom
                                          : (rc.quality - kLeastQuality) * headroom + kLeastQuality;
    // Spreads the debt over modelPeriod pictures and limits it to one picture's target. An excess
    // of 2400 bytes over 12 pictures asks for 200 back; with a target of 1000, the quality above
    // the least is cut by a fifth.
    const s64 payBack = std::clamp<s64>(-(excessBytes / rc.modelPeriod), -targetBytes, targetBytes);
    return wanted + (wanted - kLeastQuality) * static_cast<float>(payBack) / target;
}

s32 Mp4RcModifyFrameQP(Mp4RcState& rc, s32 bits, s32 qp) {
    // When fewer than half the captured pictures are coded, the quality average and the repayment
    // work over 6 pictures instead of 12.
    if (2 * rc.frameRate < rc.captureRate) rc.modelPeriod = kAveragePeriod / 2;
    const s32 bytes = bits / 8;
    const s64 excessBytes = rc.excessBytes + bytes - TargetBytes(rc);
    rc.excessBytes = excessBytes < -TargetBytes(rc) ? 0 : excessBytes;  // savings are not hoarded

    const float weight = 1.0f / static_cast<float>(rc.modelPeriod);
    rc.quality = 2.0f / static_cast<float>(qp) * weight + (rc.quality - rc.quality * weight);
    rc.quality = std::clamp(rc.quality, kLeastQuality, 1.0f);
    // Both divisions truncate, so an average below 12 loses nothing and a positive one stays
    // positive. WantedQuality divides by it.
    rc.averageBytes += bytes / kAveragePeriod - rc.averageBytes / kAveragePeriod;

    const float exactQp = 2.0f / std::clamp(WantedQuality(rc, excessBytes), kLeastQuality, 2.0f);
    const s32 wantedQp = static_cast<s32>(exactQp);  // 1 to 30
    const float fraction = exactQp + rc.carries[wantedQp] - static_cast<float>(wantedQp);
    const s32 carry = fraction >= 1.0f;
    rc.carries[wantedQp] = fraction - static_cast<float>(carry);

    // Half the way, and no more than three steps.
    const s32 distance = std::abs(wantedQp - qp);
    // A distance of 9 moves three steps, 5 moves two, and 1 is covered at once. The carry comes on
    // top, so a rise can reach four.
    const s32 step = distance <= 1 ? distance : std::min(distance / 2, 3);
    return qp + carry + (wantedQp < qp ? -step : step);
}

}  // namespace

void MP4RateControlChange(Mp4RcState& rc, const VidEncCodecPart& codec, s32 codedPixels) {
    const RateLimits limits = RateLimits::Of(codec);
    if (limits == rc.limits) return;
    rc.limits = limits;
    rc.captureRate = codec.l32CaptureRate;
    rc.frameRate = FirstFrameRate(limits, rc.captureRate, codedPixels);

    const s64 pixelRate = s64{codedPixels} * rc.frameRate;
    const bool ample = (s64{limits.upperBitRate} * 100 + pixelRate / 2) / pixelRate >= 19;  // 0.19 bits a pixel
    SetBitRates(rc, ample);
    rc.schedule.Restart(rc.captureRate, rc.frameRate);
    rc.history.Restart();
    rc.refused = false;

    rc.nextQp = ample ? 8 : 15;
    rc.modelPeriod = kAveragePeriod;
    // Depends on the bit rate and frame rate set above. With the average equal to the target, the
    // model starts in balance.
    rc.averageBytes = TargetBytes(rc);
    rc.excessBytes = 0;
    rc.quality = 2.0f / static_cast<float>(rc.nextQp);
    std::fill(std::begin(rc.carries), std::end(rc.carries), 0.0f);
}

bool MP4RateControlBeforePicture(Mp4RcState& rc, bool key) {
    // The flag is cleared on each call, but the refused turn is given back only when the schedule
    // thins out pictures; at the full capture rate each one is coded anyway.
    const bool refused = rc.refused;
    rc.refused = false;
    if (rc.frameRate < rc.captureRate) {
        if (refused) rc.schedule.GiveBack();
        if (!rc.schedule.Accept(key)) return true;
    }
    if (key) rc.nextQp = std::max(rc.nextQp, kFinestKeyQp);
    rc.qp = std::clamp(rc.nextQp, rc.limits.minQp, rc.limits.maxQp);
    return false;
}

void MP4RateControlAfterPicture(Mp4RcState& rc, s32 bits, bool key, s64 earlierPictures) {
    rc.history.Add(rc.qp, bits);
    // Counts this picture too, so the history holds a full second before the rates are judged.
    if (earlierPictures >= rc.frameRate - 1) {
        AdaptBitRate(rc);
        if (rc.limits.lowerFrameRate != rc.limits.upperFrameRate) Mp4RcModifyFramerate(rc);
    }
    rc.previousQp = rc.qp;
    rc.nextQp = key && rc.ignoreKeySize ? rc.qp : Mp4RcModifyFrameQP(rc, bits, rc.qp);
}

void MP4RateControlRefusePicture(Mp4RcState& rc) {
    // The sizes and the debt stay untouched, since a refused picture adds nothing to the output.
    // BeforePicture still limits the result to maxQp.
    rc.nextQp = std::min(rc.qp + 3, 31);
    rc.refused = true;
}

}  // namespace orv::mpeg4enc
