// The operations around Process, and the choice of pictures and bitrates.
#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>
#include <numeric>

#include "h264enc/include/errors.h"
#include "h264enc/recorder.h"
#include "support/error_names.h"

static bool threadsHaveRunOut = false;

// Takes the place of the system's own.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*routine)(void*),
                              void* argument) noexcept {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threadsHaveRunOut ? EAGAIN : create(thread, attributes, routine, argument);
}

namespace orv::h264enc {
namespace {

const VidEncoderOps& Operations() {
    return *H264_ENC.operations;
}

std::string NameOf(u32 code) {
    return test::ErrorName(Operations().AnalyzeErrorCode, code);
}

// Opens and closes in an arena of this size.
u32 TryOpen(const VidEncParam& param, s32 arenaBytes = 4000000) {
    VideoManager* manager = nullptr;
    const VideoManagerConfig config = {arenaBytes};
    EXPECT_EQ(VideoManagerOpen(&manager, &config), 0);
    void* handle = nullptr;
    const u32 result = Operations().Open(&handle, &param, manager);
    if (handle) Operations().Close(handle);
    VideoManagerClose(manager);
    return result;
}

TEST(H264EncModule, BadRecordsAreRefusedAndChangeNothing) {
    using Codec = VidEncCodecPart;
    const std::tuple<s32 Codec::*, s32, std::string> cases[] = {
        {&Codec::l32Width, 0, "WIDTH_HEIGHT"},
        {&Codec::l32Width, 65473, "WIDTH_HEIGHT"},
        {&Codec::l32Height, 4081, "WIDTH_HEIGHT"},
        {&Codec::l32QpMin, -1, "QP"},
        {&Codec::l32QpMax, 52, "QP"},
        {&Codec::l32BitRateMin, 1000, "BITRATE"},
        {&Codec::l32BitRate, 5000, "BITRATE"},
        {&Codec::l32FrameRate, 31, "FRAMERATE"},
        {&Codec::l32FrameRateMin, 0, "FRAMERATE"},
        {&Codec::l32KeyInterval, 0, "KEY_FRAME"},
        {&Codec::l32PacketMode, 2, "PACKET_MODE"},
        {&Codec::l32CaptureRate, 61, "CAP_MOD"},
        {&Codec::l32Interlaced, 1, "INTERLACE_TYPE"},
        {&Codec::l32InterlaceType, VID_IMAGE_FIELD, "FIELD_HEIGHT_32"}};
    Recorder recorder(Record(48, 48));
    recorder.Encode(Scene::kMoving);
    for (const auto& [field, value, name] : cases) {
        VidEncParam param = Record(48, 48, 0x8000);
        param.tCodec.*field = value;
        EXPECT_EQ(NameOf(TryOpen(param)), "ERR_VID_H264ENC_" + name);
        EXPECT_EQ(NameOf(recorder.SetParam(param)), "ERR_VID_H264ENC_" + name);
    }
    recorder.Encode(Scene::kMoving);
    EXPECT_EQ(recorder.output.l32PictureType, VID_PICTURE_P);

    EXPECT_EQ(NameOf(TryOpen(Record(48, 48, 0, Items({}, 9).List()))), "ERR_VID_H264ENC_SET_ENC_NUM_ERR");
    EXPECT_EQ(NameOf(TryOpen(Record(48, 48, 0, Items({{VID_ITEM_ENC_INIT_QP, 52}}).List()))), "ERR_VID_H264ENC_QP");
    EXPECT_EQ(NameOf(TryOpen(Record(48, 48), 4000)), "ERR_VID_H264ENC_FAST_MEM");
    EXPECT_EQ(NameOf(TryOpen(Record(48, 48), 100000)), "ERR_VID_H264ENC_SLOW_MEM");
    EXPECT_EQ(NameOf(Operations().Process(recorder.codec.handle, nullptr, &recorder.output)),
              "ERR_VID_H264ENC_INPUT_PARAM");
}

TEST(H264EncModule, OpenUndoesItselfWhereverMemoryOrThreadsEnd) {
    const Items items({{VID_ITEM_ENC_BS_SIZE, 0}, {VID_ITEM_ENC_LARGE_OUTPUT, 1}}, 3);
    const VidEncParam param = Record(16, 48, 0, items.List());
    s32 arenaBytes = 1000;
    while (TryOpen(param, arenaBytes) != 0)
        ASSERT_LT(arenaBytes += 1000, 200000);

    threadsHaveRunOut = true;
    EXPECT_EQ(NameOf(TryOpen(param)), "ERR_VID_H264ENC_FAST_MEM");
    threadsHaveRunOut = false;
}

TEST(H264EncModule, MemorySizes) {
    const auto bytesFor = [](const VidEncParam& param) {
        s32 bytes = -1;
        Operations().GetMemSize(&param, &bytes);
        return bytes;
    };
    EXPECT_EQ(bytesFor(Record(1280, 720)), 7143569);
    EXPECT_EQ(bytesFor(Record(352, 288)), 1754696);
    EXPECT_LE(bytesFor(Record(350, 286)), 1754696);  // or SetParam could not go there
    EXPECT_EQ(bytesFor(Record(352, 288, 0x40000)), 1754696 + 512000 + 1200000 + 20010);
    EXPECT_EQ(bytesFor(Record(352, 288, 0, Items({{VID_ITEM_ENC_BS_SIZE, 3000000}}).List())), 1754696 + 800000);
    VidEncParam huge = Record(16, 16, 0);
    const Items items({{VID_ITEM_ENC_LARGE_OUTPUT, 1}}, 8);
    huge.tCodec.l32Width = 65000;
    huge.tCodec.l32Height = 4080;
    huge.tCodec.ptExtension = items.List();
    EXPECT_EQ(bytesFor(huge), -1);
}

TEST(H264EncModule, StatusAndTexts) {
    Recorder recorder(WithFields(Record(50, 64, 0x8000)));
    VidEncParam status = {};
    ASSERT_EQ(Operations().GetStatus(recorder.codec.handle, &status), 0u);
    EXPECT_EQ(status.tCodec.l32Width, 64);
    EXPECT_EQ(status.tCodec.l32FrameRate, 50);
    EXPECT_EQ(status.tCodec.l32ToolFlags, 0x2D2);

    char text[100];
    s32 length = 0;
    EXPECT_EQ(NameOf(Operations().GetVersion(text, 99, &length)), "ERR_VID_H264ENC_GET_VERSION");
    ASSERT_EQ(Operations().GetVersion(text, 100, &length), 0u);
    EXPECT_TRUE(std::string(text).starts_with("Version: video.h264enc_v603.030, Compile time: "));
    EXPECT_EQ(NameOf(0xA1800016), "ERR_VID_H264ENC_BS_BUFFER_OVERFLOW");

    EXPECT_EQ(NameOf(Operations().Debug(recorder.codec.handle, "ipicsize=1")), "ERR_VID_H264ENC_DEBUG_MODULE");
    EXPECT_EQ(Operations().Debug(recorder.codec.handle, "h=vid/enc/h264_1 ipicsize=2"), 0u);
    EXPECT_EQ(recorder.Handle().rateControl.keySizeMode, kKeySizeFixedQp);
}

// A letter for each call: I, P, or a dash for a dropped picture.
std::string TypesOf(Recorder& recorder, Scene scene, s32 count) {
    std::string types;
    while (count-- > 0) {
        recorder.Encode(scene);
        types += " IP -"[recorder.output.l32PictureType];
    }
    return types;
}

double BitsOfLast(const Recorder& recorder, s32 pictures) {
    return std::accumulate(recorder.pictures.end() - pictures, recorder.pictures.end(), 0.0,
                           [](double sum, const Bytes& picture) { return sum + 8.0 * picture.size(); });
}

TEST(H264EncModule, KeyIntervalCountsCodedPictures) {
    VidEncParam record = Record(32, 32);
    record.tCodec.l32KeyInterval = 4;
    record.tCodec.l32FrameRate = record.tCodec.l32FrameRateMin = 15;
    for (const VidEncParam& structure : {record, WithFields(record)}) {
        Recorder recorder(structure);
        const std::string types = TypesOf(recorder, Scene::kMoving, 100);
        std::string coded = types;
        EXPECT_NEAR(static_cast<double>(std::erase(coded, '-')), 39, 1) << types;
        EXPECT_TRUE(coded.starts_with("IPPPIPPPIPPP")) << types;
        recorder.ExpectDecodes();
    }
}

// The rows of a key picture must not rise so far that the picture behind it cannot come down to its share.
TEST(H264EncModule, SpendsTheRateWhereKeyPicturesAreCloseTogether) {
    VidEncParam record = Record(352, 288);
    record.tCodec.l32BitRate = record.tCodec.l32BitRateMin = 2000000;
    record.tCodec.l32KeyInterval = 2;
    Recorder recorder(record);
    recorder.EncodeMany(Scene::kStill, 75);
    EXPECT_NEAR(BitsOfLast(recorder, 50) / 2, 2000000, 200000);
}

TEST(H264EncModule, FrameRateHoldsWithManyKeyPicturesAndFrequentSetParam) {
    for (const auto& [keyInterval, forced, setParam] :
         {std::tuple{1, false, false}, {2, false, false}, {100, true, false}, {100, false, true}}) {
        VidEncParam record = Record(16, 16);
        record.tCodec.l32KeyInterval = keyInterval;
        record.tCodec.l32FrameRate = record.tCodec.l32FrameRateMin = 5;
        Recorder recorder(record);
        for (s32 i = 0; i < 500; ++i) {
            record.tCodec.l32BitRate = record.tCodec.l32BitRateMin += i % 2;
            if (setParam) recorder.SetParam(record);
            recorder.Encode(Scene::kMoving, forced);
        }
        EXPECT_NEAR(static_cast<double>(recorder.pictures.size()), 100, 7) << keyInterval << forced;
        // One more may have to wait, but is not forgotten.
        recorder.Encode(Scene::kMoving, true);
        while (recorder.output.l32PictureType == VID_PICTURE_NONE)
            recorder.Encode(Scene::kMoving);
        EXPECT_EQ(recorder.output.l32PictureType, VID_PICTURE_I);
    }
}

TEST(H264EncModule, KeyPictureSoonAfterSetParamKeepsTheQp) {
    VidEncParam record = Record(64, 64);
    record.tCodec.l32BitRate = record.tCodec.l32BitRateMin = 100000;
    Recorder recorder(record);
    recorder.EncodeMany(Scene::kNoise, 30);
    const s32 before = recorder.Handle().rateControl.pictureQp;
    ASSERT_GT(before, 40);
    record.tCodec.l32BitRate = record.tCodec.l32BitRateMin += 1000;
    recorder.SetParam(record);
    recorder.Encode(Scene::kNoise);
    recorder.Encode(Scene::kNoise, true);
    EXPECT_NEAR(recorder.Handle().rateControl.pictureQp, before, 5);
}

TEST(H264EncModule, BitrateReturnsAfterALongOverload) {
    constexpr s32 kBitrate = 2000;
    VidEncParam record = Record(32, 32);
    record.tCodec.l32FrameRate = record.tCodec.l32FrameRateMin = record.tCodec.l32CaptureRate = 1;
    record.tCodec.l32BitRate = record.tCodec.l32BitRateMin = kBitrate;
    Recorder recorder(WithQp(record, 0));
    recorder.EncodeMany(Scene::kNoise, 100);  // eight times the bitrate
    recorder.SetParam(record);
    recorder.EncodeMany(Scene::kMoving, 150);
    EXPECT_NEAR(BitsOfLast(recorder, 50) / 50, kBitrate, kBitrate / 10);
}

TEST(H264EncModule, CountersPassTheEndOf32Bits) {
    const Items items({{VID_ITEM_ENC_DYNAMIC_KEY, 1}});
    VidEncParam record = Record(32, 32, 0, items.List());
    record.tCodec.l32KeyInterval = INT32_MAX;
    Recorder recorder(record);
    recorder.Encode(Scene::kMoving);
    H264EncHandle& encoder = recorder.Handle();
    const s64 pictures = s64{UINT32_MAX} + 2 - 32;  // with the same frame_num
    encoder.counter.delivered = encoder.rateControl.picturesSinceKey = pictures;
    encoder.rateControl.qpSumSinceKey = 30 * pictures;
    encoder.dynamicKeys.bytesCoded = 100000 * pictures;
    EXPECT_EQ(TypesOf(recorder, Scene::kMoving, 32), std::string(29, 'P') + "IPP");
    recorder.ExpectDecodes();
}

TEST(H264EncModule, DynamicKeyPictureWhenMotionHasEnded) {
    const Items items({{VID_ITEM_ENC_DYNAMIC_KEY, 1}}, 2);
    VidEncParam record = WithQp(Record(64, 64, 0, items.List()), 24);
    for (const auto& [bitrate, afterMotion] : {std::pair{1000000, "PPPIPP"}, {20000, "PPPPPP"}}) {
        record.tCodec.l32BitRate = record.tCodec.l32BitRateMin = bitrate;
        Recorder recorder(record);
        EXPECT_EQ(TypesOf(recorder, Scene::kStill, 4), "IPPP");
        EXPECT_EQ(TypesOf(recorder, Scene::kMoving, 3), "PPP");
        std::string types = TypesOf(recorder, Scene::kStill, 6);
        EXPECT_EQ(types, afterMotion);
    }
}

TEST(H264EncModule, FixedQpOfKeyPictures) {
    const VidSwitchItem item = {VID_ITEM_ENC_INIT_QP, 17};
    Recorder recorder(Record(48, 64, 0x200, &item));
    for (s32 round = 0; round < 2; ++round) {
        recorder.Encode(Scene::kNoise, true);
        EXPECT_EQ(recorder.Handle().mbInfo[11].qp, 17);
        recorder.EncodeMany(Scene::kNoise, 3);
    }
}

TEST(H264EncModule, AKeyPictureThatDoesNotFitIsTriedAgainCoarser) {
    const Items items({{VID_ITEM_ENC_LARGE_OUTPUT, 1}, {VID_ITEM_ENC_INIT_QP, 0}});
    VidEncParam record = Record(64, 128, 0x200, items.List());
    record.tCodec.l32KeyInterval = 5;
    Recorder recorder(record);
    EXPECT_NE(recorder.Encode(Scene::kNoise), 0u);
    EXPECT_EQ(TypesOf(recorder, Scene::kNoise, 12), "IPPPPIPPPPIP");
}

TEST(H264EncModule, EveryCoderHoldsTheBitrate) {
    constexpr s32 kBitrate = 120000;
    for (const auto& [flags, lower] :
         {std::pair{0u, kBitrate}, {0x8000u, kBitrate - 1}, {0x100u, kBitrate / 2}, {0x18u, kBitrate}}) {
        VidEncParam record = Record(96, 96, flags);
        record.tCodec.l32BitRate = kBitrate;
        record.tCodec.l32BitRateMin = lower;
        Recorder recorder(record);
        recorder.EncodeMany(Scene::kMoving, 150);
        EXPECT_NEAR(BitsOfLast(recorder, 100) / 4, kBitrate, kBitrate / 10) << flags;
    }
}

}  // namespace
}  // namespace orv::h264enc
