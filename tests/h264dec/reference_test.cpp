// Marking, reference lists, picture order count and output order, told by the grey levels of flat pictures.
#include <gtest/gtest.h>

#include "stream_writer.h"
#include "support/damage.h"

namespace orv {
namespace {

using namespace h264dec;

// The operation codes its distance less one, so pictures must be at least 1; 0 would wrap around.
// The distance is in picture numbers, which fields count double: the last field of "Fields" is 2 *
// 3 + 1 = 7, and Back(4) leads to 3 = 2 * 1 + 1, the field of the same parity in frame 1, level
// 20.
constexpr H264DecListOp Back(u32 pictures) {
    return {0, pictures - 1};
}
// For frames the number is the long-term index itself. For fields it is twice the index, plus one
// for the same parity. In "LongTermFields" LongTerm(0) in a top field and LongTerm(1) in a bottom
// field therefore both mean the bottom field with level 20.
constexpr H264DecListOp LongTerm(u32 number) {
    return {2, number};
}

// Drops a short-term reference, counted back from the current picture. In "LongTermFrames"
// Forget(3) at frame number 5 removes number 2, level 30.
constexpr H264DecMarkingOp Forget(u32 picturesBack) {
    return {1, picturesBack - 1, 0, 0, 0};
}
// Takes the same numbers as LongTerm. Once index 0 is released in "LongTermFrames", three
// short-term frames fit again, and index 2 of the list is level 30.
constexpr H264DecMarkingOp ForgetLongTerm(u32 number) {
    return {2, 0, number, 0, 0};
}
// Turns a short-term reference into a long-term one. KeepAs(0, 2) at frame number 2 picks number
// 0, level 10, which from then on stands behind the short-term references in a P list and no
// longer leaves through the sliding window.
constexpr H264DecMarkingOp KeepAs(u32 index, u32 picturesBack) {
    return {3, picturesBack - 1, 0, index, 0};
}
// Indices from count upwards are released, so LimitIndices(1) keeps index 0 alone and drops level
// 60, which was kept as index 1.
constexpr H264DecMarkingOp LimitIndices(u32 count) {
    return {4, 0, 0, 0, count};
}
// Drops all references and lets the current picture count as frame 0 with order count 0. That is
// why "RestartedCounts" goes on with frame number 1, and why its later counts 2, 4 and 6 are shown
// behind the picture that was written with 10.
constexpr H264DecMarkingOp Restart() {
    return {5, 0, 0, 0, 0};
}
// Makes the current picture itself long-term, so it takes no part in the sliding window.
constexpr H264DecMarkingOp KeepThisAs(u32 index) {
    return {6, 0, 0, index, 0};
}

struct Case {
    // Also becomes part of the test's name, so it must be unique and consist of letters, digits or
    // underscores.
    const char* name;
    StreamParams params;
    std::vector<WrittenPicture> pictures;
    // In output order, separated by single spaces, just as Levels joins them.
    const char* levels;  // of the delivered pictures; top and bottom field where they differ
};

// Every case starts with an IDR picture of level 10, on which the damage test relies. In
// "PicOrderCntType1" the counts follow from the frame numbers: references get 0, 4 and 10, the B
// pictures 4 - 3 = 1 and 10 - 3 = 7, the last picture 14 - 5 = 9, and so it is shown before level
// 30. In "FramesLeftOut" numbers 2 and 3 are missing but take up places in the list, so index 3 is
// frame 1, level 20.
const Case kCases[] = {
    {"SlidingWindow",
     {.references = 2},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 2},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 4},
      {.type = 'P', .level = 0, .frameNum = 3, .poc = 6, .reference = false},
      {.type = 'P', .level = 1, .frameNum = 3, .poc = 8, .reference = false},
      {.type = 'P', .level = 0, .frameNum = 3, .poc = 10, .reference = false, .listOps = {Back(2)}}},
     "10 20 30 30 20 20"},
    {"LongTermFrames",
     {.references = 3},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 2},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 4, .markingOps = {KeepAs(0, 2)}},
      {.type = 'P', .level = 2, .frameNum = 3, .poc = 6, .reference = false, .activeRefs = 3},
      {.type = 'I', .level = 40, .frameNum = 3, .poc = 8},  // 20 leaves
      {.type = 'P', .level = 1, .frameNum = 4, .poc = 10, .reference = false, .activeRefs = 3},
      {.type = 'P', .level = 0, .frameNum = 4, .poc = 12, .reference = false, .listOps = {LongTerm(0)}},
      {.type = 'I', .level = 50, .frameNum = 4, .poc = 14, .markingOps = {ForgetLongTerm(0)}},
      {.type = 'P', .level = 2, .frameNum = 5, .poc = 16, .reference = false, .activeRefs = 3},
      {.type = 'I', .level = 60, .frameNum = 5, .poc = 18, .markingOps = {Forget(3), KeepThisAs(1)}},
      {.type = 'P', .level = 2, .frameNum = 6, .poc = 20, .reference = false, .activeRefs = 3},
      {.type = 'I', .level = 70, .frameNum = 6, .poc = 22, .markingOps = {LimitIndices(1)}},
      {.type = 'P', .level = 2, .frameNum = 7, .poc = 24, .reference = false, .activeRefs = 3}},
     "10 20 30 10 40 30 10 50 30 60 60 70 40"},
    {"IdrAsLongTerm",
     {.references = 2},
     {{.type = 'I', .level = 10, .idr = true, .longTerm = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 2},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 4},
      {.type = 'P', .level = 1, .frameNum = 3, .poc = 6}},
     "10 20 30 10"},
    {"RestartedCounts",
     {.references = 2},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 8},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 10, .markingOps = {Restart()}},
      {.type = 'P', .level = 0, .frameNum = 1, .poc = 4, .activeRefs = 1},
      {.type = 'I', .level = 50, .frameNum = 2, .poc = 2, .reference = false},
      {.type = 'P', .level = 1, .frameNum = 2, .poc = 6, .reference = false}},
     "10 20 30 50 30 30"},
    {"BFrames",
     {.references = 3},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 8},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 16},
      {.type = 'B', .level = 0, .frameNum = 3, .poc = 10, .reference = false, .activeRefs = 3},
      {.type = 'B', .level = 2, .frameNum = 3, .poc = 12, .reference = false, .activeRefs = 3},
      {.type = 'B', .level = 0, .frameNum = 3, .poc = 14, .reference = false, .listOps = {Back(3)}}},
     "10 20 30 10 10 30"},
    {"LongTermInBFrames",
     {.references = 2},
     {{.type = 'I', .level = 10, .idr = true, .longTerm = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 8},
      {.type = 'B', .level = 1, .frameNum = 2, .poc = 4, .reference = false}},
     "10 20 20"},
    {"Fields",
     {.references = 2, .framesOnly = false},
     {{.type = 'I', .level = 10, .idr = true, .structure = kTopField},
      {.type = 'P', .level = 0, .poc = 1, .structure = kBottomField, .activeRefs = 1},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 4, .structure = kTopField},
      {.type = 'I', .level = 30, .frameNum = 1, .poc = 5, .structure = kBottomField},
      // The same parity first, then the other one; the first field of a frame comes first for the second one.
      {.type = 'P', .level = 1, .frameNum = 2, .poc = 8, .structure = kTopField, .activeRefs = 4},
      {.type = 'P', .level = 1, .frameNum = 2, .poc = 9, .structure = kBottomField, .activeRefs = 4},
      {.type = 'P', .level = 0, .frameNum = 3, .poc = 12, .reference = false, .structure = kBottomField},
      {.type = 'P',
       .level = 0,
       .frameNum = 3,
       .poc = 13,
       .reference = false,
       .structure = kTopField,
       .listOps = {Back(4)}}},
     "10 20/30 30 20/30"},
    {"LongTermFields",
     {.references = 2, .framesOnly = false},
     {{.type = 'I', .level = 10, .idr = true, .structure = kTopField},
      {.type = 'I', .level = 20, .poc = 1, .structure = kBottomField},
      {.type = 'I', .level = 30, .frameNum = 1, .poc = 4, .structure = kTopField, .markingOps = {KeepAs(0, 2)}},
      {.type = 'I', .level = 40, .frameNum = 1, .poc = 5, .structure = kBottomField, .markingOps = {KeepAs(0, 2)}},
      {.type = 'I', .level = 50, .frameNum = 2, .poc = 8, .structure = kTopField},
      {.type = 'P', .level = 2, .frameNum = 2, .poc = 9, .structure = kBottomField, .activeRefs = 4},
      {.type = 'P',
       .level = 0,
       .frameNum = 3,
       .poc = 12,
       .reference = false,
       .structure = kTopField,
       .listOps = {LongTerm(0)}},
      {.type = 'P',
       .level = 0,
       .frameNum = 3,
       .poc = 13,
       .reference = false,
       .structure = kBottomField,
       .listOps = {LongTerm(1)}}},
     "10/20 30/40 50/10 20"},
    {"FramesAndFields",
     {.references = 2, .framesOnly = false},
     {{.type = 'I', .level = 10, .idr = true, .structure = kTopField},
      {.type = 'I', .level = 20, .poc = 1, .structure = kBottomField},
      {.type = 'P', .level = 0, .frameNum = 1, .poc = 4},
      {.type = 'P', .level = 1, .frameNum = 2, .poc = 8, .structure = kTopField},
      {.type = 'P', .level = 0, .frameNum = 2, .poc = 9, .structure = kBottomField}},
     "10/20 10/20 20"},
    {"PicOrderCntType1",
     {.pocType = 1, .nonRefOffset = -3, .refOffsets = {4, 6}},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1},
      {.type = 'B', .level = 0, .frameNum = 2, .reference = false},
      {.type = 'I', .level = 30, .frameNum = 2},
      {.type = 'B', .level = 0, .frameNum = 3, .reference = false},
      {.type = 'I', .level = 40, .frameNum = 3, .poc = -5}},
     "10 20 20 30 40 30"},
    {"PicOrderCntType2",
     {.pocType = 2},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .reference = false},
      {.type = 'P', .level = 0, .frameNum = 1},
      {.type = 'I', .level = 40, .frameNum = 2}},
     "10 20 10 40"},
    {"FramesLeftOut",
     {.references = 4, .gapsInFrameNum = true},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'I', .level = 20, .frameNum = 1, .poc = 2},
      {.type = 'I', .level = 30, .frameNum = 4, .poc = 4},
      {.type = 'P', .level = 3, .frameNum = 5, .poc = 6, .reference = false, .activeRefs = 4}},
     "10 20 30 20"},
    {"HalfHeight",
     {.references = 2},
     {{.type = 'I', .level = 10, .idr = true},
      {.type = 'P', .level = 0, .frameNum = 1, .poc = 2, .activeRefs = 1, .halfHeight = true},
      {.type = 'I', .level = 30, .frameNum = 2, .poc = 4, .halfHeight = true},
      {.type = 'P', .level = 0, .frameNum = 3, .poc = 6, .activeRefs = 1, .halfHeight = true},
      {.type = 'P', .level = 0, .frameNum = 4, .poc = 8, .activeRefs = 1, .halfHeight = true, .skipped = true},
      {.type = 'P', .level = 0, .frameNum = 5, .poc = 10, .activeRefs = 1}},
     "10 10 30 30 30 30"},
};

// The params are passed separately, as a test may enlarge the pictures of a case. The parameter
// sets are written once, in front of the first picture.
Bytes Stream(const Case& one, const StreamParams& params) {
    Bytes stream = WriteParamSets(params);
    for (const WrittenPicture& picture : one.pictures) {
        const Bytes unit = WritePicture(params, picture);
        stream.insert(stream.end(), unit.begin(), unit.end());
    }
    return stream;
}

// The level of a picture, or of both fields where they differ; "?" when the fields are not flat
std::string Levels(const DecodedPicture& picture) {
    const auto width = static_cast<size_t>(picture.width);
    const u8 levels[2] = {picture.samples[0], picture.samples[width]};
    // Checks luma alone; i / width is the line, and its parity selects the field.
    for (size_t i = 0; i < width * static_cast<size_t>(picture.height); ++i)
        if (picture.samples[i] != levels[i / width % 2]) return "?";
    return std::to_string(levels[0]) + (levels[0] == levels[1] ? "" : "/" + std::to_string(levels[1]));
}

std::string Levels(const std::vector<DecodedPicture>& pictures) {
    std::string levels;
    for (const DecodedPicture& picture : pictures)
        levels += (levels.empty() ? "" : " ") + Levels(picture);
    return levels;
}

class H264References : public testing::TestWithParam<Case> {};

TEST_P(H264References, PicturesShowTheirReference) {
    const Case& one = GetParam();
    // The same string is expected with and without threads, although the sizes differ, because
    // flat pictures look alike at any size.
    for (const s32 threads : {0, 3}) {
        StreamParams params = one.params;
        if (threads > 0) {  // large enough for several pictures at a time
            params.widthInMbs = 100;
            params.heightInMbs = 36;
        }
        const VidDecThreadItem item = {VID_ITEM_DEC_THREADS, 1, threads};
        H264Decoder decoder(params.widthInMbs * 16, params.heightInMbs * 16, &item);
        // Codes up to VID_NO_PICTURE are no failures: a call may take its input and have no
        // picture to give yet.
        for (const Bytes& unit : SplitAccessUnits(Stream(one, params)))
            EXPECT_LE(decoder.Decode(unit), VID_NO_PICTURE);
        decoder.Flush();
        EXPECT_EQ(one.levels, Levels(decoder.pictures)) << threads;
    }
}

TEST_P(H264References, DamageLeavesTheNextIdrPictureRight) {
    const std::vector<Bytes> units = SplitAccessUnits(Stream(GetParam(), GetParam().params));
    // One decoder lives through all 500 rounds, so whatever state the damage leaves behind is
    // carried into the next intact pictures.
    H264Decoder decoder(32, 64);
    test::Damage damage(1);
    for (s32 i = 0; i < 500; ++i) {
        // The damage is done in place, so each round starts from a fresh copy and units stays
        // intact for the check.
        std::vector<Bytes> damaged = units;
        damage.Apply(damaged);
        // Errors are expected here, so the results are ignored.
        for (const Bytes& unit : damaged)
            decoder.Decode(unit);
        decoder.Flush();
        // Flushing first and then clearing leaves no picture of the damaged round that could be
        // taken for the IDR picture below.
        decoder.pictures.clear();
        // Brings intact parameter sets along with the IDR picture, replacing those that the damage
        // may have changed.
        decoder.Decode(units[0]);
        decoder.Decode(units[1]);  // may be the second field
        decoder.Flush();
        ASSERT_FALSE(decoder.pictures.empty()) << "copy " << i;
        // Only the first sample is compared. It belongs to the top field, which has level 10 in
        // each case, even where the bottom field differs.
        ASSERT_EQ(10, decoder.pictures[0].samples[0]) << "copy " << i;
    }
}

INSTANTIATE_TEST_SUITE_P(All, H264References, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace orv
