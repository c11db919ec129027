// What a host sees: refused records, picture types, slices, rates, and failures.
#include <algorithm>
#include <functional>
#include <string>

#include "fixture.h"
#include "support/error_names.h"

namespace orv::h265enc {
namespace {

using test::Bytes;
using test::Scene;

// The NAL units of a picture, each with its start code.
std::vector<Bytes> Units(const Bytes& picture) {
    const Bytes code = {0, 0, 0, 1};
    std::vector<Bytes> units;
    for (auto start = picture.begin(); start != picture.end();) {
        const auto end = std::search(start + 1, picture.end(), code.begin(), code.end());
        units.emplace_back(start, end);
        start = end;
    }
    return units;
}

std::vector<s32> UnitTypes(const Bytes& picture) {
    std::vector<s32> types;
    for (const Bytes& unit : Units(picture))
        types.push_back(unit.at(4) >> 1);
    return types;
}

const VidEncoderOps& Operations() {
    return *H265_ENC.operations;
}

// The name of a code, without what all have in common.
std::string NameOf(u32 code) {
    return test::ErrorName(Operations().AnalyzeErrorCode, code, "H265ENC_");
}

TEST(H265EncModule, RefusesBadRecordsByName) {
    const struct {
        const char* error;
        std::function<void(Record&)> change;
    } cases[] = {
        {"WIDTH_HEIGHT", [](Record& r) { r.codec.l32Width = 0; }},
        {"WIDTH_HEIGHT", [](Record& r) { r.codec.l32Height = 65; }},
        {"WIDTH_HEIGHT", [](Record& r) { r.codec.l32Width = 8130; }},  // 8192 in whole CTUs
        {"WIDTH_HEIGHT", [](Record& r) { r.codec.l32Height = INT32_MAX - 1; }},
        {"QP", [](Record& r) { r.codec.l32QpMax = 52; }},
        {"QP", [](Record& r) { r.codec.l32QpMin = -1; }},
        {"BITRATE", [](Record& r) { r.SetBitrates(1000, 5000); }},
        {"BITRATE", [](Record& r) { r.SetBitrates(5001, 5000); }},
        {"FRAMERATE", [](Record& r) { r.codec.l32FrameRate = 61; }},
        {"FRAMERATE", [](Record& r) { r.codec.l32FrameRateMin = 0; }},
        {"KEY_FRAME", [](Record& r) { r.codec.l32KeyInterval = 0; }},
        {"CAP_MOD", [](Record& r) { r.codec.l32CaptureRate = 0; }},
        {"INTERLACE_TYPE", [](Record& r) { r.codec.l32Interlaced = 1; }},
        {"INVALID_RESERVED", [](Record& r) { r.SetItem(VID_ITEM_ENC_MD5_SEI, 0); }},
        {"INVALID_RESERVED", [](Record& r) { r.SetItem(VID_ITEM_ENC_NAL_PAD4, 1); }},
        {"SET_ENC_NUM_ERR", [](Record& r) { r.Tools().u32TileColumns = 0; }},
        {"SET_ENC_NUM_ERR", [](Record& r) { r.Tools().u32TileRows = 3; }},  // of two rows of CTUs
        {"SET_ENC_NUM_ERR", [](Record& r) { r.Tools().u32TileRows = r.Tools().u32TileColumns = 0x80000001; }},
        {"LCU_SIZE", [](Record& r) { r.Tools().u32CtuSize = 0; }},
        {"MIN_PARTITION_SIZE", [](Record& r) { r.Tools().u32MaxCuDepth = 5; }},
        {"MIN_PARTITION_SIZE", [](Record& r) { r.Tools().u32MaxCuDepth = 33; }},
        {"TU_SIZE", [](Record& r) { r.Tools().u32Log2MaxTu = 6; }},
        {"TU_SIZE", [](Record& r) { r.Tools().u32Log2MinTu = 1; }},
        {"TUMIN_GREATER_THAN_CUMIN", [](Record& r) { r.Tools().u32MaxCuDepth = 0; }},
        {"TUMIN_GREATER_THAN_CUMIN", [](Record& r) { r.Tools().u32Log2MinTu = 4; }},
        {"MAX_TUDEPTH_INTER_INTRA", [](Record& r) { r.Tools().u32InterTuDepth = 0; }},
        {"MAX_TUDEPTH_INTER_INTRA", [](Record& r) { r.Tools().u32IntraTuDepth = 6; }},
    };
    for (const auto& test : cases) {
        Record record(128, 128);
        test.change(record);
        EXPECT_EQ(test.error, NameOf(Encoder(record).codec.opened)) << "case " << &test - cases;
    }
}

TEST(H265EncModule, ThreadsAreCheckedAndShrinkToTheRowsOfCtus) {
    Record record(64, 130);
    s32 bytes = 0;
    for (const s32 count : {0, 9}) {
        record.SetItem(VID_ITEM_ENC_THREADS, count);
        EXPECT_EQ("SET_ENC_NUM_ERR", NameOf(Operations().GetMemSize(&record.param, &bytes)));
    }
    record.SetItem(VID_ITEM_ENC_THREADS, 8);
    Encoder encoder(record);
    encoder.EncodeMany(Scene::kMoving, 2);
    EXPECT_EQ((std::vector<s32>{kNalVps, kNalSps, kNalPps, kNalIdrWRadl, kNalIdrWRadl, kNalIdrWRadl}),
              UnitTypes(encoder.pictures.at(0)));
    EXPECT_EQ(std::vector<s32>(3, kNalTrailR), UnitTypes(encoder.pictures.at(1)));
}

TEST(H265EncModule, OpenFailsCleanlyInAnyArenaThatIsTooSmall) {
    Record record(190, 126);  // padded: it takes all that is answered
    record.SetItem(VID_ITEM_ENC_THREADS, 2);
    s32 needed = 0;
    ASSERT_EQ(0u, Operations().GetMemSize(&record.param, &needed));
    for (VideoManagerConfig config = {100}; config.l32ArenaBytes < needed - 5000; config.l32ArenaBytes += 20000) {
        VideoManager* manager = nullptr;
        void* handle = nullptr;
        ASSERT_EQ(0, VideoManagerOpen(&manager, &config));
        EXPECT_EQ(config.l32ArenaBytes == 100 ? "FAST_MEM" : "SLOW_MEM",
                  NameOf(Operations().Open(&handle, &record.param, manager)));
        VideoManagerClose(manager);
    }
}

// Else the frame refuses a SetParam that shrinks the pictures.
TEST(H265EncModule, SmallerPicturesNeverAskForMoreMemory) {
    const auto bytesFor = [](s32 width, s32 height, s32 threads, u32 ctuSize) {
        Record record(width, height);
        record.SetCtu(ctuSize, 2);
        record.SetTiles(1, static_cast<u32>(threads), false);
        if (ctuSize == 64) record.SetItem(VID_ITEM_ENC_THREADS, threads);
        s32 bytes = 0;
        EXPECT_EQ(0u, Operations().GetMemSize(&record.param, &bytes));
        return bytes;
    };
    constexpr s32 kSides[] = {2, 64, 480, 512, 576, 640, 704, 720, 736, 768, 960, 1080, 1088, 1280, 1920, 4096};
    for (const auto& [threads, ctuSize] : {std::pair{1, 64u}, {3, 64u}, {8, 64u}, {1, 16u}, {8, 32u}})
        for (const s32 other : kSides)
            for (size_t i = 1; i < std::size(kSides); ++i) {
                SCOPED_TRACE(testing::Message() << kSides[i] << " and " << other << ", " << threads << " threads");
                EXPECT_LE(bytesFor(kSides[i - 1], other, threads, ctuSize),
                          bytesFor(kSides[i], other, threads, ctuSize));
                EXPECT_LE(bytesFor(other, kSides[i - 1], threads, ctuSize),
                          bytesFor(other, kSides[i], threads, ctuSize));
            }
}

TEST(H265EncModule, NamesItself) {
    char text[100];
    s32 length = 0;
    ASSERT_EQ(0u, Operations().GetVersion(text, sizeof(text), &length));
    EXPECT_TRUE(std::string(text).starts_with("Version: video.h265enc_v102.012, Compile time: "));
    EXPECT_EQ(0xA440000Eu, Operations().GetVersion(text, 99, &length));
    EXPECT_EQ("SSE4_NOT_SUPPORT", NameOf(0xA440001D));
}

// One letter a picture: I, P, or - for none.
std::string Types(Encoder& encoder, s32 count, s32 forcedAt = -1) {
    std::string types;
    for (s32 i = 0; i < count; ++i) {
        EXPECT_EQ(0u, encoder.Encode(Scene::kMoving, i == forcedAt));
        types += std::string("?IP?-").at(static_cast<size_t>(encoder.output.l32PictureType));
    }
    return types;
}

TEST(H265EncModule, PictureTypes) {
    const struct {
        const char* types;
        s32 forcedAt;
        std::function<void(VidEncCodecPart&)> change;
    } cases[] = {
        {"IPPIIPPI", 4, [](auto& codec) { codec.l32KeyInterval = 3; }},
        {"IPPP", -1, [](auto& codec) { codec.l32KeyInterval = 65536; }},
        {"I---P----PI", -1,
         [](auto& codec) { codec.l32KeyInterval = 3, codec.l32FrameRate = codec.l32FrameRateMin = 5; }},
        {"IIII----I-------I", 7,  // key pictures run at most a second ahead of the frame rate, also forced ones
         [](auto& codec) { codec.l32KeyInterval = 1, codec.l32FrameRate = codec.l32FrameRateMin = 3; }},
        {"---", 1, [](auto& codec) { codec.l32InterlaceType = VID_IMAGE_FIELD, codec.l32Interlaced = 1; }},
        {"IPP", -1, [](auto& codec) { codec.l32InterlaceType = VID_IMAGE_FIELD; }},
    };
    for (const auto& test : cases) {
        Record record(32, 32);
        test.change(record.codec);
        Encoder encoder(record);
        EXPECT_EQ(test.types, Types(encoder, static_cast<s32>(std::strlen(test.types)), test.forcedAt));
    }
}

TEST(H265EncModule, SlicesEndWithTheCtuThatPassesTheLimit) {
    const auto slices = [](s32 limit) {
        Record record(256, 192);
        record.FixQp(26);
        record.SetItem(VID_ITEM_ENC_BS_SIZE, limit);
        Encoder encoder(record);
        encoder.Encode(Scene::kMoving);
        std::vector<size_t> sizes;
        for (const Bytes& unit : Units(encoder.pictures.at(0)))
            if (unit.at(4) >> 1 == kNalIdrWRadl) sizes.push_back(unit.size());
        return sizes;
    };
    const std::vector<size_t> ctus = slices(-5), cut = slices(1200);
    EXPECT_EQ(12u, ctus.size());
    EXPECT_EQ(1u, slices(INT32_MAX).size());
    ASSERT_GT(cut.size(), 2u);
    for (size_t i = 0; i + 1 < cut.size(); ++i) {
        EXPECT_GT(cut[i], 1200u);
        EXPECT_LT(cut[i], 1200 + std::ranges::max(ctus));
    }
}

// Noise fills more slices than a picture may have.
TEST(H265EncModule, TheLastSliceOfATileRunsOnToItsEnd) {
    constexpr size_t kMostSlices = 512;
    for (const u32 tileRows : {1, 3}) {
        Record record(720, 576);
        record.FixQp(0);
        record.SetCtu(16, 2);
        record.SetTiles(1, tileRows, false);
        Encoder encoder(record);
        encoder.EncodeMany(Scene::kNoise, 1);
        const size_t slices = std::ranges::count_if(Units(encoder.pictures.at(0)),
                                                    [](auto& unit) { return unit.at(4) >> 1 == kNalIdrWRadl; });
        EXPECT_EQ(kMostSlices / tileRows * tileRows, slices);
        ExpectStockDecoderAgrees(encoder);
    }
}

s32 BitsOfASecond(Encoder& encoder) {
    s32 bits = 0;
    for (s32 i = 0; i < 25; ++i) {
        EXPECT_EQ(0u, encoder.Encode(Scene::kMoving));
        bits += 8 * encoder.output.l32Bytes;
    }
    return bits;
}

// With a single row of CTUs, as with SAO, the average mode never learns its model.
TEST(H265EncModule, EveryModeHoldsItsBitrate) {
    constexpr s32 kRate = 300000, kSeconds = 3;
    for (const s32 lower : {kRate, kRate - 1, kRate * 9 / 10})
        for (const s32 height : {64, 192}) {
            Record record(128 * 192 / height, height);
            record.SetBitrates(lower, kRate);
            Encoder encoder(record);
            s32 rate = 0;
            for (s32 second = 0; second < kSeconds; ++second)
                rate += BitsOfASecond(encoder) / kSeconds;
            EXPECT_GT(rate, lower * 9 / 10) << lower << ", " << height << " rows";
            EXPECT_LT(rate, kRate * 11 / 10) << lower << ", " << height << " rows";
        }
}

TEST(H265EncModule, SetParamChangesTheRatesOrNothing) {
    Record record(128, 128), bad(128, 128);
    record.SetBitrates(300000, 300000);
    Encoder encoder(record), untouched(record);
    bad.SetBitrates(50000, 50000);
    bad.codec.l32CaptureRate = 0;
    EXPECT_EQ("CAP_MOD", NameOf(encoder.SetParam(bad.param)));
    bad.codec.l32QpMax = 52;
    EXPECT_EQ("QP", NameOf(encoder.SetParam(bad.param)));
    EXPECT_EQ(BitsOfASecond(untouched), BitsOfASecond(encoder));

    record.SetBitrates(150000, 150000);
    ASSERT_EQ(0u, encoder.SetParam(record.param));
    encoder.EncodeMany(Scene::kMoving, 75);  // pays off what the start has spent
    EXPECT_NEAR(150000, BitsOfASecond(encoder), 15000);
}

// As after years: the count passes 32 bits, and the order count reaches the longest key interval.
TEST(H265EncModule, CountersPassTheEndOf32Bits) {
    constexpr s64 kOrderPeriod = 256, kSkipped = s64{INT32_MAX} + 1 - kOrderPeriod;
    for (const s32 lowerBitrate : {100000, 99999, 50000}) {
        Record record(32, 32);
        record.codec.l32KeyInterval = INT32_MAX;
        record.SetBitrates(lowerBitrate, 100000);
        Encoder encoder(record);
        EXPECT_EQ("I", Types(encoder, 1));
        H265EncHandle& handle = encoder.Handle();
        handle.counter.lastKey = s64{INT32_MAX} + 100;
        handle.counter.delivered += handle.counter.lastKey + kSkipped;
        handle.rateControl.picturesSinceKey = kSkipped;
        handle.rateControl.qpSumSinceKey = 30 * kSkipped;
        EXPECT_EQ(std::string(kOrderPeriod - 2, 'P') + "IPP", Types(encoder, kOrderPeriod + 1));
        EXPECT_GT(handle.counter.delivered, s64{UINT32_MAX});
        ExpectStockDecoderAgrees(encoder);
    }
}

// The real limit takes pictures of several megabytes, so the test lowers it.
void SetLimit(Encoder& encoder, s32 bytes) {
    H265EncHandle& handle = encoder.Handle();
    handle.config.maxPictureBytes = bytes;
    for (s32 i = 0; i < handle.config.TileCount(); ++i)
        handle.contexts[i].config = handle.config;
}

TEST(H265EncModule, TheStreamGoesOnWithoutAFailedPicture) {
    for (const s32 threads : {1, 2}) {
        Record record(192, 128);
        record.FixQp(32);
        record.SetItem(VID_ITEM_ENC_THREADS, threads);
        Encoder encoder(record);
        SetLimit(encoder, 14000);
        encoder.EncodeMany(Scene::kMoving, 1);
        for (const bool key : {false, true}) {
            EXPECT_EQ("MAX_FRAME_LEN", NameOf(encoder.Encode(Scene::kNoise, key)));
            encoder.EncodeMany(Scene::kMoving, 1);
            EXPECT_EQ(key ? VID_PICTURE_I : VID_PICTURE_P, encoder.output.l32PictureType);
        }
        // A key picture that fails again and again does not keep the others from coming.
        for (s32 i = 0; i < 2; ++i)
            EXPECT_NE(0u, encoder.Encode(Scene::kNoise, true));
        EXPECT_EQ(std::string(25, 'P') + "I", Types(encoder, 26));
        ExpectStockDecoderAgrees(encoder);
    }
}

}  // namespace
}  // namespace orv::h265enc
