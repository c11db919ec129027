/*
 * Asks the exported encoder and decoder functions for the names of error codes and the versions of
 * modules, without opening an instance. One name and one version come from the fake codec, so the
 * tests also cover questions that go beyond the library's own modules.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"

namespace orv {
namespace {

TEST(FrameTexts, NamesTheErrorsOfAllModules) {
    struct Case {
        uint32_t code;
        int32_t length;
        uint32_t encoder, decoder;
        const char* name;
    };
    constexpr uint32_t kEncFailed = 0xA0400013, kDecFailed = 0xA0400032;
    // "ERR_VID_SELF_END" has 16 characters and needs 17 bytes with its terminator, so length 17
    // passes and 16 is refused with the text left empty. A code without a name, or the fake's name
    // in 5 bytes, gives the general failure, which differs between encoder and decoder.
    for (const Case& c :
         {Case{0xA0400000, 100, 0, 0, "ERR_VID_SELF_START"}, Case{0xA0400047, 17, 0, 0, "ERR_VID_SELF_END"},
          Case{0xA0400047, 16, VID_ERR_BUFFER_SHORT, VID_ERR_BUFFER_SHORT, ""},
          Case{0xA0400047, -1, VID_ERR_BUFFER_SHORT, VID_ERR_BUFFER_SHORT, ""},
          Case{0xA0400048, 100, kEncFailed, kDecFailed, ""}, Case{kFakeCodecError, 100, 0, 0, "ERR_VID_FAKE"},
          Case{kFakeCodecError, 5, kEncFailed, kDecFailed, ""},
          Case{0xC6A00005, 100, 0, 0, "ERR_IMG_RESIZER_SELF_SRCHEIGHT_ILLEGAL"}}) {
        char name[100] = "";
        EXPECT_EQ(c.encoder, VideoUnitEncoderAnalyzeErrorCode(nullptr, c.code, c.length, name)) << c.name;
        EXPECT_STREQ(c.name, name);
        // Emptied so that the decoder's check cannot pass on the text the encoder left.
        name[0] = 0;
        EXPECT_EQ(c.decoder, VideoUnitDecoderAnalyzeErrorCode(nullptr, c.code, c.length, name)) << c.name;
        EXPECT_STREQ(c.name, name);
    }
    EXPECT_EQ(0xA0400001, VideoUnitEncoderAnalyzeErrorCode(nullptr, 0xA0400000, 100, nullptr));
}

TEST(FrameTexts, TellsTheVersionsOfAllModules) {
    char text[100];
    int32_t length = 0;
    EXPECT_EQ(0u, VideoUnitEncoderGetVersion(text, 100, &length, VID_CODEC_VIDEOUNIT));
    EXPECT_EQ(std::strlen(text), static_cast<size_t>(length));
    // A find result of 0 means the text begins so; the compile time behind it varies with the
    // build.
    EXPECT_EQ(0u, std::string(text).find("Version: video.videounitenc_v301.028, Compile time: "));
    EXPECT_EQ(0u, VideoUnitDecoderGetVersion(text, 100, &length, VID_CODEC_VIDEOUNIT));
    EXPECT_EQ(0u, std::string(text).find("Version: video.videounitdec_v301.032, Compile time: "));
    EXPECT_EQ(0u, VideoUnitDecoderGetVersion(text, 100, &length, VID_CODEC_SVAC2));
    EXPECT_STREQ("fake", text);
    EXPECT_EQ(0xA0400002, VideoUnitEncoderGetVersion(text, 100, &length, VID_CODEC_SVAC2));
    EXPECT_EQ(0xA0400015, VideoUnitDecoderGetVersion(text, 100, &length, 0));
    EXPECT_EQ(0xA0400031, VideoUnitEncoderGetVersion(text, 99, &length, VID_CODEC_VIDEOUNIT));
}

}  // namespace
}  // namespace orv
