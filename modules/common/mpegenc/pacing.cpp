/*
 * Picks the rate at which pictures are coded and judges it against the bit rate. Start sets the
 * first rate and the clock, MeasureLastSecond only reads the history, and ChangeFrameRate moves
 * rate and clock together. The bit rate must not be zero when measuring, since the percentages
 * divide by it.
 */
#include "common/mpegenc/pacing.h"

namespace orv::mpegenc {

void Pacing::Start(const RateLimits& asked, s32 codedPixels, s32 referencePixels) {
    constexpr s64 kFullBitRate = 2000000;
    const s64 scaledBitRate = std::min(s64{asked.upperBitRate} * referencePixels / codedPixels, kFullBitRate);
    // With equal pixel counts, 1000000 bit/s and 30 pictures coming, this gives 31000000 / 2000000
    // = 15. The cap above keeps it within inputRate.
    const s32 affordable = static_cast<s32>((scaledBitRate * inputRate + kFullBitRate / 2) / kFullBitRate);
    const bool fixed = limits.lowerFrameRate == limits.upperFrameRate;
    frameRate = fixed ? asked.upperFrameRate : std::clamp(affordable, asked.lowerFrameRate, asked.upperFrameRate);
    frameRate = std::min(frameRate, inputRate);
    clock.SetRates(inputRate, frameRate);
}

LastSecond Pacing::MeasureLastSecond() const {
    const PictureHistory::Summary second = history.Summarise(frameRate, limits.maxQp - 4);
    const bool belowRate = second.bits < bitRate;
    const bool aboveThreshold = 100 * second.bits > overloadThreshold;
    return {.hasRoom = !second.gettingCoarser && frameRate < HighestFrameRate() && belowRate,
            .overloaded = aboveThreshold && frameRate > std::max(limits.lowerFrameRate, 1),
            .peakPercent = 100 * second.largest / bitRate,
            .excessPercent = 100 * (second.bits - bitRate) / bitRate};
}

bool Pacing::ChangeFrameRate(s32 rate) {
    if (rate == frameRate) return false;
    // Comes before the assignment, because the last argument compares with the old rate.
    clock.SetRates(inputRate, rate, 1, rate < frameRate);
    frameRate = rate;
    return true;
}

}  // namespace orv::mpegenc
