/*
 * Steers the quantiser, the bit budget and the frame rate so that the stream keeps to its limits.
 * H263RateControlChange has to come first, as it sets the rates and row count that the others
 * divide by. For each picture, BeforePicture fixes the starting quantiser and budget, BeforeRow is
 * called for the rows in order and corrects the quantiser by what the previous row cost, and
 * AfterPicture turns the total into the next picture's quantiser and target. A refused picture
 * goes to RefusePicture, which coarsens the quantiser. All state lives in H263EncRateControl.
 */
#include "h263enc/include/rate_control.h"

#include <bit>
#include <numeric>

#include "common/base/bit_debt.h"

namespace orv::h263enc {
namespace {

using mpegenc::LastSecond;
using mpegenc::RateLimits;

// The capture rate of a computer's screen, which stands still for long and then changes all at once.
constexpr s32 kScreenRate = 31;

// Equal limits mean a constant rate. Outside television, rates from 128000 up are cut to 80 or 60
// percent but not below 128000: 1000000 with ample bits gives 800000, while 200000 without gives
// 120000, raised to 128000. The sums are in 64 bits because a rate above some 19.5 million times
// 110 overflows 32.
void SetBitRates(H263EncRateControl& rc, bool ample) {
    const s64 upper = rc.limits.upperBitRate, lower = rc.limits.lowerBitRate;
    constexpr s64 kUncutBitRate = 128000;
    s64 bitRate = upper;
    if (lower == upper) {
        if (!rc.television && upper >= kUncutBitRate)
            bitRate = std::max(kUncutBitRate, upper * (ample ? 80 : 60) / 100);
        rc.variable = false;
        // The threshold is in hundredths of a bit, so this is 110 percent of the rate.
        rc.overloadThreshold = bitRate * 110;
    } else {
        const s64 high = upper * (rc.television ? 90 : 70);
        bitRate = high / 100;
        // The rate may vary only if the lower limit leaves room below the working rate.
        rc.variable = 100 * lower <= high;
        rc.overloadThreshold = std::max(high, 100 * lower);
    }
    rc.bitRate = rc.highBitRate = static_cast<s32>(std::max<s64>(bitRate, 1));
}

// bits * complexity / total, with the precision that 32 bits have.
s64 ShareOf(s64 bits, s64 complexity, s64 total) {
    if (bits <= 0) return 0;
    // With no complexity left to share by, the budget is practically unlimited.
    if (total == 0) return INT32_MAX;
    const s64 big = std::max(bits, complexity), small = std::min(bits, complexity);
    // The larger factor is scaled up to 30 bits before the division and the result scaled back,
    // which rounds down: 1000 * 300 / 3000 gives 99. From 2^30 on the shift would be negative, and
    // the plain product is used.
    const s32 shift = 30 - static_cast<s32>(std::bit_width(static_cast<u64>(big)));
    return shift < 0 ? big * small / total : small * ((big << shift) / total) >> shift;
}

void AdaptBitRate(H263EncRateControl& rc) {
    if (rc.frameRate < rc.HighestFrameRate() && rc.bitRate < rc.highBitRate) {
        rc.bitRate = rc.highBitRate;
        return;
    }
    const auto moveTo = [&rc](s32 bitRate) {
        rc.bitRate = std::max(bitRate, 1);
        rc.averageBits = bitRate / rc.frameRate;
    };
    const s32 lower = rc.limits.lowerBitRate;
    // The rate returns to its high value in one jump but sinks by a sixteenth of the range at a
    // time: limits of 640000 and 320000 give steps of 20000.
    if (rc.bitRate < rc.highBitRate && rc.WasCoarse()) moveTo(rc.highBitRate);
    if (lower < rc.bitRate && rc.CanSaveBits())
        moveTo(std::max(lower, rc.bitRate - ((rc.limits.upperBitRate - lower) >> 4)));
}

s32 LoweredFrameRate(const H263EncRateControl& rc, const LastSecond& second) {
    const s32 rate = rc.frameRate;
    if (!second.overloaded) return rate;
    if (rc.captureRate == kScreenRate) {
        // A screen that changes all at once drops straight to one picture a second; otherwise the
        // rate falls by one.
        if (second.peakPercent >= 80) return 1;
    } else {
        // One large picture is enough at rates 1 and 2, two are needed above. The latest quantiser
        // must also be within one of the coarsest, since until then coarser pictures can still
        // save bits.
        const s32 large = rc.history.CountLarger(rate, rc.averageBits);
        if (large < std::min(2, rate - rate / 2) || rc.history.Back(0).qp < rc.limits.maxQp - 1) return rate;
    }
    return second.excessPercent >= 15 || second.peakPercent >= 20 ? rate - 1 : rate;
}

void H263RcModifyFrameRate(H263EncRateControl& rc) {
    const LastSecond second = rc.MeasureLastSecond();
    if (rc.ChangeFrameRate(second.hasRoom ? rc.frameRate + 1 : LoweredFrameRate(rc, second)))
        rc.averageBits = rc.bitRate / rc.frameRate;
}

// How many steps of the quantiser lie between two sizes.
s32 StepsBetween(s64 larger, s64 smaller) {
    // A smaller size of zero leaves here with 3, before the division below. Against 1000, 1100
    // gives 0 steps, 1200 gives 1, 2000 gives 2 and 3000 gives 3.
    if (larger >= 2 * smaller) return larger >= 3 * smaller ? 3 : 2;
    return (larger - smaller) * 1000 / smaller > 100;
}

}  // namespace

void H263RateControlChange(H263EncRateControl& rc, const VidEncCodecPart& codec, const mpegenc::Geometry& geometry) {
    const bool television = codec.l32CaptureRate == 25 || codec.l32CaptureRate == 30;
    RateLimits limits = RateLimits::Of(codec);
    limits.lowerFrameRate &= 255;
    limits.upperFrameRate &= 255;
    if (limits == rc.limits && codec.l32CaptureRate == rc.captureRate) return;
    if (!television) limits.minQp = std::min(mpegenc::kFineQp, limits.maxQp);
    // This needs the old upper rate, so it must run before the new limits are stored.
    rc.fullness = DebtAfterChange(rc.fullness, rc.limits.upperBitRate, limits.upperBitRate);
    rc.limits = limits;
    rc.captureRate = codec.l32CaptureRate;
    rc.television = television;
    rc.rows = geometry.MbRows();

    rc.inputRate = television ? codec.l32CaptureRate : codec.l32FrameRate;
    rc.Start(RateLimits::Of(codec), geometry.CodedPixels(), 704 * 576);

    const s64 pixelRate = s64{geometry.CodedPixels()} * codec.l32FrameRate;
    // At 352x288 and 30 pictures a second, 600000 bits give 19 and are ample; 500000 give 16 and
    // are not.
    const bool ample = s64{codec.l32BitRate} * 100 / pixelRate >= 18;  // 0.18 bits a pixel
    SetBitRates(rc, ample);
    // A quantiser already in use survives a change of settings; zero stands for none yet.
    if (rc.pictureQp == 0) rc.nextQp = television && ample ? 8 : 15;
    rc.averageBits = rc.bitRate / rc.frameRate;
    rc.pictureTarget = rc.fit.BoundBits(std::max(rc.averageBits, 1));
}

bool H263RateControlBeforePicture(H263EncRateControl& rc, bool key) {
    // True means that the clock turned the picture away; quantiser and budget then stay as they
    // were.
    if (!rc.clock.Accept(key)) return true;
    if (key) {
        rc.nextQp = std::max({rc.nextQp, rc.television ? 6 : 15, rc.fit.FinestKeyQp()});
        // Equal complexities share a key picture's bits evenly among the rows, whatever the last
        // picture looked like.
        std::fill_n(rc.complexity, rc.rows, kIntraRowComplexity);
    }
    rc.rowQp = rc.pictureQp = std::clamp(rc.nextQp, rc.limits.minQp, rc.limits.maxQp);
    rc.rowQpSum = 0;
    rc.remainingBits = rc.pictureTarget;
    return false;
}

void H263RateControlBeforeRow(H263EncRateControl& rc, s32 row, s64 bits, s32 complexity) {
    if (row == 0) {
        // plainRows still counts the previous picture here, so it is tested before it is cleared.
        if (rc.captureRate >= kScreenRate && rc.plainRows > rc.rows / 8)
            std::fill_n(rc.complexity, rc.rows, kIntraRowComplexity);
        rc.remainingComplexity = std::accumulate(rc.complexity, rc.complexity + rc.rows, s64{0});
        rc.plainRows = 0;
    } else {
        // The quantiser moves only when a row misses its budget by an eighth or more. With a
        // budget of 800, 950 bits raise it, 750 leave it and 700 lower it. A budget of 8 or less
        // counts as overrun, which also avoids dividing by zero.
        const s64 eighthsOver = rc.rowBudget <= 8 ? 1 : (bits - rc.rowBudget) / (rc.rowBudget / 8);
        const s32 finest = std::max(rc.pictureQp - (rc.television ? 4 : 8), rc.limits.minQp);
        const s32 coarsest = std::min(rc.pictureQp + (rc.television ? 4 : 20), rc.limits.maxQp);
        rc.nextQp = rc.rowQp;
        rc.rowQp = std::clamp(rc.rowQp + (eighthsOver > 0) - (eighthsOver < 0), finest, coarsest);
        rc.plainRows += complexity <= 8;
        rc.remainingBits -= bits;
        // The old complexity must leave the sum before the new one replaces it, because the sum
        // was built from the old values.
        rc.remainingComplexity -= rc.complexity[row - 1];
        rc.complexity[row - 1] = complexity;
    }
    rc.rowQpSum += rc.rowQp;
    rc.rowBudget = ShareOf(rc.remainingBits, rc.complexity[row], rc.remainingComplexity);
}

void H263RateControlAfterPicture(H263EncRateControl& rc, s32 bits, bool key, s64 earlierPictures) {
    const s32 averageQp = rc.rowQpSum / rc.rows;
    rc.history.Add(averageQp, bits);
    if (key) rc.fit.NoteKey(averageQp, bits / 8);
    if (earlierPictures >= rc.frameRate) {
        if (rc.variable) AdaptBitRate(rc);
        if (rc.limits.lowerFrameRate != rc.limits.upperFrameRate) H263RcModifyFrameRate(rc);
    }
    rc.nextQp = averageQp;
    // Against a target of 10000, 25000 bits add two steps and 8000 take one away. The target must
    // still be the one this picture was coded with, so it is renewed last. A result out of range
    // is clamped before the next picture.
    if (!key)
        rc.nextQp +=
            bits > rc.pictureTarget ? StepsBetween(bits, rc.pictureTarget) : -StepsBetween(rc.pictureTarget, bits);
    rc.fullness = Clip3<s64>(0, LargestDebt(rc.limits.upperBitRate), rc.fullness + bits - rc.averageBits);
    // The debt is paid back over about a second, but a picture keeps at least a tenth of the
    // average. An average of 10000, a debt of 45000 and 15 pictures a second give 7000.
    rc.pictureTarget =
        rc.fit.BoundBits(std::max<s64>({1, rc.averageBits / 10, rc.averageBits - rc.fullness / rc.frameRate}));
}

void H263RateControlRefusePicture(H263EncRateControl& rc, s64 bytes, bool key) {
    if (key) rc.fit.NoteKey(rc.pictureQp, bytes);
    // Rows with bits to spare have lowered the quantiser; going on from theirs, every picture would be refused.
    const s32 qp = std::max(rc.nextQp, rc.pictureQp);
    // Each refusal adds at least two steps, so repeated tries move towards 31, the coarsest
    // quantiser of H.263.
    rc.nextQp = std::min(std::max(qp + 2, rc.fit.QpAfterRefusal(qp, bytes)), 31);
    rc.clock.GiveBack();
}

}  // namespace orv::h263enc
