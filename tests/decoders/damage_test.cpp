// Damaged streams: whatever they hold, the decoder stays whole, workers change nothing but the time at which things
// come out, and the next key picture is right without a flush before it.
#include "support/damage.h"

#include <set>

#include "decoder_rows.h"
#include "fuzz/hostile_host.h"
#include "support/effort.h"

namespace orv::test {
namespace {

constexpr size_t kUnits = 10;  // of each stream; an even number keeps fields in pairs

class DamagedStreams : public testing::TestWithParam<StreamCase> {
 protected:
    struct Result {
        std::vector<HostPicture> pictures;
        std::multiset<std::string> errors;
        std::vector<s32> validAreas;
    };

    void SetUp() override {
        sound_ = GetParam().Units();
        sound_.resize(std::min(sound_.size(), kUnits));
        const Result result = Decode(sound_, 0);
        if (!result.errors.empty()) GTEST_SKIP() << "not a stream that the decoder accepts";
        pictures_ = result.pictures;
        ASSERT_FALSE(pictures_.empty());
        // From here on a write past a picture is one past the buffer.
        width_ = AlignUp(std::ranges::max(pictures_, {}, &HostPicture::width).width, 16);
        height_ = AlignUp(std::ranges::max(pictures_, {}, &HostPicture::height).height, 16);
        if (GetParam().FullerPlanes()) height_ *= 2;  // frames are counted as 4:2:0
    }

    Result Decode(const std::vector<Bytes>& units, s32 workers) const {
        DecoderHost host(GetParam().row->Format(), width_, height_, workers);
        host.Decode(units);
        host.Flush();
        return {std::move(host.pictures), {host.errors.begin(), host.errors.end()}, std::move(host.validAreas)};
    }

    // Decodes the damaged units with the sound ones behind them, with every number of workers.
    Result DecodeAndRecover(std::vector<Bytes> units) const {
        units.insert(units.end(), sound_.begin(), sound_.end());
        const Result result = Decode(units, 0);
        EXPECT_TRUE(result.pictures.size() >= pictures_.size() &&
                    std::equal(pictures_.rbegin(), pictures_.rend(), result.pictures.rbegin()))
            << "the sound pictures behind the damage did not all come out right";
        for (const s32 workers : GetParam().row->WorkerCounts()) {
            if (workers == 0) continue;
            const Result parallel = Decode(units, workers);
            EXPECT_EQ(result.pictures.size(), parallel.pictures.size()) << workers << " workers";
            EXPECT_TRUE(result.pictures == parallel.pictures) << workers << " workers";
            EXPECT_EQ(result.errors, parallel.errors) << workers << " workers";
        }
        return result;
    }

    std::vector<Bytes> sound_;
    std::vector<HostPicture> pictures_;
    s32 width_ = 1920, height_ = 1088;
};

TEST_P(DamagedStreams, RecoverAtTheNextKeyPicture) {
    constexpr s32 kSamplesToTry = 30 * 176 * 144;
    Damage damage(1);
    for (s32 i = 0; i < Tries(Clip3(2, 30, kSamplesToTry / (width_ * height_))) && !HasFailure(); ++i) {
        SCOPED_TRACE(testing::Message() << "copy " << i);
        std::vector<Bytes> units = sound_;
        damage.Apply(units);
        DecodeAndRecover(units);
    }
}

TEST_P(DamagedStreams, TellOfACutPicture) {
    for (const size_t index : {sound_.size() / 3, sound_.size() - 1}) {
        SCOPED_TRACE(testing::Message() << "unit " << index);
        std::vector<Bytes> units = sound_;
        units[index].resize(units[index].size() / 2);
        for (const s32 workers : GetParam().row->WorkerCounts()) {
            const Result told = Decode(units, workers);
            const bool marked = std::ranges::any_of(told.validAreas, [](s32 area) { return area > 0 && area < 100; });
            EXPECT_TRUE(marked || !told.errors.empty()) << workers << " workers";
        }
        const Result result = DecodeAndRecover(units);
        if (!GetParam().row->stopsAtErrors) continue;
        for (const HostPicture& picture : result.pictures)
            EXPECT_TRUE(std::ranges::count(pictures_, picture) > 0) << "a wrong picture was delivered as good";
    }
}

// A viewer that pauses flushes, and later goes on where it was. Only the order may change.
TEST_P(DamagedStreams, GoOnAfterAFlush) {
    const auto middle = sound_.begin() + std::ssize(sound_) / 4 * 2;
    for (const s32 workers : GetParam().row->WorkerCounts()) {
        DecoderHost host(GetParam().row->Format(), width_, height_, workers);
        for (const auto& part : {std::vector(sound_.begin(), middle), std::vector(middle, sound_.end())}) {
            host.Decode(part);
            host.Flush();
        }
        EXPECT_EQ(std::vector<std::string>(), host.errors) << workers << " workers";
        EXPECT_TRUE(std::ranges::is_permutation(pictures_, host.pictures)) << workers << " workers";
    }
}

// What the fuzzer does, without its guidance: any size, layout, item and flag.
TEST_P(DamagedStreams, SurviveAHostileHost) {
    Damage damage(2);
    for (s32 i = 0; i < Tries(8); ++i) {
        std::vector<Bytes> units = sound_;
        damage.Apply(units);
        Bytes input(kHostChoiceBytes);
        std::ranges::generate(input, [&] { return static_cast<u8>(damage.Below(256)); });
        for (const Bytes& unit : units)
            input.insert(input.end(), unit.begin(), unit.end());
        RunHostileHost(GetParam().row->Format(), input);
    }
}

INSTANTIATE_TEST_SUITE_P(, DamagedStreams, testing::ValuesIn(StreamCases(OwnStreamFiles)),
                         testing::PrintToStringParamName());

// Inputs with which the fuzzer once found a fault; the sanitizers judge.
TEST(FuzzerFindings, DoNoHarmAnyMore) {
    for (const Path& file : OwnStreamFiles("findings/decoders"))
        RunHostileHost(*FindFormat(file.extension()), ReadFile(file));
}

}  // namespace
}  // namespace orv::test
