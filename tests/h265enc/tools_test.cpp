// Round trips of what random records seldom or never reach: 1280x720 with its SAO, eight tiles, the fast decisions.
#include <functional>

#include "fixture.h"
#include "h265enc/include/intra.h"
#include "h265enc/include/stages.h"

namespace orv::h265enc {
namespace {

using test::Scene;

struct Case {
    const char* name;
    s32 width, height;
    Scene scene;
    std::function<void(Record&)> change;
};

void PrintTo(const Case& test, std::ostream* out) {
    *out << test.name;
}

const Case kCases[] = {
    {"SaoAtAnAverageRate", 1280, 720, Scene::kMoving, [](Record& r) { r.SetBitrates(3999999, 4000000); }},
    {"SaoWithinEightTiles", 1280, 720, Scene::kMoving, [](Record& r) { r.FixQp(30), r.SetTiles(2, 4, false); }},
    {"SaoAcrossEightTiles", 1280, 720, Scene::kMoving,
     [](Record& r) { r.FixQp(30), r.SetCtu(32, 2), r.SetTiles(4, 2, true); }},
    {"LevelsOf1Dropped", 1280, 722, Scene::kMoving, [](Record& r) { r.SetBitrates(600000, 600000); }},
    {"DeblockingAcrossEightTiles", 320, 256, Scene::kRacing, [](Record& r) { r.SetTiles(2, 4, true); }},
    {"PaddedInputInSixTiles", 130, 66, Scene::kRacing, [](Record& r) { r.SetTiles(3, 2, false); }},
    {"EightThreadsOnNoiseAtQp0", 64, 512, Scene::kNoise,
     [](Record& r) { r.FixQp(0), r.SetItem(VID_ITEM_ENC_THREADS, 8); }},
    {"OneSliceOfNoiseAtQp0", 128, 64, Scene::kNoise,
     [](Record& r) { r.FixQp(0), r.SetItem(VID_ITEM_ENC_BS_SIZE, INT32_MAX); }},
    {"DeepestTrees", 192, 128, Scene::kMoving,
     [](Record& r) {
         r.FixQp(22);
         r.SetCtu(64, 4);
         r.Tools().u32InterTuDepth = r.Tools().u32IntraTuDepth = 5;
         r.Tools().u32Amp = 1;
         r.Tools().u32CuFlags = H265_ENC_INTRA_NXN | H265_ENC_RECTANGULAR;
     }},
};

class H265EncTools : public testing::TestWithParam<Case> {};

// The third picture is the first whose SAO leaves out chroma.
TEST_P(H265EncTools, DecodeToTheReconstruction) {
    Record record(GetParam().width, GetParam().height);
    GetParam().change(record);
    Encoder encoder(record);
    ASSERT_EQ(0u, encoder.codec.opened);
    encoder.EncodeMany(GetParam().scene, 3);
    ExpectStockDecoderAgrees(encoder);
}

INSTANTIATE_TEST_SUITE_P(, H265EncTools, testing::ValuesIn(kCases), testing::PrintToStringParamName());

// With CTUs of 16 the stock decoder lets SAO look into the next CTU before the chroma of its horizontal edges has been
// deblocked. That changes nothing but a CTU's last column of chroma, next to those edges.
TEST(H265EncSao, InCtusOf16DecodesToTheReconstruction) {
    constexpr size_t kWidth = 1280, kHeight = 720, kLumaBytes = kWidth * kHeight, kChromaSide = 8;
    Record record(kWidth, kHeight);
    record.FixQp(32);
    record.SetCtu(16, 2);
    Encoder encoder(record);
    encoder.EncodeMany(Scene::kMoving, 1);
    const test::Bytes& ours = encoder.reconstructions.at(0);
    test::Bytes stock = test::StockDecode(encoder.pictures.at(0), "-f hevc").pictures;
    ASSERT_EQ(ours.size(), stock.size());
    for (size_t i = kLumaBytes + kChromaSide - 1; i < ours.size(); i += kChromaSide) {
        const size_t row = (i - kLumaBytes) / (kWidth / 2) % kChromaSide;
        if (row < 2 || row >= kChromaSide - 2) stock[i] = ours[i];
    }
    EXPECT_TRUE(stock == ours);
}

// The decision itself always gives chroma the luma's mode.
TEST(H265EncChromaModes, OfTheirOwnAreCoded) {
    Record record(128, 64);
    record.FixQp(20);
    record.SetCtu(32, 3);
    Encoder encoder(record);
    encoder.Handle().functions.PredictIntraCUFunc = [](H265EncContext& context) {
        PredictIntraCU(context);
        u32 turn = 0;
        for (H265EncCU& cu : context.ctu.record->Cus())
            cu.chromaMode = H265EncGetAllowedChromaDir(cu.lumaMode[0])[turn++ % 4];
    };
    encoder.EncodeMany(Scene::kMoving, 1);
    ExpectStockDecoderAgrees(encoder);
}

}  // namespace
}  // namespace orv::h265enc
