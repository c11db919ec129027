// An instance that was opened for SVAC and meets SVAC2, or what only looks like it.
#include <algorithm>

#include "support/decoder_host.h"

namespace orv::test {
namespace {

constexpr s32 kMaxWidth = 352, kMaxHeight = 288;

// The ending, from the last dot on, chooses the format: "svac/06-p-16x16.svac" gives ".svac".
std::vector<Bytes> Inputs(const std::string& file) {
    return CutStream(*FindFormat(file.substr(file.rfind('.'))), ReadFile(ORV_STREAMS_DIR "/" + file));
}

// Makes a sound SVAC unit look like SVAC2 by setting the top bit of the byte behind the first 1,
// which ends the start code. The unit must have such a byte; the caller's copy stays as it was.
Bytes LikeSvac2(Bytes unit) {
    std::ranges::find(unit, 1)[1] |= 0x80;
    return unit;
}

class SvacGenerations : public testing::Test {
 protected:
    // Opens for SVAC whatever the test will feed. The parameters point to threads_ and mode_, so a
    // test that changes these members changes what the decoder's host items hold.
    void SetUp() override {
        param_.tCodec = {VID_CODEC_SVAC, 0, kMaxWidth, kMaxHeight, &threads_};
        param_.ptMode = &mode_;
        ASSERT_EQ(0u, VideoUnitDecoderOpen(&decoder_, &param_));
    }
    // Closes whatever decoder_ holds at the end, so a test that closes it must open it again.
    void TearDown() override { EXPECT_EQ(0u, VideoUnitDecoderClose(decoder_)); }

    u32 Decode(const Bytes& unit) {
        VidDecInput input = {};
        input.pu8Stream = unit.data();
        input.l32Length = static_cast<s32>(unit.size());
        return Process(input);
    }

    u32 Flush() {
        VidDecInput input = {};
        input.u8Flush = 1;
        return Process(input);
    }

    // The output is cleared before each call, so what a test reads there comes from the last call
    // only.
    u32 Process(VidDecInput input) {
        output_ = {};
        output_.pu8Picture = picture_.data();
        return VideoUnitDecoderProcess(decoder_, &input, &output_);
    }

    // Changes the two limits and hands over all of param_ again, with anything else the test has
    // set in it.
    u32 Allow(s32 width, s32 height) {
        param_.tCodec.l32MaxWidth = width;
        param_.tCodec.l32MaxHeight = height;
        return VideoUnitDecoderSetParam(decoder_, &param_);
    }

    const std::vector<Bytes> svac_ = Inputs("svac/06-p-16x16.svac"),
                             svac2_ = Inputs("svac2/32-empty-inter-blocks.svac2");
    VidDecThreadItem threads_ = {VID_ITEM_DEC_THREADS, 1, 2};
    VidDecModeParam mode_ = {VID_DECMODE_DIRECT, 0};
    VidDecParam param_ = {};
    VideoUnitDecoder* decoder_ = nullptr;
    VidDecOutput output_ = {};
    Bytes picture_ = Bytes(kMaxWidth * kMaxHeight * 3 / 2);
};

TEST_F(SvacGenerations, SwitchLeavesTheMemoryOfTheHostsItemsAlone) {
    // Set after opening: the switch must succeed in spite of this count, and must not write over
    // it.
    threads_.l32Count = 99;  // what has come to lie there
    EXPECT_EQ(0u, Decode(svac2_[0]));
    EXPECT_EQ(99, threads_.l32Count);
}

TEST_F(SvacGenerations, SwitchKeepsTheSizeOfSetParam) {
    ASSERT_EQ(0u, Allow(32, 32));
    // A result above VID_NO_PICTURE is an error, not just a picture that is still to come. It
    // shows that the small limit outlived the switch; with the old limit the same unit decodes.
    EXPECT_GT(Decode(svac2_[0]), u32{VID_NO_PICTURE});
    ASSERT_EQ(0u, Allow(kMaxWidth, kMaxHeight));
    EXPECT_EQ(0u, Decode(svac2_[0]));
}

// Packed pictures are not scaled, so the new decoder can only be set up for the sizes that the host asked for last.
TEST_F(SvacGenerations, SwitchKeepsPackedOutputOfASmallerSize) {
    constexpr s32 kWidth = 176, kHeight = 144;
    VideoUnitDecoderClose(decoder_);
    param_.ptMode = nullptr;
    param_.tOutput = {VID_YUV_YUYV, VID_IMAGE_FRAME, kMaxWidth, kMaxHeight, 0, 0};
    // YUYV takes two bytes a pixel, where the buffer was made for one and a half.
    picture_.resize(kMaxWidth * kMaxHeight * 2);
    ASSERT_EQ(0u, VideoUnitDecoderOpen(&decoder_, &param_));
    param_.tOutput = {VID_YUV_YUYV, VID_IMAGE_FRAME, kWidth, kHeight, 0, 0};
    ASSERT_EQ(0u, Allow(kWidth, kHeight));
    EXPECT_EQ(0u, Decode(svac2_[0]));
    EXPECT_EQ(kWidth, output_.l32Width);
}

TEST_F(SvacGenerations, ADamagedLastInputLeavesTheFlushItsPictures) {
    // The first picture stays inside until a later call. The damaged input must fail without
    // taking it along: the flush brings it out, the next finds nothing, and the sound second unit
    // still decodes.
    EXPECT_EQ(VID_NO_PICTURE, Decode(svac_[0]));
    EXPECT_NE(0u, Decode(LikeSvac2(svac_[1])));
    EXPECT_EQ(0u, Flush());
    EXPECT_EQ(VID_PICTURE_I, output_.l32PictureType);
    EXPECT_EQ(VID_NO_PICTURE, Flush());
    EXPECT_EQ(VID_NO_PICTURE, Decode(svac_[1]));
    EXPECT_EQ(0u, Flush());
}

TEST_F(SvacGenerations, OneDamagedBitCostsOneInput) {
    EXPECT_EQ(VID_NO_PICTURE, Decode(svac_[0]));
    EXPECT_NE(0u, Decode(LikeSvac2(svac_[1])));
    // The limit changes while the first picture is still held. It comes out with the next sound
    // input, and at the new width of 32.
    ASSERT_EQ(0u, Allow(32, 32));
    EXPECT_EQ(0u, Decode(svac_[1]));
    EXPECT_EQ(VID_PICTURE_I, output_.l32PictureType);
    EXPECT_EQ(32, output_.l32Width);
}

}  // namespace
}  // namespace orv::test
