/*
 * Steers the quantiser so that the coded pictures keep to a bit rate. For each picture the calls
 * run in the order clamp, picture init, then row QP and row end for each row, then picture end,
 * and last either frame update or refusal. The row calls correct the quantiser within a picture;
 * the last call corrects it and the bit target for the next one. All of them share one record,
 * whose excess carries bits overspent from picture to picture.
 */
#include "mpeg2enc/include/rate_control.h"

#include <algorithm>

#include "common/base/bit_debt.h"
#include "orvcodec/orvcodec.h"

namespace orv::mpeg2enc {
namespace {

constexpr s32 kFirstQp = 5;

// Gives 0, 1 or 2. Against 1000 bits, 1100 give 0, 1150 give 1 and 1250 give 2.
s32 StepsBetween(s64 larger, s64 smaller) {
    return (larger > 12 * smaller / 10) + (larger > 11 * smaller / 10);
}

}  // namespace

void Mpeg2EncRcInit(Mpeg2EncRateControl& rc, const Mpeg2EncRates& rates) {
    rc.fit.SetLimit(VID_MPEG2_MAX_BYTES);
    Mpeg2EncRcChange(rc, rates);
    rc.qp = kFirstQp;
}

void Mpeg2EncRcChange(Mpeg2EncRateControl& rc, const Mpeg2EncRates& rates) {
    if (rates == rc.rates) return;
    // Needs the old bit rate, so it must run before the new rates are stored.
    rc.excess = DebtAfterChange(rc.excess, rc.rates.bitRate, rates.bitRate);
    rc.rates = rates;
    // Aims at nine tenths of the rate: 1000000 bits at 25 pictures a second give 36000 a picture,
    // unless the fit bounds it lower.
    rc.pictureTarget = rc.averageBits = rc.fit.BoundBits(9 * s64{rates.bitRate} / 10 / rates.frameRate);
}

void Mpeg2EncRcClampQP(Mpeg2EncRateControl& rc, bool key) {
    if (key) rc.qp = std::max(rc.qp, rc.fit.FinestKeyQp());
    rc.referenceQp = rc.qp = Clip3(rc.rates.minQp, rc.rates.maxQp, rc.qp);  // the limits may be the wrong way round
}

void Mpeg2EncRcPictureInit(Mpeg2EncRateControl& rc, s32 rows, s64 position) {
    rc.rows = rows;
    rc.rowsCoded = rc.qpSum = 0;
    rc.rowTarget = rc.pictureTarget / rows;
    rc.savedBits = 0;
    rc.rowStart = position;
}

s32 Mpeg2EncRcRowQp(Mpeg2EncRateControl& rc) {
    if (rc.rowsCoded > 0) {
        // Spreads what earlier rows saved or overspent over the rows still to come; at least 1,
        // since overspending can push it below zero.
        const s64 target = std::max<s64>(rc.rowTarget + rc.savedBits / (rc.rows - rc.rowsCoded), 1);
        rc.qp += (rc.lastRowBits > 3 * target) - (target > 3 * rc.lastRowBits);
    }
    rc.qp = Clip3(rc.rates.minQp, rc.rates.maxQp, Clip3(rc.referenceQp - 2, rc.referenceQp + 2, rc.qp));
    rc.qpSum += rc.qp;
    return rc.qp;
}

void Mpeg2EncRcRowEnd(Mpeg2EncRateControl& rc, s64 position) {
    rc.lastRowBits = position - rc.rowStart;
    rc.savedBits += rc.rowTarget - rc.lastRowBits;
    rc.rowStart = position;
    ++rc.rowsCoded;
}

void Mpeg2EncRcPictureEnd(Mpeg2EncRateControl& rc) {
    rc.qp = rc.qpSum / rc.rows;
}

void Mpeg2EncRcFrameUpdate(Mpeg2EncRateControl& rc, s64 bits, bool key) {
    if (key) rc.fit.NoteKey(rc.qp, bits / 8);
    rc.qp += bits > rc.pictureTarget ? StepsBetween(bits, rc.pictureTarget) : -StepsBetween(rc.pictureTarget, bits);
    rc.excess = Clip3<s64>(0, LargestDebt(rc.rates.bitRate), rc.excess + bits - rc.averageBits);
    // Debt is paid back over a third of a second, 8 pictures at 25 a second. A rate below 3 would
    // divide by zero.
    const s32 payBackPictures = rc.rates.frameRate / 3;
    rc.pictureTarget = std::max(rc.averageBits - rc.excess / payBackPictures, rc.averageBits / 10);
}

void Mpeg2EncRcRefusePicture(Mpeg2EncRateControl& rc, s64 bytes, bool key) {
    // Rows with bits to spare have lowered the quantiser; going on from theirs, every picture would be refused.
    const s32 qp = std::max(rc.qp, rc.referenceQp);
    if (key) rc.fit.NoteKey(qp, bytes);
    rc.qp = std::max(qp + 2, rc.fit.QpAfterRefusal(qp, bytes));
}

}  // namespace orv::mpeg2enc
