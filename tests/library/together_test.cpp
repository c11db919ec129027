// The frame with the real codecs behind it.
#include <cstring>
#include <set>
#include <thread>

#include "hosts.h"
#include "support/stock_decoder.h"
#include "videounit/source/common/registry.h"

namespace orv::test {
namespace {

constexpr Size kCif = {352, 288}, kQcif = {176, 144};

// The memory manager tracks every block, and must have nothing to report.
class Tracked : public testing::TestWithParam<const char*> {
 protected:
    // The variable must be set before a test opens its first instance, and the capture must
    // already run when the memory manager reports something.
    void SetUp() override {
        setenv("ORV_VideoManage_MODE", "1", 1);
        testing::internal::CaptureStdout();
    }
    // Runs after the test body, whose cameras and viewers have by then closed their instances in
    // their destructors, so blocks left over at closing count as well.
    void TearDown() override {
        EXPECT_EQ("", testing::internal::GetCapturedStdout());
        unsetenv("ORV_VideoManage_MODE");
    }

    const StreamFormat& format = *FindFormat(GetParam());
};

// Grey UYVY with a bright square that moves along the middle.
Bytes PackedPicture(Size size, s32 time) {
    // UYVY has two bytes for a pixel and luma in the odd ones, hence the + 1 below. The square is
    // 64 by 64 and moves 32 pixels a picture; the caller must keep 32 * time + 64 within the
    // width.
    Bytes picture(static_cast<size_t>(size.width * size.height * 2), 128);
    for (s32 y = size.height / 2 - 32; y < size.height / 2 + 32; ++y)
        for (s32 x = 32 * time; x < 32 * time + 64; ++x)
            picture[static_cast<size_t>((y * size.width + x) * 2 + 1)] = 220;
    return picture;
}

// Sends packed pictures through scaling, banner and motion detection on both sides of the codec.
// Each side halves the picture, from 704 by 576 to 352 by 288 coded and 176 by 144 shown, so
// positions in the input are divided by four for the checks at the end.
TEST_P(Tracked, PicturesPassBothChains) {
    constexpr s32 kPictures = 6;
    constexpr Size kInput = {704, 576};
    // Declared before the camera and the viewer, whose records point to these areas and flags, so
    // that they outlive both instances.
    ImgMotionParam encoderArea = {0, 0, 0, 0, 0, 1, 1, {{0, 0, kCif.width, kCif.height}}}, decoderArea = encoderArea;
    u8 encoderSawMotion = 0, decoderSawMotion = 0;

    Camera camera(format, FineOptions(format, kCif), kInput);
    VidEncParam& record = *camera.record.Param();
    const VidEncPreProcParam deinterlace = {VID_PREPROC_DEINTERLACE, 1, 0, VID_IMAGE_FRM_I};
    record.ptPreProc = format.codecId == VID_CODEC_JPEG ? nullptr : &deinterlace;  // the noise filter is on by itself
    // The record was built for another layout and must be changed before Open, as PackedPicture
    // delivers two bytes a pixel.
    record.tInput = Desc(VID_YUV_422, kInput);
    record.tOverlay.l32BannerOn = 1;
    record.tOverlay.tBanner = {64, 32, 0, 0, kCif.width, kCif.height, 0, 0, 0, 255};
    record.tMotion = {1, 0, &encoderSawMotion, 0, 0, {}, &encoderArea};
    ASSERT_EQ("", EncoderErrorName(camera.Open()));

    Viewer viewer(format, kCif, kQcif);
    const VidDecModeParam deblock = {VID_DECMODE_FILTER, 3};
    viewer.param.ptMode = &deblock;
    viewer.param.tOutput.u32YuvType = VID_YUV_422;
    viewer.param.tOverlay.l32BannerOn = 1;
    viewer.param.tOverlay.tBanner = {32, 16, 128, 0, kQcif.width, kQcif.height, 255, 255, 255, 255};
    viewer.param.tMotion = {1, 0, &decoderSawMotion, 0, 0, {}, &decoderArea};
    ASSERT_EQ(0u, viewer.Open());

    for (s32 time = 0; time < kPictures; ++time)
        viewer.Decode(camera.Encode(PackedPicture(kInput, time)));
    // A decoder may hold pictures back; without the flush the last ones could be missing from the
    // count.
    viewer.Flush();
    EXPECT_EQ(0, viewer.errors);
    ASSERT_EQ(size_t{kPictures}, viewer.pictures.size());
    EXPECT_TRUE(encoderSawMotion && decoderSawMotion);
    for (s32 time = 0; time < kPictures; ++time) {
        // Again luma in the odd bytes of UYVY, now in the shown picture.
        const auto luma = [&](s32 x, s32 y) { return viewer.pictures[time][(y * kQcif.width + x) * 2 + 1]; };
        // For picture 2 the square covers columns 64 to 127 of the input and 16 to 31 as shown.
        // The first point, 24, lies in its middle, and the second, 48, well to the right of it.
        // The tolerance of 6 leaves room for scaling and coding losses.
        EXPECT_NEAR(220, luma(8 * time + 8, kQcif.height / 2), 6) << "the square, picture " << time;
        EXPECT_NEAR(128, luma(8 * time + 32, kQcif.height / 2), 6) << "the ground";
        // The point is (16, 8) in the coded picture, within the camera's black banner. The next
        // one lies within the white banner that the viewer puts at row 128.
        EXPECT_LT(luma(8, 4), 24) << "the camera's banner";
        EXPECT_GT(luma(8, 136), 230) << "the viewer's banner";
    }
}

// The viewer must show what the camera is given, or nearly.
void ExpectPicturesArrive(Camera& camera, Size input, Viewer& viewer) {
    const Bytes picture = MakePicture(Scene::kStill, input.width, input.height, 0);
    viewer.pictures.clear();
    // The first picture is forced to be a key picture, so that a viewer that has just been opened
    // or changed can start with it. VID_NO_PICTURE is no error: the picture is held back until the
    // flush.
    for (s32 i = 0; i < 2; ++i)
        EXPECT_LE(viewer.Decode(camera.Encode(picture, i == 0)), VID_NO_PICTURE);
    viewer.Flush();
    ASSERT_EQ(2u, viewer.pictures.size());
    // Judges the second picture, the one that was not forced to be a key picture.
    EXPECT_GT(Psnr(picture, viewer.pictures[1]), 30);
}

// Another codec opens in the place of the old one when it needs no more memory; else all stays as it was.
TEST_P(Tracked, SetParamLeadsToEveryOtherCodecAndSize) {
    s32 carriedOut = 0;
    for (const char* ending : kEncodedEndings) {
        for (const Size size : {kCif, kQcif}) {
            SCOPED_TRACE(testing::Message() << ending << ", width " << size.width);
            const StreamFormat& next = *FindFormat(ending);
            // Every case starts with a new pair, because a change that was carried out would leave
            // another codec behind for the next one.
            Camera camera(format, FineOptions(format, kCif), kCif);
            Viewer viewer(format, kCif, kCif);
            // The bitwise or calls both functions even if the first fails, and is zero only if
            // both succeed.
            ASSERT_EQ(0u, camera.Open() | viewer.Open());
            // Gives both codecs a past, so that the change meets instances that have already
            // worked.
            ExpectPicturesArrive(camera, kCif, viewer);

            EncoderRecord record(next, FineOptions(next, size), size, 25);
            // The only refusal allowed is for want of memory. The old camera and the old viewer
            // must then go on together as if nothing had been asked.
            if (const u32 refusal = camera.SetParam(record)) {
                EXPECT_EQ("ERR_VID_ENC_SET_PARAM_MEM_NOT_ENOUGH", EncoderErrorName(refusal));
                ExpectPicturesArrive(camera, kCif, viewer);
                continue;
            }
            ++carriedOut;
            // Serves first as a source of parameters for the new codec and size; it is opened only
            // if the old viewer refuses them.
            Viewer fresh(next, size, size);
            viewer.param = fresh.param;
            if (const u32 refusal = viewer.SetParam()) {
                EXPECT_EQ("ERR_VID_DEC_SET_PARAM_MEM_NOT_ENOUGH", EncoderErrorName(refusal));
                ASSERT_EQ(0u, fresh.Open());
                // The camera has already changed over, so its new stream needs a viewer of the new
                // format.
                ExpectPicturesArrive(camera, size, fresh);
            } else {
                ExpectPicturesArrive(camera, size, viewer);
            }
        }
    }
    // Two is the number of cases that keep the codec, one for each size. Without this limit a
    // camera that refused every change would pass.
    EXPECT_GE(carriedOut, 2);
}

// Skips the dot of the ending, which GoogleTest does not accept in a test name.
INSTANTIATE_TEST_SUITE_P(, Tracked, testing::ValuesIn(kEncodedEndings),
                         [](const auto& info) { return std::string(info.param + 1); });

// What a viewer shows of a sample stream.
std::vector<Bytes> Watch(const StreamFormat& opened, const Path& stream) {
    Viewer viewer(opened, {1920, 1088}, kQcif);
    EXPECT_EQ(0u, viewer.Open());
    for (const Bytes& unit : CutStream(*FindFormat(stream.extension()), ReadFile(stream)))
        viewer.Decode(unit);
    viewer.Flush();
    EXPECT_EQ(0, viewer.errors) << stream;
    EXPECT_EQ(PictureSums(stream).size(), viewer.pictures.size()) << stream;
    return viewer.pictures;
}

TEST(Together, SvacTurnsIntoSvac2) {
    const Path stream = SampleStream("svac2/12-far-vectors.svac2");
    EXPECT_TRUE(Watch(*FindFormat(".svac"), stream) == Watch(*FindFormat(".svac2"), stream));
}

// Goes through the codes from 0xA0000000 to below 0xA6000000, 200 at each of 1536 bases, and asks
// every codec of the registry which ones it can name. The exported function must give the same
// name for each.
template <class Registry>
void ExpectNamesAndVersions(Registry registry, auto analyze, auto version) {
    std::set<u32> taken;
    constexpr u32 kFirstBase = 0xA0000000, kLastBase = 0xA6000000, kBaseStep = 0x10000, kMostCodes = 200;
    for (const auto* codec : registry) {
        ASSERT_NE(nullptr, codec);
        // Entries without operations have nothing to ask.
        if (!codec->operations) continue;
        SCOPED_TRACE(codec->name);
        char own[200], told[200];
        s32 length = 0, named = 0;
        EXPECT_EQ(0u, version(told, sizeof told, &length, codec->codecId));
        EXPECT_NE(nullptr, std::strstr(told, "Compile time: "));
        for (u32 base = kFirstBase; base < kLastBase; base += kBaseStep) {
            for (u32 code = base; code < base + kMostCodes; ++code) {
                if (codec->operations->AnalyzeErrorCode(code, sizeof own, own) != 0) continue;
                ++named;
                // The set is shared by all codecs of a registry, so a code that two of them claim
                // fails here.
                EXPECT_TRUE(taken.insert(code).second) << own;
                ASSERT_EQ(0u, analyze(nullptr, code, sizeof told, told)) << own;
                EXPECT_STREQ(own, told);
            }
        }
        // Keeps a codec that names hardly any code from passing unnoticed.
        EXPECT_GT(named, 10);
    }
}

// Of all codes with their names, those of the frame and the image modules too.
std::string SumOfCodes(auto analyze) {
    constexpr u32 kModules = 1024, kModuleStep = 0x20000, kMostCodes = 200;
    Bytes all;
    for (const u32 first : {0xA0000000, 0xC0000000}) {
        for (u32 i = 0; i < kModules * kMostCodes; ++i) {
            // The quotient selects the module and the remainder the code: i = 201 gives 0xA0020001
            // in the first range.
            const u32 code = first + i / kMostCodes * kModuleStep + i % kMostCodes;
            char name[200];
            if (analyze(nullptr, code, sizeof name, name) != 0) continue;
            // Number and name go into the sum together, so a name that moves to another code
            // changes it.
            const std::string line = std::to_string(code) + name;
            all.insert(all.end(), line.begin(), line.end());
        }
    }
    return SumOf(all);
}

TEST(Together, EveryCodecTellsItsVersionAndEveryCodeItsOwnName) {
    ExpectNamesAndVersions(EncoderRegistry(), VideoUnitEncoderAnalyzeErrorCode, VideoUnitEncoderGetVersion);
    ExpectNamesAndVersions(DecoderRegistry(), VideoUnitDecoderAnalyzeErrorCode, VideoUnitDecoderGetVersion);
    // Hosts and their logs know the numbers. New codes go behind a module's last, and only they change these sums.
    EXPECT_EQ("b0fc4e3652a1dc7afbf6b10fbf2aedfd", SumOfCodes(VideoUnitEncoderAnalyzeErrorCode));
    EXPECT_EQ("d2f7bd6a94a8494358a68a1521114f9a", SumOfCodes(VideoUnitDecoderAnalyzeErrorCode));
}

// Creates a camera and a viewer of its own, so that several threads can run it at once. Pictures
// are coded at half the width and height and shown at the full size again.
std::vector<Bytes> RecordAndWatch(const char* ending) {
    const StreamFormat& format = *FindFormat(ending);
    Options options = FineOptions(format, kQcif);
    options.threads = format.encoder.threads ? 3 : 0;
    Camera camera(format, options, kCif);
    Viewer viewer(format, kQcif, kCif);
    EXPECT_EQ(0u, camera.Open() | viewer.Open());
    for (s32 time = 0; time < 12; ++time)
        viewer.Decode(camera.Encode(MakePicture(Scene::kMoving, kCif.width, kCif.height, time)));
    viewer.Flush();
    EXPECT_EQ(12u, viewer.pictures.size()) << ending;
    return viewer.pictures;
}

// Two instances of every codec at once; run alone, this test also has them choose their kernels at the same time.
TEST(Together, InstancesOfAllCodecsRunSideBySide) {
    std::vector<std::function<std::vector<Bytes>()>> jobs;
    // The jobs capture by value, as the loop variables are gone by the time a thread calls them.
    for (const char* ending : kEncodedEndings)
        jobs.push_back([=] { return RecordAndWatch(ending); });
    for (const Path& stream : {SampleStream("svac/09-slices.svac"), SampleStream("svac2/19-extension-units.svac2")})
        jobs.push_back([=] { return Watch(*FindFormat(stream.extension()), stream); });

    // The rule applies to all decoders, so it is set before the first thread starts and reset
    // after the last has ended.
    DecSetWorkerRule(DecWorkerRule::kAlways);
    // Sized in advance, so that each thread writes to an element of its own and nothing moves.
    // Results 0 and 1 belong to job 0, 2 and 3 to job 1.
    std::vector<std::vector<Bytes>> results(2 * jobs.size());
    {
        // The threads join when this vector is destroyed at the end of the block; only then may
        // the results be read.
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < results.size(); ++i)
            threads.emplace_back([&, i] { results[i] = jobs[i / 2](); });
    }
    DecSetWorkerRule(DecWorkerRule::kBySize);
    // Runs each job again by itself, now under the usual worker rule: neither company nor the
    // choice of workers may change a picture.
    for (size_t i = 0; i < results.size(); ++i)
        EXPECT_TRUE(results[i] == jobs[i / 2]()) << "job " << i / 2;
}

}  // namespace
}  // namespace orv::test
