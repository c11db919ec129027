// What a host is told of streams that are refused, incomplete or odd.
#include "stream_writer.h"
#include "svac2dec/include/errors.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

using Answers = std::vector<std::string>;

// The outcomes of the inputs, in order; they and the pictures are the same with and without workers, but for the errors
// that a flush hands out behind all pictures.
Answers OutcomesOf(const std::vector<Bytes>& inputs) {
    using Outcome = std::pair<std::string, Bytes>;  // an error has no picture
    Answers answers;
    std::vector<std::vector<Outcome>> runs;
    for (const s32 workers : {0, 2, 7}) {
        Decoder decoder(1280, 256, workers);
        std::vector<Outcome>& outcomes = runs.emplace_back();
        const auto note = [&](const std::string& answer) {
            if (answer.empty()) return false;
            if (workers == 0) answers.push_back(answer);
            outcomes.emplace_back(answer, decoder.picture);
            return true;
        };
        for (const Bytes& input : inputs)
            note(decoder.Decode(input));
        for (bool told = false; note(decoder.Flush()); told |= decoder.picture.empty())
            EXPECT_FALSE(told && !decoder.picture.empty()) << "a picture behind an error, " << workers << " workers";
        std::ranges::stable_partition(outcomes, [](const Outcome& outcome) { return !outcome.second.empty(); });
        EXPECT_TRUE(outcomes == runs.front()) << workers << " workers";
    }
    return answers;
}

Bytes Key(const Sequence& sequence = {}, u32 number = 0) {
    return sequence.Header() + Picture{.number = number}.Header(sequence) + Slice();
}

Bytes InterHeader(u32 number, s32 distance = 1) {
    return Picture{.number = number, .distances = {distance, distance}}.Header({});
}

Bytes Inter(u32 number, s32 distance = 1) {
    return InterHeader(number, distance) + Slice();
}

TEST(Svac2Module, RefusesSequencesByName) {
    const std::pair<Sequence, const char*> cases[] = {
        {{.profile = 18}, "PROFILE_NO_SUPPORT"},
        {{.chromaFormat = 2}, "CHROMA_FORMAT_IDC_NO_SUPPORT"},
        {{.bitDepth = 1}, "BITDEPTH_NO_SUPPORT"},
        {{.bitDepth = 3}, "BITDEPTH_ERROR"},
        {{.wavefronts = true}, "WPP_NO_SUPPORT"},
        {{.svcRatio = 5}, "SPATIAL_SVC_RATIO_NO_SUPPORT"},
        {{.width = 1281}, "SPS_WIDTH_EXCEED_DEC_MAXWIDTH"},
        {{.height = 257}, "SPS_HEIGHT_EXCEED_DEC_MAXHEIGHT"},
    };
    const Sequence largest = {.width = 1280, .height = 256, .profile = 51, .svcRatio = 4};
    for (const auto& [sequence, name] : cases)
        EXPECT_EQ((Answers{"I", name, "SLICE_SPS_INVALID", "I"}),
                  OutcomesOf({Key(), Key(sequence), Inter(1), Key(largest)}));
}

TEST(Svac2Module, HoldsTheFaultOfAPictureHeaderUntilTheNextKeyPicture) {
    const auto inter = [](const Sequence& sequence, const Picture& picture) {
        return sequence.Header() + picture.Header(sequence) + Slice();
    };
    const Bytes whole = InterHeader(1);
    const std::pair<Bytes, const char*> cases[] = {
        {Inter(2), "DROP_FRAME"},     // its reference was lost
        {Inter(1, 0), "DROP_FRAME"},  // it is its own reference
        {Bytes(whole.begin(), whole.begin() + 7), "DROP_FRAME"},
        {inter({}, {.number = 1, .distances = {1, 1}, .filterCode = 4}), "DROP_FRAME"},
        {inter({}, {.number = 1, .distances = {1, 1}, .markerBit = true}), "DROP_FRAME"},
        {inter({.references = 6}, {.number = 1, .distances = {1, 1, 1, 1, 1, 1}}), "DROP_FRAME"},
        {inter({.references = 0}, {.number = 1, .distances = {1}}), "REF_FRAME_HAS_INVALID_SIZE"},
        {inter({.width = 80}, {.number = 1, .distances = {1, 1}}), "DROP_FRAME"},  // a new size ends all references
    };
    const Bytes keyAlone = Picture{}.Header({}) + Slice();
    for (const auto& [input, name] : cases)
        EXPECT_EQ((Answers{"I", name, name, "DROP_FRAME", "I", "P"}),
                  OutcomesOf({Key(), input, Inter(1), Sequence{}.Header() + Inter(9, 9), keyAlone, Inter(1)}));
}

// The encoder goes on from the sets that it has sent, also where a reference was lost.
TEST(Svac2Module, StoresReferenceSetsOfWholeHeaders) {
    const Bytes key = Picture{}.Header({}) + Slice(), header = InterHeader(9, 2);
    const auto stored = [](u32 number) {
        return Picture{.number = number, .distances = {0, 0}, .storedSet = true}.Header({}) + Slice();
    };
    const Bytes brokenOff(header.begin(), header.begin() + 8);
    EXPECT_EQ((Answers{"I", "P", "DROP_FRAME", "I", "P"}), OutcomesOf({Key(), Inter(1), brokenOff, key, stored(1)}));
    EXPECT_EQ((Answers{"I", "P", "DROP_FRAME", "I", "P"}),
              OutcomesOf({Key(), Inter(1), header + Slice(), key, stored(2)}));
}

TEST(Svac2Module, GoesOnBehindPicturesWithoutSoundData) {
    const std::tuple<Bytes, const char*, const char*> cases[] = {
        {InterHeader(1), "DROP_SLICE", "P?"},
        {InterHeader(1) + Slice(7, 1), "DROP_SLICE", "P?"},  // runs out of data
        {InterHeader(1) + Unit(kUnitEndOfStream) + Slice(), "NALU_TYPE", "P"},
        {Unit(kUnitEndOfStream) + Inter(1), "NALU_TYPE", "P"},
    };
    const Sequence wide = {.width = 640};
    for (const auto& [input, name, next] : cases)
        EXPECT_EQ((Answers{"I", name, next, next, "I", "P"}),
                  OutcomesOf({Key(wide), input, Inter(2), Inter(3), Key(wide, 4), Inter(5)}));
}

// The first one fails when the flush has already begun.
TEST(Svac2Module, FlushesErrorsOfWorkersBehindAllPictures) {
    const Sequence large = {.width = 1280, .height = 256};
    const Bytes brokenOff = large.Header() + Picture{}.Header(large) + Slice(7, 10000);
    EXPECT_EQ((Answers{"DROP_SLICE", "I"}), OutcomesOf({brokenOff, Key(large)}));
}

TEST(Svac2Module, DecodesOnlyWhatHasItsOwnHeader) {
    EXPECT_EQ((Answers{"SLICE_PPS_INVALID", "I", "SLICE_PPS_INVALID", "UNPACK_NALU_HEADER", "P"}),
              OutcomesOf({Slice(), Sequence{}.Header(), Key(), Slice(), Bytes{0, 1, 2}, Inter(1)}));
}

TEST(Svac2Module, DeliversTheLastPictureOfAnInputUnlessItNeedsTheOthers) {
    const Sequence layered = {.temporal = true};  // takes no vectors from the previous picture
    const auto inter = [&](u32 number, s32 distance) {
        return Picture{.number = number, .distances = {distance, distance}}.Header(layered) + Slice();
    };
    EXPECT_EQ((Answers{"I", "P"}), OutcomesOf({Key(layered), inter(1, 1) + inter(2, 2)}));
    EXPECT_EQ((Answers{"I", "DROP_FRAME"}), OutcomesOf({Key(layered), inter(1, 1) + inter(2, 1)}));
    EXPECT_EQ((Answers{"I", "DROP_FRAME", "P"}), OutcomesOf({Key(), Inter(1) + Inter(2, 2), Inter(3)}));
    EXPECT_EQ((Answers{"I", "I"}), OutcomesOf({Key(), Inter(1) + Inter(2) + Unit(kUnitEndOfStream) + Key()}));
}

TEST(Svac2Module, ChecksItsArgumentsInOrder) {
    Decoder decoder;
    const Bytes key = Key();
    const std::tuple<const u8*, s32, u32> cases[] = {
        {nullptr, 0, kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECINPUT_BS"]},
        {key.data(), 0, kErrors["ERR_VID_SVAC2DEC_PROCESS_BS_LEN_ZERO"]},
        {key.data(), (1 << 20) + 1, kErrors["ERR_VID_SVAC2DEC_INPUTBS_LEN_OUT_RANGE"]},
        {key.data(), 1 << 20, kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECOUTPUT"]},
    };
    for (const auto& [data, length, error] : cases) {
        VidDecInput input = {};
        input.pu8Stream = data;
        input.l32Length = length;
        EXPECT_EQ(error, SVAC2DecoderProcess(&decoder.Insides(), &input, nullptr));
    }
}

// Picture numbers wrap after 2^31 pictures, and the count of pictures goes past 32 bits.
TEST(Svac2Module, GoesOnWhereItsCountersAreAfterYears) {
    const auto run = [](s32 number, s64 count) {
        const Sequence sequence = {};
        Decoder decoder;
        decoder.Insides().tHeaders.tPps.l32PictureNumber = number;
        decoder.Insides().tDpb.s64DecodeCount = count;
        EXPECT_EQ("I", decoder.Decode(Key(sequence, 250)));
        EXPECT_EQ("P", decoder.Decode(Inter(251)));
        std::vector<Bytes> pictures;
        for (u32 i = 252; i < 280; ++i) {  // more than there are frames, so they must be released too
            const Picture picture = {.number = i % 256, .distances = {1, 2}, .released = {2}};
            EXPECT_NE("DROP_FRAME", decoder.Decode(picture.Header(sequence) + Slice(i, 9000)));
            pictures.push_back(decoder.picture);
        }
        EXPECT_EQ(0u, decoder.Insides().u32HeldError);
        return pictures;
    };
    const std::vector<Bytes> young = run(250, 0);
    EXPECT_NE(Bytes(), young.back());
    EXPECT_TRUE(young == run(std::numeric_limits<s32>::max() - 5, std::numeric_limits<s32>::max() - 9));
    EXPECT_TRUE(young == run(-6, std::numeric_limits<u32>::max() - 9));
}

TEST(Svac2Module, ChecksExplicitTiles) {
    const auto key = [](u32 width, const std::vector<s32>& units, size_t slices, s32 moreRows = 0) {
        const Fields layout = [=](BitWriter& bits) {
            std::vector<s32> values = {static_cast<s32>(units.size()), moreRows};
            for (const s32 count : units)
                values.push_back(count - 1);
            bits.Flag(false);
            for (const s32 value : values) {
                bits.Flag(true);
                bits.Se(value);
            }
        };
        const Sequence sequence = {.width = width, .height = 68, .tiles = true, .filters = true};
        Bytes input = sequence.Header() + Picture{.tileFields = layout}.Header(sequence);
        for (size_t i = 0; i < slices; ++i)
            input = input + Slice();
        return input;
    };
    const std::pair<Bytes, const char*> cases[] = {
        {key(1028, {8, 16}, 3), "I"},  // the last superblocks lie beyond the last whole units
        {key(256, {8}, 1), "DROP_SLICE"},
        {key(256, {12}, 2), "ERROR_TILE_COL"},
        {key(256, {16, 16}, 3), "ERROR_TILE_COL"},
        {key(256, {16, -8}, 3), "ERROR_TILE_COL"},
        {key(1280, std::vector<s32>(8, 8), 9), "ERROR_TILE_COL"},
        {key(256, {8}, 4, 1), "ERROR_TILE_ROW"},
    };
    for (const auto& [input, name] : cases)
        EXPECT_EQ(Answers{name}, OutcomesOf({input}));
}

TEST(Svac2Module, KeepsReferencesUntilTheyAreReleased) {
    std::vector<Bytes> hoarding = {Key({}, 250)}, releasing = hoarding;
    for (u32 number = 251; number <= 260; ++number) {
        hoarding.push_back(Inter(number % 256));
        releasing.push_back(Picture{.number = number % 256, .distances = {1, 1}, .released = {1}}.Header({}) + Slice());
    }
    EXPECT_EQ("GET_REC_FAIL", OutcomesOf(hoarding).back());
    EXPECT_EQ("P", OutcomesOf(releasing).back());
    releasing.push_back(Inter(5, 2));
    EXPECT_EQ("DROP_FRAME", OutcomesOf(releasing).back());
}

// Every sample is written, and the same with workers, whatever is left of the last superblock.
TEST(Svac2Module, DecodesNoiseAtAwkwardSizes) {
    std::vector<Bytes> inputs;
    for (const u32 side : {1, 2, 7, 10, 65, 66, 71, 129, 138}) {
        const Sequence sequence = {.width = side, .height = 139 - side, .large = side % 2 == 1, .filters = true};
        inputs.push_back(sequence.Header() + Picture{}.Header(sequence) + Slice(side, 20000));
        inputs.push_back(Picture{.number = 1, .distances = {1, 1}}.Header(sequence) + Slice(side + 1, 20000));
    }
    EXPECT_EQ(inputs.size(), OutcomesOf(inputs).size());
}

// Chroma of an odd width ends with a half-used column: predictions read it, and the filters stop before it.
TEST(Svac2Module, FiltersNoFurtherThanThePictureGoes) {
    const Sequence sequence = {.width = 37, .filters = true};
    Decoder decoder;
    ASSERT_EQ("I", decoder.Decode(Key(sequence)));
    const SVAC2DecContext& context = *decoder.Insides().aptContext[0];
    u8* const last = context.ptFrame->tPlanes.At(1, 18, 10);
    last[0] = last[-1] = 200;
    context.Superblock(0, 0).au8AlfOn[1] = 1;
    SVAC2DecAlfDecodeProcessOneLine(context, 0);
    EXPECT_NE(200, last[-1]);
    EXPECT_EQ(200, last[0]);
}

TEST(Svac2Module, FollowsTheFlagsOfAnInput) {
    Decoder decoder;
    EXPECT_EQ("", decoder.Decode(Key({.width = 48, .height = 32}), VID_DECFLAG_NO_OUTPUT));
    EXPECT_EQ("P", decoder.Decode(Inter(1)));
    EXPECT_EQ(Bytes(48 * 32 * 3 / 2, 128), decoder.picture);
    EXPECT_EQ("DROP_FRAME", decoder.Decode(Inter(2), VID_DECFLAG_FORGET_PARAM_SETS));
    EXPECT_EQ("", decoder.Flush());
    EXPECT_TRUE(decoder.output.u8LastPicture);

    const Bytes next = Inter(3);
    VidDecInput input = {};
    input.pu8Stream = next.data();
    input.l32Length = static_cast<s32>(next.size());
    s32 width = 0, height = 0;
    EXPECT_EQ(0u, SVAC2DecoderPreDecBs(decoder.Insides(), input, width, height));
    EXPECT_EQ(std::pair(48, 32), std::pair(width, height));
}

TEST(Svac2Module, WritesNoPictureLargerThanSetParamAllows) {
    Decoder decoder;
    const auto allow = [&decoder](s32 width) {
        VidDecParam param = {};
        param.tCodec.l32MaxWidth = width;
        param.tCodec.l32MaxHeight = 64;
        EXPECT_EQ(0u, SVAC2_DEC.operations->SetParam(&decoder.Insides(), &param));
    };
    EXPECT_EQ("I", decoder.Decode(Key()));
    allow(48);
    EXPECT_EQ("SPS_WIDTH_EXCEED_DEC_MAXWIDTH", decoder.Decode(Inter(1)));
    allow(64);
    EXPECT_EQ("P", decoder.Decode(Inter(2)));
}

TEST(Svac2Module, AnswersTheMemoryThatHostsReckonWith) {
    const auto bytesFor = [](s32 width, s32 height, VidDecThreadItem* item = nullptr) {
        VidDecParam param = {};
        param.tCodec.ptExtension = item;
        param.tCodec.l32MaxWidth = width;
        param.tCodec.l32MaxHeight = height;
        s32 bytes = 0;
        return SVAC2_DEC.operations->GetMemSize(&param, &bytes) == 0 ? bytes : -1;
    };
    EXPECT_EQ(77836336, bytesFor(1920, 1080));
    VidDecThreadItem nine = {VID_ITEM_DEC_THREADS, 2, 9};  // counted, though Open would start two
    EXPECT_EQ(156081816, bytesFor(1920, 1080, &nine));
    EXPECT_EQ(7, nine.l32Count);
    EXPECT_EQ(-1, bytesFor(16384, 16384));
    EXPECT_EQ(-1, bytesFor(0x7FFFFFFF, 0x7FFFFFFF));
    EXPECT_EQ(-1, bytesFor(0, 64));
}

}  // namespace
}  // namespace orv::svac2dec
