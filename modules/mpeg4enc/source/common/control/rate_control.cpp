/*
 * Steers the size of the coded pictures towards a bit rate by choosing the quantiser and, where
 * the limits leave room, the frame rate. MP4RateControlChange loads the limits; each picture then
 * passes MP4RateControlBeforePicture, which drops it or fixes qp, and after coding goes to
 * MP4RateControlAfterPicture or, if turned away, to MP4RateControlRefusePicture. The decision
 * travels between these calls in nextQp. The model behind it, also kept in Mp4RcState, pairs a
 * running quality, 2 / qp, with a running picture size, while excessBytes holds the debt still to
 * be paid back.
 */
#include "mpeg4enc/include/rate_control.h"

#include <cstdlib>

#include "common/base/bit_debt.h"

namespace orv::mpeg4enc {
namespace {

using mpegenc::LastSecond;
using mpegenc::RateLimits;

constexpr s32 kAveragePeriod = 12;
constexpr float kLeastQuality = 0.06452f;  // 2 / 31
constexpr s32 kFinestKeyQp = 5;

s32 TargetBytes(const Mp4RcState& rc) {
    return static_cast<s32>(rc.fit.BoundBits(rc.bitRate / rc.frameRate) >> 3);
}

void SetBitRates(Mp4RcState& rc, bool ample) {
    const s64 upper = rc.limits.upperBitRate, lower = rc.limits.lowerBitRate;
    rc.highBitRate = static_cast<s32>(upper == lower ? upper : upper * (ample ? 90 : 85) / 100);
    rc.lowBitRate = std::min(rc.limits.lowerBitRate, rc.highBitRate);
    rc.bitRate = rc.highBitRate;
    // In hundredths of a bit per second. At 15 pictures a second (1500 - 100) / 15 gives 93, so
    // the threshold is 93% of the upper rate unless the lower rate exceeds that; a constant rate
    // gets 10% of slack.
    rc.overloadThreshold = rc.lowBitRate == rc.highBitRate
                               ? s64{rc.highBitRate} * 110
                               : std::max(upper * std::max(90, (100 * rc.frameRate - 100) / rc.frameRate), lower * 100);
}

void AdaptBitRate(Mp4RcState& rc) {
    const bool fullRate = rc.frameRate >= rc.HighestFrameRate();
    // The return to the full rate comes first, so a saving step in the same call starts from
    // highBitRate.
    if (!fullRate || rc.WasCoarse()) rc.bitRate = rc.highBitRate;
    if (fullRate && rc.CanSaveBits())
        rc.bitRate = std::max(rc.lowBitRate, rc.bitRate - ((rc.highBitRate - rc.lowBitRate) >> 4));
}

s32 LoweredFrameRate(const Mp4RcState& rc, const LastSecond& second) {
    const s32 maxQp = rc.limits.maxQp;
    const bool rising = rc.qp - rc.previousQp >= 3 && rc.qp - rc.history.Back(rc.frameRate - 1).qp >= 15;
    if (!second.overloaded || (rc.qp < maxQp - 3 && !rising)) return rc.frameRate;
    if (second.excessPercent >= 100 || (second.excessPercent >= 20 && rc.qp >= maxQp - 1))
        return std::max(rc.frameRate - 2, rc.limits.lowerFrameRate);
    return second.excessPercent >= 30 || second.peakPercent >= 50 ? rc.frameRate - 1 : rc.frameRate;
}

void Mp4RcModifyFramerate(Mp4RcState& rc) {
    const LastSecond second = rc.MeasureLastSecond();
    rc.ChangeFrameRate(second.hasRoom ? rc.frameRate + 1 : LoweredFrameRate(rc, second));
}

// The quality at which the average picture would meet the target, corrected to pay back the excess.
float WantedQuality(const Mp4RcState& rc, s64 excessBytes) {
    const s32 targetBytes = TargetBytes(rc);
    const float target = static_cast<float>(targetBytes), perByte = 1.0f / static_cast<float>(rc.averageBytes);
    // Squared ratio of target to average. With 1000 bytes wanted and 2000 on average it is 0.25,
    // which takes a quality of 0.25 down to about 0.11, a quantiser near 18.
    const float headroom = target * perByte * target * perByte;
    const float wanted = headroom >= 1.0f ? 1.0f - (1.0f - rc.quality) / headroom
                                          : (rc.quality - kLeastQuality) * headroom + kLeastQuality;
    const s64 payBack = std::clamp<s64>(-(excessBytes / rc.modelPeriod), -targetBytes, targetBytes);
    return wanted + (wanted - kLeastQuality) * static_cast<float>(payBack) / target;
}

s32 Mp4RcModifyFrameQP(Mp4RcState& rc, s32 bits, s32 qp) {
    if (2 * rc.frameRate < rc.inputRate) rc.modelPeriod = kAveragePeriod / 2;
    const s32 bytes = bits / 8;
    const s64 excessBytes = std::min(rc.excessBytes + bytes - TargetBytes(rc), LargestDebt(rc.limits.upperBitRate) / 8);
    // The local excessBytes still carries a saving that the stored one drops, so WantedQuality can
    // spend it once, on the next picture.
    rc.excessBytes = excessBytes < -TargetBytes(rc) ? 0 : excessBytes;  // savings are not hoarded

    const float weight = 1.0f / static_cast<float>(rc.modelPeriod);
    rc.quality = 2.0f / static_cast<float>(qp) * weight + (rc.quality - rc.quality * weight);
    rc.quality = std::clamp(rc.quality, kLeastQuality, 1.0f);
    rc.averageBytes += bytes / kAveragePeriod - rc.averageBytes / kAveragePeriod;

    const float exactQp = 2.0f / std::clamp(WantedQuality(rc, excessBytes), kLeastQuality, 2.0f);
    const s32 wantedQp = static_cast<s32>(exactQp);  // 1 to 30
    // Truncation would lose the fraction, so it is saved up for each wantedQp. At a steady 10.4
    // the sums are 0.4, 0.8 and 1.2; the third adds one step and leaves 0.2.
    const float fraction = exactQp + rc.carries[wantedQp] - static_cast<float>(wantedQp);
    const s32 carry = fraction >= 1.0f;
    rc.carries[wantedQp] = fraction - static_cast<float>(carry);

    // Half the way, and no more than three steps.
    const s32 distance = std::abs(wantedQp - qp);
    const s32 step = distance <= 1 ? distance : std::min(distance / 2, 3);
    return qp + carry + (wantedQp < qp ? -step : step);
}

}  // namespace

void MP4RateControlChange(Mp4RcState& rc, const VidEncCodecPart& codec, s32 codedPixels) {
    const RateLimits limits = RateLimits::Of(codec);
    if (limits == rc.limits && codec.l32CaptureRate == rc.inputRate) return;
    // Needs the old upper rate, so it must run before rc.limits is overwritten.
    rc.excessBytes = DebtAfterChange(rc.excessBytes, rc.limits.upperBitRate, limits.upperBitRate);
    rc.limits = limits;
    rc.inputRate = codec.l32CaptureRate;
    rc.Start(limits, codedPixels, 720 * 576);

    const s64 pixelRate = s64{codedPixels} * rc.frameRate;
    const bool ample = (s64{limits.upperBitRate} * 100 + pixelRate / 2) / pixelRate >= 19;  // 0.19 bits a pixel
    SetBitRates(rc, ample);

    rc.modelPeriod = kAveragePeriod;
    // Once a picture has set qp, the quality, average size and next quantiser are kept across a
    // change. Only a fresh start guesses them from the bits available for a pixel.
    if (rc.qp > 0) return;
    rc.nextQp = ample ? 8 : 15;
    rc.averageBytes = TargetBytes(rc);
    rc.quality = 2.0f / static_cast<float>(rc.nextQp);
}

bool MP4RateControlBeforePicture(Mp4RcState& rc, bool key) {
    if (!rc.clock.Accept(key)) return true;
    if (key) rc.nextQp = std::max({rc.nextQp, kFinestKeyQp, rc.fit.FinestKeyQp()});
    // Clamped last, so the configured limits win over the floor for key pictures.
    rc.qp = std::clamp(rc.nextQp, rc.limits.minQp, rc.limits.maxQp);
    return false;
}

void MP4RateControlAfterPicture(Mp4RcState& rc, s32 bits, bool key, s64 earlierPictures) {
    rc.history.Add(rc.qp, bits);
    if (key) rc.fit.NoteKey(rc.qp, bits / 8);
    if (earlierPictures >= rc.frameRate - 1) {
        AdaptBitRate(rc);
        if (rc.limits.lowerFrameRate != rc.limits.upperFrameRate) Mp4RcModifyFramerate(rc);
    }
    // Must follow Mp4RcModifyFramerate, which compares qp with that of the picture before.
    rc.previousQp = rc.qp;
    rc.nextQp = key && rc.ignoreKeySize ? rc.qp : Mp4RcModifyFrameQP(rc, bits, rc.qp);
}

void MP4RateControlRefusePicture(Mp4RcState& rc, s64 bytes, bool key) {
    if (key) rc.fit.NoteKey(rc.qp, bytes);
    rc.nextQp = std::min(std::max(rc.qp + 3, rc.fit.QpAfterRefusal(rc.qp, bytes)), 31);
    rc.clock.GiveBack();
}

}  // namespace orv::mpeg4enc
