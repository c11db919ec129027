// Rules that streams alone do not show, or show too rarely.
#include <gtest/gtest.h>

#include <algorithm>

#include "h265enc/include/inter.h"
#include "h265enc/include/kernel_forms.h"
#include "h265enc/include/lambda.h"

namespace orv::h265enc {
namespace {

// Left puts v on the list and above, being equal, stays off it. Above right is still dropped for
// matching above; below left adds u, and above left repeats v once more.
TEST(H265EncCandidates, AMergeNeighbourIsComparedWithOneThatWasNotListed) {
    const H265EncMv v = {4, 8}, u = {-3, 1};
    EXPECT_EQ(
        (H265EncMergeList{v, u}),
        H265EncGetInterMergeCandidates({.belowLeft = &u, .left = &v, .aboveRight = &v, .above = &v, .aboveLeft = &v}));
}

TEST(H265EncSao, ChoosesTheOffsetsThatPayAndMergesWhenThatIsCheaper) {
    const H265EncLambda lambda = kLambdaP[26];
    const H265EncSaoParam none;
    H265EncSaoStats stats = {};
    EXPECT_EQ(kSaoOff, RdoSAOUnit(&stats, 1, lambda, nullptr, nullptr).component[kLuma].type);
    EXPECT_EQ(SaoMerge::kUp, RdoSAOUnit(&stats, 1, lambda, &none, &none).merge);

    // Too large, of the wrong sign, too few to pay, and plain
    const H265EncSaoClass categories[4] = {{100, 2000}, {100, -300}, {1, -2}, {100, -250}};
    // These are pairs of sample count and summed difference, so the means are 20, -3, -2 and -2.5.
    // The first is cut to 7, the largest offset; the second category takes no negative offset; the
    // last ends as -2.
    std::ranges::copy(categories, stats.edge[h265::kSaoRising]);
    const H265EncSaoParam edges = RdoSAOUnit(&stats, 1, lambda, &none, &none);
    EXPECT_EQ(SaoMerge::kNo, edges.merge);
    EXPECT_EQ(h265::kSaoRising, edges.component[kLuma].type);
    EXPECT_TRUE(std::ranges::equal(std::array{7, 0, 0, -2}, edges.component[kLuma].offset));

    // The mean is -12000 / 4000 = -3. Four bands in a row carry offsets, so a start of 28 makes
    // band 31 the last of them. The edge statistics are still set and have to lose.
    stats.band[31] = {4000, -12000};
    const H265EncSaoLcuParam bands = RdoSAOUnit(&stats, 1, lambda, &edges, nullptr).component[kLuma];
    EXPECT_EQ(h265::kSaoBand, bands.type);
    EXPECT_EQ(28, bands.startBand);
    EXPECT_EQ(-3, bands.offset[3]);
}

TEST(H265EncSao, StatisticsLeaveOutMarginsAndClosedSides) {
    std::vector<u8> deblocked(18 * 18), source(16 * 16, 12);
    // Rows are 18 long, an even number, so odd indices are odd columns. The block starts at column
    // 1, which puts the valleys at its even columns; the outer ring gives its border samples
    // neighbours.
    for (size_t i = 0; i < deblocked.size(); ++i)
        deblocked[i] = i % 2 ? 9 : 10;  // every other column is a valley
    const ConstPlane block = ConstPlane{deblocked.data(), 18}.At(1, 1), wanted = {source.data(), 16};

    const H265EncSaoStats inner = H265EncCalcSaoStatsCUOrg_c(block, wanted, 16, {true, true, true, true}, false);
    // Band 1 holds the values 8 to 15, thus both 9 and 10, so this counts the 11 columns and 12
    // rows that are left. Six of the columns are valleys, each sample 12 - 9 = 3 too low.
    EXPECT_EQ(11 * 12, inner.band[1].count);
    EXPECT_EQ(6 * 12 * 3, inner.edge[h265::kSaoHorizontal][0].sum);
    EXPECT_EQ(0, inner.edge[h265::kSaoVertical][0].count);

    const H265EncSaoStats closed = H265EncCalcSAOStatsBlock_c(block, wanted, 16, {});
    EXPECT_EQ(16 * 16, closed.band[1].count);
    // Without neighbours the outer columns drop out, which leaves seven valleys at columns 2 to
    // 14. A diagonal loses the outer rows as well, hence 14.
    EXPECT_EQ(7 * 16, closed.edge[h265::kSaoHorizontal][0].count);
    EXPECT_EQ(7 * 14, closed.edge[h265::kSaoFalling][3].count);
}

TEST(H265EncBitStream, PadsOnRequestAndStopsAtTheEndOfEitherBuffer) {
    u8 unit[] = {0x26, 1, 0, 0, 1};
    const auto written = [&](s64 bytes, s64 capacity, bool pad4) {
        std::vector<u8> output(static_cast<size_t>(capacity), 0xEE);
        H265EncBitStream stream = {unit, sizeof(unit), output.data(), capacity, 0, false};
        H265EncBitStreamPostProcess(stream, bytes, pad4);
        EXPECT_EQ(stream.outputBytes == 0, stream.full);
        output.resize(static_cast<size_t>(stream.outputBytes));
        return output;
    };
    // Start code, unit and the 3 put between 0 0 and 1 take 4 + 5 + 1 = 10 bytes, and padding
    // rounds that up to 12, so capacities of 9 and 11 are one short. The last call asks for more
    // than the 5 bytes of the unit.
    EXPECT_EQ((std::vector<u8>{0, 0, 0, 1, 0x26, 1, 0, 0, 3, 1}), written(5, 10, false));
    EXPECT_EQ((std::vector<u8>{0, 0, 0, 1, 0x26, 1, 0, 0, 3, 1, 0, 0}), written(5, 12, true));
    EXPECT_TRUE(written(5, 9, false).empty());
    EXPECT_TRUE(written(5, 11, true).empty());
    EXPECT_TRUE(written(5, 3, false).empty());
    EXPECT_TRUE(written(6, 100, false).empty());
}

}  // namespace
}  // namespace orv::h265enc
