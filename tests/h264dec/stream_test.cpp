/*
 * Decodes each H.264 stream file and compares the checksum of every picture, in output order, with
 * the sums kept for that stream. The same check runs again with kernels selected for fewer
 * processor features, which must not change a sample. MBAFF streams are expected to be refused at
 * their first access unit.
 */
#include <gtest/gtest.h>

#include "decoder_fixture.h"
#include "h264dec/include/errors.h"
#include "h264dec/include/kernels.h"
#include "runtime/include/cpu_features.h"
#include "support/stream_files.h"

namespace orv {
namespace {

class H264Streams : public testing::TestWithParam<std::filesystem::path> {};

// A failed ASSERT leaves only this function, so a caller still goes on to its next lines.
void ExpectExactPictures(const std::filesystem::path& stream) {
    const std::vector<std::string> sums = test::PictureSums(stream);
    ASSERT_FALSE(sums.empty());
    H264Decoder decoder;
    for (const Bytes& unit : SplitAccessUnits(test::ReadFile(stream)))
        ASSERT_LE(decoder.Decode(unit), VID_NO_PICTURE) << decoder.pictures.size();
    decoder.Flush();
    ASSERT_EQ(sums.size(), decoder.pictures.size());
    for (size_t i = 0; i < sums.size(); ++i)
        ASSERT_EQ(sums[i], test::SumOf(decoder.pictures[i].samples)) << "picture " << i;
}

TEST_P(H264Streams, EveryPictureIsExact) {
    if (IsMbaffStream(GetParam())) {
        H264Decoder decoder;
        EXPECT_EQ(h264dec::kErrors["VID_H264DEC_MBAFF_NOT_SUPPORT"],
                  decoder.Decode(SplitAccessUnits(test::ReadFile(GetParam()))[0]));
        return;
    }
    ExpectExactPictures(GetParam());
}

TEST_P(H264Streams, OlderProcessorsGiveTheSamePictures) {
    if (IsMbaffStream(GetParam())) GTEST_SKIP();
    h264dec::H264DecGlobalInit();  // once, so that no decoder selects them again
    // First without any feature, then with SSE2 alone.
    for (const u32 features : {u32{0}, u32{VID_CPU_SSE2}}) {
        SCOPED_TRACE(features);
        h264dec::H264DecSelectKernels(features);
        ExpectExactPictures(GetParam());
    }
    // The selection applies to the whole process, so later tests need the detected features back.
    h264dec::H264DecSelectKernels(VidCpuDetect());
}

INSTANTIATE_TEST_SUITE_P(All, H264Streams, testing::ValuesIn(test::StreamFiles("h264")), test::StreamName);

}  // namespace
}  // namespace orv
