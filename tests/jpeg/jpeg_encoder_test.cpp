/*
 * Runs the JPEG encoder from end to end: its output is compared with a stored file, decoded again
 * and measured against the source, and cut short by small buffers, and its operations table is
 * called for parameters, status and version. Pictures go through EncodeJpeg and DecodeJpeg, which
 * open a new codec instance on each call, so no state passes from one to the next. The buffer test
 * also drives JpegEncEncodePicture and its writer directly, since EncodeJpeg always allots
 * VID_JPEG_MAX_BYTES.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "jpeg_support.h"
#include "jpegenc/include/jpeg_encoder.h"
#include "support/error_names.h"
#include "support/stream_files.h"

namespace orv {
namespace {

using test::Bytes;

// The ratio of peak to mean squared error in dB: an error of one in every sample gives 48.1. `b`
// is read up to the size of `a`, so callers must compare the sizes first. Equal pictures divide by
// zero and give infinity, which passes a lower limit.
double Psnr(const Bytes& a, const Bytes& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return 10 * std::log10(255.0 * 255.0 * static_cast<double>(a.size()) / sum);
}

// What a 4:2:0 decoder is to make of a picture with chroma planes of its full height.
Bytes WithoutOddChromaRows(const Bytes& picture, s32 width, s32 height) {
    Bytes result(picture.begin(), picture.begin() + width * height);
    // Counts the rows of both chroma planes in one go and keeps the even ones. This needs an even
    // height: with 26 rows the V plane starts at row 26, so its own first row is kept.
    for (s32 row = 0; row < 2 * height; row += 2) {  // the V plane follows the U plane
        const auto start = picture.begin() + width * height + row * (width / 2);
        result.insert(result.end(), start, start + width / 2);
    }
    return result;
}

TEST(JpegEncoder, WritesWhatAStockEncoderWritesForAGreyPicture) {
    // 16 * 16 * 3 / 2 = 384 samples, all 128, fill the three planes.
    const Bytes file = test::EncodeJpeg(test::JpegEncParam(16, 16, 50), Bytes(384, 128));
    EXPECT_EQ(629u, file.size());
    EXPECT_EQ(test::ReadFile(std::filesystem::path(ORV_STREAMS_DIR) / "jpeg/06-grey.jpg"), file);
}

TEST(JpegEncoder, PicturesComeBackFromTheDecoder) {
    const struct {
        s32 quality;
        double psnr;  // at least, in dB
    } kQualities[] = {{1, 14}, {10, 27}, {50, 32}, {75, 35}, {90, 39}, {100, 47}};
    // The last two sizes are not multiples of 8 either way, so their outermost blocks reach past
    // the picture.
    const struct { s32 width, height; } kSizes[] = {{160, 96}, {42, 26}, {50, 34}};
    for (const auto& [width, height] : kSizes)
        for (const s32 layout : {VID_YUV_420, VID_YUV_422P}) {
            const bool halfChroma = layout == VID_YUV_420;
            const Bytes picture = test::DrawPicture(width, height, halfChroma ? height / 2 : height);
            const Bytes expected = halfChroma ? picture : WithoutOddChromaRows(picture, width, height);
            for (const auto& [quality, psnr] : kQualities) {
                const VidEncParam param = test::JpegEncParam(width, height, quality, layout);
                const Bytes back = test::DecodeJpeg(test::EncodeJpeg(param, picture));
                // Must stop the test on a mismatch, because Psnr indexes both pictures by the size
                // of the first.
                ASSERT_EQ(expected.size(), back.size());
                EXPECT_GT(Psnr(expected, back), psnr) << width << ", layout " << layout << ", quality " << quality;
            }
        }
}

// With noise of the strongest contrast, which makes the largest files.
TEST(JpegEncoder, StopsAtTheEndOfTheBuffer) {
    std::mt19937 random(1);
    Bytes picture(64 * 48 * 3 / 2);
    for (u8& sample : picture)
        sample = random() % 2 ? 255 : 0;
    const Bytes file = test::EncodeJpeg(test::JpegEncParam(64, 48, 100), picture);
    EXPECT_GT(file.size(), picture.size());

    jpegenc::JpegEncHandle encoder = {};
    encoder.l32Width = 64;
    encoder.l32Height = 48;
    encoder.u32Layout = VID_YUV_420;
    // Size, layout and quality must equal those of `file`, whose length decides below which
    // buffers are too small.
    jpegenc::JpegEncSetQuality(encoder, 100);
    // The first four sizes are too small, the last of them by a single byte. Each buffer is a heap
    // block of just that size, so that a sanitizer sees a write past its end.
    for (const size_t size : {size_t{1}, size_t{300}, size_t{2000}, file.size() - 1, file.size() + 16}) {
        Bytes buffer(size);
        jpegenc::JpegWriter writer(buffer.data(), static_cast<s64>(size));
        const u32 result = JpegEncEncodePicture(encoder, picture.data(), writer);
        EXPECT_EQ(size > file.size() ? 0 : 0xA300000C, result) << size;
    }
}

TEST(JpegEncoder, OperationsAndTheirAnswers) {
    const VidEncoderOps& operations = *JPEG_ENC.operations;
    // The first case is wrong in quality and in width, and the answer shows that quality is
    // checked first. 65536 is one more than the 16-bit size fields of a JPEG frame header can
    // hold.
    const struct {
        s32 width, height, quality;
        const char* answer;
    } kCases[] = {{17, 16, 0, "ERR_VID_JPEGENC_QUALITY_LEVEL"},
                  {16, 16, 101, "ERR_VID_JPEGENC_QUALITY_LEVEL"},
                  {17, 16, 50, "ERR_VID_JPEGENC_WIDTH_HEIGHT"},
                  {16, 0, 50, "ERR_VID_JPEGENC_WIDTH_HEIGHT"},
                  {65536, 16, 50, "ERR_VID_JPEGENC_WIDTH_HEIGHT"},
                  {32, 16, 1, ""},
                  {48, 16, 100, ""}};
    test::CodecInstance encoder(JPEG_ENC, test::JpegEncParam(64, 64, 75));
    s32 width = 64;
    for (const auto& test : kCases) {
        const VidEncParam param = test::JpegEncParam(test.width, test.height, test.quality);
        EXPECT_EQ(test.answer,
                  test::ErrorName(operations.AnalyzeErrorCode, operations.SetParam(encoder.handle, &param)));
        if (!*test.answer) width = test.width;
        VidEncParam status = {};
        EXPECT_EQ(0u, operations.GetStatus(encoder.handle, &status));
        EXPECT_EQ(width, status.tCodec.l32Width);  // a refused change keeps the old settings
    }
    EXPECT_EQ(0u, operations.Debug(encoder.handle, ""));
    char text[100];
    s32 length;
    // The text buffer must have at least 100 bytes.
    EXPECT_EQ(0xA3000007, operations.GetVersion(text, 99, &length));
    EXPECT_EQ(0u, operations.GetVersion(text, 100, &length));
    // Compares the 61 characters before the compile time, which changes with the build.
    EXPECT_EQ(0, std::strncmp(text, "JpegEncoder Version: video.jpegenc_v100.1.011, Compile time: ", 61));
}

}  // namespace
}  // namespace orv
