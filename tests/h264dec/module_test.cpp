// The decoder as hosts see it: memory, items, flags, answers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "common/md5/md5.h"
#include "decoder_fixture.h"
#include "h264dec/include/dpb.h"
#include "h264dec/include/errors.h"
#include "stream_writer.h"
#include "support/stream_files.h"

namespace orv {
namespace {

using namespace h264dec;

// The result only points to the items, so they must outlive it. They must not be const objects if
// the decoder writes to them, as it does to the thread count.
VidDecParam Param(s32 width, s32 height, const void* items = nullptr) {
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H264, 7, width, height, const_cast<void*>(items)};
    return param;
}

TEST(H264Module, OpensInTheMemoryThatItAsksFor) {
    // Hosts may reserve these figures.
    constexpr struct {
        s32 width, height, bytes;
    } kFigures[] = {{352, 288, 5290708}, {1920, 1080, 6407412}, {4096, 2160, 22428148}};
    s32 bytes = 0;
    // Exact figures, not upper bounds: a change in what the decoder allocates shows up here even
    // if it needs less.
    for (const auto& [width, height, figure] : kFigures) {
        const VidDecParam param = Param(width, height);
        EXPECT_EQ(0u, H264_DEC.operations->GetMemSize(&param, &bytes));
        EXPECT_EQ(figure, bytes);
    }
    VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, 7};
    VidDeinterlaceItem deinterlace = {VID_ITEM_DEC_DEINTERLACE, 1, 3};
    VidParamItem* items[] = {reinterpret_cast<VidParamItem*>(&threads), reinterpret_cast<VidParamItem*>(&deinterlace)};
    const VidParamList list = {VID_PARAM_LIST_MAGIC, 2, items};
    for (const s32 side : {16, 352, 1000, 1080, 1920, 2160, 4096})
        for (const void* extension : {static_cast<const void*>(nullptr), static_cast<const void*>(&list)})
            H264Decoder(side, side, extension);  // takes no more than GetMemSize answered, or fails

    // The sizes overflow 32 bits by far. The answer has to stop at the largest s32 and still
    // succeed, instead of wrapping to a small or negative number.
    VidDecThreadItem absurd = {VID_ITEM_DEC_THREADS, 1, 0x7FFFFFFF};
    const VidDecParam huge = Param(0x7FFFFFFF, 0x7FFFFFFF, &absurd);
    EXPECT_EQ(0u, H264_DEC.operations->GetMemSize(&huge, &bytes));
    EXPECT_EQ(0x7FFFFFFF, bytes);
}

TEST(H264Module, NamesTheMemoryThatItLacks) {
    const VidDecParam param = Param(1920, 1080);
    std::vector<u32> answers;
    // The arena grows from 16 KiB in steps of 32 KiB until opening succeeds, so that a different
    // allocation is the first to fail as it grows. An allocation smaller than a step can be
    // skipped, so its error may not turn up.
    for (s32 bytes = 16 << 10; answers.empty() || answers.back() != 0; bytes += 32 << 10) {
        VideoManagerConfig config = {};
        config.l32ArenaBytes = bytes;
        VideoManager* manager = nullptr;
        ASSERT_EQ(0, VideoManagerOpen(&manager, &config));
        void* handle = nullptr;
        answers.push_back(H264_DEC.operations->Open(&handle, &param, manager));
        // The handle decides, not the answer, so a decoder that failed halfway but left a handle
        // is closed before its manager goes.
        if (handle) H264_DEC.operations->Close(handle);
        VideoManagerClose(manager);
    }
    // Only the presence of each error is checked, neither the order nor how often it came.
    for (const u32 error :
         {kErrors["ERR_VID_H264DEC_FASTMEM_PERSIST_MTDECODER"], kErrors["ERR_VID_H264DEC_SLOWMEM_PERSIST_MT_BSBUF"],
          kErrors["ERR_VID_H264DEC_FASTMEM_PERSIST_PTDECODER"], kErrors["ERR_VID_H264DEC_SLOW_MEM_PU8Y"],
          kErrors["ERR_VID_H264DEC_SLOW_MEM_DI_PREFIELD_BUF"]})
        EXPECT_NE(0, std::ranges::count(answers, error)) << std::hex << error;
}

TEST(H264Module, AnswersAboutItself) {
    const VidDecoderOps& operations = *H264_DEC.operations;
    VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, 9};
    const VidDecParam param = Param(352, 288, &threads);
    test::CodecInstance decoder(H264_DEC, param);
    // Opening writes the number of threads really used back into the host's item: 9 were asked
    // for, 7 granted.
    EXPECT_EQ(7, threads.l32Count);
    VidDecParam status = {};
    EXPECT_EQ(0u, operations.GetStatus(decoder.handle, &status));
    // The comparison stops in front of the extension pointer, which need not come back.
    EXPECT_EQ(0, std::memcmp(&status.tCodec, &param.tCodec, offsetof(VidDecCodecPart, ptExtension)));

    char text[100];
    s32 length = 0;
    // The room demanded is fixed at 100 bytes, although the text has only 71: one byte less is
    // refused.
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_GET_VERSION"], operations.GetVersion(text, 99, &length));
    EXPECT_EQ(0u, operations.GetVersion(text, 100, &length));
    EXPECT_EQ(71, length);
    // 24 bytes are just enough for the 23 characters of the name and the terminating zero.
    EXPECT_EQ(0u, operations.AnalyzeErrorCode(0xA1C20060, 24, text));
    EXPECT_STREQ("ERR_VID_H264DEC_DI_MODE", text);

    const VidDeinterlaceItem unknownMode = {VID_ITEM_DEC_DEINTERLACE, 1, 4};
    const VidDecParam wrong = Param(352, 288, &unknownMode);
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_DI_MODE"], test::CodecInstance(H264_DEC, wrong).opened);
}

// A frame of a level each
Bytes Frame(const StreamParams& params, s32 level, u32 frameNum, char type = 'I') {
    return WritePicture(params, {.type = type,
                                 .level = level,
                                 .frameNum = frameNum,
                                 .poc = static_cast<s32>(2 * frameNum),
                                 .idr = frameNum == 0 && type == 'I',
                                 .activeRefs = 1});
}

TEST(H264Module, HoldsTwoPicturesBackUnlessBaseline) {
    for (const u32 profile : {66u, 77u}) {
        const StreamParams params = {.profile = profile};
        H264Decoder decoder(32, 64);
        for (u32 i = 0; i < 4; ++i) {
            decoder.input.u32UserValue = 100 + i;
            const Bytes frame = Frame(params, 10, i);
            // Profile 66 delivers at once. Profile 77 answers VID_NO_PICTURE twice, then each call
            // delivers the picture from two calls before, and the flush brings the last two.
            const bool delivers = profile == 66 || i >= 2;
            EXPECT_EQ(delivers ? 0u : VID_NO_PICTURE, decoder.Decode(i == 0 ? WriteParamSets(params) + frame : frame));
            EXPECT_EQ(delivers ? 0 : 1, decoder.output.l32NoPicture);
        }
        decoder.Flush();
        ASSERT_EQ(4u, decoder.pictures.size());
        // The value belongs to the picture, not to the call: in profile 77 the third call passes
        // 102 in and gets 100 out.
        for (u32 i = 0; i < 4; ++i)
            EXPECT_EQ(100 + i, decoder.pictures[i].output.u32UserValue);
    }
}

TEST(H264Module, InputsWithoutAPicture) {
    const StreamParams params = {.profile = 66};
    H264Decoder decoder(32, 64);
    // Flushing before any input must do no harm to what follows.
    decoder.Flush();
    const Bytes frame = Frame(params, 10, 0);
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_SLICE_PPS_VALID"], decoder.Decode(frame));
    EXPECT_EQ(VID_NO_PICTURE, decoder.Decode(WriteParamSets(params)));
    EXPECT_EQ(0u, decoder.Decode(frame));
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_NALU_START_CODE"], decoder.Decode({0, 0, 0, 0}));
    // The answer to this call is left open. What counts is that the same frame, which decoded
    // before, then lacks its parameter sets.
    decoder.Decode(frame, VID_DECFLAG_FORGET_PARAM_SETS);
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_SLICE_PPS_VALID"], decoder.Decode(frame));
}

TEST(H264Module, RefusesPicturesAfterAnErrorUpToTheNextKeyPicture) {
    const StreamParams params = {.profile = 66};
    H264Decoder decoder(32, 64);
    const Bytes sets = WriteParamSets(params);
    EXPECT_EQ(0u, decoder.Decode(sets + Frame(params, 10, 0)));
    const Bytes lostReference = WritePicture(params, {.type = 'P', .level = 1, .frameNum = 1, .poc = 2});
    const u32 error = decoder.Decode(lostReference);
    // Codes above VID_NO_PICTURE are errors; that value itself only says that nothing came out.
    EXPECT_GT(error, VID_NO_PICTURE);
    EXPECT_EQ(error, decoder.Decode(Frame(params, 0, 2, 'P')));
    EXPECT_EQ(0u, decoder.Decode(Frame(params, 30, 3)));
    EXPECT_EQ(0u, decoder.Decode(Frame(params, 0, 4, 'P')));
    EXPECT_EQ((std::vector<u32>{10, error, error, 30, 30}), decoder.answers);

    H264Decoder narrow(16, 64);
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_BSWIDTH_GREATER_MAXDECWIDTH"], narrow.Decode(sets + Frame(params, 30, 0)));
}

TEST(H264Module, RefusesABlockWithMoreCoefficientsThanPlaces) {
    // One Intra 16x16 macroblock. The token of its first block of 15 coefficients says 16.
    const Bytes stream = {0,    0,    0,    1,    0x67, 0x42, 0,    0x1E, 0xDA, 0x79, 0,    0,    0,
                          1,    0x68, 0xCE, 0x3C, 0x80, 0,    0,    0,    1,    0x65, 0x88, 0x84, 0xA0,
                          0x87, 0,    4,    0xAA, 0xAA, 0xAA, 0xAA, 0x0C, 0x3F, 0xFF, 0xC0};
    // Such a block has its DC coefficient coded apart, which leaves 15 places. Which error comes
    // back is not laid down, only that there is one.
    EXPECT_GT(H264Decoder(16, 16).Decode(stream), VID_NO_PICTURE);
}

TEST(H264Module, ALostFieldIsReported) {
    const StreamParams params = {.profile = 66, .framesOnly = false};
    const VidSwitchItem map = {VID_ITEM_DEC_VALID_MAP, 1};
    H264Decoder decoder(32, 64, &map);
    VidDecOutItem item = {};
    item.u32Type = VID_ITEM_DEC_OUT_VALID_AREA;
    // The output keeps pointing to this item, so it must live as long as the decoder is in use,
    // and each answer replaces the one before.
    decoder.output.ptItems = &item;
    const auto decode = [&](char type, u32 frameNum, H264DecPicStruct structure) {
        return decoder.Decode(WritePicture(params, {.type = type,
                                                    .level = type == 'I' ? 10 : 0,
                                                    .frameNum = frameNum,
                                                    .poc = static_cast<s32>(2 * frameNum),
                                                    .idr = type == 'I',
                                                    .structure = structure,
                                                    .activeRefs = 1}));
    };
    decoder.Decode(WriteParamSets(params));
    // The first top field waits for its partner. A top field of the next frame proves that the
    // partner is lost, and the bottom field then completes frame 1.
    EXPECT_EQ(VID_NO_PICTURE, decode('I', 0, kTopField));
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_LOST_FIELD"], decode('P', 1, kTopField));
    EXPECT_EQ(0u, decode('P', 1, kBottomField));
    EXPECT_EQ(0, item.l32ValidArea);  // something may refer to what was lost
}

TEST(H264Module, ChecksTheDigestInTheStream) {
    const StreamParams params = {.profile = 66};
    const VidSwitchItem check = {VID_ITEM_DEC_DIGEST_CHECK, 1};
    H264Decoder decoder(32, 64, &check);
    const Bytes unit = WriteParamSets(params) + Frame(params, 10, 0);
    // With the check switched on, a host that offers no item for the result gets an error.
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_PROCESS_CHECK_OUTPUT_PTR_NULL"], decoder.Decode(unit));

    // The digest covers the parameter sets and the frame, but not the message itself. Zero bytes
    // in its first half travel as 0xFF, while the second half goes in unchanged.
    Md5Digest digest = Md5::Of(unit.data(), unit.size());
    std::replace(digest.begin(), digest.begin() + 8, u8{0}, u8{0xFF});
    // The payload size of 40 is made up of 16 identifier bytes, 6 of text and numbers, 8 of
    // digest, 2 separators and 8 of digest. Header and trailing byte bring the message to 48.
    Bytes message = {0, 0, 0, 1, 0x26, 5, 40};
    message.insert(message.end(), 16, 0x55);
    message = message + Bytes{'O', 'R', 'M', 0, 1, 1} + Bytes(digest.begin(), digest.begin() + 8) + Bytes{1, 1} +
              Bytes(digest.begin() + 8, digest.end()) + Bytes{0x80};
    ASSERT_EQ(48u, message.size());
    VidDecOutItem item = {};
    item.u32Type = VID_ITEM_DEC_OUT_DIGEST;
    decoder.output.ptItems = &item;
    EXPECT_EQ(0u, decoder.Decode(unit + message));
    EXPECT_EQ(1, item.l32Value);
    Bytes damaged = unit;
    damaged[unit.size() / 2] ^= 1;
    // The answer is not checked, since the flipped bit may or may not break the syntax. The next
    // intact unit shows that a mismatch does not stick.
    decoder.Decode(damaged + message);
    EXPECT_EQ(0, item.l32Value);
    decoder.Decode(unit + message);
    EXPECT_EQ(1, item.l32Value);
}

TEST(H264Module, TellsHowMuchOfAPictureIsValid) {
    const StreamParams params = {.profile = 66};
    const VidSwitchItem map = {VID_ITEM_DEC_VALID_MAP, 1};
    H264Decoder decoder(32, 64, &map);
    VidDecOutItem item = {};
    item.u32Type = VID_ITEM_DEC_OUT_VALID_AREA;
    decoder.output.ptItems = &item;
    const Bytes picture = WritePicture(params, {.type = 'I', .level = 10, .idr = true, .lowerLevel = 20});
    const Bytes startCode = {0, 0, 0, 1};
    // The search starts behind the first start code, so it finds the second slice, which holds the
    // lower half of the picture.
    const auto second = std::search(picture.begin() + 4, picture.end(), startCode.begin(), startCode.end());
    const Bytes upper(picture.begin(), second), lower(second, picture.end());
    // One decoder runs through these in order, and each case builds on the references that the
    // previous ones left. A complete P picture is therefore only 50 percent valid after a hole,
    // and 0 after a gap in the frame numbers, as from 1 to 3.
    const struct {
        const char* name;
        Bytes input;
        s32 validArea;
    } cases[] = {{"whole", WriteParamSets(params) + picture, 100},
                 {"slices out of order", lower + upper, 100},
                 {"a slice lost", upper, 50},
                 {"that hole repeated", Frame(params, 0, 1, 'P'), 50},
                 {"a slice lost in front of the next picture", upper + Frame(params, 30, 1), 50},
                 {"made whole", Frame(params, 10, 1), 100},
                 {"behind a lost picture", Frame(params, 0, 3, 'P'), 0},
                 {"refreshed", Frame(params, 10, 4), 100}};
    for (const auto& [name, input, validArea] : cases) {
        EXPECT_EQ(0u, decoder.Decode(input)) << name;
        EXPECT_EQ(validArea, item.l32ValidArea) << name;
        // The upper half is 10 in all cases. Where the input holds two pictures, this shows that
        // the answer is about the first and not the one of level 30.
        EXPECT_EQ(10, decoder.pictures.back().samples.front()) << name;
    }
}

// The first samples of the first two lines
std::pair<s32, s32> FirstLines(const DecodedPicture& picture) {
    return {picture.samples[0], picture.samples[static_cast<size_t>(picture.width)]};
}

// Where data is missing in the middle, arithmetic decoding seldom stumbles, but it does not end with the picture
// either.
TEST(H264Module, NoticesThatDataIsLeftOver) {
    const std::vector<Bytes> units = SplitAccessUnits(test::ReadFile(ORV_STREAMS_DIR "/h264/05-cabac-main.264"));
    const ptrdiff_t tenth = std::ssize(units[1]) / 10;
    for (ptrdiff_t hole = 1; hole < 10; ++hole) {
        H264Decoder decoder(352, 288);
        decoder.Decode(units[0]);
        Bytes damaged = units[1];
        // Cuts out half a tenth: of 1000 bytes, hole 3 removes bytes 300 to 349. The first unit
        // stays intact, so the single error expected comes from the second.
        damaged.erase(damaged.begin() + hole * tenth, damaged.begin() + hole * tenth + tenth / 2);
        decoder.Decode(damaged);
        decoder.Flush();
        EXPECT_EQ(1u, decoder.errors.size()) << hole;
    }
}

TEST(H264Module, WeavesAndDeinterlacesFields) {
    const StreamParams params = {.widthInMbs = 22, .heightInMbs = 30, .profile = 66};
    // The upper half is 10 and the lower half 20. Taken as a frame, the first two lines are both
    // 10; taken as two fields stored one above the other, weaving puts 10 and 20 on alternate
    // lines.
    const Bytes fields = WritePicture(params, {.type = 'I', .level = 10, .idr = true, .lowerLevel = 20});
    Bytes message = {0, 0, 0, 1, 6, 5, 26};  // names the structure
    message.insert(message.end(), 16, 0x55);
    message = message + Bytes{'V', '6', '0', '3', 'F', 'I', 'E', 'L', 'D', 0, 0x80};
    const VidStructHintItem hint = {VID_ITEM_DEC_STRUCT_HINT, 352, 480, VID_IMAGE_FIELD};

    H264Decoder told(352, 480), hinted(352, 480, &hint);
    EXPECT_EQ(0u, told.Decode(WriteParamSets(params) + fields));
    EXPECT_EQ(0u, told.Decode(WriteParamSets(params) + message + fields));
    // Neither the sets nor the message are sent again, so the structure learnt before still
    // applies. Deinterlacing keeps the first line and replaces the second, whose exact value is
    // left open.
    EXPECT_EQ(0u, told.Decode(fields, VID_DECFLAG_DEINTERLACE));
    EXPECT_EQ(0u, hinted.Decode(WriteParamSets(params) + fields));
    EXPECT_EQ(std::pair(10, 10), FirstLines(told.pictures[0]));
    EXPECT_EQ(std::pair(10, 20), FirstLines(told.pictures[1]));
    EXPECT_EQ(10, FirstLines(told.pictures[2]).first);
    EXPECT_NE(20, FirstLines(told.pictures[2]).second);
    EXPECT_EQ(std::pair(10, 20), FirstLines(hinted.pictures[0]));
}

TEST(H264Module, DescribesMacroblocksOnRequest) {
    const StreamParams params = {.profile = 66};
    H264Decoder decoder(32, 64);
    VidMbInfo info[9] = {};
    // A picture of 32x64 has 8 macroblocks. The ninth entry is a guard that must keep its value.
    info[8].s16MvX = 99;
    decoder.input.u8MbInfo = 1;
    decoder.output.ptMbInfo = info;
    EXPECT_EQ(0u, decoder.Decode(WriteParamSets(params) + Frame(params, 10, 0)));
    EXPECT_EQ(kSliceI, info[7].u8SliceType);
    EXPECT_EQ(0u, decoder.Decode(Frame(params, 0, 1, 'P')));
    EXPECT_EQ(kSliceP, info[7].u8SliceType);
    EXPECT_EQ(1, info[7].u8L0Only);
    EXPECT_EQ(99, info[8].s16MvX);

    const StreamParams fields = {.profile = 66, .framesOnly = false};  // those of the bottom field come second
    decoder.Decode(WriteParamSets(fields) +
                   WritePicture(fields, {.type = 'I', .level = 10, .idr = true, .structure = kTopField}));
    EXPECT_EQ(0u, decoder.Decode(
                      WritePicture(fields, {.type = 'P', .level = 0, .structure = kBottomField, .activeRefs = 1})));
    // Each field has 4 macroblocks, so entries 0 to 3 describe the top field and 4 to 7 the bottom
    // field.
    EXPECT_EQ(kSliceI, info[0].u8SliceType);
    EXPECT_EQ(kSliceP, info[4].u8SliceType);
}

// The store has held a described I picture before.
TEST(H264Module, DescribesNothingOfOlderPictures) {
    const StreamParams params = {.framesOnly = false};
    const Bytes key = WriteParamSets(params) + Frame(params, 10, 0);
    for (const bool lostField : {true, false}) {
        H264Decoder decoder(32, 64);
        VidMbInfo info[8] = {};
        decoder.output.ptMbInfo = info;
        decoder.input.u8MbInfo = 1;
        decoder.Decode(key);
        // Pictures are held back with these parameters, so only flushing brings out the picture
        // and its description.
        decoder.Flush();
        ASSERT_EQ(kSliceI, info[7].u8SliceType);
        decoder.input.u8MbInfo = lostField;  // else the host asks only when the picture comes out
        decoder.Decode(lostField ? WritePicture(params, {.type = 'I', .level = 9, .idr = true, .structure = kTopField})
                                 : key);
        decoder.input.u8MbInfo = 1;
        decoder.Flush();
        EXPECT_EQ(2u, decoder.pictures.size());
        // With a lost field, the first four entries describe the top field that came. The rest
        // must be cleared, not left as the previous picture filled them. Without a request at
        // decoding time, everything reads 0.
        EXPECT_EQ(lostField ? kSliceI : 0, info[3].u8SliceType);
        EXPECT_EQ(0, info[7].u8SliceType) << lostField;
    }
}

TEST(H264Module, WritesNoMoreThanTheHostHasRoomFor) {
    const StreamParams large = {.widthInMbs = 4, .heightInMbs = 4}, small = {};
    H264Decoder decoder(64, 64);
    decoder.Decode(WriteParamSets(large) + Frame(large, 10, 0));
    // The large picture is still held back here. It no longer fits the new size, so it is dropped,
    // and the flush delivers only the small one.
    EXPECT_EQ(0u, decoder.SetSize(32, 64));
    decoder.Decode(WriteParamSets(small) + Frame(small, 20, 0));
    decoder.Flush();
    ASSERT_EQ(1u, decoder.pictures.size());
    EXPECT_EQ(32, decoder.pictures[0].width);
    EXPECT_EQ(kErrors["ERR_VID_H264DEC_BSWIDTH_GREATER_MAXDECWIDTH"],
              decoder.Decode(WriteParamSets(large) + Frame(large, 10, 0)));

    // 48x80 samples are coded, but cropping by 16 leaves 32x64, which the decoder accepts. The
    // host's size allows for 8 descriptions, so entry 8 must stay untouched although 15
    // macroblocks are coded. The array has room for all 15, so that an overrun shows as a wrong
    // value.
    const StreamParams cropped = {.widthInMbs = 3, .heightInMbs = 5, .profile = 66, .crop = 16};
    H264Decoder described(32, 64);
    VidMbInfo info[15] = {};
    described.input.u8MbInfo = 1;
    described.output.ptMbInfo = info;
    EXPECT_EQ(0u, described.Decode(WriteParamSets(cropped) + Frame(cropped, 10, 0)));
    EXPECT_EQ(kSliceI, info[7].u8SliceType);
    EXPECT_EQ(0, info[8].u8SliceType);
}

TEST(H264Module, FillsTheLowerHalfOfHalfPictures) {
    VideoManager* manager = nullptr;
    const VideoManagerConfig config = {1 << 16};
    ASSERT_EQ(0, VideoManagerOpen(&manager, &config));
    static H264DecDPB dpb;
    H264DecAllocDPB(dpb, manager, 32, 64, 1, false);
    H264DecFrameStore& store = *H264DecFindFreeStore(dpb);
    // Negative or large coordinates reach into the borders around the picture.
    const auto sample = [&store](s32 x, s32 y) -> u8& { return store.pu8Y[y * store.tGeometry.l32YStride + x]; };
    for (s32 y = 0; y < 32; ++y)
        for (s32 x = 0; x < 32; ++x)
            sample(x, y) = static_cast<u8>(4 * y);
    store.u8Borders = kHalfBorders;
    H264DecExtendBorderRow(store, kFrameBorders);
    for (s32 y = 2; y < 29; ++y)
        EXPECT_EQ(4 * y + 2, sample(y, 32 + y));  // between two lines
    // Past the last line the picture continues with its value of 124, so both the final
    // interpolated line and the borders beside and below it hold 124.
    EXPECT_EQ(4 * 31, sample(-1, 63));
    EXPECT_EQ(4 * 31, sample(40, 80));
    // The pictures come from the manager's memory, so they have to be given back before it closes.
    H264DecFreeDPB(dpb);
    VideoManagerClose(manager);
}

}  // namespace
}  // namespace orv
