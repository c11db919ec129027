// Whatever record an encoder accepts, and whatever happens on the way: its stream decodes to its own reconstruction.
#include "encoder_rows.h"
#include "support/decoder_host.h"
#include "support/effort.h"
#include "support/processor_level.h"
#include "support/stock_decoder.h"
#include "videounit/source/common/registry.h"

namespace orv::test {
namespace {

VidEncParam PlainRecord(const EncoderRow& row, s32 width, s32 height) {
    VidEncParam param = EncoderParam(row.Format().codecId, width, height, row.minQp, row.Format().encoder.maxQp);
    param.tCodec.ptExtension = row.plainItems;
    return param;
}

void DrawRates(const EncoderRow& row, Dice& dice, VidEncCodecPart& codec) {
    const EncoderLimits& limits = row.Format().encoder;
    codec.l32QpMin = dice.OneIn(2) ? row.minQp : dice.Number(row.minQp, limits.maxQp);
    codec.l32QpMax = dice.OneIn(2) ? limits.maxQp : dice.Number(codec.l32QpMin, limits.maxQp);
    codec.l32BitRate = 1002 + dice.Number(0, 1 << dice.Number(8, 26));
    codec.l32BitRateMin = dice.Pick({codec.l32BitRate, codec.l32BitRate - 1, dice.Number(1001, codec.l32BitRate)});
    codec.l32FrameRate = dice.Number(limits.minRate, limits.maxRate);
    codec.l32FrameRateMin = dice.OneIn(2) ? codec.l32FrameRate : dice.Number(limits.minRate, codec.l32FrameRate);
    codec.l32CaptureRate = dice.OneIn(2) ? codec.l32FrameRate : dice.Number(1, 60);
    codec.l32KeyInterval = dice.Number(1, 30);
}

// A record drawn at random, fed with changing scenes, forced key pictures and new records.
class Session {
 public:
    Session(const EncoderRow& row, s32 seed, bool repeatable)
        : row_(row), dice_(seed), repeatable_(repeatable), recorder(row.insides, DrawRecord()) {
        constexpr s32 kPictures = 20;
        Scene scene = Scene::kMoving;
        for (s32 i = 0; i < kPictures && recorder.codec.opened == 0; ++i) {
            if (dice_.OneIn(5)) scene = kScenes[dice_.Number(0, std::size(kScenes) - 1)];
            if (dice_.OneIn(10)) Change();
            recorder.Encode(scene, dice_.OneIn(20));
        }
    }

 private:
    VidEncParam DrawRecord() {
        const auto side = [&](s32 largest) { return row_.sizeStep * dice_.Number(1, largest / row_.sizeStep); };
        const s32 width = side(176), height = side(144);
        VidEncParam param = PlainRecord(row_, width, height);
        DrawRates(row_, dice_, param.tCodec);
        row_.drawTools({dice_, param.tCodec, items_, repeatable_});
        return param;
    }

    void Change() {
        VidEncParam param = recorder.param;
        DrawRates(row_, dice_, param.tCodec);
        if (row_.drawChange) row_.drawChange({dice_, param.tCodec, items_, repeatable_});
        recorder.SetParam(param);  // a refusal must do no harm either
    }

    const EncoderRow& row_;
    Dice dice_;
    Items items_;
    bool repeatable_;

 public:
    Recorder recorder;
};

void ExpectOurDecoderAgrees(const EncoderRow& row, const Recorder& recorder) {
    constexpr s32 kLargestBlock = 64;
    const VidEncCodecPart& codec = recorder.param.tCodec;
    DecoderHost host(row.Format(), AlignUp(codec.l32Width, kLargestBlock), AlignUp(codec.l32Height, kLargestBlock));
    host.Decode(recorder.pictures);
    host.Flush();
    EXPECT_EQ(host.errors, std::vector<std::string>());
    ASSERT_EQ(host.pictures.size(), recorder.reconstructions.size());
    for (size_t i = 0; i < host.pictures.size(); ++i)
        ASSERT_TRUE(host.pictures[i].samples == recorder.reconstructions[i]) << "our decoder, picture " << i;
}

void ExpectStockDecoderAgrees(const EncoderRow& row, const Recorder& recorder) {
    Bytes stream;
    for (const Bytes& picture : recorder.pictures) {
        const bool last = &picture == &recorder.pictures.back();
        const Bytes plain = row.forStock ? row.forStock(picture, recorder.param.tCodec, last) : picture;
        stream.insert(stream.end(), plain.begin(), plain.end());
    }
    const StockResult stock = StockDecode(stream, row.stockOptions);
    EXPECT_EQ(stock.complaints, "");
    const size_t bytes = recorder.reconstructions[0].size();
    ASSERT_EQ(stock.pictures.size(), bytes * recorder.reconstructions.size());
    for (size_t i = 0; i < recorder.reconstructions.size(); ++i)
        ASSERT_GE(Psnr(recorder.reconstructions[i], std::span(stock.pictures).subspan(i * bytes, bytes)),
                  row.leastStockPsnr)
            << "stock decoder, picture " << i;
}

class Encoders : public testing::TestWithParam<const EncoderRow*> {
 protected:
    const EncoderRow& row = *GetParam();

    // Most records must give pictures, or little has been tried.
    void JudgeSessions(s32 firstSeed, s32 count, void (*judge)(const EncoderRow&, const Recorder&)) {
        s32 judged = 0;
        for (s32 seed = firstSeed; seed < firstSeed + count && !HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
            const Session session(row, seed, false);
            if (session.recorder.pictures.empty()) continue;
            judge(row, session.recorder);
            ++judged;
        }
        EXPECT_TRUE(HasFailure() || 3 * judged >= count) << judged << " of " << count;
    }
};

TEST_P(Encoders, RandomRecordsAgreeWithOurDecoder) {
    if (!VideoUnitFindDecoder(row.Format().codecId)) GTEST_SKIP() << "the decoder is not linked";
    JudgeSessions(0, Tries(120), ExpectOurDecoderAgrees);
}

TEST_P(Encoders, RandomRecordsAgreeWithTheStockDecoder) {
    JudgeSessions(1000000, Tries(32), ExpectStockDecoderAgrees);
}

// No round trip shows a wrong forward transform or search.
TEST_P(Encoders, FineQuantisersComeCloseAndMotionSavesBits) {
    constexpr s32 kWidth = 176, kHeight = 144;
    Recorder recorder(row.insides, WithQp(PlainRecord(row, kWidth, kHeight), row.fineQp));
    ASSERT_EQ(recorder.codec.opened, 0u);
    recorder.EncodeMany(Scene::kMoving, 4);
    for (s32 time = 0; time < 4; ++time)
        EXPECT_GT(Psnr(recorder.reconstructions.at(time), MakePicture(Scene::kMoving, kWidth, kHeight, time)), 40);
    EXPECT_LT(recorder.pictures[3].size(), recorder.pictures[0].size() * 3 / 4);
}

TEST_P(Encoders, FollowANewLeastQpAndKeyInterval) {
    VidEncParam param = PlainRecord(row, 96, 64);
    param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 2000000;
    Recorder recorder(row.insides, param);
    recorder.EncodeMany(Scene::kMoving, 10);
    EXPECT_EQ(recorder.Encode(Scene::kMoving, true), 0u);
    param.tCodec.l32QpMin = param.tCodec.l32QpMax;
    param.tCodec.l32KeyInterval = 1;
    ASSERT_EQ(recorder.SetParam(param), 0u);
    EXPECT_EQ(recorder.Encode(Scene::kMoving, &row == &kH265Row), 0u);  // H.265 keeps its interval
    EXPECT_EQ(recorder.output.l32PictureType, VID_PICTURE_I);
    EXPECT_LT(recorder.pictures[11].size(), recorder.pictures[10].size() / 2);
}

// Prints the sum that same_bytes.sh compares between processor levels and builds, so the count depends on neither.
TEST_P(Encoders, RepeatThemselves) {
    constexpr s32 kSessions = 12;
    Bytes all;
    for (s32 seed = 0; seed < kSessions; ++seed) {
        const Session session(row, seed, true);
        if (seed < 2) {
            EXPECT_TRUE(session.recorder.pictures == Session(row, seed, true).recorder.pictures) << "seed " << seed;
        }
        for (const Bytes& picture : session.recorder.pictures)
            all.insert(all.end(), picture.begin(), picture.end());
    }
    ASSERT_FALSE(all.empty());
    const bool apart = row.portableTransforms && kProcessorLevel == "portable";
    std::printf("sum of %s%s: %s\n", row.name, apart ? ", portable" : "", SumOf(all).c_str());
}

INSTANTIATE_TEST_SUITE_P(, Encoders, testing::ValuesIn(kEncoderRows), testing::PrintToStringParamName());

}  // namespace
}  // namespace orv::test
