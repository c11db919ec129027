// What a host gets for small written streams, without workers and with them.
#include <optional>
#include <random>
#include <set>

#include "common/sei/private_data.h"
#include "runtime/include/dec_workers.h"
#include "stream_writer.h"
#include "support/codec_instance.h"
#include "support/error_names.h"
#include "support/stream_files.h"
#include "svacdec/include/decoder.h"
#include "svacdec/include/errors.h"

namespace orv::svacdec {
namespace {

using Texts = std::vector<std::string>;

// Both have 4 by 4 macroblocks, 64 by 64 luma samples. One macroblock is thus 6.25% of a picture,
// which explains the percentages expected below.
const Sequence kFrames = {}, kFields = {.fields = true};

// Such a picture comes out one step brighter than the one it is predicted from. After a key
// picture of 128, P(1) gives 129 and P(2) gives 130, so the luma value tells which reference was
// used.
Bytes P(u32 frameNum) {
    return SliceUnit(kFrames, {.frameNum = frameNum});
}

// Notes each picture as the luma values that it holds and its valid area where that is not whole; errors by the end of
// their names.
class Host {
 public:
    // Room for luma and two quarter-size chroma planes: 64 by 64 takes 6144 bytes.
    explicit Host(s32 workers = 0, s32 width = 64, s32 height = 64)
        : buffer(static_cast<size_t>(width * height * 3 / 2)) {
        VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, workers > 0, workers};
        VidSwitchItem validMap = {VID_ITEM_DEC_VALID_MAP, 1};
        VidParamItem* both[] = {reinterpret_cast<VidParamItem*>(&threads), reinterpret_cast<VidParamItem*>(&validMap)};
        VidParamList items = {VID_PARAM_LIST_MAGIC, 2, both};
        // The list and its items live on the constructor's stack. Set therefore puts its own
        // pointer into ptExtension before it passes param on again.
        param.tCodec = {VID_CODEC_SVAC, 0, width, height, &items};
        item.u32Type = VID_ITEM_DEC_OUT_VALID_AREA;
        // Pictures as small as these should still reach the workers, so the rule must not go by
        // size. It is set before the codec is created.
        DecSetWorkerRule(DecWorkerRule::kAlways);
        codec_.emplace(SVAC_DEC, param);
    }
    // The codec goes first, so that the rule does not change under a live instance. Then the rule
    // is put back for whatever test runs next in the process.
    ~Host() {
        codec_.reset();
        DecSetWorkerRule(DecWorkerRule::kBySize);
    }

    u32 Send(const Bytes& stream, u32 flags = 0) {
        VidDecInput input = {};
        input.pu8Stream = stream.data();
        input.l32Length = static_cast<s32>(stream.size());
        input.u32Flags = flags;
        return Call(input);
    }
    u32 Flush() {
        VidDecInput input = {};
        input.u8Flush = 1;
        return Call(input);
    }
    // Stops at VID_NO_PICTURE alone. An error among the pictures is noted by Call and does not end
    // the loop.
    void FlushAll() {
        while (Flush() != VID_NO_PICTURE) {
        }
    }
    // Sends the current param, so changes that a test made to its fields, such as a smaller
    // maximum width, go along with the item. A null item sends those changes alone.
    u32 Set(const void* item) {
        param.tCodec.ptExtension = const_cast<void*>(item);
        return codec_->operations.SetParam(codec_->handle, &param);
    }
    SVACDecMTDecoder& Insides() { return *static_cast<SVACDecMTDecoder*>(codec_->handle); }

    VidDecParam param = {};
    Bytes buffer;
    VidDecOutItem item = {};
    VidDecOutput output = {};
    Texts pictures, errors;
    Texts answers;  // both as they came

 private:
    // Each call is numbered from 0 through the user value, so a test can tell from the output
    // which input a picture came from. The output is cleared first, so a width above 0 means that
    // this call delivered a picture.
    u32 Call(VidDecInput input) {
        input.u32UserValue = calls_++;
        output = {};
        output.pu8Picture = buffer.data();
        output.ptItems = &item;
        const u32 answer = codec_->Process(input, output);
        // The picture is noted before the answer is looked at, so a call that yields both a
        // picture and an error puts them into answers in that order.
        if (output.l32Width > 0) answers.push_back(pictures.emplace_back(Describe()));
        if (answer == 0 || answer == VID_NO_PICTURE) return answer;
        answers.push_back(
            errors.emplace_back(test::ErrorName(codec_->operations.AnalyzeErrorCode, answer, "SVACDEC_")));
        return answer;
    }

    // The set sorts the luma values and drops repeats; chroma is not looked at. A picture with 128
    // in one half and 129 in the other, half of it valid, reads "128 129, 50%".
    std::string Describe() const {
        std::string text;
        for (const u8 value : std::set<u8>(buffer.begin(), buffer.begin() + output.l32Width * output.l32Height))
            text += (text.empty() ? "" : " ") + std::to_string(value);
        // A test may turn the item to another type, such as the digest, and then the area says
        // nothing about this picture.
        const bool holes = item.u32Type == VID_ITEM_DEC_OUT_VALID_AREA && item.l32ValidArea != 100;
        return holes ? text + ", " + std::to_string(item.l32ValidArea) + "%" : text;
    }

    std::optional<test::CodecInstance<VidDecoderOps>> codec_;
    u32 calls_ = 0;
};

// Pictures and errors are compared as two separate lists, so a case does not fix how they
// interleave. The comparison of answers between worker counts covers that.
struct Case {
    const char* name;
    std::vector<Bytes> inputs;
    Texts pictures, errors;
};

// All errors come out before the flush, which would hand them out behind the pictures.
void AwaitErrors(Host& host) {
    const Bytes delimiter = {0, 0, 0, 1, 0x24};
    // The number of calls comes from the decoder's own limits and not from the answers, as a call
    // without an error does not prove that none is still owed.
    for (s32 calls = kMaxWaitingPictures + 4 * kMaxOwedAnswers; calls > 0; --calls)
        host.Send(delimiter);
}

// Each case runs with a new Host for each worker count, so nothing carries over, and the same
// pictures and errors must come out with 0, 2 and 7 workers.
void Check(const std::vector<Case>& cases) {
    for (const Case& each : cases) {
        for (const s32 workers : {0, 2, 7}) {
            SCOPED_TRACE(testing::Message() << each.name << ", " << workers << " workers");
            Host host(workers);
            for (const Bytes& input : each.inputs)
                host.Send(input);
            AwaitErrors(host);
            host.FlushAll();
            EXPECT_EQ(each.pictures, host.pictures);
            EXPECT_EQ(each.errors, host.errors);
        }
    }
}

TEST(Host, GetsEveryPictureInOrder) {
    // In a picture four macroblocks wide, 5 and 10 are the corners (1, 1) and (2, 2). The region
    // holds 4 macroblocks and leaves 12 outside, which are the slice lengths used below. When a
    // later picture sends the region alone, the rest stays at 128 and still counts as valid.
    const Sequence small = {.columns = 2, .rows = 1}, regions = {.regions = {{5, 10}}};
    const Bytes key = KeyPicture(kFrames);
    // The values tell the prediction paths. The picture that is no reference reads 138, which is
    // 129 + 9: it follows picture 1, not picture 2, although picture 2 was sent earlier. In the
    // last case the bottom field is predicted from the top field of its own frame, hence 128 and
    // 129 in one picture.
    Check({
        {"all in one input", {key + P(1) + P(2) + P(3) + P(4)}, {"128", "129", "130", "131", "132"}, {}},
        {"sets alone", {Sps(kFrames), Pps(kFrames), SliceUnit(kFrames, {.type = kSliceI})}, {"128"}, {}},
        {"frame numbers wrap",
         {Sps(kFrames) + Pps(kFrames) + SliceUnit(kFrames, {.type = kSliceI, .frameNum = 254, .idr = true}), P(255),
          P(0), P(1)},
         {"128", "129", "130", "131"},
         {}},
        {"a picture that is no reference goes before the reference of its number",
         {key, P(1), P(2), SliceUnit(kFrames, {.frameNum = 2, .reference = false, .brighter = 9})},
         {"128", "129", "138, 0%", "130"},
         {}},
        {"the size changes within an input",
         {key, P(1) + Sps(small) + Pps(small), SliceUnit(small, {.type = kSliceI, .idr = true})},
         {"128", "129", "128"},
         {}},
        {"the encryption flag is left",
         {key, SliceUnit(kFrames, {.frameNum = 1, .encrypted = true})},
         {"128", "129"},
         {}},
        {"slices in another order",
         {key, SliceUnit(kFrames, {.frameNum = 1, .firstMb = 6}) + SliceUnit(kFrames, {.frameNum = 1, .mbs = 6}), P(2)},
         {"128", "129", "130"},
         {}},
        {"regions whose sets come apart",
         {Sps(regions), Pps(regions),
          SliceUnit(regions, {.type = kSliceI, .mbs = 12}) +
              SliceUnit(regions, {.type = kSliceI, .firstMb = 5, .mbs = 4}),
          SliceUnit(regions, {.frameNum = 1, .firstMb = 5, .mbs = 4})},
         {"128", "128 129"},
         {}},
        {"fields that need no frame before them",
         {Sps(kFields) + Pps(kFields), SliceUnit(kFields, {.type = kSliceI, .frameNum = 1, .structure = kTopField}),
          SliceUnit(kFields, {.type = kSliceI, .frameNum = 1, .structure = kBottomField}),
          SliceUnit(kFields, {.type = kSliceI, .idr = true, .structure = kTopField}),
          SliceUnit(kFields, {.structure = kBottomField})},
         {"128", "128 129"},
         {}},
    });
}

TEST(Host, SeesWhatIsMissing) {
    // Eight of sixteen macroblocks, so 50% is valid and the rest shows the picture before.
    const Bytes key = KeyPicture(kFrames), half = SliceUnit(kFrames, {.frameNum = 1, .mbs = 8});
    const auto field = [](u32 frameNum, u8 structure) {
        return SliceUnit(kFields, {.frameNum = frameNum, .structure = structure});
    };
    // The coded macroblock and a run of 15 skipped ones fill the picture. With one bad macroblock
    // 15 of 16 remain, 93.75%, which is reported as 93.
    const Syntax secondReference = [](BitWriter& writer) {
        writer.Bits(0b111111, 6);  // no run; P 16x16 without vector and residual
        writer.Ue(15);
    };
    // Eight skipped macroblocks come before the one that runs out of data, so half of the picture
    // is valid.
    const Syntax cut = [](BitWriter& writer) {
        writer.Ue(8);
        writer.Bits(0b1011, 4);  // P 16x16 that takes the stop bit for its coded block pattern
    };
    Check({
        {"a lost slice", {key, half, P(2), key}, {"128", "128 129, 50%", "129 130, 50%", "128"}, {}},
        {"a repeated slice",
         {key, half + SliceUnit(kFrames, {.frameNum = 1, .brighter = 5})},
         {"128", "128 129, 50%"},
         {}},
        {"a lost reference",
         {key, SliceUnit(kFrames, {.frameNum = 1, .data = secondReference})},
         {"128", "128 129, 93%"},
         {}},
        {"a cut picture",
         {key, SliceUnit(kFrames, {.frameNum = 1, .data = cut}), P(2)},
         {"128", "128 129, 50%", "129 130, 50%"},
         {}},
        {"lost pictures",
         {key, P(1), P(3), SliceUnit(kFrames, {.type = kSliceI, .frameNum = 4}), P(5), P(7), key, P(1)},
         {"128", "129", "130, 0%", "128", "129", "130, 0%", "128", "129"},
         {}},
        {"a lost picture that was no reference",
         {key, SliceUnit(kFrames, {.frameNum = 1, .reference = false}), P(1), P(2), P(3)},
         {"128", "129", "129", "130", "131"},
         {}},
        {"a lost field",
         {KeyPicture(kFields), field(1, kTopField), SliceUnit(kFields, {.frameNum = 2}), field(3, kBottomField)},
         {"128", "129, 50%", "130, 0%", "131, 0%"},
         {"LOST_FIELD"}},
        {"the frames before the I field at which a stream is joined",
         {Sps(kFields) + Pps(kFields) + SliceUnit(kFields, {.type = kSliceI, .frameNum = 1, .structure = kTopField}),
          field(1, kBottomField), field(2, kTopField), field(2, kBottomField)},
         {"128 129, 99%", "129 130, 99%"},
         {}},
        {"a field among the slices of a frame",
         {KeyPicture(kFields),
          SliceUnit(kFields, {.frameNum = 1, .mbs = 2}) +
              SliceUnit(kFields, {.frameNum = 1, .encrypted = true, .structure = kTopField, .firstMb = 2})},
         {"128"},
         {"CURR_SLICE_FRAME_INCONTINUITY"}},
    });
}

TEST(Host, IsToldWhatIsRefused) {
    const Bytes key = KeyPicture(kFrames);
    // Corner 15 is the last macroblock of four rows, but two rows end at 7. The region in the
    // earlier picture set therefore no longer fits once the shrunk sequence set arrives without a
    // new picture set.
    const Sequence regions = {.regions = {{5, 15}}}, shrunk = {.rows = 2, .regions = {{0, 0}}};
    // Some limits are met by one step: 121 columns are 1936 samples and 69 rows are 1104, just
    // over 1920 by 1088. The region from 6 to 9 has its corners at (2, 1) and (1, 2), so its right
    // edge lies left of its left edge. After a refused profile a good sequence set alone is not
    // enough, and P(2) is refused as well because no picture set follows.
    Check({
        {"no reference", {Sps(kFrames) + Pps(kFrames) + P(1), key}, {"128"}, {"SPS_REFNUML0"}},
        {"B",
         {key, SliceUnit(kFrames, {.type = kSliceB, .frameNum = 1, .reference = false}), P(1)},
         {"128", "129"},
         {"SPS_REFNUML1"}},
        {"slice type", {key, SliceUnit(kFrames, {.type = 6, .frameNum = 1})}, {"128"}, {"SLICE_TYPE_NOT_SUPPORT"}},
        {"profile",
         {key, Sps({.profile = 66}), Pps(kFrames), P(1), Sps(kFrames), P(2)},
         {"128"},
         {"PROFILE_NOT_SUPPORT", "SLICE_PPS_VALID", "SLICE_PPS_VALID"}},
        {"sizes",
         {Sps({.columns = 121}), P(1), Sps({.rows = 69})},
         {},
         {"SPS_PIC_WIDTH", "SLICE_PPS_VALID", "SPS_PIC_HEIGHT"}},
        {"larger than opened", {key, KeyPicture({.columns = 5}), key}, {"128", "128"}, {"SPS_PICHINMAPUNNITMINU1"}},
        {"quantiser", {KeyPicture({.qp = 56})}, {}, {"INVALID_QP_VALUE"}},
        {"region", {Sps(regions) + Pps({.regions = {{6, 9}}})}, {}, {"INVALID_ROI_RANGE"}},
        {"region of an earlier sequence",
         {Sps(regions) + Pps(regions) + Sps(shrunk) + SliceUnit(shrunk, {.type = kSliceI})},
         {},
         {"INVALID_ROI_RANGE"}},
        {"no unit", {Bytes{0, 0, 1}}, {}, {"NALU_START_CODE"}},
        {"packet length", {Bytes(600, 0xFF)}, {}, {"RTP_PACKET_LEN_LESS_ZERO"}},
    });
}

// A code number of order 2, as intra luma blocks have them.
void WriteCode(BitWriter& writer, u32 code) {
    // The quotient by 4 goes out as an order 0 code and the remainder in two plain bits: 57
    // becomes Ue(14) and then 01.
    writer.Ue(code >> 2);
    writer.Bits(code & 3, 2);
}

TEST(Host, IsToldOfBadMacroblocks) {
    const auto picture = [](const Syntax& data) {
        return std::vector<Bytes>{Sps(kFrames) + Pps(kFrames) + SliceUnit(kFrames, {.type = kSliceI, .data = data})};
    };
    const auto block = [&](s32 qpDelta, std::vector<u32> codes) {
        return picture([=](BitWriter& writer) {
            constexpr u32 kFirstBlockOnly = 16;
            WriteDcMacroblock(writer, kFirstBlockOnly);
            writer.Se(qpDelta);
            for (const u32 code : codes)
                WriteCode(writer, code);
        });
    };
    const Syntax vertical = [](BitWriter& writer) {
        writer.Ue(1);
        writer.Bits(0b000111, 6);
    };
    const Syntax subPattern = [](BitWriter& writer) {
        writer.Bits(0x7FFFF, 19);  // Intra 4x4, all modes as predicted, all blocks coded
        writer.Ue(16);
    };
    // A run and its coefficient take 22 + 1 places, and each of the next three pairs 14 + 1. That
    // makes 68, so the last pair leaves the 64 places of the block.
    constexpr u32 kRun22 = 56, kThenRun14 = 57, kEnd = 8;
    // The two quantiser cases fail at different checks: 32 is refused as a step, while -31 passes
    // as a step and is refused for the value it leads to. The block without an end raises no
    // error; the picture comes out with one macroblock of sixteen valid, 6.25% cut to 6.
    Check({
        {"type", picture([](BitWriter& writer) { writer.Ue(65); }), {}, {"INTRA_MB_TYPE"}},
        {"nothing above", picture(vertical), {}, {"I_4x4MB_LUMA_INTRA_PRED_MODE"}},
        {"4x4 pattern", picture(subPattern), {}, {"INTRA_MB_CBP"}},
        {"quantiser step", block(32, {0, kEnd}), {}, {"INTRA_DELTA_QP"}},
        {"quantiser below 0", block(-31, {0, kEnd}), {}, {"INVALID_QP_VALUE"}},
        {"code without a pair", block(0, {58, kEnd}), {}, {"RESIDUAL_COEFF_PREFIX"}},
        {"runs beyond the block",
         block(0, {kRun22, kThenRun14, kThenRun14, kThenRun14, kEnd}),
         {},
         {"RESIDUAL_COEFF_PREFIX"}},
        {"a block without an end is dropped", block(0, std::vector<u32>(65, 0)), {"128, 6%"}, {}},
    });
}

// The key picture comes back with the second call. The refused slice starts at macroblock 16, one
// past the last, and its error is the answer to the very call that sent it.
TEST(Host, GetsPicturesOneCallLateAndErrorsAtOnce) {
    Host host;
    EXPECT_EQ(VID_NO_PICTURE, host.Send(KeyPicture(kFrames)));
    EXPECT_EQ(0u, host.Send(P(1)));
    EXPECT_EQ(VID_PICTURE_I, host.output.l32PictureType);
    EXPECT_EQ(kErrors["ERR_VID_SVACDEC_MB_NUMBER"],
              host.Send(SliceUnit(kFrames, {.frameNum = 2, .firstMb = 16, .mbs = 1})));
    EXPECT_EQ(0u, host.Send(P(3) + P(4)));
    EXPECT_EQ(VID_PICTURE_P, host.output.l32PictureType);
    // The key picture was call 0, so 1 marks P(1), which was held over the refused call 2.
    EXPECT_EQ(1u, host.output.u32UserValue);
    // P(3) and P(4) came in one input and are still waiting. Only the second of them carries the
    // mark of the last picture.
    for (const u8 last : {0, 1}) {
        EXPECT_EQ(0u, host.Flush());
        EXPECT_EQ(last, host.output.u8LastPicture);
    }
    EXPECT_EQ(VID_NO_PICTURE, host.Flush());
}

// A frame that lacks a field is answered by an error, at which many hosts stop flushing.
TEST(Host, GetsSoundPicturesBeforeAFrameThatLacksAField) {
    Host host;
    host.Send(KeyPicture(kFields));
    host.Send(SliceUnit(kFields, {.frameNum = 1, .structure = kTopField}));
    host.Send(SliceUnit(kFields, {.frameNum = 2}));
    Bytes buffer;
    host.buffer.swap(buffer);  // without one, what is due waits
    // Frames 3 and 4 are sent without output, so the flushes find just what was due before them:
    // one sound picture, then the error, then nothing.
    host.Send(SliceUnit(kFields, {.frameNum = 3}), VID_DECFLAG_NO_OUTPUT);
    host.Send(SliceUnit(kFields, {.frameNum = 4}), VID_DECFLAG_NO_OUTPUT);
    host.buffer.swap(buffer);
    EXPECT_EQ(0u, host.Flush());
    EXPECT_EQ(kErrors["ERR_VID_SVACDEC_LOST_FIELD"], host.Flush());
    EXPECT_EQ(VID_NO_PICTURE, host.Flush());
}

TEST(Host, LosesTheOldestOfTooManyPictures) {
    Host host;
    Bytes input = KeyPicture(kFrames);
    for (u32 frameNum = 1; frameNum < 30; ++frameNum)
        input = input + P(frameNum);
    host.Send(input);
    host.FlushAll();
    // The input holds 30 pictures with the values 128 to 157. Twenty survive, so the first ten are
    // gone and the oldest left is 128 + 10. The whole loss is told by a single error.
    ASSERT_EQ(20u, host.pictures.size());
    EXPECT_EQ("138", host.pictures.front());
    EXPECT_EQ("157", host.pictures.back());
    EXPECT_EQ(Texts{"ALLOC_RECPIC"}, host.errors);

    // One that never lets up still gets pictures, and hears of the last loss too.
    host.pictures.clear();
    host.errors.clear();
    for (s32 call = 0; call < 30; ++call)
        host.Send(input);
    // One picture comes out per call except for the first call, which has nothing to hand out yet.
    EXPECT_EQ(29u, host.pictures.size());
    host.FlushAll();
    EXPECT_EQ(Texts(2, "ALLOC_RECPIC"), host.errors);
}

// A few bytes make a whole picture's work, so a sender could keep one call busy for minutes.
TEST(Host, IsNotKeptBusyByOneInput) {
    Bytes pictures = KeyPicture(kFrames), slices;
    // Pictures within the limit add no brightness and stay at 128, and those beyond it would add
    // 1. Twenty pictures of 128 thus show that nothing past the limit was decoded. The key picture
    // counts as number 0.
    for (u32 i = 1; i < 1000; ++i) {
        pictures =
            pictures + SliceUnit(kFrames, {.frameNum = i % 256, .brighter = i < kDecMostPicturesOfInput ? 0 : 1});
        slices = slices + SliceUnit(kFrames, {.frameNum = 1, .firstMb = 1});
    }
    Check({
        {"endless pictures", {pictures}, Texts(20, "128"), Texts(2, "ALLOC_RECPIC")},
        {"endless slices", {KeyPicture(kFrames), slices, KeyPicture(kFrames)}, {"128", "128"}, {"MB_NUMBER"}},
    });
}

// Inputs of all kinds: whole, damaged, lost and single-field pictures, sets alone, and more pictures than the queue
// takes.
std::vector<Bytes> RestlessInputs(u32 seed) {
    // 20 by 16 macroblocks are 320 by 256 samples, the size with which the comparing test opens
    // its hosts. Fields are allowed so that a lone top field can occur.
    const Sequence sequence = {.columns = 20, .rows = 16, .fields = true};
    const Syntax bad = [](BitWriter& writer) { writer.Ue(0), writer.Ue(99); };
    // The standard fixes the numbers of this generator, so a seed gives the same inputs each time.
    // The comparison needs that, as it builds them anew for each worker count.
    std::minstd_rand random(seed);
    u32 frameNum = 0;
    const auto picture = [&]() -> Bytes {
        frameNum = (frameNum + 1) % 256;
        // Of twelve kinds, 0 is a key picture and restarts the numbering, 1 is a picture set
        // alone, 2 a lone top field and 3 a damaged picture; the other eight are whole. The number
        // has already moved on for kind 1, so the next picture finds a gap, as if one had been
        // lost.
        const u32 kind = random() % 12;
        if (kind == 0) return frameNum = 0, KeyPicture(sequence);
        if (kind == 1) return Pps(sequence);
        if (kind == 2) return SliceUnit(sequence, {.frameNum = frameNum, .structure = kTopField});
        return SliceUnit(sequence, {.frameNum = frameNum, .data = kind == 3 ? bad : Syntax()});
    };
    std::vector<Bytes> inputs = {KeyPicture(sequence)};
    for (s32 call = 0; call < 100; ++call) {
        Bytes& input = inputs.emplace_back();
        // About one input in 25 holds 18 pictures, to overfill the queue; the others hold one.
        for (s32 count = random() % 25 == 0 ? 18 : 1; count > 0; --count)
            input = input + picture();
    }
    return inputs;
}

TEST(Host, GetsTheSameAnswersInTheSameOrderWithAnyWorkers) {
    std::set<std::string> errors;
    for (u32 seed = 1; seed <= 4; ++seed) {
        const auto answers = [&](s32 workers) {
            Host host(workers, 320, 256);
            for (const Bytes& input : RestlessInputs(seed))
                host.Send(input);
            AwaitErrors(host);
            host.FlushAll();
            errors.insert(host.errors.begin(), host.errors.end());
            return host.answers;
        };
        // The run without workers is the yardstick. It uses answers and not the separate lists, so
        // the place of each error among the pictures has to agree too.
        const Texts alone = answers(0);
        for (const s32 workers : {2, 7})
            EXPECT_EQ(alone, answers(workers)) << "seed " << seed << ", " << workers << " workers";
    }
    // Equal answers would prove little if the inputs were harmless, so the seeds together must
    // have brought out these three errors.
    for (const char* const error : {"ALLOC_RECPIC", "LOST_FIELD", "INTER_MB_TYPE"})
        EXPECT_TRUE(errors.contains(error)) << error;
}

// A stream without key pictures gets there within days.
TEST(Host, GetsPicturesInOrderWhenTheirCountsOutgrow32Bits) {
    for (const s64 limit : {s64{1} << 30, s64{1} << 31, s64{1} << 32}) {
        Host host;
        host.Send(KeyPicture(kFrames));
        // The counters are moved by hand behind the key picture, so that 253 follows 252 without a
        // gap. The numbers then wrap from 255 to 0 while the counts are large.
        host.Insides().tDpb.tOrder.l32FrameNum = 252;
        host.Insides().tDpb.tOrder.s64FrameNumOffset = limit - 2;
        for (const u32 frameNum : {253, 254, 255, 0, 1})
            host.Send(P(frameNum));
        host.Send(KeyPicture(kFrames) + P(1));
        host.FlushAll();
        // The last two values come from the new key picture, which starts again at 128. As answers
        // holds errors as well, this also shows that there were none.
        EXPECT_EQ((Texts{"128", "129", "130", "131", "132", "133", "128", "129"}), host.answers) << limit;
    }
}

TEST(Host, SkipsOutputAndForgetsTheStream) {
    Host host;
    host.Send(KeyPicture(kFrames));
    EXPECT_EQ(0u, host.Send(P(1), VID_DECFLAG_NO_OUTPUT)) << "an older picture is still due";
    // P(1) would be due here, but it was sent without output. P(2) follows with the next call as
    // 130, so P(1) was still decoded and used as a reference.
    EXPECT_EQ(VID_NO_PICTURE, host.Send(P(2)));
    host.Send(P(3));
    host.Send(P(4), VID_DECFLAG_FORGET_PARAM_SETS);
    host.Send(Sps(kFrames) + Pps(kFrames) + P(5));
    host.FlushAll();
    // The value 131 is missing: P(3) was still waiting when the stream was forgotten. P(4) then
    // finds no sets, and P(5) has its sets but no reference.
    EXPECT_EQ((Texts{"128", "130"}), host.pictures);
    EXPECT_EQ((Texts{"SLICE_PPS_VALID", "SPS_REFNUML0"}), host.errors);
}

TEST(Host, NeverGetsMoreThanItsRecordsSay) {
    // The stream is 64 by 64, larger than this host allows, and is cut to 60 by 52. A smaller
    // width that is set while P(1) waits already applies when it is flushed.
    Host host(0, 60, 52);
    host.Send(KeyPicture(kFrames));
    host.Send(P(1));
    EXPECT_EQ(std::pair(60, 52), std::pair(host.output.l32Width, host.output.l32Height));
    host.param.tCodec.l32MaxWidth = 32;
    ASSERT_EQ(0u, host.Set(nullptr));
    host.Flush();
    EXPECT_EQ(std::pair(32, 52), std::pair(host.output.l32Width, host.output.l32Height));
}

TEST(Host, SendsPacketTables) {
    Bytes table(kPacketTableBytes), packets;
    s32 count = 0;
    for (const Bytes& unit : {Sps(kFrames), Pps(kFrames), SliceUnit(kFrames, {.type = kSliceI})}) {
        // An entry has four bytes, of which only the first is filled, so a unit must stay below
        // 256 bytes. The four bytes of the start code are neither counted nor sent, since the
        // table takes their place.
        table[4 * count++] = static_cast<u8>(unit.size() - 4);
        packets.insert(packets.end(), unit.begin() + 4, unit.end());
    }
    Check({{"packets", {table + packets}, {"128"}, {}}});
}

TEST(Host, HasStackedFieldsWovenAndDeinterlaced) {
    const Sequence television = {.columns = 22, .rows = 30};
    // The picture is 352 by 480 with one field above the other: the upper 15 macroblock rows are
    // 128 + 40 = 168 and the lower ones stay at 128.
    const Bytes stacked = SliceUnit(television, {.frameNum = 1, .mbs = 22 * 15, .brighter = 40}) +
                          SliceUnit(television, {.frameNum = 1, .firstMb = 22 * 15, .brighter = 0});
    const VidStructHintItem hint = {VID_ITEM_DEC_STRUCT_HINT, 352, 480, VID_IMAGE_FIELD};
    const VidDeinterlaceItem doubling = {VID_ITEM_DEC_DEINTERLACE, 1, 1}, unknown = {VID_ITEM_DEC_DEINTERLACE, 1, 4};
    Host host(0, 720, 576);
    ASSERT_EQ(0u, host.Set(&hint));
    // Rows are 352 bytes long, so buffer[352] starts the second line. Woven, that line comes from
    // the lower half and is 128. The first round ends by turning deinterlacing on, and in the
    // second round the line takes the 168 of the upper field.
    for (const s32 secondLine : {128, 168}) {
        host.Send(KeyPicture(television) + stacked);
        host.FlushAll();
        EXPECT_EQ(168, host.buffer[0]);
        EXPECT_EQ(secondLine, host.buffer[352]);
        ASSERT_EQ(0u, host.Set(&doubling));
    }
    EXPECT_EQ(kErrors["ERR_VID_SVACDEC_DI_MODE"], host.Set(&unknown));
}

TEST(Host, LearnsWhetherTheDigestMatches) {
    // The first picture of the sample stream ends with its digest.
    const Bytes stream = test::ReadFile(ORV_STREAMS_DIR "/svac/16-digest.svac");
    const auto tag = std::ranges::search(stream, std::string_view("ORM"));
    constexpr s32 kBeforeTag = 23;
    // The digest unit starts 23 bytes before its tag, so the copy runs from the start of the
    // stream to the end of that unit.
    Bytes picture(stream.begin(), tag.begin() - kBeforeTag + kDigestUnitBytes);

    Host host(0, 176, 144);
    const VidSwitchItem check = {VID_ITEM_DEC_DIGEST_CHECK, 1};
    ASSERT_EQ(0u, host.Set(&check));
    // The item still asks for the valid area, so there is no place for the result of the check,
    // and the call is refused.
    EXPECT_EQ(kErrors["ERR_VID_SVACDEC_PROCESS_CHECK_OUTPUT_PTR_NULL"], host.Send(picture));
    host.item.u32Type = VID_ITEM_DEC_OUT_DIGEST;
    host.Send(picture);
    EXPECT_EQ(1, host.item.l32Value);
    host.Send(picture + SliceUnit({.columns = 11, .rows = 9}, {.frameNum = 77}));
    EXPECT_EQ(1, host.item.l32Value) << "only the last picture of an input is judged";
    // One flipped bit in the middle of the data is enough for the digest not to match.
    picture[picture.size() / 2] ^= 0x10;
    host.Send(picture);
    EXPECT_EQ(0, host.item.l32Value);
}

TEST(Module, AnswersTheMemoryThatHostsReckonWith) {
    VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, 9};
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_SVAC, 0, 1920, 1080, &threads};
    s32 bytes = 0;
    ASSERT_EQ(0u, SVAC_DEC.operations->GetMemSize(&param, &bytes));
    EXPECT_EQ(21232832, bytes);
    EXPECT_EQ(0u, test::CodecInstance(SVAC_DEC, param).opened);
    // Opening writes the number of workers in use back into the host's item: 9 were asked for and
    // 7 are given.
    EXPECT_EQ(7, threads.l32Count);
    // Zero, negative and too large sizes must be refused by the memory query itself, before a host
    // sets anything aside.
    for (const s32 side : {0, -16, 32768}) {
        param.tCodec.l32MaxWidth = param.tCodec.l32MaxHeight = side;
        EXPECT_NE(0u, SVAC_DEC.operations->GetMemSize(&param, &bytes)) << side;
    }
}

}  // namespace
}  // namespace orv::svacdec
