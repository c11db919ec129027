// Which pictures and errors come out, with any number of workers.
#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "h264dec/include/errors.h"
#include "runtime/include/dec_workers.h"
#include "stream_writer.h"
#include "support/stream_files.h"

namespace orv {
namespace {

constexpr s32 kWorkerCounts[] = {0, 2, 7};

// Pictures by their sums and by their first samples
struct Told {
    std::vector<std::string> sums;
    std::vector<s32> levels;
    std::vector<u32> errors;
};

// An empty unit stands for a seek.
Told Decode(const std::vector<Bytes>& units, s32 workers) {
    DecSetWorkerRule(workers ? DecWorkerRule::kAlways : DecWorkerRule::kNever);
    const VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, workers};
    Told told;
    {
        H264Decoder decoder(352, 288, &threads);
        for (size_t i = 0; i < units.size(); ++i)
            if (!units[i].empty())
                decoder.Decode(units[i], i > 0 && units[i - 1].empty() ? VID_DECFLAG_FORGET_PARAM_SETS : 0);
        decoder.Flush();
        for (const DecodedPicture& picture : decoder.pictures) {
            told.sums.push_back(test::SumOf(picture.samples));
            told.levels.push_back(picture.samples[0]);
        }
        told.errors = decoder.errors;
    }
    DecSetWorkerRule(DecWorkerRule::kBySize);
    return told;
}

// Every picture with its parameter sets
Bytes Unit(const WrittenPicture& picture, const StreamParams& params = {}) {
    return WriteParamSets(params) + WritePicture(params, picture);
}

Bytes Idr(s32 level, s32 poc = 0, const StreamParams& params = {}) {
    return Unit({.type = 'I', .level = level, .poc = poc, .idr = true}, params);
}

Bytes Intra(s32 level, u32 frameNum, s32 poc) {
    return Unit({.type = 'I', .level = level, .frameNum = frameNum, .poc = poc});
}

// Predicts from a reference that is not there.
Bytes Broken(u32 frameNum, s32 poc) {
    return Unit({.type = 'P', .level = 3, .frameNum = frameNum, .poc = poc, .activeRefs = 4});
}

// Ends inside its slice header.
Bytes CutShort(const Bytes& unit, s32 headerBytes = 1) {
    constexpr s32 kUnitStart = 4 + 1;  // start code and unit header
    return Bytes(unit.begin(), unit.begin() + std::ssize(WriteParamSets({})) + kUnitStart + headerBytes);
}

TEST(H264Order, PicturesAndErrors) {
    const StreamParams wide = {.widthInMbs = 8};
    const struct {
        const char* name;
        std::vector<Bytes> units;
        std::vector<s32> levels;
        std::optional<size_t> errors;  // a seek drops those that still wait
    } cases[] = {
        {"behind a failed picture", {Idr(1), Broken(1, 2), Intra(2, 2, 4), Intra(3, 3, 6), Idr(4)}, {1, 4}, 3},
        {"a damaged IDR picture with the next picture in its input",
         {Idr(1), Broken(1, 2), Intra(2, 2, 4), CutShort(Idr(3), 2) + Intra(5, 1, 2), Idr(4)},
         {1, 4},
         3},
        {"failed last picture", {Idr(1), Intra(2, 1, 2), Broken(2, 4)}, {1, 2}, 1},
        {"shown before their IDR picture",
         {Idr(1), Intra(2, 1, 2), Idr(5, 8), Intra(3, 1, 2), Intra(4, 2, 4)},
         {1, 2, 3, 4, 5},
         0},
        {"joined", {Broken(3, 0), Intra(1, 4, 8), Broken(5, 4), Intra(2, 6, 12)}, {1, 2}, 0},
        {"changes of size",
         {Idr(1, 0, wide), Idr(2, 0, wide), Idr(3, 0, wide), Idr(4, 0, wide), Idr(5), Idr(6, 0, wide), Idr(7)},
         {1, 2, 3, 4, 5, 6, 7},
         0},
        {"seek", {Idr(1), Intra(2, 1, 2), {}, Intra(3, 4, 8), Broken(5, 4), Intra(4, 6, 12)}, {3, 4}, 0},
        {"seek behind an error", {Idr(1), Broken(1, 2), Intra(2, 2, 4), {}, Intra(3, 4, 8)}, {3}, std::nullopt},
        {"joined at a damaged header", {CutShort(Broken(3, 0)), Intra(1, 4, 8), Intra(2, 5, 12)}, {1, 2}, 1},
    };
    for (const auto& [name, units, levels, errors] : cases) {
        for (const s32 workers : kWorkerCounts) {
            const Told told = Decode(units, workers);
            EXPECT_EQ(levels, told.levels) << name << ", workers " << workers;
            EXPECT_EQ(errors.value_or(told.errors.size()), told.errors.size()) << name << ", workers " << workers;
        }
    }
}

TEST(H264Order, ListModificationsThatLeadNowhere) {
    const StreamParams fields = {.framesOnly = false};
    const Bytes noReference = Unit({.type = 'I', .level = 1, .reference = false}, fields);
    const Bytes field =
        Unit({.type = 'P', .level = 0, .poc = 2, .structure = h264dec::kTopField, .listOps = {{0, 5}}}, fields);
    EXPECT_EQ(std::vector{h264dec::kErrors["ERR_VID_H264DEC_CANNOT_FOUND_REFFRAME"]},
              Decode({noReference, field}, 0).errors);

    // List 1 passes over what it does not know: here an operation and its value.
    const Bytes unknown =
        Unit({.type = 'B', .level = 0, .frameNum = 2, .poc = 2, .reference = false, .listOps = {{7, 7}, {0, 1}}});
    EXPECT_EQ((std::vector{1, 1, 2}), Decode({Idr(1), Intra(2, 1, 4), unknown}, 0).levels);
}

// Where fields may come, an input is searched for further pictures.
TEST(H264Order, AnEndlessInputIsCutOff) {
    const StreamParams params = {.framesOnly = false};
    Bytes endless = Idr(1, 0, params);
    for (s32 i = 1; i < 1000; ++i) {
        const s32 level = i < kDecMostPicturesOfInput ? 1 : 2;
        endless = endless + WritePicture(params, {.type = 'I', .level = level, .frameNum = i % 16u, .poc = 2 * i % 64});
    }
    const Bytes follower = Unit({.type = 'I', .level = 2, .frameNum = 1000 % 16, .poc = 2000 % 64}, params);
    for (const s32 workers : kWorkerCounts) {
        const Told told = Decode({endless, follower, Idr(3, 0, params)}, workers);
        EXPECT_EQ(0, std::ranges::count(told.levels, 2)) << workers << " workers";
        EXPECT_EQ(1, std::ranges::count(told.levels, 3)) << workers << " workers";
        EXPECT_FALSE(told.errors.empty());
    }
}

TEST(H264Order, AWarningIsPrintedOnce) {
    std::vector<Bytes> units = {Idr(1)};
    const h264dec::H264DecMarkingOp missing = {3, 9, 0, 0, 0};  // the tenth frame back becomes long-term
    for (u32 i = 1; i < 4; ++i)
        units.push_back(Unit({.type = 'I', .level = 2, .frameNum = i, .poc = 2 * s32(i), .markingOps = {missing}}));
    testing::internal::CaptureStdout();
    EXPECT_EQ(4u, Decode(units, 0).levels.size());
    EXPECT_EQ("Warning: reference frame for long term marking not found\n", testing::internal::GetCapturedStdout());
}

}  // namespace
}  // namespace orv
