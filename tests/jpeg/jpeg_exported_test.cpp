// Both codecs as hosts reach them.
#include <gtest/gtest.h>

#include "jpeg_support.h"

namespace orv {
namespace {

using test::Bytes;

TEST(JpegExported, EncodesAndDecodesLikeTheModules) {
    constexpr s32 kWidth = 96, kHeight = 64;
    Bytes picture = test::DrawPicture(kWidth, kHeight, kHeight / 2);
    const VidPictureDesc raw = {VID_YUV_420, VID_IMAGE_FRAME, kWidth, kHeight, kWidth, kWidth / 2};

    // The layout argument is 0 here, while tInput and tPicture describe the picture; the file must
    // still equal the one the module writes when given VID_YUV_420.
    VidEncParam encParam = test::JpegEncParam(kWidth, kHeight, 80, 0);
    encParam.tInput = encParam.tPicture = raw;
    VideoUnitEncoder* encoder = nullptr;
    ASSERT_EQ(0u, VideoUnitEncoderOpen(&encoder, &encParam));
    Bytes file(static_cast<size_t>(VID_JPEG_MAX_BYTES(kWidth, kHeight)));
    const VidEncInput encInput = {picture.data(), 0, 0};
    VidEncOutput encOutput = {file.data(), 0, 0};
    EXPECT_EQ(0u, VideoUnitEncoderProcess(encoder, &encInput, &encOutput));
    EXPECT_EQ(0u, VideoUnitEncoderClose(encoder));
    // The buffer had the largest possible size; only the bytes reported as written may take part
    // in the comparison.
    file.resize(static_cast<size_t>(encOutput.l32Bytes));
    EXPECT_EQ(test::EncodeJpeg(test::JpegEncParam(kWidth, kHeight, 80), picture), file);

    const VidDecModeParam direct = {VID_DECMODE_DIRECT, 0};
    // A decoder opened without a mode must give the same picture as one in direct mode.
    for (const VidDecModeParam* mode : {&direct, static_cast<const VidDecModeParam*>(nullptr)}) {
        VidDecParam decParam = test::JpegDecParam(kWidth, kHeight);
        decParam.tOutput = raw;
        decParam.ptMode = mode;
        VideoUnitDecoder* decoder = nullptr;
        ASSERT_EQ(0u, VideoUnitDecoderOpen(&decoder, &decParam));
        VidDecInput decInput = {};
        decInput.pu8Stream = file.data();
        decInput.l32Length = static_cast<s32>(file.size());
        VidDecOutput decOutput = {};
        // The decoder writes over the source picture, so the comparison above, which encodes that
        // source again, has to come before this loop.
        decOutput.pu8Picture = picture.data();
        EXPECT_EQ(0u, VideoUnitDecoderProcess(decoder, &decInput, &decOutput));
        EXPECT_EQ(test::DecodeJpeg(file), picture);
        EXPECT_EQ(0u, VideoUnitDecoderClose(decoder));
    }
}

}  // namespace
}  // namespace orv
