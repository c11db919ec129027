// A host that fills its records at random, mostly with sense, gives buffers of exactly the size that the public header
// tells, and frees what the frame no longer has. The sanitizers see whether the frames keep to that.
#include <algorithm>
#include <array>
#include <iterator>
#include <memory>
#include <random>
#include <utility>

#include "frame_fixture.h"

namespace orv {
namespace {

using Bytes = std::vector<uint8_t>;

// Plays the caller's side: draws parameter records and owns the memory they point to. Each draw
// comes from one generator seeded by the test, so a failing seed can be run again by itself.
// Blocks gather in given_ until LetGo hands them over, and the caller then either keeps them or
// frees them by dropping the result.
class Host {
 public:
    // Chance draws from random_, which must therefore be declared before absurd_. About three
    // hosts in ten are absurd; the others get the plain value from Around each time.
    explicit Host(unsigned seed) : random_(seed), absurd_(Chance(30)) {}

    // Gives 0 to end - 1. An end of zero or less counts as 1 and gives 0, because the distribution
    // must not get an empty range.
    int Below(int end) { return std::uniform_int_distribution(0, std::max(end, 1) - 1)(random_); }
    bool Chance(int percent) { return Below(100) < percent; }
    int Pick(std::initializer_list<int> values) { return values.begin()[Below(static_cast<int>(values.size()))]; }
    // Mostly multiples of 8 from 8 to 96, otherwise even numbers from 2 to 100.
    int Side() { return Chance(80) ? 8 * (1 + Below(12)) : 2 * (1 + Below(50)); }
    int ImageType() { return Chance(70) ? 1 : Pick({1, 2, 3}); }

    // The value, or now and then, with some hosts, anything else.
    int32_t Around(int value) {
        if (!absurd_ || !Chance(4)) return value;
        return Pick({0, 1, -1, 3, value + 1, value - 2, 2 * value, -value, 5000, 65536, INT32_MAX, INT32_MIN});
    }

    VidPictureDesc Picture(int layout, int width, int height) {
        // Half of the strides equal the width, a quarter are 0, and the rest add an even padding
        // of 0 to 38.
        const int stride = Pick({0, width, width, width + 2 * Below(20)});
        // The layout doesn't go through Around, so the buffers of logos and pictures can be sized
        // by it even for absurd hosts.
        return {static_cast<uint32_t>(layout), Around(ImageType()), Around(width), Around(height), Around(stride), 0};
    }

    VidOverlayPart Overlays(const VidPictureDesc& on) {
        // The picture's sides may be absurd here, such as INT32_MAX or a negative number. They are
        // brought into 2 to 200 before they serve as ranges for further draws.
        const int width = std::clamp(on.l32Width, 2, 200), height = std::clamp(on.l32Height, 2, 200);
        VidOverlayPart part = {};
        part.l32LogoOn = Chance(40);
        part.l32BannerOn = Chance(40);
        part.l32BannerLogoOn = Chance(40);
        // The still logo borrows a complete random logo, so its pixel and alpha buffers fit its
        // sides and layout.
        const ImgBannerLogoEntry logo = Logo(on, width, height);
        VidLogoPart& still = part.tLogo;
        still.pu8Logo = logo.pu8Logo;
        still.pu8Alpha = logo.pu8Alpha;
        still.l32Opaque = logo.u8Opaque;
        still.l32LogoWidth = logo.l32LogoWidth;
        still.l32LogoHeight = logo.l32LogoHeight;
        still.l32LogoYuvType = logo.l32LogoYuvType;
        // Clearing the lowest bit makes the place even, 7 becoming 6; an absurd host may still
        // turn it into anything.
        still.l32Top = Around(Below(height) & ~1);
        still.l32Left = Around(Below(width) & ~1);
        still.l32CutLeft = Around(Pick({0, 0, 2, 6}));
        still.l32CutBottom = Around(Pick({0, 0, 2, 6}));
        still.l32RefWidth = logo.l32RefWidth;
        still.l32RefHeight = logo.l32RefHeight;
        still.l32TextMode = logo.l32TextMode;
        still.l32LineHeight = logo.l32LineHeight;
        still.pu8TextLayout = logo.pu8TextLayout;
        part.tBanner = Banner(width, height);
        part.tBannerLogo.l32LogoCount = Around(Below(4));
        part.tBannerLogo.l32BannerCount = Around(Below(4));
        // All three places are filled whatever the counts say, so that any ordinary count from 0
        // to 3 finds entries with real buffers.
        for (int i = 0; i < 3; ++i) {
            part.tBannerLogo.atLogo[i] = Logo(on, width, height);
            part.tBannerLogo.atBanner[i] = Banner(width, height);
        }
        return part;
    }

    VidMotionPart Motion(int width, int height) {
        ImgMotionParam param = {};
        param.s16Sensitivity = static_cast<int16_t>(Around(1 + Below(5)));
        param.s16AreaCount = 1;
        // The cast keeps the low 16 bits of an absurd value: 65536 becomes 0 and INT32_MAX becomes
        // -1.
        param.atArea[0] = {0, 0, static_cast<int16_t>(Around(width)), static_cast<int16_t>(Around(height))};
        // The result buffer has a single byte for the single area, so writing a second one runs
        // past the block.
        return {Pick({0, 1, 1, 2}), 0, Give(1), 0, 0, {}, Record(param)};
    }

    // Memory that lives until the host lets go of it.
    uint8_t* Give(size_t bytes) { return given_.emplace_back(std::make_unique<Bytes>(bytes, Below(256)))->data(); }
    // Copies a record into a block of its own, so that it can be freed like the pixels. Only the
    // bytes are freed and no destructor runs, so T must not own anything.
    template <class T>
    T* Record(const T& record) {
        return new (Give(sizeof(T))) T(record);
    }
    using Memory = std::vector<std::unique_ptr<Bytes>>;
    // Leaves given_ empty. A call that ignores the result frees the blocks at once.
    Memory LetGo() { return std::exchange(given_, {}); }

    // Frees what the frame no longer has when it has accepted these overlays. Logos that it leaves on their way keep
    // the pixels that they have.
    void Replace(Memory& inUse, const VidOverlayPart& overlays) {
        // A logo leaves the old one on its way when it has an item whose l32Apply is 0; without an
        // item it counts as a replacement.
        const auto leaves = [](const ImgBannerLogoEntry& logo) {
            return logo.ptItem && !static_cast<const VidLogoStepItem*>(logo.ptItem)->l32Apply;
        };
        // One such logo keeps all the older blocks, as nothing here tells which block belongs to
        // which logo. The old ones must go before the new ones are appended, or the clear would
        // free those too.
        if (!overlays.l32BannerLogoOn || std::ranges::none_of(overlays.tBannerLogo.atLogo, leaves)) inUse.clear();
        std::ranges::move(LetGo(), std::back_inserter(inUse));
    }

 private:
    // Half the picture's size at any place inside it: in 64x48 the banner is 32x24 and may start
    // at column 63, so it can reach over the edge.
    VidBannerPart Banner(int width, int height) {
        return {Around(width / 2),
                Around(height / 2),
                Around(Below(height)),
                Around(Below(width)),
                Around(width),
                Around(height),
                90,
                200,
                40,
                100};
    }

    ImgBannerLogoEntry Logo(const VidPictureDesc& on, int width, int height) {
        ImgBannerLogoEntry logo = {};
        // Both sides are even, so their product is a multiple of 4 and the size divisions below
        // lose nothing.
        const int logoWidth = 2 * (1 + Below(40)), logoHeight = 2 * (1 + Below(30)), ratio = Pick({1, 1, 2, 4});
        // With half chroma a 16x8 logo takes 192 bytes of pixels and 160 of alpha, otherwise 256
        // of each.
        logo.pu8Logo = Give(static_cast<size_t>(logoWidth * logoHeight * (HasHalfChroma(on) ? 3 : 4) / 2));
        logo.pu8Alpha = Give(static_cast<size_t>(logoWidth * logoHeight * (HasHalfChroma(on) ? 5 : 8) / 4));
        logo.l32LogoWidth = logoWidth;
        logo.l32LogoHeight = logoHeight;
        logo.l32LogoYuvType = static_cast<int32_t>(on.u32YuvType);
        logo.l32RefWidth = Around(width * ratio);
        logo.l32RefHeight = Around(height * ratio);
        logo.u8Opaque = static_cast<uint8_t>(Pick({0, 255}));
        logo.s16StepX = static_cast<int16_t>(Around(Below(20) - 10));
        logo.s16StepY = static_cast<int16_t>(Around(Below(20) - 10));
        logo.l32Passes = Around(Pick({-1, 0, 2}));
        logo.l32PauseDistanceX = Around(Below(40));
        logo.l32PauseLength = Around(Below(3));
        // The window may begin up to half a picture above or left of the picture, which makes the
        // frame clip on those sides.
        logo.l32WindowTop = Around(Below(height) - height / 2);
        logo.l32WindowLeft = Around(Below(width) - width / 2);
        logo.l32WindowWidth = Around(width);
        logo.l32WindowHeight = Around(height);
        logo.l32TextMode = Chance(30);
        logo.l32LineHeight = logoHeight;  // a line of two letters
        logo.pu8TextLayout = Record(std::array<uint8_t, 3>{8, 30, 0})->data();
        if (Chance(30)) logo.ptItem = Record(VidLogoStepItem{VID_ITEM_LOGO_STEP, Chance(40), Chance(70)});
        return logo;
    }

    static bool HasHalfChroma(const VidPictureDesc& picture) {
        return picture.u32YuvType != VID_YUV_422 && picture.u32YuvType != VID_YUV_YUYV;
    }

    std::minstd_rand random_;
    bool absurd_;
    Memory given_;
};

// A buffer as the header tells; empty when a test can't afford it.
Bytes BufferFor(const VidPictureDesc& picture) {
    const bool planar = picture.u32YuvType == VID_YUV_420 || picture.u32YuvType == VID_YUV_YV12;
    const bool halved = planar || picture.u32YuvType == VID_YUV_NV12 || picture.u32YuvType == VID_YUV_NV21;
    const int64_t line = planar && picture.l32YStride ? picture.l32YStride : picture.l32Width;
    const int64_t luma = std::max<int64_t>(line, 1) * std::max(picture.l32Height, 1);
    return Bytes(luma > 1 << 20 ? 0 : static_cast<size_t>(halved ? luma * 3 / 2 : luma * 2));
}

class RandomHost : public FrameTest {};
INSTANTIATE_TEST_SUITE_P(Mode, RandomHost, testing::Values("0", "1"));

// Each seed opens one encoder and takes it through eight steps that may change the parameters and
// then code a picture. The blocks behind the accepted parameters stay in inUse; all others are
// freed before the next picture, so a late read hits freed memory.
TEST_P(RandomHost, EncoderKeepsToItsMemory) {
    int coded = 0;
    for (unsigned seed = 1; seed <= 400; ++seed) {
        SCOPED_TRACE(seed);
        Host host(seed);
        // The returned record points into blocks that the host still holds, so it is good until
        // the next LetGo unless the caller keeps them.
        const auto fill = [&host](int width, int height) {
            VidEncParam param = {};
            param.tCodec.u32CodecId = static_cast<uint32_t>(host.Pick({VID_CODEC_H264, VID_CODEC_H265}));
            param.tPicture = {VID_YUV_420, host.ImageType(), width, height, 0, 0};
            param.tCodec.l32Width = width;
            param.tCodec.l32Height = height;
            const bool same = host.Chance(60);
            param.tInput = host.Picture(host.Pick({420, 420, 420, 422, 4201, 4202, 4221}), same ? width : host.Side(),
                                        same ? height : host.Side());
            param.tOverlay = host.Overlays(param.tPicture);
            param.tMotion = host.Motion(width, height);
            if (host.Chance(50))
                param.ptPreProc =
                    host.Record(VidEncPreProcParam{host.Pick({2, 3}), 1, host.Around(host.Below(4)), host.ImageType()});
            return param;
        };
        const int width = host.Side(), height = host.Side();
        VidEncParam current = fill(width, height);
        VideoUnitEncoder* encoder = nullptr;
        // Absurd parameters may be refused. There is no encoder to close then, and the host frees
        // its blocks when it goes.
        if (VideoUnitEncoderOpen(&encoder, &current) != 0) continue;
        Host::Memory inUse = host.LetGo();
        for (int step = 0; step < 8; ++step) {
            // Now and then the codec itself refuses the change, and the frame then has to go on
            // with the settings and the memory it had.
            Script().setParamAnswer = host.Chance(20) ? kFakeCodecError : 0;
            // The codec's sides never exceed those it was opened with; the input's sides are drawn
            // freely.
            VidEncParam next = fill(std::min(host.Side(), width), std::min(host.Side(), height));
            if (host.Chance(40) && VideoUnitEncoderSetParam(encoder, &next) == 0) {
                current = next;
                // Has to happen before the LetGo below, which would otherwise free the blocks of
                // the parameters just accepted.
                host.Replace(inUse, next.tOverlay);
            }
            // Frees the blocks of parameters that were refused or never sent; after an accepted
            // change there is nothing left to free.
            host.LetGo();
            // Sized by the parameters in force, not by the ones last drawn.
            Bytes picture = BufferFor(current.tInput);
            uint8_t stream[1];
            const VidEncInput input = {picture.data(), 0, 0};
            VidEncOutput output = {stream, 0, 0};
            if (!picture.empty()) coded += VideoUnitEncoderProcess(encoder, &input, &output) == 0;
        }
        // The scripted answer to Close stays 0, so refused changes before it must not leave an
        // error behind. inUse outlives this call, as the frame may read the overlays until then.
        EXPECT_EQ(0u, VideoUnitEncoderClose(encoder));
    }
    // At most 3200 pictures can be coded. The lower bound keeps the test from passing when nearly
    // everything is refused.
    EXPECT_GT(coded, 400);  // most of it made sense
}

// Follows the same course as the encoder test, but the overlays are drawn for the output picture,
// and the size, type and answer of the decoded picture change at each step.
TEST_P(RandomHost, DecoderKeepsToItsMemory) {
    int decoded = 0;
    for (unsigned seed = 1; seed <= 400; ++seed) {
        SCOPED_TRACE(seed);
        Host host(seed);
        const auto fill = [&host](int width, int height) {
            VidDecParam param = {};
            param.tCodec.u32CodecId =
                static_cast<uint32_t>(host.Pick({VID_CODEC_H264, VID_CODEC_H265, VID_CODEC_SVAC}));
            param.tCodec.l32MaxWidth = width;
            param.tCodec.l32MaxHeight = height;
            const bool same = host.Chance(60);
            param.tOutput = host.Picture(host.Pick({420, 420, 420, 422, 4201, 4221, 42012}), same ? width : host.Side(),
                                         same ? height : host.Side());
            param.tOverlay = host.Overlays(param.tOutput);
            param.tMotion = host.Motion(width, height);
            if (host.Chance(30)) param.ptMode = host.Record(VidDecModeParam{VID_DECMODE_FILTER, 3});
            // A function, so that each of the eight margins gets a draw of its own.
            const auto margin = [&host] { return host.Around(host.Pick({0, 0, 4, 8})); };
            if (host.Chance(30))
                param.ptCrop = host.Record(VidDecCropParam{VID_ITEM_DEC_CROP, margin(), margin(), margin(), margin(),
                                                           margin(), margin(), margin(), margin(), 16, 128, 128});
            return param;
        };
        const int width = host.Side(), height = host.Side();
        VidDecParam current = fill(width, height);
        VideoUnitDecoder* decoder = nullptr;
        if (VideoUnitDecoderOpen(&decoder, &current) != 0) continue;
        Host::Memory inUse = host.LetGo();
        for (int step = 0; step < 8; ++step) {
            Script().setParamAnswer = host.Chance(20) ? kFakeCodecError : 0;
            VidDecParam next = fill(std::min(host.Side(), width), std::min(host.Side(), height));
            if (host.Chance(40) && VideoUnitDecoderSetParam(decoder, &next) == 0) {
                current = next;
                host.Replace(inUse, next.tOverlay);
            }
            host.LetGo();
            // Zero lets the fake use the sides it was opened with, which its SetParam doesn't
            // change, so the picture may be larger than the current maximum. Otherwise any side
            // from 1 up to that maximum comes, odd ones included.
            Script().width = host.Chance(60) ? 0 : 1 + host.Below(current.tCodec.l32MaxWidth);
            Script().height = host.Chance(60) ? 0 : 1 + host.Below(current.tCodec.l32MaxHeight);
            Script().imageType = host.ImageType();
            Bytes picture = BufferFor(current.tOutput);
            const uint8_t stream[] = {0, 0, 1, static_cast<uint8_t>(host.Pick({0x27, 0x80}))};  // of both generations
            VidDecInput input = {};
            input.pu8Stream = stream;
            input.l32Length = sizeof stream;
            input.u8Flush = host.Chance(20);
            // Set anew at each step, because the script keeps its values. With such an error the
            // fake writes no samples, as writesInSpite stays off.
            Script().processAnswer = host.Chance(10) ? kFakeCodecError : 0;
            VidDecOutput output = {};
            output.pu8Picture = picture.data();
            if (!picture.empty()) decoded += VideoUnitDecoderProcess(decoder, &input, &output) == 0;
        }
        EXPECT_EQ(0u, VideoUnitDecoderClose(decoder));
    }
    EXPECT_GT(decoded, 400);
}

}  // namespace
}  // namespace orv
