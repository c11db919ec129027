#include <cstring>
#include <memory>
#include <vector>

#include "frame_fixture.h"

namespace orv {
namespace {

using Bytes = std::vector<uint8_t>;

const Bytes kAccessUnit = {0, 0, 1, 0x65};

VidDecParam Param(uint32_t codec, int32_t width, int32_t height) {
    VidDecParam param = {};
    param.tCodec.u32CodecId = codec;
    param.tCodec.l32MaxWidth = width;
    param.tCodec.l32MaxHeight = height;
    param.tOutput = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};
    return param;
}

class DecoderFrame : public FrameTest {
 protected:
    uint32_t Open(VidDecParam param) {
        picture_.assign(static_cast<size_t>(param.tOutput.l32YStride) * param.tOutput.l32Height * 3 / 2, 0);
        return VideoUnitDecoderOpen(&decoder_, &param);
    }
    uint32_t Change(VidDecParam param) { return VideoUnitDecoderSetParam(decoder_, &param); }
    uint32_t Decode(const Bytes& stream = kAccessUnit) {
        VidDecInput input = input_;
        input.pu8Stream = stream.data();
        input.l32Length = static_cast<int32_t>(stream.size());
        output_.pu8Picture = picture_.data();
        return VideoUnitDecoderProcess(decoder_, &input, &output_);
    }
    void Close() { EXPECT_EQ(0u, VideoUnitDecoderClose(decoder_)); }

    VideoUnitDecoder* decoder_ = nullptr;
    VidDecInput input_ = {};
    VidDecOutput output_ = {};
    Bytes picture_;
};
INSTANTIATE_TEST_SUITE_P(Mode, DecoderFrame, testing::Values("0", "1"));

TEST_P(DecoderFrame, DeliversTheCodecsPictures) {
    static const VidDecModeParam kDirect = {VID_DECMODE_DIRECT, 0};
    for (const VidDecModeParam* mode : {&kDirect, static_cast<const VidDecModeParam*>(nullptr)}) {
        for (const int32_t stride : {64, 80}) {
            if (mode && stride > 64) continue;
            VidDecParam param = Param(VID_CODEC_H264, 64, 48);
            param.tOutput.l32YStride = stride;
            param.ptMode = mode;
            ASSERT_EQ(0u, Open(param));
            input_.u32UserValue = 77;
            output_.l32NoPicture = 5;  // the host's
            EXPECT_EQ(0u, Decode());
            EXPECT_EQ(64, output_.l32Width);
            EXPECT_EQ(48, output_.l32Height);
            EXPECT_EQ(int32_t{VID_PICTURE_P}, output_.l32PictureType);
            EXPECT_EQ(77u, output_.u32UserValue);
            EXPECT_EQ(5, output_.l32NoPicture);
            EXPECT_EQ(mode != nullptr, Record().decodedInto == picture_.data());
            const uint8_t* chroma = picture_.data() + stride * 48;
            EXPECT_EQ(FakeSample(0, 63, 47), chroma[64 - stride - 1]);
            EXPECT_EQ(FakeSample(1, 31, 0), chroma[31]);
            EXPECT_EQ(FakeSample(2, 0, 0), chroma[stride / 2 * 24]);
            Close();
        }
    }
}

TEST_P(DecoderFrame, DecodesDirectlyOnlyIntoABuffer) {
    static const VidDecModeParam kDirect = {VID_DECMODE_DIRECT, 0};
    VidDecParam param = Param(VID_CODEC_H264, 64, 48);
    param.ptMode = &kDirect;
    ASSERT_EQ(0u, Open(param));
    for (const uint32_t flags : {0u, 0xCDCD0000u | VID_DECFLAG_NO_OUTPUT}) {  // the second is no flag word
        input_.u32Flags = flags;
        VidDecOutput nowhere = {};
        EXPECT_EQ("ERR_VID_DEC_PROCESS_HANDLE", DecoderErrorName(VideoUnitDecoderProcess(decoder_, &input_, &nowhere)));
    }
    Close();
}

TEST_P(DecoderFrame, CountsNoStridesInPackedOutput) {
    VidDecParam param = Param(VID_CODEC_H264, 64, 48);
    param.tOutput.u32YuvType = VID_YUV_422;
    param.tOutput.l32YStride = 128;  // in bytes, as some hosts give it
    ASSERT_EQ(0u, Open(param));
    for (int i = 0; i < 2; ++i) {
        picture_.assign(64 * 48 * 2, 0);
        EXPECT_EQ(0u, Decode());
        EXPECT_EQ(FakeSample(2, 0, 0), picture_[picture_.size() - 2]);
        EXPECT_EQ(FakeSample(0, 0, 1), picture_[129]);
        EXPECT_EQ(0u, Change(param));
    }
    param.tOutput.u32YuvType = VID_YUV_NV12;  // Open takes it
    EXPECT_EQ("ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT", DecoderErrorName(Change(param)));
    Close();
}

TEST_P(DecoderFrame, PassesOnWhatTheCodecAnswers) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    for (const uint32_t answer : {VID_NO_PICTURE, kFakeCodecError}) {
        Script().processAnswer = answer;
        output_ = {};
        EXPECT_EQ(answer, Decode());
        EXPECT_EQ(1, output_.u8LastPicture);
        EXPECT_EQ(0, output_.l32Width);
    }
    EXPECT_EQ("ERR_VID_DEC_PROCESS_HANDLE", DecoderErrorName(VideoUnitDecoderProcess(decoder_, nullptr, &output_)));
    Close();
}

TEST_P(DecoderFrame, TellsOfADamagedPictureOnlyWhereTheHostHasIt) {
    static const VidDecModeParam kDirect = {VID_DECMODE_DIRECT, 0};
    for (const VidDecModeParam* mode : {&kDirect, static_cast<const VidDecModeParam*>(nullptr)}) {
        VidDecParam param = Param(VID_CODEC_H264, 64, 48);
        param.ptMode = mode;
        ASSERT_EQ(0u, Open(param));
        Script().processAnswer = kFakeCodecError;
        Script().writesInSpite = true;
        output_ = {};
        EXPECT_EQ(kFakeCodecError, Decode());
        EXPECT_EQ(mode ? 64 : 0, output_.l32Width);
        EXPECT_EQ(mode ? FakeSample(2, 0, 0) : 0, picture_[64 * 48 * 5 / 4]);
        Close();
    }
}

TEST_P(DecoderFrame, FollowsTheSizeOfThePictures) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    struct Case {
        int32_t width, height;
        bool converted;
    };
    // A size that the converter refuses gives an error for every such picture, and no old geometry.
    for (const Case& c : {Case{64, 48, true}, Case{32, 24, true}, Case{33, 24, false}, Case{33, 24, false},
                          Case{2, 2, true}, Case{64, 48, true}}) {
        Script().width = c.width;
        Script().height = c.height;
        picture_.assign(picture_.size(), 0);
        EXPECT_EQ(c.converted, Decode() == 0);
        EXPECT_EQ(c.width, output_.l32Width);
        EXPECT_EQ(c.converted ? FakeSample(2, 0, 0) : 0, picture_.back());
    }
    input_.l32NoPostProc = 1;
    picture_.assign(picture_.size(), 0);
    EXPECT_EQ(0u, Decode());
    EXPECT_EQ(0, picture_.back());
    Close();
}

TEST_P(DecoderFrame, SmoothsPicturesOfSuitableSizes) {
    static const VidDecModeParam kDeblock = {VID_DECMODE_FILTER, 3};
    struct Case {
        int32_t maxWidth, maxHeight, width, height;
        const VidDecModeParam* mode;
        bool smoothed;
    };
    for (const Case& c : {Case{64, 48, 64, 48, nullptr, false}, Case{64, 48, 64, 48, &kDeblock, true},
                          Case{64, 48, 48, 32, &kDeblock, true}, Case{64, 48, 36, 28, &kDeblock, false},
                          Case{640, 480, 640, 480, nullptr, true}, Case{800, 600, 640, 480, nullptr, true},
                          Case{800, 600, 320, 240, nullptr, false}, Case{704, 576, 640, 480, nullptr, false}}) {
        SCOPED_TRACE(testing::Message() << c.maxWidth << " " << c.width);
        VidDecParam param = Param(VID_CODEC_H264, c.maxWidth, c.maxHeight);
        param.tOutput = Param(0, c.width, c.height).tOutput;
        param.ptMode = c.mode;
        Script().width = c.width;
        Script().height = c.height;
        ASSERT_EQ(0u, Open(param));
        EXPECT_EQ(0u, Decode());
        int changed = 0, far = 0;
        for (int y = 0; y < c.height; ++y)
            for (int x = 0; x < c.width; ++x) {
                const int difference = static_cast<int8_t>(picture_[y * c.width + x] - FakeSample(0, x, y));
                changed += difference != 0;
                far += std::abs(difference) > 10;
            }
        EXPECT_EQ(c.smoothed, changed > 0);
        EXPECT_LT(far, c.width * c.height / 10);
        const Bytes first = picture_;
        param.ptMode = nullptr;  // all stays as it was
        EXPECT_EQ(0u, Change(param));
        EXPECT_EQ(0u, Decode());
        EXPECT_TRUE(first == picture_);
        param.tCodec.u32CodecId = VID_CODEC_JPEG;  // only deblocked
        EXPECT_EQ(0u, Change(param));
        EXPECT_EQ(0u, Decode());
        EXPECT_EQ(c.smoothed && !c.mode, first != picture_);
        Close();
    }
}

TEST_P(DecoderFrame, OpensOnlyWhatItCanServe) {
    VidDecParam unknown = Param(VID_CODEC_MPEG2, 64, 48);  // not linked
    VidDecParam layout = Param(VID_CODEC_H264, 64, 48);
    layout.tOutput.u32YuvType = VID_YUV_YV12;
    VidDecParam huge = Param(VID_CODEC_H264, 64, 48);
    huge.tCodec.l32MaxWidth = huge.tCodec.l32MaxHeight = INT32_MAX;
    EXPECT_EQ("ERR_VID_SELF_DEC_TYPE", DecoderErrorName(Open(unknown)));
    EXPECT_EQ("ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT", DecoderErrorName(Open(layout)));
    EXPECT_EQ("ERR_VID_DEC_OPEN_MEM_INIT", DecoderErrorName(Open(huge)));
    Script().openAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Open(Param(VID_CODEC_H264, 64, 48)));
    EXPECT_EQ(nullptr, decoder_);
    EXPECT_EQ("ERR_VID_DEC_CLOSE_HANDLE", DecoderErrorName(VideoUnitDecoderClose(nullptr)));
}

TEST_P(DecoderFrame, ReplacesItsCodecOnlyWhenItMust) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    Script().width = 32;  // the stream is smaller than the codec expects
    Script().height = 24;
    struct Case {
        const char* error;
        uint32_t codec;
        int32_t width, height;
        int opened;  // codecs until then
    };
    for (const Case& c :
         {Case{"", VID_CODEC_H264, 64, 48, 1}, Case{"", VID_CODEC_H264, 32, 32, 1}, Case{"", VID_CODEC_H264, 64, 48, 1},
          Case{"ERR_VID_DEC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT", VID_CODEC_H264, 66, 48, 1},
          Case{"ERR_VID_DEC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT", VID_CODEC_H265, INT32_MIN, 48, 1},
          Case{"ERR_VID_DEC_SET_PARAM_MEM_NOT_ENOUGH", VID_CODEC_H265, 64, 48, 1},
          Case{"ERR_VID_SELF_DEC_TYPE", VID_CODEC_MPEG2, 64, 48, 1}, Case{"", VID_CODEC_H265, 32, 32, 2},
          Case{"", VID_CODEC_H264, 32, 32, 3}, Case{"", VID_CODEC_H264, 64, 48, 4}}) {
        SCOPED_TRACE(testing::Message() << c.codec << " " << c.width << " " << c.error);
        VidDecParam param = Param(c.codec, c.width, c.height);
        param.tOutput = Param(0, 64, 48).tOutput;
        EXPECT_EQ(c.error, DecoderErrorName(Change(param)));
        EXPECT_EQ(c.opened, Record().opened);
        EXPECT_EQ(0u, Decode());
        EXPECT_EQ(FakeSample(2, 0, 0), picture_.back());
    }
    Close();
}

TEST_P(DecoderFrame, RefusedChangeKeepsTheOldPictures) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    Script().setParamAnswer = kFakeCodecError;
    VidDecParam small = Param(VID_CODEC_H264, 64, 48);
    small.tOutput = Param(0, 32, 24).tOutput;
    EXPECT_EQ("ERR_VID_DEC_SET_PARAM_DECODE", DecoderErrorName(Change(small)));
    EXPECT_EQ(0u, Decode());
    EXPECT_EQ(FakeSample(2, 0, 0), picture_.back());
    Close();
}

TEST_P(DecoderFrame, WithoutCodecAnswersItsHandleErrorsUntilTheNextChange) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    Script().openAnswer = kFakeCodecError;
    EXPECT_EQ("ERR_VID_DEC_SET_PARAM_DECODE", DecoderErrorName(Change(Param(VID_CODEC_SVAC, 64, 48))));
    VidDecParam status = {};
    EXPECT_EQ("ERR_VID_DEC_PROCESS_HANDLE", DecoderErrorName(Decode()));
    EXPECT_EQ("ERR_VID_SELF_STATUS_HANDLE", DecoderErrorName(VideoUnitDecoderGetStatus(decoder_, &status)));
    EXPECT_EQ("ERR_VID_DEC_DEBUG_HANDLE", DecoderErrorName(VideoUnitDecoderDebug(decoder_, "")));
    input_.u8Flush = 1;  // hosts go on until nothing is left
    EXPECT_EQ(VID_NO_PICTURE, Decode());
    EXPECT_EQ(1, output_.u8LastPicture);
    input_.u8Flush = 0;
    Script().openAnswer = 0;
    EXPECT_EQ(0u, Change(Param(VID_CODEC_H264, 64, 48)));
    EXPECT_EQ(0u, Decode());
    Close();
}

TEST_P(DecoderFrame, TellsTheGenerationsOfSvacApart) {
    static const VidDecModeParam kDirect = {VID_DECMODE_DIRECT, 0};
    struct Case {
        Bytes stream;
        const char* error;
        uint32_t codec;  // that decoded
    };
    const Bytes svac = {0, 0, 0, 1, 0x27}, svac2 = {0, 0, 1, 0x80};
    for (const Case& c : {Case{svac, "", VID_CODEC_SVAC}, Case{svac2, "", VID_CODEC_SVAC2},
                          Case{{}, "ERR_VID_DEC_UNPACK_NALU_HEADER", VID_CODEC_SVAC},
                          Case{{0, 0, 0}, "ERR_VID_DEC_UNPACK_NALU_HEADER", VID_CODEC_SVAC},
                          Case{{0, 0, 1}, "ERR_VID_DEC_UNPACK_NALU_HEADER", VID_CODEC_SVAC},
                          Case{{0, 1, 0x80}, "ERR_VID_DEC_UNPACK_NALU_HEADER", VID_CODEC_SVAC},
                          Case{{0, 0, 2, 0x80}, "ERR_VID_DEC_UNPACK_NALU_HEADER", VID_CODEC_SVAC}}) {
        VidDecParam param = Param(VID_CODEC_SVAC, 64, 48);
        param.ptMode = c.codec == VID_CODEC_SVAC2 ? &kDirect : nullptr;
        ASSERT_EQ(0u, Open(param));
        EXPECT_EQ(c.error, DecoderErrorName(Decode(c.stream)));
        EXPECT_EQ(c.codec, Record().codecId);
        Close();
    }

    // From then on the host may go on asking for SVAC; a failed switch is tried again at the next picture.
    ASSERT_EQ(0u, Open(Param(VID_CODEC_SVAC, 64, 48)));
    Script().openAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Decode(svac2));
    Script().openAnswer = 0;
    EXPECT_EQ(0u, Decode(svac2));
    const int opened = Record().opened;
    EXPECT_EQ(0u, Change(Param(VID_CODEC_SVAC, 64, 48)));
    EXPECT_EQ(0u, Decode(svac));
    EXPECT_EQ(opened, Record().opened);
    EXPECT_EQ(uint32_t{VID_CODEC_SVAC2}, Record().codecId);
    // One damaged byte makes no SVAC2 of another codec.
    EXPECT_EQ(0u, Change(Param(VID_CODEC_H264, 64, 48)));
    EXPECT_EQ(0u, Decode(svac2));
    EXPECT_EQ(uint32_t{VID_CODEC_H264}, Record().codecId);
    Close();
}

// Hosts flush as long as pictures come.
TEST_P(DecoderFrame, FlushesSvacPicturesAheadOfSvac2Errors) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_SVAC, 64, 48)));
    Script().processAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Decode({0, 0, 1, 0x80}));
    input_.u8Flush = 1;
    Script().processAnswer = 0;
    EXPECT_EQ(0u, Decode());
    EXPECT_EQ(uint32_t{VID_CODEC_SVAC}, Record().codecId);
    Script().processAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Decode());
    EXPECT_EQ(uint32_t{VID_CODEC_SVAC2}, Record().codecId);
    Close();
}

// A host need not keep what a record names that leaves the logo on its way.
TEST_P(DecoderFrame, LogosGoOnWhenTheStreamTurnsOutToBeSvac2) {
    const Bytes others(16 * 8 * 3 / 2, 5);
    for (const bool wereOff : {false, true}) {
        // The last word does not count.
        auto onItsWay = std::make_unique<VidLogoStepItem>(VidLogoStepItem{VID_ITEM_LOGO_STEP, 0, wereOff});
        VidDecParam param = Param(VID_CODEC_SVAC, 64, 48);
        param.tOverlay = MakeOverlays();
        ASSERT_EQ(0u, Open(param));
        param.tOverlay.l32BannerLogoOn = !wereOff;
        EXPECT_EQ(0u, Change(param));
        param.tOverlay.l32BannerLogoOn = 1;
        param.tOverlay.tBannerLogo.atLogo[0].pu8Logo = others.data();
        param.tOverlay.tBannerLogo.atLogo[0].ptItem = onItsWay.get();
        EXPECT_EQ(0u, Change(param));
        onItsWay.reset();
        for (const Bytes& stream : {Bytes{0, 0, 0, 1, 0x27}, Bytes{0, 0, 1, 0x80}}) {
            EXPECT_EQ(0u, Decode(stream));
            EXPECT_EQ(wereOff ? "LB-" : "LBM", FindOverlays(picture_));
            EXPECT_NE(5, picture_[48]);
        }
        Close();
    }
}

// A logo that stays hidden need not suit the output that has come since.
TEST_P(DecoderFrame, HiddenLogosLetTheStreamTurnOutToBeSvac2) {
    const VidLogoStepItem hidden = {VID_ITEM_LOGO_STEP, 0, 0};
    VidDecParam param = Param(VID_CODEC_SVAC, 64, 48);
    param.tOverlay.l32BannerLogoOn = 1;
    param.tOverlay.tBannerLogo = MakeOverlays().tBannerLogo;
    param.tOverlay.tBannerLogo.atLogo[0].ptItem = &hidden;
    ASSERT_EQ(0u, Open(param));
    param.tOutput.u32YuvType = VID_YUV_422;
    EXPECT_EQ(0u, Change(param));
    picture_.resize(64 * 48 * 2);
    EXPECT_EQ(0u, Decode({0, 0, 1, 0x80}));
    Close();
}

TEST_P(DecoderFrame, DrawsOverlaysOnTheOutput) {
    VidDecParam param = Param(VID_CODEC_H264, 64, 48);
    param.tOutput.l32YStride = 80;
    param.tOverlay = MakeOverlays();
    ASSERT_EQ(0u, Open(param));
    const auto decoded = [&] {
        EXPECT_EQ(0u, Decode());
        return FindOverlays(picture_);
    };
    EXPECT_EQ("LBM", decoded());
    EXPECT_EQ(7, picture_[7 * 80]);

    // The codec refuses after the overlays have been set up: the host may free what it gave.
    for (const int32_t size : {1, 2}) {
        VidDecParam refused = param;
        refused.tOutput = Param(0, 64 * size, 48 * size).tOutput;
        const Bytes others(16 * 8 * 3 / 2, 5);
        refused.tOverlay.tBannerLogo.atLogo[0].pu8Logo = others.data();
        Script().setParamAnswer = kFakeCodecError;
        EXPECT_EQ("ERR_VID_DEC_SET_PARAM_DECODE", DecoderErrorName(Change(refused)));
    }
    EXPECT_EQ("LBM", decoded());
    Script().setParamAnswer = 0;
    param.tOverlay.l32BannerOn = 0;
    EXPECT_EQ(0u, Change(param));
    EXPECT_EQ("L-M", decoded());
    Close();
}

TEST_P(DecoderFrame, TellsWhetherSomethingMoved) {
    uint8_t moved = 9;
    VidDecParam param = Param(VID_CODEC_H264, 64, 48);
    param.tMotion = MakeMotion(&moved);
    ASSERT_EQ(0u, Open(param));
    ExpectWatchedFrames(param.tMotion, 64, 48);
    EXPECT_EQ(0u, Decode());
    EXPECT_EQ(0, moved);
    // The area lies outside of these pictures: an error for each of them, and then on as before.
    Script().width = 16;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ("ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_AREA", DecoderErrorName(Decode()));
    Script().width = 0;
    EXPECT_EQ(0u, Decode());
    param.tMotion.l32Mode = 0;
    param.tMotion.ptParam = kFreedAreas;
    EXPECT_EQ(0u, Change(param));
    Close();
}

TEST_P(DecoderFrame, LooksForMotionInEverySizeUpToThatOfOpen) {
    uint8_t moved = 0;
    const auto param = [&](int32_t mode, int32_t width, int32_t height) {
        VidDecParam wanted = Param(VID_CODEC_SVAC, width, height);
        wanted.tMotion = MakeMotion(&moved);
        wanted.tMotion.l32Mode = mode;
        return wanted;
    };
    for (const int32_t mode : {1, 2}) {
        ASSERT_EQ(0u, Open(param(mode, 1280, 720)));
        // Also an SVAC2 decoder that takes over while the detection is off.
        for (const Bytes& stream : {Bytes{0, 0, 1, 0x27}, Bytes{0, 0, 1, 0x80}}) {
            EXPECT_EQ(0u, Change(param(0, 1280, 720)));
            EXPECT_EQ(0u, Decode(stream));
            for (const int32_t share : {2, 1})
                EXPECT_EQ("", DecoderErrorName(Change(param(1, 1280 / share, 720 / share))));
            EXPECT_EQ(0u, Decode(stream));
        }
        Close();
    }
    // One that was not announced takes no room from the overlays.
    ASSERT_EQ(0u, Open(param(0, 512, 384)));
    EXPECT_EQ("", DecoderErrorName(Change(param(1, 176, 144))));
    VidDecParam overlaid = param(1, 64, 48);
    overlaid.tOverlay = MakeOverlays();
    EXPECT_EQ("", DecoderErrorName(Change(overlaid)));
    Close();
}

TEST_P(DecoderFrame, ReportsWhatItWasGiven) {
    VidDecCropParam crop = {VID_ITEM_DEC_CROP, 4, 0, 8, 0, 0, 2, 0, 0, 16, 128, 129};
    VidDecParam param = Param(VID_CODEC_H264, 64, 48);
    param.ptCrop = &crop;
    param.tMotion.l32UserWord = 7;
    ASSERT_EQ(0u, Open(param));
    const VidDecCropParam given = crop;
    crop = {VID_ITEM_DEC_CROP, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    VidDecParam status = {};
    status.ptCrop = &crop;
    EXPECT_EQ(0u, VideoUnitDecoderGetStatus(decoder_, &status));
    EXPECT_EQ(0, std::memcmp(&given, &crop, sizeof(crop)));
    EXPECT_EQ(0, std::memcmp(&param.tOutput, &status.tOutput, sizeof(param.tOutput)));
    EXPECT_EQ(7, status.tMotion.l32UserWord);
    EXPECT_EQ(0u, Decode());  // with lines painted below the picture
    EXPECT_EQ(129, picture_.back());
    VidDecStatis statis = {{1, 2, 3}};
    EXPECT_EQ(0u, VideoUnitDecoderGetStatis(decoder_, &statis));
    EXPECT_EQ(0u, statis.au32Words[2]);
    Close();
}

}  // namespace
}  // namespace orv
