// What hosts see of the MPEG-4, H.263 and MPEG-2 encoders, apart from the round trips.
#include "insides.h"
#include "mpeg4enc/include/errors.h"
#include "support/encoder_params.h"
#include "support/error_names.h"

namespace orv::test {
namespace {

const EncoderInsides* const kAll[] = {&kMpeg4Insides, &kH263Insides, &kMpeg2Insides};

VidEncParam Record(const EncoderInsides& insides, s32 width, s32 height) {
    VidEncParam param = EncoderParam(insides.module->codecId, width, height, 1, 31);
    if (&insides == &kH263Insides) param.tCodec.ptExtension = &kRawH263;
    return param;
}

std::string NameOf(const EncoderInsides& insides, u32 code) {
    return test::ErrorName(insides.module->operations->AnalyzeErrorCode, code);
}

TEST(MpegEncoders, RefuseBadRecordsByName) {
    using C = VidEncCodecPart;
    const struct {
        s32 C::*field;
        s32 value;
        const char* names[3];  // the ends of the names; null: accepted
    } cases[] = {
        {&C::l32Width, 0, {"WIDTH_HEIGHT", "WIDTH_HEIGHT", "WIDTH_HEIGHT"}},
        {&C::l32Width, 4096, {"WIDTH_HEIGHT", "WIDTH_HEIGHT", "WIDTH_HEIGHT"}},
        {&C::l32Height, 1168, {nullptr, "WIDTH_HEIGHT", nullptr}},
        {&C::l32Height, 50, {nullptr, nullptr, "WIDTH_HEIGHT"}},
        {&C::l32KeyInterval, 0, {"KEY_FRAME", "KEY_FRAME", "GOBLEN"}},
        {&C::l32BitRate, 0, {"BITRATE", "BITRATE", "BITRATE"}},
        {&C::l32BitRateMin, 1000, {"BITRATE", nullptr, nullptr}},
        {&C::l32FrameRateMin, 0, {"FRAMERATE", "FRAMERATE", nullptr}},
        {&C::l32FrameRate, 256, {"FRAMERATE", nullptr, nullptr}},
        {&C::l32QpMax, 32, {"QP", "QP", "MAXQP"}},
        {&C::l32CaptureRate, 0, {"CAP_MOD", nullptr, nullptr}},
        {&C::l32PacketMode, 2, {nullptr, "PACKET_MODE", nullptr}},
        {&C::l32ToolFlags, 0x1000, {"QUALITY_LEVEL", "QUALITY_LEVEL", nullptr}},
    };
    for (const auto& c : cases) {
        for (s32 i = 0; i < 3; ++i) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << kAll[i]->module->name);
            VidEncParam param = Record(*kAll[i], 48, 32);
            param.tCodec.*c.field = c.value;
            Recorder recorder(*kAll[i], param);
            ASSERT_EQ(recorder.codec.opened != 0, c.names[i] != nullptr);
            if (c.names[i])
                EXPECT_TRUE(NameOf(*kAll[i], recorder.codec.opened).ends_with(c.names[i]));
            else
                recorder.EncodeMany(Scene::kMoving, 2);
        }
    }
}

TEST(MpegEncoders, AskForThePromisedMemoryAndTellTheirStatus) {
    const s32 promised[] = {404874, 408288, 411224};
    for (s32 i = 0; i < 3; ++i) {
        const auto bytesFor = [i](s32 width, s32 height) {
            const VidEncParam param = Record(*kAll[i], width, height);
            s32 bytes = 0;
            kAll[i]->module->operations->GetMemSize(&param, &bytes);
            return bytes;
        };
        EXPECT_EQ(bytesFor(352, 288), promised[i]);
        EXPECT_LE(bytesFor(350, 282), promised[i]);  // SetParam opens it in the same memory

        const Recorder recorder(*kAll[i], Record(*kAll[i], 48, 32));
        const VidEncoderOps& operations = recorder.codec.operations;
        VidEncParam status = {};
        EXPECT_EQ(operations.GetStatus(recorder.codec.handle, &status), 0u);
        EXPECT_EQ(operations.Debug(recorder.codec.handle, "h=vid/enc/mpeg4_1"), 0u);
        EXPECT_EQ(status.tCodec.l32Width, kAll[i] == &kMpeg2Insides ? 0 : 48);  // MPEG-2 tells nothing
    }
}

TEST(MpegEncoders, BeginWithTheirHeaders) {
    using namespace std::string_view_literals;
    const std::string_view headers[] = {
        "\0\0\1\xB2MP4V501FRAME\0\0\1\xB0\3\0\0\1\xB5\x09\0\0\1\0\0\0\1\x20\0\xC8\x95\x88\0\xCE\x18\x58\x21\x20\xA0\xC1\0\0\1\xB6"sv,
        "\0\0\x80\2\x0C"sv, "\0\0\1\xB3\x16\x01\x20\x23\0\0\x20\0\0\0\1\xB5\x14\x82\0\1\0\0"sv};
    for (s32 i = 0; i < 3; ++i) {
        Recorder recorder(*kAll[i], Record(*kAll[i], 352, 288));
        recorder.EncodeMany(Scene::kCard, 1);
        EXPECT_EQ(std::string(recorder.pictures[0].begin(), recorder.pictures[0].begin() + headers[i].size()),
                  headers[i]);
    }
}

TEST(Mpeg2Encoder, TellsTheCaptureRate) {
    using namespace std::string_view_literals;
    VidEncParam param = Record(kMpeg2Insides, 352, 288);
    param.tCodec.l32KeyInterval = 2;
    Recorder recorder(kMpeg2Insides, param);
    recorder.EncodeMany(Scene::kCard, 1);
    param.tCodec.l32CaptureRate = 30;
    EXPECT_EQ(recorder.SetParam(param), 0u);
    recorder.EncodeMany(Scene::kCard, 4);
    const auto begins = [&](size_t picture, std::string_view header) {
        return std::ranges::equal(std::span(recorder.pictures[picture]).first(header.size()), header,
                                  [](u8 a, char b) { return a == static_cast<u8>(b); });
    };
    EXPECT_TRUE(begins(0, "\0\0\1\xB3\x16\x01\x20\x23"sv));
    EXPECT_TRUE(begins(2, "\0\0\1\xB7\0\0\1\xB3\x16\x01\x20\x25"sv));  // another sequence
    EXPECT_TRUE(begins(4, "\0\0\1\xB3\x16\x01\x20\x25"sv));
}

TEST(Mpeg2Encoder, OpensWhereTheCheapestPictureFits) {
    for (const auto& [width, height] : {std::pair{3840, 2176}, {2560, 3264}}) {
        SCOPED_TRACE(width);
        EXPECT_TRUE(
            NameOf(kMpeg2Insides, Recorder(kMpeg2Insides, Record(kMpeg2Insides, width, height + 16)).codec.opened)
                .ends_with("WIDTH_HEIGHT"));
        Recorder recorder(kMpeg2Insides, Record(kMpeg2Insides, width, height));
        ASSERT_EQ(recorder.codec.opened, 0u);
        Bytes grey(static_cast<size_t>(width * height * 3 / 2), 128), stream(VID_MPEG2_MAX_BYTES);
        const VidEncInput input = {grey.data(), 0, 0};
        VidEncOutput output = {stream.data(), 0, 0};
        EXPECT_EQ(recorder.codec.Process(input, output), 0u);
        EXPECT_GT(output.l32Bytes + output.l32Bytes * 16 / height, VID_MPEG2_MAX_BYTES);  // no room for another row
    }
}

// Hosts renew an overlay so.
TEST(MpegEncoders, TakeAnUnchangedRecordWithoutATrace) {
    for (const EncoderInsides* insides : kAll) {
        VidEncParam param = Record(*insides, 96, 64);
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 100000;
        Recorder renewed(*insides, param), untouched(*insides, param);
        for (s32 i = 0; i < 30; ++i) {
            renewed.EncodeMany(Scene::kMoving, 1);
            untouched.EncodeMany(Scene::kMoving, 1);
            EXPECT_EQ(renewed.SetParam(param), 0u);
        }
        EXPECT_TRUE(renewed.pictures == untouched.pictures) << insides->module->name;
    }
}

TEST(MpegEncoders, RefuseAPictureThatIsTooLargeAndKeepTheirReference) {
    for (const EncoderInsides* insides : kAll) {
        SCOPED_TRACE(insides->module->name);
        Recorder recorder(*insides, WithQp(Record(*insides, 640, 480), 4));
        EXPECT_NE(recorder.Encode(Scene::kNoise), 0u);
        recorder.EncodeMany(Scene::kCard, 1);
        EXPECT_EQ(recorder.output.l32PictureType, VID_PICTURE_I);
        EXPECT_NE(recorder.Encode(Scene::kNoise), 0u);
        recorder.time = 1;
        recorder.EncodeMany(Scene::kCard, 1);
        EXPECT_LT(recorder.pictures[1].size(), recorder.pictures[0].size() / 2);
    }
}

// The rows of such a picture get ever finer quantisers, which must not undo the step that follows the refusal.
TEST(MpegEncoders, GetOverRefusalsWhenTheBitRateAllowsMoreThanFits) {
    for (const EncoderInsides* insides : kAll) {
        VidEncParam param = Record(*insides, 560, 480);
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 400000000;
        Recorder recorder(*insides, param);
        while (recorder.pictures.empty() && recorder.time < 15)
            recorder.Encode(Scene::kNoise);
        EXPECT_GT(recorder.time, 1) << insides->module->name;
        EXPECT_EQ(recorder.pictures.size(), 1u) << insides->module->name;
    }
}

TEST(MpegEncoders, RecordOnWhileAKeyPictureCannotFit) {
    for (const EncoderInsides* insides : kAll) {
        SCOPED_TRACE(insides->module->name);
        const VidEncParam param = Record(*insides, 560, 480);
        Recorder recorder(*insides, param);
        const auto encodeStill = [&](bool forceKey = false) {
            recorder.time = 0;
            return recorder.Encode(Scene::kNoise, forceKey);
        };
        for (const s32 qp : {31, 16, 8, 4}) {  // too fine for one picture, but not for several
            recorder.SetParam(WithQp(param, qp));
            EXPECT_EQ(encodeStill(), 0u) << qp;
        }
        EXPECT_NE(encodeStill(true), 0u);
        s32 refused = 0;
        for (s32 i = 0; i < 50; ++i)
            refused += encodeStill() != 0;
        EXPECT_NEAR(refused, 2, 1);

        recorder.SetParam(WithQp(param, 31));
        s32 waited = 0;
        while (encodeStill() != 0 || recorder.output.l32PictureType != VID_PICTURE_I)
            ASSERT_LT(++waited, 26);
    }
}

TEST(MpegEncoders, ShareTheBitRateAmongNoMorePicturesThanAreCaptured) {
    for (const auto& [insides, captureRate] : {std::pair{&kMpeg4Insides, 15}, {&kH263Insides, 25}}) {
        VidEncParam param = Record(*insides, 96, 64);
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 10000 * captureRate;
        param.tCodec.l32CaptureRate = captureRate;
        param.tCodec.l32FrameRateMin = 5;
        param.tCodec.l32FrameRate = 30;
        Recorder recorder(*insides, param);
        recorder.EncodeMany(Scene::kStill, 60);  // leaves bits to spare
        recorder.EncodeMany(Scene::kMoving, 20);
        s32 bits = 0;
        for (s32 i = 0; i < 100; ++i) {
            recorder.EncodeMany(Scene::kMoving, 1);
            bits += 8 * recorder.output.l32Bytes;
        }
        EXPECT_NEAR(bits / 100, 10000, 1000) << insides->module->name;
    }
}

TEST(MpegEncoders, FollowTheBitRateAlsoAfterManyChanges) {
    for (const EncoderInsides* insides : kAll) {
        VidEncParam param = Record(*insides, 96, 64);
        Recorder recorder(*insides, param);
        for (const s32 bitRate : {300000, 150000}) {
            s64 bits = 0;
            for (s32 i = 0; i < 100; ++i) {
                param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = bitRate + i / 5;
                ASSERT_EQ(recorder.SetParam(param), 0u);
                recorder.EncodeMany(Scene::kMoving, 1);
                bits += 8 * recorder.output.l32Bytes;
            }
            EXPECT_NEAR(bits / 4.0, bitRate * (insides == &kMpeg2Insides ? 0.9 : 1), bitRate / 10)
                << insides->module->name;
        }
    }
}

TEST(MpegEncoders, HoldTheFrameRateWithManyKeyPicturesAndFrequentSetParam) {
    for (const EncoderInsides* insides : {&kMpeg4Insides, &kH263Insides}) {
        for (const auto& [keyInterval, forced, setParam] :
             {std::tuple{1, false, false}, {2, false, false}, {100, true, false}, {100, false, true}}) {
            VidEncParam param = Record(*insides, 48, 32);
            param.tCodec.l32FrameRate = param.tCodec.l32FrameRateMin = param.tCodec.l32CaptureRate = 5;
            param.tCodec.l32KeyInterval = keyInterval;
            Recorder recorder(*insides, param);
            param.tCodec.l32CaptureRate = 25;
            ASSERT_EQ(recorder.SetParam(param), 0u);
            for (s32 i = 0; i < 500; ++i) {
                param.tCodec.l32BitRate = param.tCodec.l32BitRateMin += i % 2;
                if (setParam) recorder.SetParam(param);
                EXPECT_EQ(recorder.Encode(Scene::kMoving, forced), 0u);
            }
            EXPECT_NEAR(static_cast<double>(recorder.pictures.size()), 100, 7) << insides->module->name << keyInterval;
        }
    }
}

TEST(MpegEncoders, DropPicturesForTheFrameRateAndTheBitRate) {
    for (const EncoderInsides* insides : {&kMpeg4Insides, &kH263Insides}) {
        SCOPED_TRACE(insides->module->name);
        VidEncParam param = Record(*insides, 48, 32);
        param.tCodec.l32FrameRate = param.tCodec.l32FrameRateMin = 10;
        Recorder recorder(*insides, param);
        const auto codedOf100 = [&](Scene scene) {
            recorder.pictures.clear();
            recorder.EncodeMany(scene, 100);
            return static_cast<double>(recorder.pictures.size());
        };
        EXPECT_NEAR(codedOf100(Scene::kMoving), 40, 1);

        param.tCodec.l32FrameRateMin = 0;
        EXPECT_TRUE(NameOf(*insides, recorder.SetParam(param)).ends_with("FRAMERATE"));
        param.tCodec.l32FrameRateMin = 5;
        param.tCodec.l32FrameRate = 25;
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 12000;
        ASSERT_EQ(recorder.SetParam(param), 0u);
        codedOf100(Scene::kNoise);
        EXPECT_LT(codedOf100(Scene::kNoise), 50);
        codedOf100(Scene::kStill);
        EXPECT_GT(codedOf100(Scene::kStill), 80);
    }
}

TEST(MpegEncoders, AimAtTheLowerBitRateOnlyWhileThePicturesAreFine) {
    for (const EncoderInsides* insides : {&kMpeg4Insides, &kH263Insides}) {
        SCOPED_TRACE(insides->module->name);
        VidEncParam param = Record(*insides, 48, 32);
        param.tCodec.l32BitRate = 100000;
        param.tCodec.l32BitRateMin = 50000;
        Recorder recorder(*insides, param);
        const s32& bitRate = insides == &kMpeg4Insides
                                 ? static_cast<mpeg4enc::Mp4EncHandle*>(recorder.codec.handle)->rc.bitRate
                                 : static_cast<h263enc::H263EncHandle*>(recorder.codec.handle)->rc.bitRate;
        recorder.EncodeMany(Scene::kStill, 90);
        EXPECT_EQ(bitRate, 50000);
        recorder.EncodeMany(Scene::kNoise, 20);
        EXPECT_EQ(bitRate, 90000);
    }
}

// What grows while an encoder runs.
struct Counters {
    PictureCounter& pictures;
    s64& debt;
    s32 qp;  // of the last picture, or the next
};

Counters CountersOf(const EncoderInsides* insides, void* handle) {
    if (insides == &kMpeg4Insides) {
        auto& encoder = *static_cast<mpeg4enc::Mp4EncHandle*>(handle);
        return {encoder.counter, encoder.rc.excessBytes, encoder.rc.qp};
    }
    if (insides == &kH263Insides) {
        auto& encoder = *static_cast<h263enc::H263EncHandle*>(handle);
        return {encoder.counter, encoder.rc.fullness, encoder.rc.pictureQp};
    }
    auto& encoder = *static_cast<mpeg2enc::Mpeg2EncHandle*>(handle);
    return {encoder.counter, encoder.rc.excess, encoder.rc.qp};
}

TEST(MpegEncoders, CountPicturesBeyond32Bits) {
    constexpr s64 kCycle = 25 * 6;  // of MPEG-4's time stamps, and of the refresh of six macroblocks
    for (const EncoderInsides* insides : kAll) {
        VidEncParam param = Record(*insides, 48, 32);
        param.tCodec.l32KeyInterval = 7;
        Recorder young(*insides, param), old(*insides, param);
        young.EncodeMany(Scene::kMoving, 5 * kCycle);
        old.EncodeMany(Scene::kMoving, kCycle);
        for (const s64 limit : {s64{1} << 31, s64{1} << 32}) {
            PictureCounter& counter = CountersOf(insides, old.codec.handle).pictures;
            const s64 skipped = (limit - counter.delivered) / kCycle * kCycle;
            counter.delivered += skipped;
            counter.lastKey += skipped;
            old.EncodeMany(Scene::kMoving, 2 * kCycle);
        }
        EXPECT_TRUE(old.pictures == young.pictures) << insides->module->name;
    }
}

TEST(MpegEncoders, ForgiveWhatAMonthOfNoiseHasOverspent) {
    for (const EncoderInsides* insides : kAll) {
        SCOPED_TRACE(insides->module->name);
        Recorder recorder(*insides, Record(*insides, 48, 32));
        const auto counters = [&] { return CountersOf(insides, recorder.codec.handle); };
        counters().debt = s64{1} << 45;
        recorder.EncodeMany(Scene::kMoving, 25 * 10);
        EXPECT_GT(counters().qp, 25);
        recorder.EncodeMany(Scene::kStill, 25 * 120);
        EXPECT_LT(counters().qp, 15);
    }
}

// While nothing moves the quantiser sinks, but a key picture at the finest would take a second's bits, or not fit.
TEST(MpegEncoders, KeepTheKeyPicturesOfAStillSceneCoarser) {
    for (const auto& [insides, finest] : {std::pair{&kMpeg4Insides, 5}, {&kH263Insides, 6}}) {
        Recorder recorder(*insides, Record(*insides, 48, 32));
        recorder.EncodeMany(Scene::kStill, 99);
        EXPECT_LT(CountersOf(insides, recorder.codec.handle).qp, finest) << insides->module->name;
        recorder.Encode(Scene::kStill, true);
        EXPECT_EQ(CountersOf(insides, recorder.codec.handle).qp, finest) << insides->module->name;
    }
    for (const EncoderInsides* insides : kAll) {
        Recorder recorder(*insides, Record(*insides, 560, 480));
        u32 answer = 0;
        for (s32 i = 0; i < 50; ++i) {
            recorder.time = 0;
            answer = recorder.Encode(Scene::kNoise, i == 49);
        }
        EXPECT_EQ(answer, 0u) << insides->module->name;
    }
}

TEST(MpegEncoders, PayTheDebtsOfAHighBitRateBackInSecondsOfALowOne) {
    for (const EncoderInsides* insides : kAll) {
        VidEncParam param = Record(*insides, 96, 64);
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 2000000;
        Recorder recorder(*insides, param);
        CountersOf(insides, recorder.codec.handle).debt = insides == &kMpeg4Insides ? 250000 : 2000000;
        param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 150000;
        ASSERT_EQ(recorder.SetParam(param), 0u);
        s32 bits = 0;
        for (s32 i = 0; i < 100; ++i) {
            recorder.EncodeMany(Scene::kMoving, 1);
            bits += 8 * recorder.output.l32Bytes;
        }
        EXPECT_GT(bits / 4, 75000) << insides->module->name;
    }
}

TEST(Mpeg4Encoder, TellsItsToolsAndTakesCommands) {
    Recorder recorder(kMpeg4Insides, Record(kMpeg4Insides, 176, 120));
    const VidEncoderOps& operations = recorder.codec.operations;
    VidEncParam status = {};
    ASSERT_EQ(operations.GetStatus(recorder.codec.handle, &status), 0u);
    EXPECT_EQ(status.tCodec.l32ToolFlags, 0x405);
    EXPECT_EQ(status.tCodec.l32Height, 128);
    EXPECT_EQ(status.tCodec.l32BitRate, recorder.param.tCodec.l32BitRate);

    EXPECT_EQ(operations.Debug(recorder.codec.handle, "h=vid/enc/h264_1"),
              mpeg4enc::kErrors["ERR_VID_MPEG4ENC_DEBUG_MODULE"]);
    ASSERT_EQ(operations.Debug(recorder.codec.handle, "h=vid/enc/mpeg4_1 ipicsize=1"), 0u);
    recorder.EncodeMany(Scene::kNoise, 2);
    EXPECT_EQ(static_cast<mpeg4enc::Mp4EncHandle*>(recorder.codec.handle)->rc.qp, 8);
    EXPECT_EQ(recorder.output.l32Bytes % 4, 0);
}

TEST(H263Encoder, SurvivesABitRateOfNothing) {
    VidEncParam param = Record(kH263Insides, 16, 16);
    param.tCodec.l32BitRate = param.tCodec.l32BitRateMin = 0;
    param.tCodec.l32FrameRateMin = 256;
    param.tCodec.l32FrameRate = 258;
    Recorder(kH263Insides, param).EncodeMany(Scene::kNoise, 100);
}

// Joins the payloads as a receiver would, and checks the bits that neighbours share.
Bytes JoinPackets(const Bytes& output, u32& kinds) {
    VidH263Packets packets;
    std::memcpy(&packets, output.data(), sizeof(packets));
    Bytes stream;
    u32 ebit = 0;
    for (const H263EncPacketDesc& packet : std::span(packets.atPacket, packets.u32Count)) {
        const u32 sbit = packet.au32Header[0] >> 27 & 7;
        EXPECT_EQ((sbit + ebit) % 8, 0u);
        EXPECT_LE(packet.u32Length, 1241u);
        const u8* payload = output.data() + sizeof(packets) + packet.u32Offset;
        stream.insert(stream.end(), payload + (sbit != 0), payload + packet.u32Length);
        ebit = packet.au32Header[0] >> 24 & 7;
        kinds |= 1u << packet.u32Kind;
    }
    return stream;
}

TEST(H263Encoder, PacketsAddUpToTheRawStream) {
    u32 kinds = 0;
    for (const s32 mode : {0, 1}) {
        VidEncParam param = WithQp(Record(kH263Insides, 80, 432), 6);  // the last GOB has one row of two
        Recorder raw(kH263Insides, param);
        param.tCodec.ptExtension = nullptr;
        param.tCodec.l32PacketMode = mode;
        Recorder packed(kH263Insides, param);
        for (const Scene scene : kScenes) {
            raw.EncodeMany(scene, 1);
            packed.EncodeMany(scene, 1);
            EXPECT_TRUE(JoinPackets(packed.pictures.back(), kinds) == raw.pictures.back());
        }
    }
    EXPECT_EQ(kinds, 1u << VID_H263_PACKET_MODE_A | 1u << VID_H263_PACKET_MODE_B | 1u << VID_H263_PACKET_PIECE);
}

}  // namespace
}  // namespace orv::test
