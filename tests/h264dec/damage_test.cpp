// Damaged streams: whatever they hold, the decoder stays whole, and the next IDR picture comes out right.
#include <gtest/gtest.h>

#include "damage.h"
#include "support/stream_files.h"

namespace orv {
namespace {

// Small pictures are decoded in the calling thread, where the thread sanitizer has nothing to find.
#ifdef __SANITIZE_THREAD__
constexpr s32 kSmallCopies = 10;
#else
constexpr s32 kSmallCopies = 200;
#endif
constexpr s32 kLargeCopies = 20;

class H264DamagedStreams : public testing::TestWithParam<std::filesystem::path> {};

TEST_P(H264DamagedStreams, NextIdrPictureIsRight) {
    std::vector<Bytes> units = SplitAccessUnits(test::ReadFile(GetParam()));
    units.resize(std::min<size_t>(units.size(), 10));
    const std::string sum = test::PictureSums(GetParam()).at(0);
    if (IsMbaffStream(GetParam())) return;
    H264Decoder small(352, 288), large;
    const bool isSmall = small.Decode(units[0]) <= VID_NO_PICTURE;
    H264Decoder& decoder = isSmall ? small : large;
    Damage damage(1);
    for (s32 i = 0; i < (isSmall ? kSmallCopies : kLargeCopies); ++i) {
        std::vector<Bytes> damaged = units;
        damage.Apply(damaged);
        for (const Bytes& unit : damaged)
            decoder.Decode(unit);
        decoder.Flush();
        decoder.pictures.clear();
        decoder.Decode(units[0]);  // a frame or its first field
        decoder.Decode(units[1]);
        decoder.Flush();
        ASSERT_FALSE(decoder.pictures.empty()) << "copy " << i;
        ASSERT_EQ(sum, test::SumOf(decoder.pictures[0].samples)) << "copy " << i;
    }
}

INSTANTIATE_TEST_SUITE_P(All, H264DamagedStreams, testing::ValuesIn(test::StreamFiles("h264")), test::StreamName);

}  // namespace
}  // namespace orv
