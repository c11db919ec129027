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

// Of the last picture.
std::vector<H265EncCU> CusOf(const Encoder& encoder) {
    std::vector<H265EncCU> cus;
    for (s32 i = 0; i < encoder.Handle().config.CtuCount(); ++i)
        std::ranges::copy(encoder.Handle().ctus[i].Cus(), std::back_inserter(cus));
    return cus;
}

// No round trip notices a poor decision. The second picture repeats the first, so it takes the largest CU that it may.
TEST(H265EncDecisions, EachConfigurationTriesItsSizesOfCu) {
    const struct {
        u32 ctuSize, depth, amp;
        s32 intra, inter;  // the largest side
    } cases[] = {{64, 3, 0, 16, 16}, {32, 2, 0, 16, 16}, {64, 2, 0, 32, 64}, {32, 2, 1, 16, 32}, {64, 1, 0, 64, 64}};
    for (const auto& test : cases) {
        Record record(128, 64);
        record.FixQp(4);
        record.SetCtu(test.ctuSize, test.depth);
        record.Tools().u32Amp = test.amp;
        Encoder encoder(record);
        for (const s32 expected : {test.intra, test.inter}) {
            encoder.EncodeMany(Scene::kCard, 1);
            s32 largest = 0;
            for (const H265EncCU& cu : CusOf(encoder))
                largest = std::max(largest, cu.square.Size());
            EXPECT_EQ(expected, largest) << "case " << &test - cases << ", picture " << encoder.time - 1;
        }
    }
}

// The ground pans by this vector; about half of the CUs overlap a patch that does not.
TEST(H265EncDecisions, TheSearchFindsAPanToTheQuarterSample) {
    constexpr H265EncMv kPan = {5, -3};
    Record record(256, 192);
    record.FixQp(20);
    Encoder encoder(record);
    encoder.EncodeMany(Scene::kMoving, 2);
    const std::vector<H265EncCU> cus = CusOf(encoder);
    const auto found = std::ranges::count_if(cus, [=](const H265EncCU& cu) { return !cu.intra && cu.mv[0] == kPan; });
    EXPECT_GT(found, std::ssize(cus) / 3);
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
