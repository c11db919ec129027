// Which pictures and errors come out, with any number of workers.
#include <gtest/gtest.h>

#include <algorithm>

#include "h264dec/include/dpb.h"
#include "h264dec/include/errors.h"
#include "runtime/include/dec_workers.h"
#include "stream_writer.h"

namespace orv {
namespace {

// Decode turns 0 into the rule kNever; 2 and 7 run under kAlways.
constexpr s32 kWorkerCounts[] = {0, 2, 7};

// Pictures by their first samples; answers are pictures and errors
struct Told {
    std::vector<s32> levels;
    std::vector<u32> errors, answers;
};

// An empty unit stands for a seek. Of the inputs named nobody wants the picture.
Told Decode(const std::vector<Bytes>& units, s32 workers, const std::vector<size_t>& unwanted = {}) {
    // The rule belongs to no single decoder, so it is set before the decoder is built and put back
    // to kBySize once the inner block has destroyed it.
    DecSetWorkerRule(workers ? DecWorkerRule::kAlways : DecWorkerRule::kNever);
    const VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, workers};
    Told told;
    {
        H264Decoder decoder(352, 288, &threads);
        for (size_t i = 0; i < units.size(); ++i) {
            // The flag goes to the input right behind the empty one: in {a, b, {}, c} entry 3
            // carries it. The empty entry itself is never handed to the decoder.
            u32 flags = i > 0 && units[i - 1].empty() ? VID_DECFLAG_FORGET_PARAM_SETS : 0;
            // Positions count from 0 and include empty entries, so {2, 3} means the third and
            // fourth entries.
            if (std::ranges::count(unwanted, i)) flags |= VID_DECFLAG_NO_OUTPUT;
            if (!units[i].empty()) decoder.Decode(units[i], flags);
        }
        // More calls than can be owed an answer. They bring out all errors, which a flush puts behind the pictures.
        for (s32 i = 0; i < 4 * h264dec::kMaxOwedAnswers; ++i)
            decoder.Decode({0, 0, 0, 1, 9, 0x30});  // a delimiter
        // Pictures may still be held back for their output order, so the results are read only
        // behind this flush.
        decoder.Flush();
        for (const DecodedPicture& picture : decoder.pictures)
            told.levels.push_back(picture.samples[0]);
        told.errors = decoder.errors;
        told.answers = decoder.answers;
    }
    DecSetWorkerRule(DecWorkerRule::kBySize);
    return told;
}

// Every picture with its parameter sets
Bytes Unit(const WrittenPicture& picture, const StreamParams& params = {}) {
    // Both writers must get the same params, because a slice header can only be read with the
    // parameter sets it was written for.
    return WriteParamSets(params) + WritePicture(params, picture);
}

Bytes Idr(s32 level, s32 poc = 0, const StreamParams& params = {}) {
    return Unit({.type = 'I', .level = level, .poc = poc, .idr = true}, params);
}

// Needs no reference itself but, unlike Idr, leaves the older references in place. Decoding can
// also start at such a picture.
Bytes Intra(s32 level, u32 frameNum, s32 poc) {
    return Unit({.type = 'I', .level = level, .frameNum = frameNum, .poc = poc});
}

// Shows the latest reference.
Bytes Repeat(u32 frameNum, s32 poc) {
    // In a P picture the level is an index into the reference list, not a grey. Index 0 is the
    // newest short-term reference, so the output repeats the level of that picture.
    return Unit({.type = 'P', .level = 0, .frameNum = frameNum, .poc = poc, .activeRefs = 1});
}

// Predicts from a reference that is not there.
Bytes Broken(u32 frameNum, s32 poc) {
    // Index 3 needs four references in the list; behind Idr(1) alone there is just one.
    return Unit({.type = 'P', .level = 3, .frameNum = frameNum, .poc = poc, .activeRefs = 4});
}

// Ends inside its slice header.
Bytes CutShort(const Bytes& unit, s32 headerBytes = 1) {
    constexpr s32 kUnitStart = 4 + 1;  // start code and unit header
    // The cut is measured with the default parameter sets, so the unit must have been written with
    // them. It must also be at least as long as the cut, or the end iterator would run past its
    // data.
    return Bytes(unit.begin(), unit.begin() + std::ssize(WriteParamSets({})) + kUnitStart + headerBytes);
}

// Frame number 0 makes an IDR picture, so a caller that counts modulo 16 begins anew at every
// sixteenth frame. Both fields of a frame need the same frameNum to be paired.
Bytes Field(h264dec::H264DecPicStruct structure, s32 level, u32 frameNum, s32 poc, bool reference = true) {
    const WrittenPicture picture = {.type = 'I',
                                    .level = level,
                                    .frameNum = frameNum,
                                    .poc = poc,
                                    .idr = frameNum == 0,
                                    .reference = reference,
                                    .structure = structure};
    return Unit(picture, {.framesOnly = false});
}

Bytes UnknownParameterSet(Bytes unit) {
    // The offset skips the start code and the unit header. In that byte macroblock 0 takes one bit
    // and type P five, so the flipped bit is the first of the parameter set number: the one-bit
    // code for 0 becomes a longer code for another number. This holds only for P units with
    // default parameter sets.
    unit[WriteParamSets({}).size() + 5] ^= 2;  // behind the first macroblock and the type P
    return unit;
}

// A failed reference picture makes those that refer to it fail too, until a key picture comes. In
// the first row Broken fails, Repeat(2, 4) is refused because its reference is missing, and Idr(4)
// ends the refusal: levels {1, 4} and two errors.
TEST(H264Order, PicturesAndErrors) {
    using enum h264dec::H264DecPicStruct;
    const StreamParams wide = {.widthInMbs = 8};
    // The filler contains no start code. Alone it is an input without any unit; behind a picture
    // it just makes the input a mebibyte longer.
    const Bytes filler(0x100000, 0xFF), delimiter = {0, 0, 0, 1, 9, 0x30}, recovery = {0, 0, 0, 1, 6, 6, 1, 0x68, 0x80};
    // In the second row Intra(2, 3, 20) is the new start. Repeat(4, 16) and Repeat(5, 18) have
    // smaller order counts, so they are shown before it and are dropped without an error.
    // Repeat(6, 22) lies behind it and shows level 2 again.
    const struct {
        const char* name;
        // One entry is one input and may hold two pictures joined with +. An empty entry is a
        // seek.
        std::vector<Bytes> units;
        // In output order, which may differ from the order of the units: Idr(5, 8) comes first but
        // is shown behind the pictures with counts 2 and 4, hence 3, 4, 5.
        std::vector<s32> levels;
        // A number, not codes. Pictures that are left out when a stream is joined do not count.
        size_t errors;
    } cases[] = {
        {"behind a failed picture", {Idr(1), Broken(1, 2), Repeat(2, 4), Idr(4)}, {1, 4}, 2},
        {"a key picture ends the refusal, those shown before it lack their references",
         {Idr(1), Broken(1, 2), Repeat(2, 4), Intra(2, 3, 20), Repeat(4, 16), Repeat(5, 18), Repeat(6, 22)},
         {1, 2, 2},
         2},
        {"a damaged IDR picture with the next picture in its input",
         {Idr(1), CutShort(Idr(3), 2) + Intra(5, 1, 2), Repeat(2, 4), Idr(4)},
         {1, 4},
         2},
        {"an IDR picture behind a refused one in its input",
         {Idr(1), Broken(1, 2), Repeat(2, 4) + Idr(3), Repeat(1, 2)},
         {1, 3, 3},
         1},
        {"an input that is too long", {Idr(1), Idr(2) + filler, Repeat(1, 2), Idr(3)}, {1, 3}, 2},
        {"an unknown parameter set", {Idr(1), UnknownParameterSet(Repeat(1, 2)), Repeat(2, 4), Idr(3)}, {1, 3}, 2},
        {"no unit at all", {Idr(1), filler, Repeat(1, 2)}, {1, 1}, 1},
        {"failed last picture", {Idr(1), Intra(2, 1, 2), Broken(2, 4)}, {1, 2}, 1},
        {"shown before their IDR picture",
         {Idr(5, 8), Intra(3, 1, 2), Intra(4, 2, 4), Idr(9, 8), Repeat(1, 4)},
         {3, 4, 5, 9, 9},
         0},
        {"joined", {Broken(3, 0), Intra(1, 4, 8), Broken(5, 4), Intra(2, 6, 12)}, {1, 2}, 0},
        {"joined at a damaged header", {CutShort(Broken(3, 0)), Intra(1, 4, 8), Intra(2, 5, 12)}, {1, 2}, 1},
        {"joined at a damaged key picture",
         {CutShort(Intra(1, 1, 2), 200), Repeat(2, 4), Intra(2, 3, 6), Repeat(4, 8)},
         {2, 2},
         1},
        {"joined at a gradual refresh",
         {Repeat(1, 2), Repeat(2, 4), recovery, Repeat(3, 6), Repeat(4, 8), Repeat(5, 10), Repeat(6, 12)},
         {128, 128},
         0},
        {"a jump back", {Intra(1, 4, 40), Intra(2, 5, 42), Intra(3, 6, 44), Repeat(7, 30)}, {1, 2, 3, 3}, 0},
        {"a lost IDR picture",
         {Idr(1), Intra(2, 1, 20), Intra(3, 2, 22), Intra(4, 3, 24), Repeat(1, 20)},
         {1, 2, 3, 4, 2},
         0},
        {"behind a loss, a picture that is shown before its key picture fails",
         {Idr(1), Intra(3, 4, 20), Broken(5, 16), Repeat(6, 18), Repeat(7, 22)},
         {1, 3, 3},
         1},
        {"key pictures alone", {Intra(1, 4, 40), Intra(2, 8, 30), Intra(3, 12, 20), Intra(4, 0, 10)}, {1, 2, 3, 4}, 0},
        {"changes of size",
         {Idr(1, 0, wide), Idr(2, 0, wide), Idr(3, 0, wide), Idr(4, 0, wide), Idr(5), Idr(6, 0, wide), Idr(7)},
         {1, 2, 3, 4, 5, 6, 7},
         0},
        {"seek", {Idr(1), Intra(2, 1, 2), {}, Intra(3, 4, 8), Broken(5, 4), Intra(4, 6, 12)}, {3, 4}, 0},
        {"seek behind an error",
         {Idr(1), Broken(1, 2), Repeat(2, 4), {}, Repeat(3, 6), Intra(3, 4, 8), Repeat(5, 10)},
         {1, 3, 3},
         1},
        {"a lost field that nobody refers to",
         {Field(kTopField, 1, 0, 0), Field(kBottomField, 1, 0, 1), Field(kBottomField, 2, 1, 3, false),
          Field(kTopField, 3, 1, 4), Field(kBottomField, 3, 1, 5), Field(kTopField, 4, 2, 6),
          Field(kBottomField, 4, 2, 7)},
         {1, 3, 4},
         1},
        {"a delimiter between two fields",
         {Field(kTopField, 1, 0, 0), delimiter, Field(kBottomField, 1, 0, 1)},
         {1},
         0},
    };
    for (const auto& [name, units, levels, errors] : cases) {
        // The run without workers gives the sequence of pictures and errors that each worker count
        // must reproduce, codes included. Since 0 is among the counts, that run is also compared
        // with a second one of its own kind.
        const std::vector<u32> answers = Decode(units, 0).answers;
        for (const s32 workers : kWorkerCounts) {
            const Told told = Decode(units, workers);
            EXPECT_EQ(levels, told.levels) << name << ", workers " << workers;
            EXPECT_EQ(errors, told.errors.size()) << name << ", workers " << workers;
            EXPECT_EQ(answers, told.answers) << name << ", workers " << workers;
        }
    }
}

// Behind a flush a stream may go on, or begin elsewhere with any key picture.
TEST(H264Order, FlushesInTheMiddle) {
    // The level of a B picture is an index into list 1, which starts with the nearest reference
    // shown later.
    const auto between = [](u32 frameNum, s32 poc) {
        return Unit({.type = 'B', .level = 0, .frameNum = frameNum, .poc = poc, .reference = false});
    };
    // Refreshes the upper half, as streams without key pictures do bit by bit.
    const auto refresh = [](s32 level, u32 frameNum, s32 poc) {
        return Unit({.type = 'I', .level = level, .frameNum = frameNum, .poc = poc, .lowerInter = true});
    };
    // An empty input means a flush in this test, not a seek as in Decode.
    const Bytes flush;
    const struct {
        const char* name;
        std::vector<Bytes> units;
        // In the first row between(11, 24) takes the nearest later reference. That is count 28
        // with level 4; had the picture with count 26 stayed a reference, level 2 would appear
        // instead.
        std::vector<s32> levels;
    } cases[] = {
        {"a jump: what was before is no reference any more",
         {Idr(1), Intra(2, 1, 26), flush, Intra(3, 9, 20), Intra(4, 10, 28), between(11, 24)},
         {1, 2, 3, 4, 4}},
        {"joined, and flushed behind every picture: those shown before the first lack their references",
         {Intra(1, 4, 8), flush, between(5, 4), flush, between(5, 6), flush, Repeat(5, 12)},
         {1, 1}},
        {"no jump, but a lost picture: what follows begins with an I slice and goes on with a P slice",
         {Idr(1), flush, refresh(2, 2, 4), flush, Repeat(3, 6)},
         {1, 2, 2}},
    };
    for (const auto& [name, units, levels] : cases) {
        H264Decoder decoder(352, 288);
        for (const Bytes& unit : units)
            unit.empty() ? decoder.Flush() : static_cast<void>(decoder.Decode(unit));
        decoder.Flush();
        std::vector<s32> shown;
        for (const DecodedPicture& picture : decoder.pictures)
            shown.push_back(picture.samples[0]);
        EXPECT_EQ(levels, shown) << name;
        // Pictures dropped for want of references must stay silent here.
        EXPECT_TRUE(decoder.errors.empty()) << name;
    }
}

TEST(H264Order, ListModificationsThatLeadNowhere) {
    const StreamParams fields = {.framesOnly = false};
    const Bytes noReference = Unit({.type = 'I', .level = 1, .reference = false}, fields);
    // Nothing before this field is kept as a reference, so the picture number that the operation
    // asks for cannot be found.
    const Bytes field =
        Unit({.type = 'P', .level = 0, .poc = 2, .structure = h264dec::kTopField, .listOps = {{0, 5}}}, fields);
    EXPECT_EQ(std::vector{h264dec::kErrors["ERR_VID_H264DEC_CANNOT_FOUND_REFFRAME"]},
              Decode({noReference, field}, 0).errors);

    // List 1 passes over what it does not know: here an operation and its value.
    const Bytes unknown =
        Unit({.type = 'B', .level = 0, .frameNum = 2, .poc = 2, .reference = false, .listOps = {{7, 7}, {0, 1}}});
    // Without operations list 1 would start with the picture of count 4, and the middle level
    // would be 2. The 1 proves that the operation behind the unknown one still works: 2 - (1 + 1)
    // = 0 is the frame number of Idr(1).
    EXPECT_EQ((std::vector{1, 1, 2}), Decode({Idr(1), Intra(2, 1, 4), unknown}, 0).levels);
}

TEST(H264Order, NoOutputMeansThePictureOfTheInput) {
    // Every picture is intra coded, so leaving two of them out of the output cannot change the
    // others.
    const std::vector<Bytes> units = {Idr(1), Intra(2, 1, 2), Intra(3, 2, 4), Intra(4, 3, 6), Intra(5, 4, 8)};
    for (const s32 workers : kWorkerCounts)
        EXPECT_EQ((std::vector{1, 2, 5}), Decode(units, workers, {2, 3}).levels) << workers << " workers";
}

// Each input brings a frame more than its call can answer.
TEST(H264Order, ABacklogLosesTheSamePicturesWithAnyWorkers) {
    using enum h264dec::H264DecPicStruct;
    // 80 frames of two fields each go into 40 inputs: frames 0 and 1 into the first, 78 and 79
    // into the last. Levels run from 1 to 80, so each frame can be told apart.
    std::vector<Bytes> units(40);
    for (s32 i = 0; i < 2 * std::ssize(units); ++i)
        for (const auto structure : {kTopField, kBottomField})
            units[i / 2] = units[i / 2] + Field(structure, 1 + i, i % 16, (2 * i + (structure == kBottomField)) % 64);
    const Told told = Decode(units, 0);
    EXPECT_EQ(80, told.levels.back());
    // More pictures than inputs, so some inputs do yield both frames; the allocation error below
    // shows that others are lost. The last frame has to survive.
    EXPECT_GT(told.levels.size(), units.size());
    EXPECT_NE(0, std::ranges::count(told.errors, h264dec::kErrors["ERR_VID_H264DEC_ALLOC_RECPIC"]));
    // Timing can differ between runs, so the larger count is tried three times against the same
    // answers.
    for (const s32 workers : {2, 7, 7, 7})
        EXPECT_EQ(told.answers, Decode(units, workers).answers) << workers << " workers";

    H264Decoder decoder(352, 288);
    // The single byte is an input without a unit. Its error must wait behind all eight pictures of
    // the four good inputs, even those of units[3], which is decoded later.
    for (const Bytes& unit : {units[0], units[1], units[2], Bytes{1}, units[3]})
        decoder.Decode(unit);
    decoder.Flush();
    EXPECT_EQ(8u, decoder.pictures.size());
    EXPECT_EQ(decoder.errors, std::vector{decoder.answers.back()}) << "behind all pictures";
}

// Where fields may come, an input is searched for further pictures.
TEST(H264Order, AnEndlessInputIsCutOff) {
    const StreamParams params = {.framesOnly = false};
    Bytes endless = Idr(1, 0, params);
    for (s32 i = 1; i < 1000; ++i) {
        // Together with the IDR picture in front, exactly kDecMostPicturesOfInput pictures have
        // level 1. A level 2 in the output would mean that the search went beyond the limit.
        const s32 level = i < kDecMostPicturesOfInput ? 1 : 2;
        endless = endless + WritePicture(params, {.type = 'I', .level = level, .frameNum = i % 16u, .poc = 2 * i % 64});
    }
    // Continues the counts as if the whole input had been decoded: frame number 8 behind 7, order
    // count 16 behind 14. If its reference were the last written picture, it would show level 2.
    const Bytes follower = Unit({.type = 'P', .level = 0, .frameNum = 1000 % 16, .poc = 2000 % 64}, params);
    for (const s32 workers : kWorkerCounts) {
        const Told told = Decode({endless, follower, Idr(3, 0, params)}, workers);
        EXPECT_EQ(0, std::ranges::count(told.levels, 2)) << workers << " workers";
        // The IDR picture needs nothing from the input that was cut off, so it must come out, and
        // just once.
        EXPECT_EQ(1, std::ranges::count(told.levels, 3)) << workers << " workers";
        EXPECT_FALSE(told.errors.empty());
    }
}

TEST(H264Order, AWarningIsPrintedOnce) {
    std::vector<Bytes> units = {Idr(1)};
    const h264dec::H264DecMarkingOp missing = {3, 9, 0, 0, 0};  // the tenth frame back becomes long-term
    // At most three frames precede any of these pictures, so the operation misses its target three
    // times, while the text below may appear once. The pictures themselves still come out.
    for (u32 i = 1; i < 4; ++i)
        units.push_back(Unit({.type = 'I', .level = 2, .frameNum = i, .poc = 2 * s32(i), .markingOps = {missing}}));
    testing::internal::CaptureStdout();
    EXPECT_EQ(4u, Decode(units, 0).levels.size());
    EXPECT_EQ("Warning: reference frame for long term marking not found\n", testing::internal::GetCapturedStdout());
}

}  // namespace
}  // namespace orv
