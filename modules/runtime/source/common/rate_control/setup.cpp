// From a parameter record to the state of the rate control.
#include <algorithm>
#include <array>
#include <cmath>

#include "common/base/bit_debt.h"
#include "runtime/include/rate_control.h"

namespace orv {
namespace {

constexpr s64 kCifPixels = 352 * 288;

// With a range to choose from, CIF gets the full rate from 256 kbit/s on, four times CIF from 512 kbit/s.
s32 StartingFrameRate(const RateControl& rc, s64 pixels) {
    const s32 captured = rc.captureRate * rc.picturesPerFrame;
    s64 rate = captured;
    if (rc.lowerFrameRate != rc.upperFrameRate) {
        const bool small = pixels < 4 * kCifPixels;
        const s64 fullRateBitrate = small ? 256000 : 512000;
        const s64 scaled = rc.upperBitrate * (small ? kCifPixels : 4 * kCifPixels) / pixels;
        // Rounded to the nearest rate. CIF at 128000 bit/s, captured at 30, gives (3840000 +
        // 128000) / 256000 = 15. The lower limit can raise this, but the clip below still holds it
        // to the captured rate.
        rate = std::max<s64>((scaled * captured + fullRateBitrate / 2) / fullRateBitrate, rc.lowerFrameRate);
    }
    return static_cast<s32>(Clip3<s64>(1, std::min(rc.upperFrameRate, captured), rate));
}

void ChooseMode(RateControl& rc) {
    const s64 upper = rc.upperBitrate, lower = rc.lowerBitrate;
    const bool wasAverage = rc.mode == RateMode::kAverage;
    // The distance between the two bitrates selects the mode: 500000 and 500000 are constant,
    // 499999 and 500000 average, and other pairs variable. The old mode is read first, because
    // entering average mode has to fill the bucket.
    rc.mode = upper == lower ? RateMode::kConstant : upper == lower + 1 ? RateMode::kAverage : RateMode::kVariable;
    rc.windowLimit = upper * 110;  // percent
    // The share of the upper rate is all but one picture's part of a second, and at least 90
    // percent: 2400 / 25 = 96 at 25 pictures, 90 at 10 or fewer. The lower bitrate is the floor.
    if (rc.mode == RateMode::kVariable)
        rc.windowLimit = std::max(upper * std::max(90, (rc.frameRate * 100 - 100) / rc.frameRate), lower * 100);
    if (rc.mode == RateMode::kAverage) {
        if (!wasAverage) rc.bucket.fullness = rc.fullness;  // only this mode keeps the bucket
        rc.bucket.smoothedQp = rc.currentQp * kSmoothedQpUnit;
        rc.bucket.size = upper;
    }
}

// Frame rates are stored per picture, so the codec's are multiplied by picturesPerFrame before
// comparing. The values of the setup record are not compared: a call that differs only there
// changes nothing.
bool HasRatesOf(const RateControl& rc, const VidEncCodecPart& codec) {
    return rc.captureRate == codec.l32CaptureRate && rc.lowerFrameRate == codec.l32FrameRateMin * rc.picturesPerFrame &&
           rc.upperFrameRate == codec.l32FrameRate * rc.picturesPerFrame && rc.lowerBitrate == codec.l32BitRateMin &&
           rc.upperBitrate == codec.l32BitRate && rc.minQp == codec.l32QpMin && rc.maxQp == codec.l32QpMax;
}

}  // namespace

// More bits per pixel give a lower QP, and the limits depend on the width alone. 352x288 at 25
// pictures and 384000 bit/s has 0.15, not above 0.2, hence 35; at 1000000 bit/s it has 0.39, hence
// 25.
s32 InitalQp(s32 width, s32 height, s32 frameRate, s32 bitrate) {
    const double bitsPerPixel = bitrate / (static_cast<double>(width) * height * frameRate);
    const auto limits = width == 176   ? std::array{0.1, 0.3, 0.6}
                        : width == 352 ? std::array{0.2, 0.6, 1.2}
                                       : std::array{0.6, 1.4, 2.4};
    return bitsPerPixel <= limits[0] ? 35 : bitsPerPixel <= limits[1] ? 25 : bitsPerPixel <= limits[2] ? 20 : 10;
}

s32 InitalQp4DynamicKeyFrame(s32 width, s32 height, s32 frameRate, s32 bitrate) {
    // A key picture may take the bits of 5 to 10 pictures; the model does square the height.
    const double density = bitrate / (static_cast<double>(height) * height * frameRate);
    const double pictures = density > 0.2 ? 5 : density > 0.1 ? 7 : 10;
    const double bitsPerPixel = bitrate * pictures / (static_cast<double>(width) * height * frameRate);
    // The logarithm falls as the bits per pixel rise. 1280x720 at 25 pictures and 2000000 bit/s
    // has a density of 0.154, so 7 pictures and 0.61 bits per pixel, which gives 21.96, cut to 21.
    // The result is not clipped to the QP limits.
    return static_cast<s32>(4.2005 * std::log(3.2003 * std::pow(bitsPerPixel, -1.367)) + 14.2122);
}

void RateControlChange(RateControl& rc, const VidEncCodecPart& codec, const RateControlSetup& setup) {
    if (HasRatesOf(rc, codec)) return;
    rc.picturesPerFrame = setup.fields ? 2 : 1;
    const s64 pixels = setup.pixels / rc.picturesPerFrame;
    rc.captureRate = codec.l32CaptureRate;
    rc.lowerFrameRate = codec.l32FrameRateMin * rc.picturesPerFrame;
    rc.upperFrameRate = codec.l32FrameRate * rc.picturesPerFrame;
    // Both debts are converted while rc.upperBitrate still holds the old rate, so this must stay
    // ahead of its assignment below.
    for (s64* debt : {&rc.fullness, &rc.bucket.fullness})
        *debt = DebtAfterChange(*debt, rc.upperBitrate, codec.l32BitRate);
    rc.lowerBitrate = codec.l32BitRateMin;
    rc.targetBitrate = rc.upperBitrate = codec.l32BitRate;
    rc.minQp = codec.l32QpMin;
    rc.maxQp = codec.l32QpMax;
    rc.initialQp = setup.initialQp;
    rc.keyLimit = 8 * setup.outputLimit / 2;  // the scene may have changed since the last one
    // Zero stands for a QP not yet set; a running one is kept through the change.
    if (rc.currentQp == 0) rc.currentQp = setup.initialQp;

    // StartingFrameRate reads the rates stored above, and ChooseMode and the picture target need
    // its result, so the order matters.
    rc.frameRate = StartingFrameRate(rc, pixels);
    ChooseMode(rc);
    rc.pictureTarget = rc.bitsPerPicture = std::max(rc.upperBitrate / rc.frameRate, 1);
    rc.clock.SetRates(rc.captureRate * rc.picturesPerFrame, rc.frameRate, rc.picturesPerFrame);
    rc.picturesSinceKey = 0;
    rc.qpSumSinceKey = Clip3(rc.minQp, rc.maxQp, rc.currentQp);  // in the place of the last key picture's
    rc.failed = false;

    // Low: less than CIF has with 384 kbit/s at 25 pictures a second.
    const s64 usualBitrate = pixels * 384000 * rc.captureRate * rc.picturesPerFrame / (kCifPixels * 25);
    // For 1280x720 captured at 25 the usual bitrate is 3490909; a lower one lets the QP fall 12
    // below the picture's instead of 6. Other capture rates than 25 and 30 do not count as low.
    const bool low = usualBitrate > rc.upperBitrate && (rc.captureRate == 25 || rc.captureRate == 30);
    rc.lowerOffset = low ? -12 : -6;
    rc.busyQp = low ? 30 : 25;
}

void RateControlIFrameSize(RateControl& rc, s32 mode) {
    rc.keyFloorIsInitial = mode == 1;
}

}  // namespace orv
