#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "frame_fixture.h"

namespace orv {
namespace {

using Picture = std::vector<uint8_t>;

VidEncParam Param(uint32_t codec, int32_t width, int32_t height) {
    VidEncParam param = {};
    param.tCodec.u32CodecId = codec;
    param.tCodec.l32Width = width;
    param.tCodec.l32Height = height;
    param.tInput = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};
    param.tPicture = param.tInput;
    return param;
}

// A planar 4:2:0 picture with longer lines, if asked for; with V before U for YV12.
Picture MakePicture(int width, int height, int stride = 0, uint32_t yuvType = VID_YUV_420) {
    Picture picture;
    for (const int plane : {0, yuvType == VID_YUV_YV12 ? 2 : 1, yuvType == VID_YUV_YV12 ? 1 : 2}) {
        const int share = plane ? 2 : 1;
        for (int y = 0; y < height / share; ++y)
            for (int x = 0; x < std::max(width, stride) / share; ++x)
                picture.push_back(x < width / share ? FakeSample(plane, x, y) : 0);
    }
    return picture;
}

class EncoderFrame : public FrameTest {
 protected:
    uint32_t Open(VidEncParam param) { return VideoUnitEncoderOpen(&encoder_, &param); }
    uint32_t Change(VidEncParam param) { return VideoUnitEncoderSetParam(encoder_, &param); }
    uint32_t Encode(Picture picture, int32_t forceKey = 0) {
        const VidEncInput input = {picture.data(), forceKey, 0};
        uint8_t stream[1];
        VidEncOutput output = {stream, 0, 0};
        return VideoUnitEncoderProcess(encoder_, &input, &output);
    }
    void Close() { EXPECT_EQ(0u, VideoUnitEncoderClose(encoder_)); }

    VideoUnitEncoder* encoder_ = nullptr;
};
INSTANTIATE_TEST_SUITE_P(Mode, EncoderFrame, testing::Values("0", "1"));

TEST_P(EncoderFrame, GivesTheCodecPlanar420OfItsSize) {
    static const VidEncPreProcParam kDirect = {VID_PREPROC_DIRECT, 0, 0, 0};
    struct Case {
        const char* name;
        uint32_t yuvType, codecYuvType;
        int32_t stride;
        const VidEncPreProcParam* preProc;
    };
    for (const Case& c : {Case{"direct", VID_YUV_420, VID_YUV_420, 64, &kDirect},
                          Case{"as it is", VID_YUV_420, VID_YUV_420, 64, nullptr},
                          Case{"no stride given", VID_YUV_420, VID_YUV_420, 0, nullptr},
                          Case{"longer lines", VID_YUV_420, VID_YUV_420, 80, nullptr},
                          Case{"V before U", VID_YUV_YV12, VID_YUV_420, 64, nullptr},
                          Case{"V before U, told twice", VID_YUV_YV12, VID_YUV_YV12, 80, nullptr}}) {
        SCOPED_TRACE(c.name);
        VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
        param.tInput.u32YuvType = c.yuvType;
        param.tInput.l32YStride = c.stride;
        param.tPicture.u32YuvType = c.codecYuvType;
        param.ptPreProc = c.preProc;
        ASSERT_EQ(0u, Open(param));
        EXPECT_EQ(0u, Encode(MakePicture(64, 48, c.stride, c.yuvType), 1));
        EXPECT_EQ(MakePicture(64, 48), Record().picture);
        EXPECT_EQ(1, Record().forceKey);
        Close();
    }
}

TEST_P(EncoderFrame, RefusesPicturesWithShortLines) {
    VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
    param.tInput.l32YStride = 62;
    ASSERT_EQ(0u, Open(param));
    EXPECT_EQ("ERR_IMG_RESIZER_SELF_SRCSTRIDE_ILLEGAL", EncoderErrorName(Encode(MakePicture(62, 48))));
    Close();
}

TEST_P(EncoderFrame, OpensOnlyWhatItCanServe) {
    static const VidEncPreProcParam kDirectly = {VID_PREPROC_DIRECT, 0, 0, 0};
    struct Case {
        const char* error;
        std::function<void(VidEncParam&)> change;
    };
    const Case cases[] = {
        {"ERR_VID_SELF_ENC_TYPE", [](VidEncParam& p) { p.tCodec.u32CodecId = 0; }},
        {"ERR_VID_SELF_ENC_TYPE", [](VidEncParam& p) { p.tCodec.u32CodecId = VID_CODEC_MPEG4; }},  // not linked
        {"ERR_VID_ENC_OPEN_PRE_WIDTH_HEIGHT", [](VidEncParam& p) { p.tCodec.l32Width = 32; }},
        {"ERR_VID_ENC_OPEN_PRE_WIDTH_HEIGHT",  // the codec would read behind the host's picture
         [](VidEncParam& p) { p.tInput.l32Height = 32, p.ptPreProc = &kDirectly; }},
        {"ERR_VID_ENC_OPEN_INPUT_YUVTYPE_UNSUPPORT", [](VidEncParam& p) { p.tInput.u32YuvType = VID_YUV_NV12; }},
        {"ERR_VID_ENC_OPEN_INPUT_YUVTYPE_UNSUPPORT", [](VidEncParam& p) { p.tPicture.u32YuvType = VID_YUV_422; }},
        {"ERR_VID_ENC_OPEN_INPUT_YUVTYPE_UNSUPPORT",  // 4:2:2 from a chain that makes 4:2:0
         [](VidEncParam& p) { p.tCodec.u32CodecId = VID_CODEC_JPEG, p.tCodec.l32InterlaceType = VID_YUV_422P; }},
        {"ERR_VID_ENC_OPEN_MEM_INIT", [](VidEncParam& p) { p = Param(VID_CODEC_JPEG, INT32_MAX, INT32_MAX); }},
        {"ERR_VID_FAKE", [](VidEncParam&) { Script().openAnswer = kFakeCodecError; }},
    };
    for (const Case& c : cases) {
        Script() = {};
        VidEncParam param = Param(VID_CODEC_H264, 64, 48);
        c.change(param);
        EXPECT_EQ(c.error, EncoderErrorName(Open(param)));
        EXPECT_EQ(nullptr, encoder_);
    }
    EXPECT_EQ("ERR_VID_DEC_OPEN_HANDLE", EncoderErrorName(VideoUnitEncoderOpen(&encoder_, nullptr)));
}

TEST_P(EncoderFrame, ReplacesItsCodecInPlace) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    struct Case {
        const char* error;
        uint32_t codec;
        int32_t width, height;
        int opened;  // codecs until then
    };
    // A refused change leaves the encoder at work with what it had.
    for (const Case& c : {Case{"", VID_CODEC_H264, 64, 48, 1}, Case{"", VID_CODEC_H264, 32, 32, 2},
                          Case{"ERR_VID_ENC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT", VID_CODEC_H264, 128, 48, 2},
                          Case{"ERR_VID_ENC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT", VID_CODEC_H265, INT32_MIN, 48, 2},
                          Case{"ERR_VID_ENC_SET_PARAM_MEM_NOT_ENOUGH", VID_CODEC_H265, 64, 48, 2},
                          Case{"ERR_VID_SELF_ENC_TYPE", VID_CODEC_SVAC, 64, 48, 2}, Case{"", VID_CODEC_H265, 32, 48, 3},
                          Case{"", VID_CODEC_H264, 64, 48, 4}}) {
        static int32_t width, height;
        SCOPED_TRACE(c.error);
        EXPECT_EQ(c.error, EncoderErrorName(Change(Param(c.codec, c.width, c.height))));
        EXPECT_EQ(c.opened, Record().opened);
        if (!*c.error) width = c.width, height = c.height;
        const Picture picture = MakePicture(width, height);
        EXPECT_EQ(0u, Encode(picture));
        EXPECT_EQ(picture.size(), Record().picture.size());
    }
    Close();
}

TEST_P(EncoderFrame, RefusedChangeKeepsTheOldPictures) {
    VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
    param.tInput = {VID_YUV_420, VID_IMAGE_FRAME, 128, 96, 128, 64};
    ASSERT_EQ(0u, Open(param));
    EXPECT_EQ(0u, Encode(MakePicture(128, 96)));
    const Picture before = Record().picture;
    Script().setParamAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Change(Param(VID_CODEC_JPEG, 64, 48)));
    EXPECT_EQ(0u, Encode(MakePicture(128, 96)));
    EXPECT_EQ(before, Record().picture);
    Close();
}

// What SetParam opens lies behind the first codec's place, also when that codec took less than it answered.
TEST_P(EncoderFrame, KeepsItsModulesApartFromLaterCodecs) {
    static const VidEncPreProcParam kDeinterlace = {VID_PREPROC_DEINTERLACE, 1, 3, VID_IMAGE_FRM_I};
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H265, 64, 48)));
    for (const uint32_t codec : {VID_CODEC_H265, VID_CODEC_H264}) {
        VidEncParam param = Param(codec, 64, 48);
        param.ptPreProc = &kDeinterlace;
        EXPECT_EQ(0u, Change(param));
        EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
        EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
    }
    Close();
}

TEST_P(EncoderFrame, WithoutCodecAnswersItsHandleErrorsUntilTheNextChange) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    Script().openAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, Change(Param(VID_CODEC_JPEG, 64, 48)));
    VidEncParam status = {};
    EXPECT_EQ("ERR_VID_ENC_PROCESS_HANDLE", EncoderErrorName(Encode(MakePicture(64, 48))));
    EXPECT_EQ("ERR_VID_ENC_GET_STATUS_HANDLE", EncoderErrorName(VideoUnitEncoderGetStatus(encoder_, &status)));
    EXPECT_EQ("ERR_VID_ENC_DEBUG_HANDLE", EncoderErrorName(VideoUnitEncoderDebug(encoder_, "")));
    Script().openAnswer = 0;
    EXPECT_EQ(0u, Change(Param(VID_CODEC_H264, 64, 48)));
    EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
    Close();
}

TEST_P(EncoderFrame, ClosesEverythingAndReportsTheFirstFailure) {
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 64, 48)));
    Script().closeAnswer = kFakeCodecError;
    EXPECT_EQ(kFakeCodecError, VideoUnitEncoderClose(encoder_));
    EXPECT_EQ("ERR_VID_ENC_CLOSE_HANDLE", EncoderErrorName(VideoUnitEncoderClose(nullptr)));
}

TEST_P(EncoderFrame, FiltersNoiseWhereItIsUseful) {
    static const VidEncPreProcParam kOn = {VID_PREPROC_NOISE, 0, 1, 0};
    static const VidEncPreProcParam kOff = {VID_PREPROC_NOISE, 0, 0, 0};
    static const VidEncPreProcParam kOther = {5, 0, 1, 0};
    static const VidEncPreProcParam kDirect = {VID_PREPROC_DIRECT, 0, 0, 0};
    struct Case {
        uint32_t codec;
        int32_t width, height;
        const VidEncPreProcParam* preProc;
        bool filtered;
    };
    for (const Case& c : {Case{VID_CODEC_H264, 720, 576, nullptr, true}, Case{VID_CODEC_H264, 736, 576, nullptr, false},
                          Case{VID_CODEC_H264, 1280, 720, &kOn, true}, Case{VID_CODEC_H264, 64, 48, &kOff, false},
                          Case{VID_CODEC_H264, 64, 48, &kOther, false}, Case{VID_CODEC_JPEG, 64, 48, &kOn, false}}) {
        SCOPED_TRACE(testing::Message() << c.codec << " " << c.width);
        VidEncParam param = Param(c.codec, c.width, c.height);
        param.ptPreProc = c.preProc;
        ASSERT_EQ(0u, Open(param));
        // The first picture is blended with black.
        EXPECT_EQ(0u, Encode(MakePicture(c.width, c.height)));
        EXPECT_EQ(c.filtered, Record().picture != MakePicture(c.width, c.height));
        const std::string filterOnly = "h=vid/enc/temfilter";
        EXPECT_EQ(c.filtered, VideoUnitEncoderDebug(encoder_, filterOnly.c_str()) == 0);
        // It rests while the record has no use for it.
        VidEncParam jpeg = param, direct = param;
        jpeg.tCodec.u32CodecId = VID_CODEC_JPEG;
        direct.ptPreProc = &kDirect;
        for (const VidEncParam& resting : {jpeg, direct}) {
            EXPECT_EQ(0u, Change(resting));
            EXPECT_NE(0u, VideoUnitEncoderDebug(encoder_, filterOnly.c_str()));
            EXPECT_EQ(0u, Change(param));
            EXPECT_EQ(c.filtered, VideoUnitEncoderDebug(encoder_, filterOnly.c_str()) == 0);
        }
        Close();
    }
}

TEST_P(EncoderFrame, DeinterlacesWhenAskedOrHelpful) {
    static const VidEncPreProcParam kOn = {VID_PREPROC_DEINTERLACE, 1, 1, VID_IMAGE_FRM_I};
    static const VidEncPreProcParam kOff = {VID_PREPROC_DEINTERLACE, 0, 1, VID_IMAGE_FRM_I};
    struct Case {
        int32_t width, height, captureRate, frameRate;
        const VidEncPreProcParam* preProc;
        bool deinterlaced;
    };
    for (const Case& c : {Case{64, 48, 25, 12, &kOn, true}, Case{64, 48, 25, 12, nullptr, false},
                          Case{352, 480, 25, 12, nullptr, true}, Case{352, 480, 25, 25, nullptr, false},
                          Case{352, 480, 25, 12, &kOff, false}, Case{720, 576, 30, 25, nullptr, true}}) {
        SCOPED_TRACE(testing::Message() << c.width << " " << c.frameRate);
        VidEncParam param = Param(VID_CODEC_JPEG, c.width, c.height);
        param.tCodec.l32CaptureRate = c.captureRate;
        param.tCodec.l32FrameRate = c.frameRate;
        param.ptPreProc = c.preProc;
        ASSERT_EQ(0u, Open(param));
        Picture combed = MakePicture(c.width, c.height);
        for (int y = 0; y < c.height; ++y)
            std::fill_n(combed.begin() + y * c.width, c.width, y % 2 ? 200 : 40);
        EXPECT_EQ(0u, Encode(combed));
        EXPECT_EQ(c.deinterlaced, Record().picture != combed);
        Close();
    }
}

TEST_P(EncoderFrame, KeepsRoomForADeinterlacerThatIsSwitchedOff) {
    VidEncPreProcParam deinterlacer = {VID_PREPROC_DEINTERLACE, 0, 1, VID_IMAGE_FRM_I};
    VidEncParam param = Param(VID_CODEC_JPEG, 1920, 1080);
    param.ptPreProc = &deinterlacer;
    ASSERT_EQ(0u, Open(param));
    deinterlacer.l32WordA = 1;
    EXPECT_EQ("", EncoderErrorName(Change(param)));
    Close();
}

TEST_P(EncoderFrame, FiltersThatSetParamBringsServeEverySizeUpToThatOfOpen) {
    static const VidEncPreProcParam kDeinterlace = {VID_PREPROC_DEINTERLACE, 1, 1, VID_IMAGE_FRM_I};
    uint8_t moved = 0;
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 704, 576)));
    for (const int32_t width : {352, 704}) {
        VidEncParam param = Param(VID_CODEC_H264, width, 576);
        param.ptPreProc = &kDeinterlace;
        param.tMotion = MakeMotion(&moved);
        EXPECT_EQ("", EncoderErrorName(Change(param)));
        EXPECT_EQ(0u, Encode(MakePicture(width, 576)));
    }
    Close();

    // A deinterlacer that nobody asked for takes no room from the others.
    ASSERT_EQ(0u, Open(Param(VID_CODEC_H264, 1280, 720)));
    VidEncParam reduced = Param(VID_CODEC_H264, 704, 576);
    reduced.tCodec.l32CaptureRate = 25;
    reduced.tCodec.l32FrameRate = 12;
    EXPECT_EQ("", EncoderErrorName(Change(reduced)));
    VidEncParam watched = Param(VID_CODEC_H264, 352, 288);
    watched.tMotion = MakeMotion(&moved);
    EXPECT_EQ("", EncoderErrorName(Change(watched)));
    Close();
}

TEST_P(EncoderFrame, RequestsThatFindNoMemoryUseNoneUp) {
    const VidEncParam plain = Param(VID_CODEC_JPEG, 1920, 1080);
    ASSERT_EQ(0u, Open(plain));
    uint8_t moved = 0;
    VidEncParam param = plain;
    param.tMotion = MakeMotion(&moved);
    for (int i = 0; i < 10000; ++i)
        ASSERT_NE(0u, Change(param));
    param = plain;
    param.tOverlay = MakeOverlays();
    EXPECT_EQ("", EncoderErrorName(Change(param)));
    Close();
}

TEST_P(EncoderFrame, DrawsOverlaysBeforeTheCodec) {
    VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
    param.tOverlay = MakeOverlays();
    ASSERT_EQ(0u, Open(param));
    const auto encoded = [&] {
        EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
        return FindOverlays(Record().picture);
    };
    EXPECT_EQ("LBM", encoded());
    VidEncParam status = {};
    EXPECT_EQ(0u, VideoUnitEncoderGetStatus(encoder_, &status));
    EXPECT_EQ(param.tOverlay.tLogo.pu8Logo, status.tOverlay.tLogo.pu8Logo);
    EXPECT_EQ(1, status.tOverlay.tBannerLogo.l32LogoCount);

    param.tOverlay.tLogo.l32Left = 1;
    EXPECT_EQ("ERR_IMG_LOGO_FG_LEFT", EncoderErrorName(Change(param)));
    EXPECT_EQ("LBM", encoded());
    param.tOverlay.l32LogoOn = param.tOverlay.l32BannerLogoOn = 0;
    EXPECT_EQ(0u, Change(param));
    EXPECT_EQ("-B-", encoded());
    Close();
}

// Logos that are not drawn may have been released. Later records leave on their way those alone that they name again.
TEST_P(EncoderFrame, ForgetsMovingLogosThatAreSwitchedOff) {
    static const VidEncPreProcParam kDirect = {VID_PREPROC_DIRECT, 0, 0, 0};
    const VidLogoStepItem onItsWay = {VID_ITEM_LOGO_STEP, 0, 1};
    const std::vector<uint8_t> others(16 * 8 * 3 / 2, 5);
    VidEncParam first = Param(VID_CODEC_JPEG, 64, 48);
    first.tOverlay = MakeOverlays();
    VidEncParam off = first, direct = first, same = first;
    off.tOverlay.l32BannerLogoOn = 0;
    direct.ptPreProc = &kDirect;
    same.tOverlay.tBannerLogo.atLogo[0].ptItem = &onItsWay;
    VidEncParam another = same;
    another.tOverlay.tBannerLogo.atLogo[0].pu8Logo = others.data();
    const auto encoded = [&] {
        EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
        return FindOverlays(Record().picture);
    };
    for (const VidEncParam& without : {off, direct}) {
        ASSERT_EQ(0u, Open(first));
        EXPECT_EQ(0u, Change(without));
        EXPECT_EQ(0u, Change(same));
        EXPECT_EQ("LBM", encoded());
        EXPECT_EQ(0u, Change(without));
        Script().setParamAnswer = kFakeCodecError;
        EXPECT_EQ("ERR_VID_FAKE", EncoderErrorName(Change(first)));
        Script().setParamAnswer = 0;
        EXPECT_EQ(0u, Change(another));
        EXPECT_EQ("LB-", encoded());
        Close();
    }
}

TEST_P(EncoderFrame, TellsWhetherSomethingMoved) {
    uint8_t moved = 9;
    VidEncParam param = Param(VID_CODEC_JPEG, 64, 48);
    param.tMotion.l32Mode = 2;  // takes the memory only
    param.tMotion.ptParam = kFreedAreas;
    ASSERT_EQ(0u, Open(param));
    EXPECT_EQ(0u, Encode(MakePicture(64, 48)));
    param.tMotion = MakeMotion(&moved);
    EXPECT_EQ(0u, Change(param));
    ExpectWatchedFrames(param.tMotion, 64, 48);
    const auto detected = [&](uint8_t luma) {
        moved = 9;
        EXPECT_EQ(0u, Encode(Picture(64 * 48 * 3 / 2, luma)));
        return moved;
    };
    EXPECT_EQ(0, detected(50));
    EXPECT_EQ(0, detected(50));
    EXPECT_EQ(1, detected(200));
    VidEncParam status = {};
    ImgMotionParam areas = {};
    status.tMotion.ptParam = &areas;
    EXPECT_EQ(0u, VideoUnitEncoderGetStatus(encoder_, &status));
    EXPECT_EQ(7, status.tMotion.l32UserWord);
    EXPECT_EQ(32, areas.atArea[0].s16Width);
    EXPECT_EQ(0u, VideoUnitEncoderDebug(encoder_, "h=vid/enc/motionsurveil"));

    param.tMotion.ptParam = nullptr;
    EXPECT_EQ("ERR_IMG_MOTINOSURVEIL_SELF_INIT_POINTER", EncoderErrorName(Change(param)));
    param.tMotion.l32Mode = 0;
    param.tMotion.ptParam = kFreedAreas;
    EXPECT_EQ(0u, Change(param));
    areas = {};
    EXPECT_EQ(0u, VideoUnitEncoderGetStatus(encoder_, &status));
    EXPECT_EQ(&areas, status.tMotion.ptParam);
    EXPECT_EQ(32, areas.atArea[0].s16Width);
    Close();
}

TEST_P(EncoderFrame, CodesAKeyPictureWhenTheSceneChanges) {
    VidEncParam param = Param(VID_CODEC_JPEG, 720, 480);
    param.tInput.u32YuvType = VID_YUV_422;
    ASSERT_EQ(0u, Open(param));
    struct Case {
        uint8_t sample;
        int32_t asked, forced;
    };
    for (const Case& c : {Case{50, 1, 1}, Case{50, 0, 0}, Case{200, 0, 1}, Case{200, 0, 0}}) {
        EXPECT_EQ(0u, Encode(Picture(720 * 480 * 2, c.sample), c.asked));
        EXPECT_EQ(c.forced, Record().forceKey);
    }
    Close();
}

// Whatever a host asks for and whatever fails: pictures of the last accepted kind are coded, and nothing else is
// touched.
TEST_P(EncoderFrame, SurvivesChangesInEveryOrder) {
    static const VidEncPreProcParam kPreProc[] = {
        {VID_PREPROC_DIRECT, 0, 0, 0}, {VID_PREPROC_NOISE, 0, 1, 0}, {VID_PREPROC_DEINTERLACE, 1, 2, VID_IMAGE_FRM_I}};
    std::minstd_rand random(7);
    const auto pick = [&](int count) { return static_cast<int>(random() >> 8) % count; };
    uint8_t moved = 0;
    const auto choose = [&] {
        const int32_t width = 32 + 16 * pick(3), height = 32 + 8 * pick(3);
        VidEncParam param = Param(std::array{VID_CODEC_H264, VID_CODEC_H265, VID_CODEC_JPEG}[pick(3)], width, height);
        if (pick(3)) param.ptPreProc = &kPreProc[pick(3)];
        const bool direct = param.ptPreProc && param.ptPreProc->l32Type == VID_PREPROC_DIRECT;
        if (!direct && pick(2)) {
            param.tInput.l32Width = param.tInput.l32YStride = 48 + 16 * pick(3);
            param.tInput.l32Height = 24 + 8 * pick(5);
        }
        if (pick(2)) param.tOverlay = MakeOverlays();
        if (pick(2)) param.tMotion = MakeMotion(&moved);
        return param;
    };
    for (int instance = 0; instance < 20; ++instance) {
        VidEncParam accepted = choose();
        accepted.tCodec.l32Width = accepted.tPicture.l32Width = 64;
        accepted.tCodec.l32Height = accepted.tPicture.l32Height = 48;
        if (accepted.ptPreProc == &kPreProc[0]) accepted.tInput = accepted.tPicture;
        Script() = {};
        ASSERT_EQ(0u, Open(accepted));
        bool hasCodec = true;
        for (int step = 0; step < 30; ++step) {
            const VidEncParam next = choose();
            Script().setParamAnswer = pick(4) ? 0 : kFakeCodecError;
            Script().openAnswer = pick(4) ? 0 : kFakeCodecError;
            const int closed = Record().closed, opened = Record().opened;
            const uint32_t answer = Change(next);
            if (Record().closed > closed) hasCodec = false;
            if (Record().opened > opened) hasCodec = true;
            if (answer == 0) accepted = next;
            const VidPictureDesc& input = accepted.tInput;
            EXPECT_EQ(hasCodec ? "" : "ERR_VID_ENC_PROCESS_HANDLE",
                      EncoderErrorName(Encode(MakePicture(input.l32Width, input.l32Height))));
            if (hasCodec) {
                EXPECT_EQ(static_cast<size_t>(accepted.tCodec.l32Width * accepted.tCodec.l32Height * 3 / 2),
                          Record().picture.size());
            }
        }
        Close();
    }
}

TEST_P(EncoderFrame, ReportsWhatItWasGiven) {
    VidEncParam param = Param(VID_CODEC_H264, 64, 48);
    param.tInput.l32Width = 128;
    param.tInput.l32YStride = 160;
    param.tMotion.l32UserWord = 7;
    ASSERT_EQ(0u, Open(param));
    VidEncParam status = {};
    EXPECT_EQ(0u, VideoUnitEncoderGetStatus(encoder_, &status));
    EXPECT_EQ(uint32_t{VID_CODEC_H264}, status.tCodec.u32CodecId);
    EXPECT_EQ(0, std::memcmp(&param.tInput, &status.tInput, sizeof(param.tInput)));
    EXPECT_EQ(0, std::memcmp(&param.tPicture, &status.tPicture, sizeof(param.tPicture)));
    VidEncStatis statis = {{1, 2, 3}};
    EXPECT_EQ(0u, VideoUnitEncoderGetStatis(encoder_, &statis));
    EXPECT_EQ(0u, statis.au32Words[2]);
    Close();
}

}  // namespace
}  // namespace orv
