// The clock by which all encoders drop pictures, to get from the capture rate down to the frame rate.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

class FrameClock {
 public:
    // Goes on as it is while the rates stay. After a lowered rate one picture can count as coded already, so that the
    // next does not come early. Where a frame is two pictures, the rates count these, and Accept is still called for
    // frames.
    void SetRates(s32 captureRate, s32 codingRate, s32 picturesPerFrame = 1, s32 coded = 0) {
        const s32 capturePeriod = kTicksPerSecond / captureRate * picturesPerFrame;
        const s32 codingPeriod = kTicksPerSecond / codingRate * picturesPerFrame;
        if (capturePeriod == capturePeriod_ && codingPeriod == codingPeriod_) return;
        *this = {};
        capturePeriod_ = capturePeriod;
        codingPeriod_ = codingPeriod;
        ahead_ = s64{coded} * codingPeriod;
    }

    // Another frame was captured: is it to be coded? Key pictures come before their time, but wait once they are a
    // second ahead: they would add up to a multiple of the frame rate.
    bool Accept(bool key) {
        if (codingPeriod_ <= capturePeriod_) return true;
        sinceLast_ += capturePeriod_;
        ahead_ = std::max<s64>(ahead_, 0) - capturePeriod_;  // pictures that failed are not made up for
        const bool due = sinceLast_ >= codingPeriod_ || ahead_ <= 0;
        if (!due && (!key || ahead_ > kTicksPerSecond)) return false;
        ahead_ += codingPeriod_;
        beforeLast_ = sinceLast_;
        sinceLast_ = 0;
        return true;
    }

    // The frame that was accepted last did not come out.
    void GiveBack() {
        ahead_ -= codingPeriod_;
        sinceLast_ += beforeLast_;
        beforeLast_ = 0;
    }

 private:
    static constexpr s32 kTicksPerSecond = 1024000;

    s32 capturePeriod_ = 0, codingPeriod_ = 0;
    s64 ahead_ = 0;  // of the pictures that were coded
    s64 sinceLast_ = 0, beforeLast_ = 0;
};

}  // namespace orv
