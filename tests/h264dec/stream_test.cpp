#include <gtest/gtest.h>

#include "decoder_fixture.h"
#include "h264dec/include/errors.h"
#include "support/stream_files.h"

namespace orv {
namespace {

class H264Streams : public testing::TestWithParam<std::filesystem::path> {};

TEST_P(H264Streams, EveryPictureIsExact) {
    const std::vector<std::string> sums = test::PictureSums(GetParam());
    const std::vector<Bytes> units = SplitAccessUnits(test::ReadFile(GetParam()));
    ASSERT_FALSE(sums.empty());
    H264Decoder decoder;
    if (IsMbaffStream(GetParam())) {
        EXPECT_EQ(h264dec::kErrors["VID_H264DEC_MBAFF_NOT_SUPPORT"], decoder.Decode(units[0]));
        return;
    }
    for (const Bytes& unit : units)
        ASSERT_LE(decoder.Decode(unit), VID_NO_PICTURE) << decoder.pictures.size();
    decoder.Flush();
    ASSERT_EQ(sums.size(), decoder.pictures.size());
    for (size_t i = 0; i < sums.size(); ++i)
        ASSERT_EQ(sums[i], test::SumOf(decoder.pictures[i].samples)) << "picture " << i;
}

INSTANTIATE_TEST_SUITE_P(All, H264Streams, testing::ValuesIn(test::StreamFiles("h264")), test::StreamName);

}  // namespace
}  // namespace orv
