// What a host is told around errors, changes of size and the flush.
#include "h265dec/include/decoder.h"
#include "h265dec/stream_writer.h"
#include "runtime/include/codec_module.h"
#include "support/decoder_host.h"

namespace orv::test {
namespace {

using Errors = std::vector<std::string>;

// Runs each test once for every worker count in the suite below. The expected errors and pictures
// don't depend on that count, so work shared among threads must be reported exactly as without
// them.
class H265Host : public testing::TestWithParam<s32> {
 protected:
    // The flush comes first, so that errors and pictures still on their way are counted too. The
    // prefix is then cut from the host's own strings, in place: call this once, at the end of a
    // test, or a second call cuts into the names themselves.
    Errors Finish() {
        host.Flush();
        for (std::string& name : host.errors)
            name.erase(0, std::strlen("ERR_VID_H265DEC_"));
        return host.errors;
    }

    // The limits of 96 by 72 carry the size cases in RefusesByName, whose widths of 112 and 144
    // and height of 80 lie just past them.
    DecoderHost host{*FindFormat(".265"), 96, 72, GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Workers, H265Host, testing::Values(0, 2, 7));

TEST_P(H265Host, ParameterSetsAloneAreKept) {
    H265StreamWriter writer({});
    EXPECT_EQ(VID_NO_PICTURE, host.Decode(writer.ParameterSets()));
    host.Decode(writer.Segments(0));
    EXPECT_EQ(Errors(), Finish());
    EXPECT_EQ(1u, host.pictures.size());
}

// At the second writer's first picture some of the first writer's still wait, as that one allows a
// reorder of 2. They must come out with their old width of 80 before any 48 appears. The third
// stream returns to the first size but splits the picture into tiles. Picture(0) brings the
// parameter sets, so each change falls on an IDR picture.
TEST_P(H265Host, WaitingPicturesOutlastAChangeOfSizeOrTiles) {
    H265StreamWriter first({.reorder = 2}), second({.width = 48, .height = 32}), third({.firstTileWidth = 1});
    for (H265StreamWriter* writer : {&first, &second, &third})
        for (const s32 poc : {0, 1, 2})
            host.Decode(writer->Picture(poc));
    EXPECT_EQ(Errors(), Finish());
    std::vector<s32> widths;
    for (const HostPicture& picture : host.pictures)
        widths.push_back(picture.width);
    EXPECT_EQ((std::vector{80, 80, 80, 48, 48, 48, 80, 80, 80}), widths);
}

TEST_P(H265Host, ADamagedSliceCostsAllUpToTheNextIdrPicture) {
    H265StreamWriter writer({});
    const Bytes idr = writer.Picture(0);
    Bytes cut = writer.Picture(1);
    cut.resize(cut.size() / 2);
    const Bytes next = writer.Picture(2);
    host.Decode({idr, cut, next, idr, next});
    // One error is for the cut slice, the other for the picture behind it, which is refused
    // although its own bytes are whole.
    EXPECT_EQ(Errors(2, "ERROR_FRAME"), Finish());
    ASSERT_EQ(3u, host.pictures.size());  // the last with a substitute for the picture that it misses
    EXPECT_EQ(host.pictures[0], host.pictures[1]);
}

TEST_P(H265Host, ACraPictureStartsAJoinedStreamAndEndsTheRefusal) {
    H265StreamWriter writer({.craPoc = 30});
    // Order count 33 is coded as 33 % 32 = 1, and the decoder has to work out from the preceding
    // 30 that the count has wrapped.
    const Bytes cra = writer.Picture(30), next = writer.Picture(33);  // past the 5 bits that are coded
    Bytes cut = next;
    cut.resize(cut.size() / 2);
    // The first inter picture comes before any key picture and is dropped. The cut one and its
    // follower are errors, and the second CRA picture clears the way again, leaving the pair of
    // CRA and inter picture twice.
    host.Decode({writer.ParameterSets(), next, cra, next, cut, next, cra, next});
    EXPECT_EQ((Errors{"DROP_FRAME", "ERROR_FRAME", "ERROR_FRAME"}), Finish());
    ASSERT_EQ(4u, host.pictures.size());
    EXPECT_TRUE(std::equal(&host.pictures[0], &host.pictures[2], &host.pictures[2]));
}

TEST_P(H265Host, FlagsDropTheSamePicturesWithAnyNumberOfWorkers) {
    H265StreamWriter writer({});
    const Bytes idr = writer.Picture(0), second = writer.Picture(1), third = writer.Picture(2);
    host.Decode(idr);
    host.Decode(second, VID_DECFLAG_NO_OUTPUT);
    host.Decode(third);
    host.Decode(idr, VID_DECFLAG_FORGET_PARAM_SETS);
    EXPECT_EQ(Errors(), Finish());
    ASSERT_EQ(3u, host.pictures.size());
    // The writer makes even order counts P and odd ones B pictures, so type P shows that picture 2
    // came out here and not the suppressed picture 1.
    EXPECT_EQ(VID_PICTURE_P, host.pictures[1].type);
    EXPECT_EQ(host.pictures[0], host.pictures[2]);
}

// Pictures are 80 by 64, which is 20 CTUs of 16, so 10 CTUs a segment give an upper and a lower
// half. Picture 1 lacks the lower and picture 2 the upper one. Picture 3 still comes out although
// it was written to refer to both: unlike a damaged slice, a missing one starts no refusal.
TEST_P(H265Host, AMissingSliceCostsOnlyItsPicture) {
    H265StreamWriter writer({.segmentCtus = 10});
    host.Decode(writer.Picture(0));
    host.Decode(writer.Segments(1).front());
    host.Decode(writer.Segments(2).back());
    host.Decode(writer.Picture(3));
    EXPECT_EQ(Errors(2, "DROP_SLICE"), Finish());
    EXPECT_EQ(2u, host.pictures.size());
}

// The upper half of picture 1 and the lower half of picture 2 would fill a picture together, but
// their headers carry different order counts. They must count as one loss, not as a picture.
TEST_P(H265Host, SlicesOfTwoPicturesDoNotMakeOne) {
    H265StreamWriter writer({.segmentCtus = 10});
    host.Decode(writer.Picture(0));
    Bytes halves = writer.Segments(1).front();
    const Bytes lower = writer.Segments(2).back();
    halves.insert(halves.end(), lower.begin(), lower.end());
    host.Decode({halves, writer.Picture(3)});
    EXPECT_EQ(Errors{"DROP_SLICE"}, Finish());
}

TEST_P(H265Host, ASecondPictureInAnInputIsPassedOverOnlyBehindAWholeOne) {
    H265StreamWriter writer({.segmentCtus = 10});
    Bytes second = writer.Segments(0).front();
    // Four bytes of start code and two of NAL header come before byte 6. Its top bit marks the
    // first segment of a picture, and the next bit is the one set here.
    second[6] |= 0x40;  // no_output_of_prior_pics_flag, whose refusal comes later in the header
    // The elements of a braced list are evaluated from left to right, which matters because the
    // writer carries its references from call to call.
    for (Bytes input : {writer.Picture(0), writer.Segments(1).front()}) {
        input.insert(input.end(), second.begin(), second.end());
        host.Decode(input);
    }
    EXPECT_EQ(Errors{"SLICE_SEGMENT_ADDRESS"}, Finish());
    EXPECT_EQ(1u, host.pictures.size());
}

// The second segment of a key picture is a dependent one and can't be decoded without the first.
// Its NAL type must end the old sequence all the same: the inter picture has to look alike with
// and without the other writer's IDR picture ahead of it. Had that picture stayed a reference, the
// two results would differ. The loop tries this with an IDR and a CRA picture.
TEST_P(H265Host, AKeyPictureWithOnlyADependentSegmentStillEndsTheOldSequence) {
    const H265Tools tools = {.segmentCtus = 10, .dependentSegments = true, .craPoc = 8};
    H265StreamWriter before(tools, 2), writer(tools);
    for (const s32 key : {0, 8}) {
        const Bytes remains = writer.Segments(key).back(), inter = writer.Picture(key + 1);
        host.Decode({writer.ParameterSets(), remains, inter, before.Picture(0), remains, inter});
    }
    EXPECT_EQ(Errors(4, "DROP_SLICE"), Finish());
    ASSERT_EQ(6u, host.pictures.size());
    EXPECT_TRUE(host.pictures[0] == host.pictures[2]);
    EXPECT_TRUE(host.pictures[3] == host.pictures[5]);
}

TEST_P(H265Host, RefusesByName) {
    const auto idrWith = [](const H265Tools& tools) { return H265StreamWriter(tools).Picture(0); };
    // A width of 32 is two CTUs, so a first tile two CTUs wide leaves no column for the second.
    H265StreamWriter writer({}), tooManyTiles({.width = 32, .firstTileWidth = 2});
    const Bytes idrSlice = writer.Segments(0)[0], inter = writer.Picture(1);
    Bytes leading = inter;
    // The NAL type sits above the lowest bit of the first header byte, behind the four bytes of
    // start code.
    leading[4] = 9 << 1;
    // The order counts: the bare IDR slice must come before any parameter sets, and the inter
    // picture after sets that it doesn't match. Cropping is in steps of two samples, so cropRight
    // 40 takes away the whole width of 80, and 32 leaves 144 - 64 = 80, which is refused
    // nonetheless for its coded width.
    const std::pair<Bytes, const char*> cases[] = {
        {{0, 1, 2, 3}, "UNPACK_NALU_HEADER"},
        {idrSlice, "SLICE_PPS_INVALID"},
        {idrWith({.width = 112}), "SPS_WIDTH_EXCEED_DEC_MAXWIDTH"},
        {idrWith({.width = 144, .cropRight = 32}), "SPS_WIDTH_EXCEED_DEC_MAXWIDTH"},
        {idrWith({.height = 80}), "SPS_HEIGHT_EXCEED_DEC_MAXHEIGHT"},
        {idrWith({.cropRight = 40}), "INPUT_PARAM"},
        {inter, "SLICE_PPS_INVALID"},  // the old sets were replaced
        {tooManyTiles.Picture(0), "INPUT_PARAM"},
        {leading, "NALU_TYPE"},
    };
    Errors expected;
    for (const auto& [unit, name] : cases) {
        host.Decode(unit);
        expected.push_back(name);
    }
    // The sets are valid again, but no key picture has come yet, so the inter picture is dropped.
    host.Decode({writer.ParameterSets(), inter});
    expected.push_back("DROP_FRAME");
    // Coded 112 wide, it shows 112 - 16 = 96 columns, exactly the limit, and is the one picture
    // accepted here. Without cropping the same width was refused above.
    host.Decode(idrWith({.width = 112, .cropRight = 8}));
    EXPECT_EQ(expected, Finish());
    EXPECT_EQ(1u, host.pictures.size());
}

// The module alone, in exactly the memory that it asks for.
class H265Operations : public testing::Test {
 protected:
    void SetUp() override {
        param.tCodec = {VID_CODEC_H265, 0, 80, 64, nullptr};
        VideoManagerConfig config;
        ASSERT_EQ(0u, operations.GetMemSize(&param, &config.l32ArenaBytes));
        // The same number stands as kWithTwo in CountsTheMemoryOfWorkers, so a change in the
        // decoder's memory needs both adjusted.
        EXPECT_EQ(4556856, config.l32ArenaBytes);
        ASSERT_EQ(0, VideoManagerOpen(&manager, &config));
        ASSERT_EQ(0u, operations.Open(&handle, &param, manager));
    }
    // The decoder goes first, as it was opened on the manager's memory.
    void TearDown() override {
        operations.Close(handle);
        VideoManagerClose(manager);
    }

    // An empty unit is the flush.
    u32 Process(const Bytes& unit, u32 userValue = 0, u32 flags = 0) {
        VidDecInput input = {unit.data(), static_cast<s32>(unit.size()), 0, userValue, unit.empty(), 0, {}, flags};
        // Set anew on each call, because a test below leaves a null pointer in the shared output.
        output.pu8Picture = buffer.data();
        return operations.Process(handle, &input, &output);
    }

    const VidDecoderOps& operations = *H265_DEC.operations;
    VidDecParam param = {};
    VideoManager* manager = nullptr;
    void* handle = nullptr;
    Bytes buffer = Bytes(80 * 64 * 3 / 2);
    VidDecOutput output = {};
    H265StreamWriter writer{{.cropRight = 3, .reorder = 2}};
};

TEST_F(H265Operations, TheFlushGivesWaitingPicturesInOrderAndTellsTheLast) {
    EXPECT_EQ(0u, Process(writer.Picture(0), 10)) << "nothing comes before a key picture";
    EXPECT_EQ(VID_NO_PICTURE, Process(writer.Picture(2), 12));
    EXPECT_EQ(VID_NO_PICTURE, Process(writer.Picture(1), 11, VID_DECFLAG_NO_OUTPUT));
    EXPECT_EQ(VID_NO_PICTURE, Process(writer.Picture(3), 13));
    // Picture 1 was decoded with the flag for no output, so the flush passes from 10 straight to
    // 12 and 13. The last-picture mark must come with 13 itself, not with the empty call after it.
    for (const auto& [value, type] : {std::pair{12u, VID_PICTURE_P}, {13u, VID_PICTURE_B}}) {
        ASSERT_EQ(0u, Process({}));
        EXPECT_EQ(value, output.u32UserValue);
        EXPECT_EQ(type, output.l32PictureType);
        EXPECT_EQ(value == 13, output.u8LastPicture);
    }
    EXPECT_EQ(VID_NO_PICTURE, Process({}));
}

TEST_F(H265Operations, AFailureLetsWaitingPicturesGo) {
    for (const s32 poc : {0, 2, 3})
        Process(writer.Picture(poc), 10 + static_cast<u32>(poc));
    Bytes damaged = writer.Picture(1);
    damaged.resize(damaged.size() / 2);
    // The same damaged input is sent three times. The first two calls hand out a waiting picture
    // and return 0, and the third, with nothing left to give, returns the error.
    for (const u32 value : {12u, 13u}) {
        ASSERT_EQ(0u, Process(damaged));
        EXPECT_EQ(value, output.u32UserValue);
    }
    EXPECT_LT(u32{VID_NO_PICTURE}, Process(damaged));
}

TEST_F(H265Operations, WhatPredictsFromALossIsNotSoundUpToTheNextKeyPicture) {
    H265StreamWriter stream({.reorder = 1, .segmentCtus = 10});
    // Picture(1) is written and then erased, so that picture 2 still refers to it. The second time
    // the loss is a missing lower half.
    std::vector<Bytes> units = {stream.Picture(0),          stream.Picture(1), stream.Picture(2), stream.Picture(0),
                                stream.Segments(1).front(), stream.Picture(2), stream.Picture(0)};
    units.erase(units.begin() + 1);
    units.resize(units.size() + 2);  // flushes
    VidDecOutItem area = {VID_ITEM_DEC_OUT_VALID_AREA, 0, {}, 0};
    output.ptItems = &area;
    std::vector<s32> areas;
    for (const Bytes& unit : units) {
        // A value that the decoder doesn't write would show up as -1 in the list.
        area.l32ValidArea = -1;
        if (Process(unit) == 0) areas.push_back(area.l32ValidArea);
    }
    // The areas belong to pictures 0, 2, 0, 2 and 0: both inter pictures predict from a loss and
    // count as 0, and the half picture gives no output at all.
    EXPECT_EQ((std::vector{100, 0, 100, 0, 100}), areas);
}

TEST_F(H265Operations, ANewStreamDropsWaitingPicturesAndSmallerBuffersRefuseThem) {
    Process(writer.Picture(0), 1);
    Process(writer.Picture(1), 2);
    ASSERT_EQ(0u, Process(writer.Picture(0), 3, VID_DECFLAG_FORGET_PARAM_SETS));
    EXPECT_EQ(3u, output.u32UserValue);
    Process(writer.Picture(1), 4);
    param.tCodec.l32MaxWidth = 64;
    operations.SetParam(handle, &param);
    // The waiting picture is 80 - 2 * 3 = 74 wide and no longer fits the new limit of 64.
    EXPECT_EQ(0xA4800066u, Process({}));
}

TEST_F(H265Operations, PicturesStayInOrderAroundALostIdrPicture) {
    constexpr u32 kLost = 100;  // user values go on counting where order counts start anew
    std::vector<u32> values;
    for (const u32 value : {0u, 2u, 1u, 4u, 3u, 6u, 5u, kLost, 102u, 101u, 104u, 103u}) {
        // The lost picture is written too, because Picture(0) clears the writer's references.
        // Those after it then refer to an IDR picture that the decoder never saw, and their counts
        // 2 and 1 must still sort behind the earlier 6.
        const Bytes unit = writer.Picture(static_cast<s32>(value % kLost));
        if (value != kLost && Process(unit, value) == 0) values.push_back(output.u32UserValue);
    }
    while (Process({}) == 0)
        values.push_back(output.u32UserValue);
    EXPECT_EQ((std::vector<u32>{0, 1, 2, 3, 4, 5, 6, 101, 102, 103, 104}), values);
}

TEST_F(H265Operations, WithoutABufferDuePicturesWaitAndAFlushDropsThem) {
    const auto processWithoutBuffer = [&](const Bytes& unit) {
        VidDecInput input = {unit.data(), static_cast<s32>(unit.size()), 0, 0, unit.empty(), 0,
                             {},          VID_DECFLAG_NO_OUTPUT};
        output.pu8Picture = nullptr;
        return operations.Process(handle, &input, &output);
    };
    for (const s32 poc : {0, 2, 1})
        Process(writer.Picture(poc), 10 + static_cast<u32>(poc));
    // Picture 3 is itself marked for no output. The next call with a buffer gives 11, the first in
    // order, so nothing was lost by the call without one.
    EXPECT_EQ(VID_NO_PICTURE, processWithoutBuffer(writer.Picture(3)));
    EXPECT_EQ(0u, Process(writer.Picture(4), 14));
    EXPECT_EQ(11u, output.u32UserValue);
    EXPECT_EQ(VID_NO_PICTURE, processWithoutBuffer({}));
    EXPECT_TRUE(output.u8LastPicture);
}

TEST_F(H265Operations, TellsTheSizeWithoutDecoding) {
    const Bytes unit = writer.Picture(0);
    const VidDecInput input = {unit.data(), static_cast<s32>(unit.size()), 0, 0, 0, 0, {}, 0};
    h265dec::H265DecWindow window = {};
    EXPECT_EQ(0u, H265DecoderPreDecBs(*static_cast<h265dec::H265DecMTDecoder*>(handle), input, window));
    EXPECT_EQ(std::pair(74, 64), std::pair(window.width, window.height));
    // Had the call above decoded the unit, the flush would give its picture.
    EXPECT_EQ(VID_NO_PICTURE, Process({}));
}

// Order counts, sequences and pictures are counted on for as long as the decoder is open.
TEST_F(H265Operations, CountersPassThirtyTwoBits) {
    h265dec::H265DecDpb& dpb = static_cast<h265dec::H265DecMTDecoder*>(handle)->tDpb;
    const auto picturesFrom = [&](s64 start) {
        H265StreamWriter stream({.reorder = 1, .longTerm = true});
        std::vector<Bytes> pictures;
        // With a start of 2^31 - 32 the counters begin at 2^31 - 2, so they cross the limit within
        // the first few pictures.
        dpb.sequence = dpb.pictures = start + 30;
        for (const s32 poc : {0, 2, 1, 9, 5, 20, 16, 34, 30, 41, 0, 2, 1}) {
            if (Process(stream.Picture(poc)) == 0) pictures.push_back(buffer);
            if (poc != 0) continue;
            dpb.prevPoc = start;  // as if the sequence had run that long
            // The picture just decoded is moved along with prevPoc, or its distance to later ones
            // would be wrong. The starts are multiples of 32, so the 5 coded bits of an order
            // count stay as the writer made them.
            for (h265dec::H265DecDpbFrame& frame : dpb.atFrame)
                if (frame.serial == dpb.pictures) frame.poc = start;
        }
        while (Process({}) == 0)
            pictures.push_back(buffer);
        return pictures;
    };
    const std::vector<Bytes> expected = picturesFrom(0);
    ASSERT_EQ(13u, expected.size());
    for (const s32 bits : {31, 32})
        EXPECT_TRUE(expected == picturesFrom((s64{1} << bits) - 32)) << bits;
}

TEST(H265Module, CountsTheMemoryOfWorkers) {
    constexpr s32 kWithTwo = 4556856, kEachMore = 1115224;
    // The columns are the switch, the count asked for, the count left in the item and the count
    // paid for. Asking for 9 with the switch on gives 7, hence 4556856 + 5 * 1115224 = 10132976
    // bytes.
    for (const auto [on, asked, told, counted] : {std::array{0, 9, 9, 2}, {1, 0, 0, 2}, {1, 9, 7, 7}, {2, 4, 4, 4}}) {
        VidDecThreadItem item = {VID_ITEM_DEC_THREADS, on, asked};
        VidDecParam param = {};
        param.tCodec = {VID_CODEC_H265, 0, 80, 64, &item};
        s32 bytes = 0;
        EXPECT_EQ(0u, H265_DEC.operations->GetMemSize(&param, &bytes));
        EXPECT_EQ(kWithTwo + (counted - 2) * kEachMore, bytes);
        EXPECT_EQ(told, item.l32Count);
    }
}

TEST(H265Module, Takes608LinesFor800x600) {
    DecoderHost host(*FindFormat(".265"), 800, 600);
    // This isn't plain rounding up to 16, since RefusesByName has 80 lines refused under a limit
    // of 72. Each of the 38 segments is one row of 50 CTUs.
    EXPECT_EQ(0u, host.Decode(H265StreamWriter({.width = 800, .height = 608, .segmentCtus = 50}).Picture(0)));
}

TEST(H265Module, RefusesTheItemsOfOtherDecoders) {
    VidSwitchItem item = {VID_ITEM_DEC_DIGEST_CHECK, 0};
    VidDecModeParam mode = {VID_DECMODE_DIRECT, 0};
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H265, 0, 64, 64, &item};
    param.ptMode = &mode;
    VideoUnitDecoder* decoder = nullptr;
    EXPECT_EQ(0xA480002Eu, VideoUnitDecoderOpen(&decoder, &param));
}

}  // namespace
}  // namespace orv::test
