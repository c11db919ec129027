// The look-ups of neighbouring parts, against a picture that is marked part by part in decoding order.
#include "h265dec/source/common/neighbours.h"

#include <gtest/gtest.h>

#include <memory>
#include <set>

namespace orv::h265dec {
namespace {

// CTUs are 32 wide, so there are three columns and three rows, the last column 24 samples wide and
// the last row 8 high.
constexpr H265DecGeometry kGeometry = {88, 72, 5};  // the last column and row of CTUs are cut

// The set of decoded places is the yardstick: each look-up has to agree with it about whether a
// neighbour is there, while the context is given no more than its position and four flags.
class H265DecNeighbours : public testing::TestWithParam<s32> {
 protected:
    // The slice starts at the CTU that the parameter names.
    void DecodeCtu(s32 address) {
        const s32 columns = kGeometry.CtbColumns(), column = address % columns, first = GetParam();
        context->tSps.geometry = kGeometry;
        context->ctuX = 32 * column;
        context->ctuY = 32 * (address / columns);
        // A neighbouring CTU counts if it isn't before the start of the slice. With a start at 4,
        // CTU 5 has CTU 4 on its left but not CTU 2 above, and CTU 6 has CTU 4 above on the right.
        context->hasLeft = column > 0 && address - 1 >= first;
        context->hasAbove = address - columns >= first;
        context->hasAboveLeft = column > 0 && address - columns - 1 >= first;
        context->hasAboveRight = column + 1 < columns && address - columns + 1 >= first;
        std::vector<Place> parts;
        Split(context->ctuX, context->ctuY, 32, parts);
        // Each part is checked before it is marked, so it sees just those decoded earlier.
        for (const Place part : parts) {
            LookBack(part);
            decoded.insert({part.x, part.y});
        }
        // Right and below are looked up once the whole CTU is marked. Neighbours inside it are
        // then available, those in later CTUs are not.
        for (const Place part : parts) {
            Expect(H265DecGetPURight(*context, part), part, 1, 0);
            Expect(H265DecGetPUBelow(*context, part), part, 0, 1);
        }
    }

 private:
    static void Split(s32 x, s32 y, s32 size, std::vector<Place>& parts) {
        if (x >= kGeometry.picWidth || y >= kGeometry.picHeight) return;
        if (size == kPartSize) return parts.push_back({x, y});
        // Upper left, upper right, lower left, lower right: the order in which blocks are decoded.
        for (s32 i = 0; i < 4; ++i)
            Split(x + i % 2 * size / 2, y + i / 2 * size / 2, size / 2, parts);
    }

    void LookBack(Place part) const {
        Expect(H265DecGetPULeft(*context, part), part, -1, 0);
        Expect(H265DecGetPUAbove(*context, part), part, 0, -1);
        Expect(H265DecGetPUAboveLeft(*context, part), part, -1, -1);
        Expect(H265DecGetPUAboveRight(*context, part), part, 1, -1);
        Expect(H265DecGetPUBelowLeft(*context, part), part, -1, 1);
        for (s32 parts = 2; parts <= 8; ++parts) {
            Expect(H265DecGetPUAboveRightAdi(*context, part, parts), part, parts, -1);
            Expect(H265DecGetPUBelowLeftAdi(*context, part, parts), part, -1, parts);
        }
    }

    void Expect(Neighbour found, Place from, s32 right, s32 down) const {
        const std::pair place(from.x + right * kPartSize, from.y + down * kPartSize);
        // The place must be right even where nothing is available, and left of or above the
        // picture it is negative.
        EXPECT_EQ(place, std::pair(found.x, found.y));
        EXPECT_EQ(decoded.contains(place), found.available)
            << right << ", " << down << " from " << from.x << ", " << from.y;
        EXPECT_EQ(right == 0 || down == 0, H265DecIsEqualRowOrCol(from, {found.x, found.y}));
    }

    const std::unique_ptr<H265DecContext> context = std::make_unique<H265DecContext>();
    std::set<std::pair<s32, s32>> decoded;
};

// The slice starts at the first CTU, at the end of the first row or in the middle of the second.
INSTANTIATE_TEST_SUITE_P(SliceStarts, H265DecNeighbours, testing::Values(0, 2, 4));

TEST_P(H265DecNeighbours, AreAvailableWhenTheSliceHasDecodedThem) {
    for (s32 address = GetParam(); address < kGeometry.CtbColumns() * kGeometry.CtbRows(); ++address)
        DecodeCtu(address);
}

}  // namespace
}  // namespace orv::h265dec
