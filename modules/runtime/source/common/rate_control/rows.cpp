// Rate control from row to row.
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "runtime/source/common/rate_control/rate_model.h"

namespace orv {
namespace {

// Quantiser steps by QP, doubling every 6.
constexpr s32 H264EncRcQstepTable[52] = {
    3481,   3907,   4386,   4923,   5526,   6203,   6963,   7815,   8773,   9847,   11053,   12407,   13926,
    15631,  17546,  19694,  22106,  24814,  27852,  31263,  35092,  39389,  44213,  49628,   55705,   62527,
    70184,  78779,  88427,  99256,  111411, 125054, 140369, 157559, 176854, 198512, 222822,  250109,  280738,
    315118, 353708, 397024, 445644, 500219, 561477, 630236, 707417, 794048, 891289, 1000438, 1122954, 1260473};

constexpr s32 kNearEmpty = 8;  // bits or cost of a row

s32 Qstep(s32 qp) {
    return H264EncRcQstepTable[Clip3(0, 51, qp)];
}

// About x * y / z, within 32 bits. The quotient is taken with as many fractional bits as 31 bits leave.
s32 MulDivScaled(s64 x, s64 y, s64 z) {
    // The sign is negative when an odd number of the three values is; the rest works on absolute
    // values.
    const s32 sign = ((x < 0) != (y < 0)) != (z < 0) ? -1 : 1;
    // With no divisor the result saturates, so CalcTargetBits gives INT32_MAX when bits remain but
    // no weight does.
    if (z == 0) return sign * INT32_MAX;
    const s64 larger = std::max(std::abs(x), std::abs(y)), smaller = std::min(std::abs(x), std::abs(y));
    s32 headroom = 1;
    while (smaller >> (headroom - 1) > std::abs(z))
        ++headroom;
    // Shifting before the division saves the fraction. For 1000 * 30 / 100, headroom is 1 and
    // shift 31 - 10 - 1 = 20; the quotient 10485760 times 30, shifted back, gives 300.
    const s32 shift = std::max(31 - static_cast<s32>(std::bit_width(static_cast<u64>(larger))) - headroom, 0);
    const s64 result = ScaleBits(smaller, (larger << shift) / std::abs(z), s64{1} << shift);
    return sign * static_cast<s32>(std::min<s64>(result, INT32_MAX));
}

// The row's share of the remaining bits.
s32 CalcTargetBits(const RateControl& rc, s32 row) {
    return rc.remainingBits > 0 ? MulDivScaled(rc.remainingBits, rc.rows[row].weight, rc.remainingWeight) : 0;
}

// One step for each eighth by which the row missed its expected bits.
s32 StepAfterRow(RateControl& rc, s64 expected, s32 row, s32 bits, s32 cost) {
    // Above 8, expected / 8 is at least 1 and can divide; at 8 or less the row counts as one step
    // over. With 800 expected, 1000 bits give 200 / 100 = 2, and 750 give -50 / 100 = 0.
    const s64 eighths = expected <= kNearEmpty ? 1 : (bits - expected) / (expected / 8);
    if (cost <= kNearEmpty) ++rc.nearEmptyRows;
    s32 step = static_cast<s32>(Clip3<s64>(-1, rc.currentQp <= 30 ? 2 : 1, eighths));
    // These two lines bound the resulting QP, not the step, so a QP outside the range comes back
    // at once, even by more than 2. With pictureQp 30 and lowerOffset -6 it does not go below 24.
    // The lower bound comes second and wins if they conflict.
    step = std::min(step, std::min(rc.pictureQp + rc.upperOffset, rc.maxQp) - rc.currentQp);
    step = std::max(step, std::max(rc.pictureQp + rc.lowerOffset, rc.minQp) - rc.currentQp);
    rc.currentQp += step;
    rc.remainingBits -= bits;
    // The old weight must leave the sum before the cost replaces it, or the sum would lose a
    // number it never held.
    rc.remainingWeight -= rc.rows[row].weight;
    rc.rows[row].weight = cost;
    return step;
}

void LearnFromRow(RateControl& rc, s32 row, s32 bits, s32 cost) {
    RateControl::Bucket& bucket = rc.bucket;
    if (!rc.picture.key) rc.rows[row].weight = cost;
    // Only their ratio counts; the count is also multiplied by a quantiser step of 21 bits.
    if (bucket.modelSum > INT64_MAX / 2 || bucket.modelCount > s64{1} << 41) {
        bucket.modelSum /= 2;
        bucket.modelCount /= 2;
    }
    // The model takes bits times quantiser step over cost as constant. 600 bits at cost 300 and QP
    // 28 add 600 * 88427 / 300 = 176854; at QP 34, whose step is 176854, the same cost is then
    // expected to take 300 bits. The caller changes currentQp only afterwards, so the row's own QP
    // counts.
    bucket.modelSum += s64{bits} * Qstep(rc.currentQp) / std::max(cost, 1);
    ++bucket.modelCount;
    bucket.pictureBits += bits;
}

// Up by at most 2 while the picture would take too much of the bucket's room, or down by 1.
s32 StepForBucket(const RateControl& rc) {
    const RateControl::Bucket& bucket = rc.bucket;
    const s32 qp = rc.currentQp;
    const s64 room = bucket.size - bucket.fullness;
    s64 estimate = EstimatePictureBits(rc, qp);
    const s64 slack = (room - estimate) / (rc.picture.key ? 1 : 2);
    // Free room raises the target. With size 1000000, fullness 400000 and an estimate of 100000,
    // slack is 250000 (500000 in a key picture), so a target of 40000 allows 50000. The loops
    // below do not renew it.
    const s64 allowed = ScaleBits(bucket.pictureTarget, bucket.size + slack, bucket.size);
    s32 step = 0;
    while (qp + step < rc.maxQp && step < 2 && (estimate > allowed || room - estimate < room / 2))
        estimate = EstimatePictureBits(rc, qp + ++step);
    while (qp + step > rc.minQp && step >= 0 && BucketNearlyEmpty(rc) && estimate < 4 * bucket.pictureTarget / 5)
        estimate = EstimatePictureBits(rc, qp + --step);
    return step;
}

s32 RateControlBeforeRowABR(RateControl& rc, s32 row, s32 bits, s32 cost) {
    RateControl::Bucket& bucket = rc.bucket;
    LearnFromRow(rc, row - 1, bits, cost);
    // The QP holds until enough rows are learnt from: with 18 rows in a picture, until the count
    // reaches 35.
    if (bucket.modelCount <= 2 * rc.picture.rows - 2) return 0;
    // Marked before the estimate, so that the row counts with its real bits and not again through
    // its weight.
    rc.rows[row - 1].measured = true;
    if (bucket.pictureBits < bucket.pictureTarget / rc.picture.rows / 2) return 0;
    // The offsets limit the sum of the changes: with qpChange 5, an upper offset of 6 and 2 more
    // wanted, change is 6 and step 1.
    const s32 change = Clip3(rc.lowerOffset, rc.upperOffset, bucket.qpChange + StepForBucket(rc));
    const s32 step = change - bucket.qpChange;
    bucket.qpChange = change;
    rc.currentQp += step;
    return step;
}

}  // namespace

s64 EstimatePictureBits(const RateControl& rc, s32 qp) {
    const RateControl::Bucket& bucket = rc.bucket;
    s64 bits = bucket.pictureBits;
    // The count is a divisor below, so before anything is learnt only the bits already spent are
    // returned.
    if (bucket.modelCount == 0) return bits;
    for (s32 row = 0; row < rc.picture.rows; ++row)
        if (!rc.rows[row].measured)
            bits += ScaleBits(bucket.modelSum, rc.rows[row].weight, Qstep(qp) * bucket.modelCount);
    return bits;
}

// The values bits and cost belong to row - 1 and are ignored for a band's first row. The lock
// spans the step and the new target, because the finished row must be taken off the shared
// remainder before CalcTargetBits divides it.
s32 RateControlBeforeRow(RateControl& rc, RateControlBand& band, s32 row, s32 bits, s32 cost) {
    const OSLockGuard guard(rc.lock);
    const bool first = row == band.firstRow;
    if (rc.mode == RateMode::kAverage) return first ? 0 : RateControlBeforeRowABR(rc, row, bits, cost);
    const s32 step = first ? 0 : StepAfterRow(rc, band.expectedBits, row - 1, bits, cost);
    band.expectedBits = CalcTargetBits(rc, row);
    return step;
}

// No further row brings this cost along, so it is stored here; remaining bits, QP and model stay
// as they are.
void RateControlAfterLastRow(RateControl& rc, s32 row, s32 cost) {
    const OSLockGuard guard(rc.lock);
    rc.rows[row].weight = cost;
}

}  // namespace orv
