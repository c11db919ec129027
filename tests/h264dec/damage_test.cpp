// Damaged streams: whatever they hold, the decoder stays whole, and the next IDR picture comes out right.
#include <gtest/gtest.h>

#include <random>

#include "decoder_fixture.h"
#include "support/stream_files.h"

namespace orv {
namespace {

class Damage {
 public:
    explicit Damage(u32 seed) : random_(seed) {}

    size_t Below(size_t limit) { return random_() % limit; }

    // Cuts, repeats or changes something in every third access unit or so.
    void Apply(std::vector<Bytes>& units) {
        for (Bytes& unit : units)
            if (Below(3) == 0) Apply(unit);
        if (Below(4) == 0) std::swap(units[Below(units.size())], units[Below(units.size())]);
    }

 private:
    void Apply(Bytes& unit) {
        const auto first = unit.begin() + static_cast<ptrdiff_t>(Below(unit.size()));
        const auto last = first + std::min<ptrdiff_t>(unit.end() - first, static_cast<ptrdiff_t>(Below(64)) + 1);
        const Bytes piece(first, last);
        switch (Below(4)) {
            case 0:
                unit.erase(first, last);
                break;
            case 1:
                unit.insert(first, piece.begin(), piece.end());
                break;
            case 2:
                unit.erase(first + 1, unit.end());
                break;
            default:
                for (size_t i = Below(8) + 1; i > 0; --i)
                    unit[Below(unit.size())] ^= static_cast<u8>(1 << Below(8));
                break;
        }
    }

    std::mt19937 random_;
};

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
