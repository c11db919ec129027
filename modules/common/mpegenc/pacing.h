// What the rate controls of H.263 and MPEG-4 have in common: a frame rate and a bit rate that move between the host's
// limits, as the last second of pictures suggests.
#pragma once

#include "common/mpegenc/output_fit.h"
#include "common/mpegenc/rate_limits.h"
#include "common/rates/frame_clock.h"
#include "common/rates/picture_history.h"

namespace orv::mpegenc {

// The pictures that were coded in the last second, against the bit rate.
struct LastSecond {
    bool hasRoom;     // for one more picture
    bool overloaded;  // and the frame rate may drop
    s64 peakPercent;  // of the largest picture
    s64 excessPercent;
};

// Whether no more than one, or none, of the last pictures was coded coarsely tells if bits can be saved.
constexpr s32 kFineQp = 5;

struct Pacing {
    RateLimits limits;
    s32 inputRate;  // pictures that come in a second
    s32 frameRate;  // those that are coded
    s32 bitRate;    // now, up to highBitRate
    s32 highBitRate;
    s64 overloadThreshold;  // 100 times the bits of a second at which the frame rate may drop
    FrameClock clock;
    PictureHistory history;
    OutputFit fit;

    // Begins with what the upper bit rate affords: 2 Mbit/s for `referencePixels` are good for every picture that
    // comes. `asked` is the host's record as it came; `limits` and `inputRate` have been set from it.
    void Start(const RateLimits& asked, s32 codedPixels, s32 referencePixels);

    // Beyond the input rate, the bits would be shared among pictures that never come.
    s32 HighestFrameRate() const { return std::min(limits.upperFrameRate, inputRate); }

    LastSecond MeasureLastSecond() const;
    // False when that is the rate already.
    bool ChangeFrameRate(s32 rate);

    // Bits are saved while the pictures are fine anyway, and all are spent again as soon as one is not.
    bool WasCoarse() const { return history.CountCoarser(frameRate, kFineQp) > 0; }
    bool CanSaveBits() const { return history.Back(0).qp <= kFineQp && history.CountCoarser(frameRate, kFineQp) <= 1; }
};

}  // namespace orv::mpegenc
