#include <gtest/gtest.h>

#include <cstring>

#include "jpeg_support.h"
#include "jpegdec/include/jpeg_decoder.h"
#include "support/error_names.h"
#include "support/stream_files.h"

namespace orv {
namespace {

using test::Bytes;

// Where the code of the first marker of this kind stands.
size_t Find(const Bytes& file, u8 marker, size_t from = 0) {
    for (size_t i = from + 1; i < file.size(); ++i)
        if (file[i - 1] == 0xFF && file[i] == marker) return i;
    ADD_FAILURE() << "no marker " << int{marker};
    return 0;
}

// The file with a segment behind its first marker.
Bytes WithSegment(const Bytes& file, const Bytes& segment) {
    Bytes result(file);
    result.insert(result.begin() + 2, segment.begin(), segment.end());
    return result;
}

// An AVI writer's segment: the picture is frame 0, first field 1 or second field 2.
Bytes AviField(u8 polarity) {
    return {0xFF, 0xE0, 0, 16, 'A', 'V', 'I', '1', polarity, 0, 0, 0, 0, 0, 0, 0, 0, 0};
}

// A Motion-JPEG format A segment with the offset to the next field.
Bytes FormatAField(u8 nextField) {
    return {0xFF, 0xE1, 0, 22, 0, 0, 0, 0, 'm', 'j', 'p', 'g', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, nextField};
}

Bytes Sample(const char* name) {
    return test::ReadFile(std::filesystem::path(ORV_STREAMS_DIR) / "jpeg" / name);
}

// A frame would lose half of the chroma rows, which a first field keeps: its luma lies in every other line.
TEST(JpegDecoder, FieldsKeepAllChromaOf422) {
    for (const char* name : {"04-422.jpg", "08-422-three-scans.jpg"}) {
        test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(2048, 2048));
        Bytes frame(2048 * 2048 * 3 / 2), picture;
        const VidDecOutput output = test::DecodeJpeg(decoder, WithSegment(Sample(name), AviField(1)), frame).output;
        const ptrdiff_t width = output.l32Width, height = output.l32Height;
        for (ptrdiff_t y = 0; y < height; y += 2)
            picture.insert(picture.end(), frame.begin() + y * width, frame.begin() + (y + 1) * width);
        picture.insert(picture.end(), frame.begin() + width * height, frame.begin() + width * height * 3 / 2);
        EXPECT_EQ(test::PictureSums(test::Path(ORV_STREAMS_DIR) / "jpeg" / name).at(0), test::SumOf(picture)) << name;
    }
}

TEST(JpegDecoder, TwoFieldsMakeAFrame) {
    constexpr s32 kWidth = 36, kHeight = 20;  // of a field
    const Bytes first = test::EncodeJpeg(test::JpegEncParam(kWidth, kHeight, 90), test::DrawPicture(36, 20, 10));
    const Bytes second = test::EncodeJpeg(test::JpegEncParam(kWidth, kHeight, 90), Bytes(36 * 20 * 3 / 2, 200));
    const Bytes fields[2] = {test::DecodeJpeg(first), test::DecodeJpeg(second)};
    Bytes woven;
    const s32 planes[3][3] = {{0, kWidth, kHeight}, {720, 18, 10}, {900, 18, 10}};  // start, width, height
    for (const auto& [start, width, height] : planes)
        for (s32 line = 0; line < 2 * height; ++line) {
            const auto row = fields[line % 2].begin() + start + line / 2 * width;
            woven.insert(woven.end(), row, row + width);
        }

    const Bytes segments[][2] = {{AviField(1), AviField(2)}, {FormatAField(9), FormatAField(0)}};
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(kWidth, 2 * kHeight));
    for (const auto& pair : segments) {
        Bytes picture(woven.size());
        EXPECT_EQ(VID_NO_PICTURE, DecodeJpeg(decoder, WithSegment(first, pair[0]), picture).result);
        const test::DecodedJpeg decoded = DecodeJpeg(decoder, WithSegment(second, pair[1]), picture);
        EXPECT_EQ(0u, decoded.result);
        EXPECT_EQ(2 * kHeight, decoded.output.l32Height);
        EXPECT_EQ(woven, picture);
    }
    // Without its first field, the second one is only half a picture.
    Bytes picture(woven.size());
    EXPECT_EQ(VID_NO_PICTURE, DecodeJpeg(decoder, WithSegment(second, AviField(2)), picture).result);

    // The next plain picture is a frame again.
    EXPECT_EQ(kHeight, DecodeJpeg(decoder, first, picture).output.l32Height);

    // A field needs room for its whole frame.
    test::CodecInstance small(JPEG_DEC, test::JpegDecParam(kWidth, kHeight));
    Bytes room(kWidth * kHeight * 3 / 2);
    EXPECT_EQ(0xA300000C, DecodeJpeg(small, WithSegment(first, AviField(1)), room).result);
}

TEST(JpegDecoder, LostRestartIntervalsLeaveTheOthersInPlace) {
    const Bytes file = Sample("03-420-restarts.jpg");  // an interval has 4 MCUs, a row 22
    const Bytes whole = test::DecodeJpeg(file);
    const size_t third = Find(file, 0xD2, Find(file, 0xDA)) - 1, fourth = Find(file, 0xD3, third) - 1;

    Bytes shorter(file), broken(file);
    shorter.erase(shorter.begin() + static_cast<ptrdiff_t>(third), shorter.begin() + static_cast<ptrdiff_t>(fourth));
    std::fill(broken.begin() + static_cast<ptrdiff_t>(third) + 2, broken.begin() + static_cast<ptrdiff_t>(fourth),
              0xFE);
    for (const Bytes& damaged : {shorter, broken}) {
        test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(352, 288));
        Bytes picture(whole.size(), 77);
        EXPECT_EQ(0xA300001C, DecodeJpeg(decoder, damaged, picture).result);
        for (size_t i = 0; i < 352 * 288; ++i) {
            const size_t mcu = i / (352 * 16) * 22 + i % 352 / 16;
            const bool lost = mcu / 4 == 3;
            if (lost && damaged == broken) continue;
            ASSERT_EQ(lost ? 77 : whole[i], picture[i]) << "MCU " << mcu;
        }
    }

    Bytes padded(file);
    padded.insert(padded.begin() + static_cast<ptrdiff_t>(third), {0xFF, 0x00});
    EXPECT_EQ(whole, test::DecodeJpeg(padded));

    // Markers that are announced and never come are no error.
    const Bytes plain = Sample("01-420.jpg");
    EXPECT_EQ(test::DecodeJpeg(plain), test::DecodeJpeg(WithSegment(plain, {0xFF, 0xDD, 0, 4, 0, 5})));
}

TEST(JpegDecoder, TablesComeFromTheFileAnnexKOrThePictureBefore) {
    const Bytes file = Sample("07-420-three-scans.jpg"), plain = Sample("06-grey.jpg");
    // Makes all segments of a kind comments.
    const auto without = [](Bytes bytes, u8 marker) {
        const size_t scan = Find(bytes, 0xDA);
        for (size_t i = 1; i < scan; ++i)
            if (bytes[i - 1] == 0xFF && bytes[i] == marker) bytes[i] = 0xFE;
        return bytes;
    };
    Bytes picture(94 * 50 * 3 / 2), expected(384, 128);
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(94, 50));
    EXPECT_EQ(0xA3000011, DecodeJpeg(decoder, without(plain, 0xDB), picture).result);  // no quantisers yet
    EXPECT_EQ(0u, DecodeJpeg(decoder, file, picture).result);
    EXPECT_EQ(0u, DecodeJpeg(decoder, without(without(plain, 0xC4), 0xDB), picture).result);
    picture.resize(384);
    EXPECT_EQ(expected, picture);
}

TEST(JpegDecoder, HeadersThatItRefuses) {
    const Bytes file = Sample("06-grey.jpg");
    const struct {
        u8 marker;
        size_t offset;  // from the marker's code
        u8 value;
        const char* error;
    } kCases[] = {
        {0xD8, 0, 0xD9, "ERR_VID_JPEGDEC_HEADER_LASTBLOCK"},
        {0xD8, 1, 0x00, "ERR_VID_JPEGDEC_UNEXPECTED_BYTE"},
        {0xE0, 3, 'X', "ERR_VID_JPEGDEC_APP0_MJPEG_TYPE"},
        {0xE0, 1, 0x7F, "ERR_VID_JPEGDEC_HEADER_LESS_BYTE"},
        {0xDB, 3, 0x04, "ERR_VID_JPEGDEC_DQT_ID"},
        {0xDB, 3, 0x10, "ERR_VID_JPEGDEC_DQT_ID"},  // 16-bit values in a segment for 8 bits
        {0xC0, 0, 0xFE, "ERR_VID_JPEGDEC_HEADER_SOF0"},
        {0xC0, 0, 0xC2, "ERR_VID_JPEGDEC_SOF_UNSUPPORT"},
        {0xC0, 0, 0xCC, "ERR_VID_JPEGDEC_DAC_UNSUPPORT"},
        {0xC0, 0, 0xDE, "ERR_VID_JPEGDEC_DHP_UNSUPPORT"},
        {0xC0, 0, 0xDF, "ERR_VID_JPEGDEC_EXP_UNSUPPORT"},
        {0xC0, 2, 0x10, "ERR_VID_JPEGDEC_HEADER_SOF0"},
        {0xC0, 5, 0x00, "ERR_VID_JPEGDEC_SOF0_HEIGHT"},
        {0xC0, 5, 0x11, "ERR_VID_JPEGDEC_MAX_WIDTH_HEIGHT"},
        {0xC0, 6, 0x01, "ERR_VID_JPEGDEC_MAX_WIDTH_HEIGHT"},
        {0xC0, 7, 0x00, "ERR_VID_JPEGDEC_HEADER_SOF0"},
        {0xC0, 8, 0x01, "ERR_VID_JPEGDEC_SOF0_COMNUM"},
        {0xC0, 10, 0x11, "ERR_VID_JPEGDEC_SOF0_FACTOR"},
        {0xC0, 11, 0x04, "ERR_VID_JPEGDEC_SOF0_QTID"},
        {0xC4, 3, 0x04, "ERR_VID_JPEGDEC_DHT_ID"},
        {0xC4, 3, 0x20, "ERR_VID_JPEGDEC_DHT_TYPE"},
        {0xC4, 4, 0x03, "ERR_VID_JPEGDEC_DHT_LESS_BYTE"},
        {0xC4, 6, 0x00, "ERR_VID_JPEGDEC_DHT_ID"},  // the symbols left over pass for another table
        {0xDA, 3, 0x02, "ERR_VID_JPEGDEC_HEADER_SOS"},
        {0xDA, 5, 0x40, "ERR_VID_JPEGDEC_HEADER_SOS"},
        {0xDA, 5, 0x03, "ERR_VID_JPEGDEC_SCAN_LESS_BYTE"},  // an empty table
    };
    Bytes picture(384);
    for (const auto& test : kCases) {
        test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(16, 16));
        Bytes damaged(file);
        damaged[Find(file, test.marker) + test.offset] = test.value;
        const u32 answer = DecodeJpeg(decoder, damaged, picture).result;
        EXPECT_EQ(test.error, test::ErrorName(decoder.operations.AnalyzeErrorCode, answer))
            << int{test.marker} << " + " << test.offset;
        EXPECT_EQ(0u, DecodeJpeg(decoder, file, picture).result);
    }

    // Five codes of two bits.
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(16, 16));
    Bytes damaged(file);
    std::swap(damaged[Find(file, 0xC4) + 5], damaged[Find(file, 0xC4) + 6]);
    EXPECT_EQ(0xA3000013, DecodeJpeg(decoder, damaged, picture).result);

    const Bytes upToTheScan(file.begin(), file.begin() + static_cast<ptrdiff_t>(Find(file, 0xDA) - 1));
    EXPECT_EQ(0xA3000014, DecodeJpeg(decoder, upToTheScan, picture).result);  // it ends with a Huffman table
}

TEST(JpegDecoder, TellsOfAFileThatEndsBetweenItsScans) {
    const Bytes file = Sample("07-420-three-scans.jpg");
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(352, 288));
    Bytes picture(352 * 288 * 3 / 2);
    const size_t firstScan = Find(file, 0xDA);
    const size_t behindIt = std::min(Find(file, 0xDA, firstScan), Find(file, 0xC4, firstScan));
    for (const size_t length : {behindIt - 1, behindIt}) {  // without and with the FF of the next marker
        const Bytes cut(file.begin(), file.begin() + static_cast<ptrdiff_t>(length));
        EXPECT_EQ(0xA300000D, DecodeJpeg(decoder, cut, picture).result) << length;
    }
}

TEST(JpegDecoder, RefusesAnotherSizeBetweenScans) {
    constexpr ptrdiff_t kFrameHeaderBytes = 19, kHeightLowByte = 6;
    Bytes file = Sample("07-420-three-scans.jpg"), picture(352 * 288 * 3 / 2);
    const auto start = [&file](size_t code) { return file.begin() + static_cast<ptrdiff_t>(code) - 1; };
    const auto header = start(Find(file, 0xC0));
    Bytes lower(header, header + kFrameHeaderBytes);
    lower[kHeightLowByte] = 16;
    file.insert(start(Find(file, 0xDA, Find(file, 0xDA))), lower.begin(), lower.end());
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(352, 288));
    EXPECT_EQ(jpegdec::kErrors["ERR_VID_JPEGDEC_HEADER_SOF0"], DecodeJpeg(decoder, file, picture).result);
}

TEST(JpegDecoder, CutAndDamagedFilesNeverHarm) {
    std::mt19937 random(3);
    for (const char* name :
         {"03-420-restarts.jpg", "06-grey.jpg", "07-420-three-scans.jpg", "08-422-three-scans.jpg"}) {
        const Bytes file = Sample(name);
        const bool large = file.size() > 5000;
        test::CodecInstance decoder(JPEG_DEC, large ? test::JpegDecParam(352, 288) : test::JpegDecParam(94, 50));
        Bytes picture(large ? 352 * 288 * 3 / 2 : 94 * 50 * 3 / 2);
        for (s32 run = 0; run < (large ? 300 : 1500); ++run) {
            Bytes damaged(file);
            if (run % 7 == 0) damaged = WithSegment(damaged, AviField(static_cast<u8>(random() % 4)));
            for (u32 flips = random() % 4; flips > 0; --flips)
                damaged[random() % (run % 2 ? damaged.size() : 620)] ^= 1 << random() % 8;
            if (run % 3 == 0) damaged.resize(1 + random() % damaged.size());
            DecodeJpeg(decoder, damaged, picture);
        }
        // Whatever came before, a good file decodes.
        EXPECT_EQ(0u, DecodeJpeg(decoder, file, picture).result);
        const Bytes expected = test::DecodeJpeg(file);
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), picture.begin()));
    }
}

TEST(JpegDecoder, OperationsAndTheirAnswers) {
    const VidDecoderOps& operations = *JPEG_DEC.operations;
    const Bytes file = Sample("06-grey.jpg");
    EXPECT_EQ(0xA3000007, test::CodecInstance(JPEG_DEC, test::JpegDecParam(17, 16)).opened);
    test::CodecInstance decoder(JPEG_DEC, test::JpegDecParam(8, 16));
    Bytes picture(384);
    EXPECT_EQ(0xA300000C, DecodeJpeg(decoder, file, picture).result);
    VidDecParam param = test::JpegDecParam(16, 16);
    EXPECT_EQ(0u, operations.SetParam(decoder.handle, &param));
    EXPECT_EQ(0u, DecodeJpeg(decoder, file, picture).result);

    VidDecCropParam crop = {};
    VidDecParam status = {};
    status.ptCrop = &crop;
    EXPECT_EQ(0u, operations.GetStatus(decoder.handle, &status));
    EXPECT_EQ(u32{VID_CODEC_JPEG}, status.tCodec.u32CodecId);
    EXPECT_EQ(16, status.tCodec.l32MaxWidth);
    EXPECT_EQ(&crop, status.ptCrop);

    VidDecInput input = {};
    VidDecOutput output = {};
    EXPECT_EQ(0xA3000029, decoder.Process(input, output));
    input.pu8Stream = file.data();
    EXPECT_EQ(0xA300002A, decoder.Process(input, output));
    input.u8Flush = 1;
    EXPECT_EQ(VID_NO_PICTURE, decoder.Process(input, output));
    EXPECT_EQ(1, output.u8LastPicture);

    char text[100];
    s32 length;
    EXPECT_EQ(0xA3000008, operations.GetVersion(text, 99, &length));
    EXPECT_EQ(0u, operations.GetVersion(text, 100, &length));
    EXPECT_EQ(0, std::strncmp(text, "video.jpegdec_v300.015, Compile time: ", 38));
    EXPECT_EQ(std::strlen(text), static_cast<size_t>(length));
}

}  // namespace
}  // namespace orv
