// What a host may rely on where units are lost, and where it looks away for a while. A decoder that keeps these
// promises adds its streams.
#include "support/decoder_host.h"

namespace orv::test {
namespace {

class HostPromises : public testing::TestWithParam<const char*> {
 protected:
    using Flags = std::function<u32(size_t unit)>;
    static constexpr u32 kLost = ~0u;

    struct Result {
        std::vector<HostPicture> pictures;
        std::vector<s32> validAreas;
        std::vector<std::string> errors;
        bool operator==(const Result&) const = default;
    };

    // The same with any number of workers
    Result Play(const Flags& flagsOf) const {
        std::vector<Result> results;
        for (const s32 workers : {0, 2, 7}) {
            DecoderHost host(format_, 352, 288, workers);
            for (size_t i = 0; i < units_.size(); ++i)
                if (const u32 flags = flagsOf(i); flags != kLost) host.Decode(units_[i], flags);
            host.Flush();
            results.push_back({host.pictures, host.validAreas, host.errors});
            EXPECT_TRUE(results.back() == results.front()) << workers << " workers";
        }
        return results.front();
    }

    const Path file_ = Path(ORV_STREAMS_DIR) / GetParam();
    const StreamFormat& format_ = *FindFormat(file_.extension());
    const std::vector<Bytes> units_ = CutStream(format_, ReadFile(file_));
    const Result whole_ = Play([](size_t) { return 0; });
};

TEST_P(HostPromises, WrongPicturesBehindALostUnitAreMarked) {
    for (size_t lost = 0; lost < units_.size(); ++lost) {
        const Result result = Play([=](size_t unit) { return unit == lost ? kLost : 0; });
        for (size_t i = 0; i < result.pictures.size(); ++i)
            EXPECT_TRUE(result.validAreas[i] < 100 || std::ranges::count(whole_.pictures, result.pictures[i]) > 0)
                << "unit " << lost << ", picture " << i;
    }
}

// The streams show these units' pictures in their places.
TEST_P(HostPromises, PicturesThatAreNotWantedAreTheOnlyOnesMissing) {
    constexpr size_t kFirst = 2, kEnd = 6;
    const Result result =
        Play([=](size_t unit) { return unit >= kFirst && unit < kEnd ? u32{VID_DECFLAG_NO_OUTPUT} : 0; });
    std::vector<HostPicture> wanted = whole_.pictures;
    wanted.erase(wanted.begin() + kFirst, wanted.begin() + kEnd);
    EXPECT_TRUE(wanted == result.pictures);
}

// Many hosts flush as long as pictures come. What they left behind would show after a seek.
TEST_P(HostPromises, NoPictureWaitsBehindAnErrorAtAFlush) {
    constexpr s32 kBefore = 5;
    // No start code; SVAC is told apart by what follows it, here a slice of nothing. Neither costs a picture.
    const Bytes garbage = format_.codecId == VID_CODEC_SVAC ? Bytes{0, 0, 1, 4} : Bytes{1};
    for (const s32 workers : {0, 2, 7}) {
        DecoderHost host(format_, 352, 288, workers);
        host.Decode(std::vector(units_.begin(), units_.begin() + kBefore));
        host.Decode(garbage);
        host.Decode(units_[kBefore]);
        while (host.FlushOnce() == 0) {
        }
        const size_t pictures = host.pictures.size();
        host.Flush();
        EXPECT_EQ(pictures, host.pictures.size()) << workers << " workers";
        EXPECT_EQ(1u, host.errors.size()) << workers << " workers";
    }
}

INSTANTIATE_TEST_SUITE_P(, HostPromises,
                         testing::Values("h264/02-p-cavlc.264", "h264/08-b-spatial.264", "h265/03-p.265",
                                         "svac/07-partitions-references.svac", "svac/32-non-reference.svac",
                                         "svac2/14-segmentation.svac2", "svac2/32-empty-inter-blocks.svac2"),
                         [](const auto& info) { return CaseName(Path(info.param).stem()); });

}  // namespace
}  // namespace orv::test
