/*
 * Tests the helpers that look into streams and decoder data beside normal decoding: reading the
 * picture size, looking for a unit type, and saving a map of valid samples.
 */
#include "h264dec/include/inspection.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "stream_writer.h"
#include "support/stream_files.h"

namespace orv::h264dec {
namespace {

TEST(H264Inspection, TellsTheSizeWithoutDecoding) {
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_H264, 0, 352, 288, nullptr};
    test::CodecInstance codec(H264_DEC, param);
    auto& decoder = *static_cast<H264DecMTDecoder*>(codec.handle);
    s32 width = 0, height = 0;
    const auto probe = [&](const Bytes& input) {
        return H264DecProbeSize(decoder, input.data(), static_cast<s32>(input.size()), width, height);
    };
    const StreamParams params = {.widthInMbs = 8};
    // Parameter sets alone do not yield a size; the picture that follows them does.
    EXPECT_EQ(u32{VID_NO_PICTURE}, probe(WriteParamSets(params)));
    EXPECT_EQ(0u, probe(WritePicture(params, {.type = 'I', .level = 128, .idr = true})));
    EXPECT_EQ(128, width);
    EXPECT_EQ(16 * params.heightInMbs, height);
}

TEST(H264Inspection, FindsUnitsOfType30BehindLongStartCodes) {
    // The first unit of type 30 has a short start code and must not count, as the shortened input
    // shows. The 0x60 bits lie outside the type.
    const u8 input[] = {9, 0, 0, 1, 30, 0, 0, 0, 1, 0x60 | 30};
    EXPECT_TRUE(H264DecHasUnitType30(input, sizeof input));
    EXPECT_FALSE(H264DecHasUnitType30(input, sizeof input - 1));
}

TEST(H264Inspection, AppendsValidMapsToAFile) {
    const test::Path file = std::filesystem::temp_directory_path() / ("orv-valid-map-" + std::to_string(getpid()));
    u8 bits[4 * 16] = {};
    // Bits count from the lowest: byte 1, bit 2 is sample 8 + 2.
    bits[4 + 1] = 4;  // sample 10 of the second line
    for (s32 i = 0; i < 2; ++i)
        H264ReconPixelValidMap_Save({bits, 4, 16, 16}, file.c_str());
    Bytes expected(16 * 16, 0);
    expected[16 + 10] = 255;
    // Neutral chroma follows the luma samples.
    expected.resize(16 * 16 * 3 / 2, 128);
    const Bytes saved = test::ReadFile(file);
    std::filesystem::remove(file);
    ASSERT_EQ(2 * expected.size(), saved.size());
    // The second copy must be complete as well, behind the first.
    EXPECT_EQ(expected, Bytes(saved.begin() + std::ssize(expected), saved.end()));
}

}  // namespace
}  // namespace orv::h264dec
