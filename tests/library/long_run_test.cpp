// Months of running, in small: lost units, changing sizes and parameters. ORV_TEST_EFFORT=30 makes it tens of thousands
// of pictures for each codec.
#include <thread>

#include "hosts.h"
#include "support/effort.h"

namespace orv::test {
namespace {

// A figure of /proc/self/status
s64 ProcessStatus(const std::string& key) {
    std::ifstream status("/proc/self/status");
    s64 value = 0;
    for (std::string word; status >> word;)
        if (word == key) status >> value;
    return value;
}

// Stretches of a stream, each from a key picture to before the next one.
using NextStretch = std::function<std::vector<Bytes>(std::mt19937& random)>;

class LongRun : public testing::Test {
 protected:
    // Every other stretch loses units; the one behind it must be shown as a viewer shows it that saw nothing else.
    void Watch(const StreamFormat& format, Size largest, const NextStretch& next) {
        constexpr Size kShown = {64, 48};
        VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, 3};
        constexpr s32 kUsualRounds = 48;
        const s32 rounds = Tries(kUsualRounds);
        Viewer viewer(format, largest, kShown);
        viewer.param.tCodec.ptExtension = format.decodesInParallel ? &threads : nullptr;
        ASSERT_EQ(0u, viewer.Open());
        std::mt19937 random(1);
        for (s32 round = 0; round < rounds && !HasFailure(); ++round) {
            for (const Bytes& unit : next(random))
                if (random() % 4) viewer.Decode(unit);
            Viewer fresh(format, largest, kShown);
            ASSERT_EQ(0u, fresh.Open());
            for (const Bytes& unit : next(random)) {
                viewer.Decode(unit);
                fresh.Decode(unit);
            }
            viewer.Flush();
            fresh.Flush();
            EXPECT_TRUE(fresh.errors == 0 && !fresh.pictures.empty()) << "round " << round;
            EXPECT_TRUE(viewer.pictures.size() >= fresh.pictures.size() &&
                        std::equal(fresh.pictures.rbegin(), fresh.pictures.rend(), viewer.pictures.rbegin()))
                << "round " << round;
            viewer.pictures.clear();
            if (round == rounds / 2) halfWayKilobytes_ = ProcessStatus("VmRSS:");
        }
        // Sanitizers keep what was freed, and a short run has not met its largest pictures half way.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
        constexpr s64 kSlackKilobytes = 8192;
        if (rounds < kUsualRounds) return;
        EXPECT_LT(ProcessStatus("VmRSS:"), halfWayKilobytes_ + kSlackKilobytes);
#endif
    }

    void SetUp() override {
        std::jthread([] {}).join();  // sanitizers start a thread of their own with the first one
        threadsBefore_ = ProcessStatus("Threads:");
        DecSetWorkerRule(DecWorkerRule::kAlways);
    }

    void TearDown() override {
        DecSetWorkerRule(DecWorkerRule::kBySize);
        // A thread that was joined may be listed a moment longer.
        for (s32 i = 0; i < 500 && ProcessStatus("Threads:") > threadsBefore_; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_LE(ProcessStatus("Threads:"), threadsBefore_);
    }

 private:
    s64 threadsBefore_ = 0, halfWayKilobytes_ = 0;
};

class LongRecording : public LongRun, public testing::WithParamInterface<const char*> {};

TEST_P(LongRecording, ComesBackAtEveryKeyPicture) {
    constexpr Size kSizes[] = {{176, 144}, {128, 96}, {64, 48}};
    const StreamFormat& format = *FindFormat(GetParam());
    Options options = FineOptions(format, kSizes[0], 1000);
    options.threads = format.encoder.threads ? 2 : 0;
    Camera camera(format, options, kSizes[0]);
    ASSERT_EQ(0u, camera.Open());
    s32 time = 0;
    Watch(format, kSizes[0], [&](std::mt19937& random) {
        if (random() % 4 == 0) options.size = kSizes[random() % std::size(kSizes)];
        options.qp = 0;
        options.bitRate = static_cast<s32>(50 + random() % 1000);
        EncoderRecord record(format, options, options.size, 25);
        EXPECT_EQ("", EncoderErrorName(camera.SetParam(record)));
        const Scene scene = random() % 8 ? Scene::kMoving : Scene::kCard;
        std::vector<Bytes> units;
        for (s32 i = 0; i < 10; ++i)
            units.push_back(
                camera.Encode(MakePicture(scene, options.size.width, options.size.height, time++ % 100), i == 0));
        std::erase(units, Bytes());
        return units;
    });
}

INSTANTIATE_TEST_SUITE_P(, LongRecording, testing::ValuesIn(kEncodedEndings),
                         [](const auto& info) { return std::string(info.param + 1); });

// Formats without an encoder: the beginnings of their sample streams, in any order.
class LongPlayback : public LongRun, public testing::WithParamInterface<const char*> {};

TEST_P(LongPlayback, ComesBackAtEveryKeyPicture) {
    constexpr size_t kUnits = 10;
    const std::vector<Path> files = OwnStreamFiles(GetParam());
    const StreamFormat& format = *FindFormat(files.at(0).extension());
    Watch(format, {1920, 1088}, [&](std::mt19937& random) {
        std::vector<Bytes> units = CutStream(format, ReadFile(files.at(random() % files.size())));
        units.resize(std::min(units.size(), kUnits));
        return units;
    });
}

INSTANTIATE_TEST_SUITE_P(, LongPlayback, testing::Values("svac", "svac2"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace orv::test
