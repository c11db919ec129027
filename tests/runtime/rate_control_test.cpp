#include "runtime/include/rate_control.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "common/rates/picture_counter.h"

namespace orv {
namespace {

// Stands in for an encoder whose bits halve every 6 QP.
class ModelEncoder {
 public:
    ModelEncoder(s32 lowerBitrate, s32 upperBitrate, s32 lowerFrameRate, s32 upperFrameRate, bool fields = false,
                 s64 outputLimit = INT32_MAX) {
        codec_.l32FrameRateMin = lowerFrameRate;
        codec_.l32FrameRate = upperFrameRate;
        codec_.l32CaptureRate = 25;
        codec_.l32QpMax = 51;
        rc.rows = rows_;
        setup_ = {InitalQp(1280, 720, upperFrameRate, upperBitrate), 1280 * 720, fields, outputLimit};
        Change(lowerBitrate, upperBitrate);
    }

    void Change(s32 lowerBitrate, s32 upperBitrate) {
        codec_.l32BitRateMin = lowerBitrate;
        codec_.l32BitRate = upperBitrate;
        RateControlChange(rc, codec_, setup_);
    }

    // Feeds frames whose rows take so many bits at QP 30.
    void Feed(s32 frames, double rowBits) {
        bits = coded = 0;
        for (s32 i = 0; i < frames; ++i) {
            if (!Picture(total_ % keyInterval == 0, false, rowBits)) continue;
            if (rc.picturesPerFrame == 2) Picture(false, true, rowBits);
            ++coded, ++total_;
        }
    }

    RateControl rc;
    s32 keyInterval = 50;
    bool rowSteps = true;
    double keyRatio = 4;  // bits of a key picture's row to those of another's
    s64 bits = 0, coded = 0;

 private:
    static constexpr s32 kRows = 20;

    bool Picture(bool key, bool secondField, double rowBits) {
        if (RateControlBeforePicture(rc, {key, secondField, total_, kRows, kRows})) return false;
        RateControlBand band = {};
        s32 qp = rc.pictureQp, last = 0, sum = 0;
        for (s32 row = 0; row < kRows; ++row) {
            if (rowSteps) qp += RateControlBeforeRow(rc, band, row, last, 50000);
            sum += last = static_cast<s32>(rowBits * (key ? keyRatio : 1) * std::exp2((30 - qp) / 6.0));
            RateControlAfterMB(rc, qp);
        }
        RateControlAfterLastRow(rc, kRows - 1, 50000);
        RateControlAfterPicture(rc, sum);
        bits += sum;
        return true;
    }

    VidEncCodecPart codec_ = {};
    RateControlSetup setup_ = {};
    RateControlRow rows_[kRows] = {};
    s64 total_ = 0;
};

TEST(RateControl, InitialQps) {
    EXPECT_EQ(InitalQp(352, 288, 25, 512000), 25);
    EXPECT_EQ(InitalQp(1280, 720, 25, 2000000), 35);
    EXPECT_EQ(InitalQp4DynamicKeyFrame(1280, 768, 25, 1000000), 24);
    EXPECT_EQ(InitalQp4DynamicKeyFrame(1920, 1088, 25, 4000000), 22);
}

TEST(RateControl, HoldsTheBitrateInEveryMode) {
    for (const s32 upper : {100000, 2000000, 400000000}) {
        for (const s32 lower : {upper, upper - 1, upper / 2}) {
            ModelEncoder encoder(lower, upper, 25, 25);
            encoder.Feed(500, upper / 200.0);  // the initial QP is far off
            encoder.Feed(250, upper / 200.0);
            EXPECT_NEAR(static_cast<double>(encoder.bits) / 10, upper, upper / 10.0) << lower << " to " << upper;
        }
    }
}

TEST(RateControl, HoldsTheBitrateWhereKeyPicturesAreCloseTogether) {
    for (const s32 lower : {1000000, 999999, 500000}) {
        for (const s32 interval : {1, 2, 3, 4}) {
            for (const bool rowSteps : {true, false}) {     // large CTUs and many threads leave hardly any
                for (const double keyRatio : {4., 100.}) {  // while nothing moves, the others are nearly free
                    ModelEncoder encoder(lower, 1000000, 25, 25);
                    encoder.keyInterval = interval;
                    encoder.rowSteps = rowSteps;
                    encoder.keyRatio = keyRatio;
                    encoder.Feed(250, 12000 / keyRatio);
                    encoder.Feed(500, 12000 / keyRatio);
                    EXPECT_NEAR(static_cast<double>(encoder.bits) / 20, 1000000, 100000)
                        << lower << ", every " << interval << rowSteps << keyRatio;
                    encoder.Feed(500, 1200 / keyRatio);
                    EXPECT_LT(encoder.bits / 20, 1100000)
                        << lower << ", calm, every " << interval << rowSteps << keyRatio;
                }
            }
        }
    }

    // Also where they are not charged: the others then take all that a calm scene leaves.
    ModelEncoder encoder(1000000, 1000000, 25, 25);
    encoder.rc.keySizeMode = kKeySizeFixedQp;
    encoder.keyInterval = 2;
    encoder.rowSteps = false;
    encoder.Feed(250, 3000);
    encoder.Feed(500, 300);
    EXPECT_LT(encoder.bits / 20, 1100000);
}

// Hosts ask for one whenever a viewer joins or has lost a packet, also while nothing moves.
TEST(RateControl, AKeyPictureRightBehindAnotherIsNotRuined) {
    constexpr s32 kLastKey = 100;
    for (const s32 behind : {2, 5}) {
        ModelEncoder encoder(1000000, 1000000, 25, 25);
        encoder.rowSteps = false;
        encoder.keyRatio = 1000;
        encoder.Feed(kLastKey + behind, 50);
        const s32 qp = encoder.rc.lastKey.qp;
        encoder.keyInterval = kLastKey + behind;
        encoder.Feed(1, 50);
        EXPECT_LT(encoder.rc.pictureQp, qp + 10) << behind << " behind";
    }

    // In noise all pictures are enormous, and it has to hold the rate.
    ModelEncoder encoder(1000000, 1000000, 25, 25);
    encoder.rowSteps = false;
    encoder.keyInterval = 2;
    encoder.Feed(3, 100000);
    EXPECT_EQ(encoder.rc.pictureQp, 51);
}

// The first one is tried until it fits; later ones make room for other pictures, but are not forgotten.
TEST(PictureCounter, KeyPicturesThatDoNotFitLetOthersPass) {
    constexpr s32 kInterval = 10, kSecond = 5;
    PictureCounter counter = {};
    counter.keyInterval = kInterval;
    const auto refuse = [&](bool coarsest) {
        EXPECT_TRUE(counter.ChooseKey(false));
        counter.Refuse(true, coarsest, kSecond);
    };
    for (s32 i = 0; i < 3; ++i)
        refuse(true);
    for (const bool forced : {false, true}) {
        for (s32 i = 0; i < kInterval; ++i) {
            EXPECT_EQ(i == 0, counter.ChooseKey(false));
            counter.Deliver(i == 0);
        }
        for (const bool coarsest : {true, false, true})
            refuse(coarsest);
        for (s32 i = 0; i < kSecond; ++i) {
            EXPECT_FALSE(counter.ChooseKey(forced));
            counter.Deliver(false);
        }
    }
    EXPECT_TRUE(counter.ChooseKey(false));
}

// An overload leaves debts, which a lower rate could not pay back for long; those of average mode are paid back when
// it comes again.
TEST(RateControl, DebtsNeverOutlastTheirSeconds) {
    constexpr s32 kBitrate = 2000000;
    for (const s32 average : {0, 1}) {
        ModelEncoder encoder(kBitrate - average, kBitrate, 25, 25);
        encoder.Feed(50, 50000);
        encoder.Change(kBitrate / 10 - average, kBitrate / 10);
        encoder.Feed(150, 300);
        EXPECT_GT(encoder.bits / 6, kBitrate / 10 / 2) << average;
    }
    ModelEncoder encoder(kBitrate - 1, kBitrate, 25, 25);
    encoder.Feed(100, 500000);
    encoder.Change(kBitrate, kBitrate);
    encoder.Feed(750, 3000);
    encoder.Change(kBitrate - 1, kBitrate);
    encoder.Feed(100, 3000);
    EXPECT_GT(encoder.bits / 4, kBitrate / 2);
}

// While nothing is to be seen the QP sinks to 0.
TEST(RateControl, KeyPicturesAloneComeBackToTheirRateAfterACalmScene) {
    ModelEncoder encoder(999999, 1000000, 25, 25);
    encoder.keyInterval = 1;
    encoder.Feed(250, 1);
    encoder.Feed(25, 3000);
    EXPECT_LT(encoder.bits, 15000000);
    encoder.Feed(500, 3000);
    encoder.Feed(25, 3000);
    EXPECT_NEAR(static_cast<double>(encoder.bits), 1000000, 200000);
}

// Their size at the QP that has sunk in the meantime follows from the last one's.
TEST(RateControl, KeyPicturesOfAStillSceneKeepWithinTheOutput) {
    constexpr s32 kBitrate = 4000000, kLimit = 500000;
    ModelEncoder encoder(kBitrate - 1, kBitrate, 25, 25, false, kLimit);
    encoder.keyInterval = 100;
    encoder.keyRatio = 2000;
    for (s32 i = 0; i < 5; ++i) {
        encoder.Feed(1, 10);
        EXPECT_LT(encoder.bits, 8 * kLimit * 3 / 4);
        encoder.Feed(99, 10);
    }
}

TEST(RateControl, AnOverdrawnBucketIsToldOnce) {
    ModelEncoder encoder(99999, 100000, 25, 25);
    testing::internal::CaptureStdout();
    encoder.Feed(100, 100000);
    EXPECT_EQ(std::ranges::count(testing::internal::GetCapturedStdout(), '\n'), 1);
}

TEST(RateControl, CalmScenesGetTheLowerBitrate) {
    ModelEncoder encoder(1000000, 4000000, 25, 25);
    encoder.Feed(100, 300);
    EXPECT_EQ(encoder.rc.targetBitrate, 1000000);
    encoder.Feed(25, 30000);
    EXPECT_EQ(encoder.rc.targetBitrate, 4000000);
}

TEST(RateControl, DropsFramesAndFieldPairsAlikeAlsoAfterFailuresAndForcedKeys) {
    for (const bool fields : {false, true}) {
        ModelEncoder encoder(1000000, 1000000, 15, 15, fields);
        encoder.Feed(100, 2000);
        EXPECT_EQ(encoder.coded, 61);
        for (s32 i = 0; i < 100; ++i)
            if (!RateControlBeforePicture(encoder.rc, {false, false, 100, 20, 20}))
                RateControlAfterFailure(encoder.rc, 1);
        encoder.Feed(100, 2000);
        EXPECT_NEAR(static_cast<double>(encoder.coded), 60, 1);
        s32 keys = 0;
        for (s32 i = 0; i < 1000; ++i)
            keys += !RateControlBeforePicture(encoder.rc, {true, false, 100, 20, 20});
        EXPECT_NEAR(keys, 600, 16);  // no more than a second ahead
        encoder.Feed(400, 2000);
        encoder.Feed(100, 2000);
        EXPECT_NEAR(static_cast<double>(encoder.coded), 60, 1);
    }
}

TEST(RateControl, RowModelOutlastsYears) {
    ModelEncoder encoder(999999, 1000000, 25, 25);
    encoder.Feed(500, 5000);
    RateControl& rc = encoder.rc;
    // The model halves its sum above half the range, and its count above 2^41.
    const s64 factor = std::min(INT64_MAX / 2 / rc.bucket.modelSum, (s64{1} << 41) / rc.bucket.modelCount) + 1;
    rc.bucket.modelSum *= factor;
    rc.bucket.modelCount *= factor;
    encoder.Feed(500, 8000);
    EXPECT_NEAR(static_cast<double>(encoder.bits) / 20, 1000000, 100000);
}

TEST(RateControl, FrameRateGivesWayAndComesBack) {
    ModelEncoder encoder(600000, 600000, 5, 30);
    encoder.Feed(300, 100000);
    EXPECT_LT(encoder.rc.frameRate, 10);
    encoder.Feed(3000, 300);
    EXPECT_EQ(encoder.rc.frameRate, 25);  // all that the camera delivers
}

TEST(RateControl, KeyPicturesCanBeHeldAtTheInitialQp) {
    ModelEncoder encoder(1000000, 1000000, 25, 25);
    RateControlIFrameSize(encoder.rc, 1);
    encoder.Feed(51, 300);
    EXPECT_EQ(encoder.rc.pictureQp, encoder.rc.initialQp);
}

}  // namespace
}  // namespace orv
