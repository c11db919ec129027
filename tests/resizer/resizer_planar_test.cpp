// Planar 4:2:0 pictures: what is copied, where scaled samples come from, and where margins and fields lie.
#include "imagelib/include/img_scale_plane.h"
#include "resizer_fixture.h"

namespace orv::test {
namespace {

constexpr s32 F = VID_IMAGE_FRAME, D = VID_IMAGE_FIELD, I = VID_IMAGE_FRM_I;

// The row of the source that each row of the result repeats; every source row has one value, its number.
std::string RowOrder(const ImgResizerParam& param, s32 component) {
    // All samples of a source row are equal, so one column in the middle is enough to tell where a
    // result row came from. Row numbers must stay below 256 to fit a sample.
    TestPicture source(param.l32SrcYuvType, param.l32SrcWidth, param.l32SrcHeight);
    source.Draw([](s32, s32, s32 y) { return y; });
    // The background 99 is no row number in the small pictures used here, so an unwritten row
    // stands out.
    const TestPicture result = Resize(param, source, 99);
    std::string order;
    for (s32 y = 0; y < result.Height(component); ++y)
        order += std::to_string(result.At(component, result.Width(component) / 2, y)) + " ";
    return order;
}

TEST(ResizerPlanar, CopiesFieldsIntoEachOther) {
    struct Case {
        s32 from, to;
        const char *luma, *chroma;
    };
    for (const Case& c : {Case{F, F, "0 1 2 3 4 5 6 7 ", "0 1 2 3 "}, Case{F, D, "0 2 4 6 1 3 5 7 ", "0 2 1 3 "},
                          Case{I, D, "0 2 4 6 1 3 5 7 ", "0 2 1 3 "}, Case{D, I, "0 4 1 5 2 6 3 7 ", "0 2 1 3 "},
                          Case{D, D, "0 1 2 3 4 5 6 7 ", "0 1 2 3 "}, Case{I, I, "0 1 2 3 4 5 6 7 ", "0 1 2 3 "}}) {
        const ImgResizerParam param = ResizerParam(VID_YUV_420, 16, 8, VID_YUV_420, 16, 8, c.from, c.to);
        EXPECT_EQ(c.luma, RowOrder(param, 0)) << c.from << c.to;
        EXPECT_EQ(c.chroma, RowOrder(param, 1)) << c.from << c.to;
    }
}

TEST(ResizerPlanar, CutsAndMarginsLieWhereTheyShould) {
    // The cuts leave 16x8 of the source. Unscaled, the destination keeps 32 - 2 - 4 - 10 = 16 by
    // 24 - 4 - 2 - 10 = 8, so samples are copied. Scaled, the right and bottom fills shrink to 2
    // and 6 and leave 24x12.
    for (const s32 scaled : {0, 1}) {
        ImgResizerParam param = ResizerParam(VID_YUV_420, 24, 16, VID_YUV_420, 32, 24);
        param.l32CutPointLeft = 8;
        param.l32CutLineTop = 4;
        param.l32CutLineBottom = 4;
        param.l32OffsetPointLeft = 2;
        param.l32OffsetLineTop = 4;
        param.l32FillPointLeft = 4;
        param.l32FillPointRight = 10 - 8 * scaled;
        param.l32FillLineTop = 2;
        param.l32FillLineBottom = 10 - 4 * scaled;
        param.l32FillY = 16;
        param.l32FillU = 1;
        param.l32FillV = 2;
        TestPicture source(VID_YUV_420, 24, 16);
        // Everything that should be cut off is 0, so a sample taken or blended from there shows
        // up. The bounds for chroma are half of those for luma.
        source.Draw([](s32 c, s32 x, s32 y) {
            const bool used = c ? x >= 4 && y >= 2 && y < 6 : x >= 8 && y >= 4 && y < 12;
            return used ? 200 + c : 0;
        });
        const TestPicture result = Resize(param, source, 99);
        for (s32 c = 0; c < 3; ++c) {
            const s32 unit = c ? 2 : 1;
            for (s32 y = 0; y < result.Height(c); ++y)
                for (s32 x = 0; x < result.Width(c); ++x) {
                    // Chroma places are brought to luma units, so one set of bounds serves all
                    // components.
                    const s32 px = x * unit, py = y * unit;
                    // Offsets keep the background of 99, fills get the colour. Offset and fill
                    // together end at 2 + 4 = 6 from the left and 4 + 2 = 6 from the top. The
                    // offset is tested first because its strips run along the whole edge, past the
                    // fills.
                    const bool untouched = px < 2 || py < 4;
                    const bool fill =
                        px < 6 || px >= 32 - param.l32FillPointRight || py < 6 || py >= 24 - param.l32FillLineBottom;
                    const s32 expected = untouched ? 99 : fill ? (c == 0 ? 16 : c) : 200 + c;
                    ASSERT_EQ(expected, result.At(c, x, y)) << "component " << c << " at " << x << "," << y;
                }
        }
    }
}

// A slope scaled by any ratio stays the same slope between the same corners, to the precision of the weights.
TEST(ResizerPlanar, ScalesWithoutAShift) {
    for (const auto& [sw, sh, dw, dh] : std::initializer_list<std::array<s32, 4>>{
             {64, 48, 100, 36}, {352, 288, 704, 576}, {704, 576, 352, 288}, {720, 576, 352, 240}, {40, 40, 2060, 10}}) {
        TestPicture source(VID_YUV_420, sw, sh);
        source.Draw([&](s32 c, s32 x, s32 y) {
            // The slope reaches 250 at the far corner and so stays within a byte; the added 0.5
            // makes the cast to u8 round.
            return 100.0 * x / (source.Width(c) - 1) + 150.0 * y / (source.Height(c) - 1) + 0.5;
        });
        const TestPicture result = Resize(ResizerParam(VID_YUV_420, sw, sh, VID_YUV_420, dw, dh), source);
        for (s32 c = 0; c < 3; ++c)
            for (s32 y = 0; y < result.Height(c); ++y)
                for (s32 x = 0; x < result.Width(c); ++x) {
                    // The expected slope uses the result's own grid, so its first and last samples
                    // must match the corners of the source.
                    const double right = 100.0 * x / (result.Width(c) - 1), down = 150.0 * y / (result.Height(c) - 1);
                    // Allows half a source step in each direction and 1.5 for rounding. For 64x48
                    // luma that is 1.5 + 0.78 + 1.56 = 3.84. Small pictures have steeper steps and
                    // get more room.
                    const double step = 1.5 + 100.0 / source.Width(c) / 2 + 150.0 / source.Height(c) / 2;
                    ASSERT_NEAR(right + down, result.At(c, x, y), step)
                        << sw << "x" << sh << " to " << dw << "x" << dh << ", component " << c << " at " << x << ","
                        << y;
                }
    }
}

TEST(ResizerPlanar, HalvingWeighsNeighboursAlike) {
    TestPicture source(VID_YUV_420, 160, 160);
    source.Noise(1);
    const TestPicture result = Resize(ResizerParam(VID_YUV_420, 160, 160, VID_YUV_420, 80, 80), source);
    for (s32 c = 0; c < 3; ++c)
        for (s32 y = 0; y < result.Height(c); ++y)
            for (s32 x = 0; x < result.Width(c); ++x) {
                // Each result sample is the mean of a 2x2 block, rounded to nearest: 1, 2, 2 and 2
                // give (7 + 2) / 4 = 2. Rounding after each direction could differ by one.
                const s32 sum = source.At(c, 2 * x, 2 * y) + source.At(c, 2 * x + 1, 2 * y) +
                                source.At(c, 2 * x, 2 * y + 1) + source.At(c, 2 * x + 1, 2 * y + 1);
                ASSERT_EQ((sum + 2) / 4, result.At(c, x, y));
            }
}

// Other modules scale planes with weights cut to eighths on every processor.
TEST(ResizerPlanar, ScalesPlanesForOtherModules) {
    std::vector<u8> source(720 * 288), result(360 * 288), scratch(kScratchBytes);
    // Odd rows add 80 and odd columns 16. Halving the width averages 0 and 16 to 8, so even rows
    // become 8 and odd rows 88 before rows are mixed.
    for (size_t i = 0; i < source.size(); ++i)
        source[i] = static_cast<u8>(i / 720 % 2 * 80 + i % 2 * 16);
    ImgScalePlaneBilinear(scratch.data(), {source.data(), 720, 720, 288}, {result.data(), 360, 360, 288});
    // Rows mix 4:4, then 5:3 from the second row to the last.
    for (const auto& [row, value] : std::initializer_list<std::pair<s32, s32>>{{0, 48}, {1, 58}, {2, 38}, {287, 38}})
        for (s32 x = 0; x < 360; ++x)
            ASSERT_EQ(value, result[static_cast<size_t>(row * 360 + x)]) << row;
}

TEST(ResizerPlanar, ScaledFieldsComeFromTheirOwnRows) {
    // Top field 50, bottom field 150 in the order of the source's image type.
    const auto fields = [](s32 image, s32 height, s32 y) {
        // Separate fields lie in the upper and lower half, otherwise rows alternate. Blending
        // across fields would give a value between 50 and 150.
        return (image == D ? y < height / 2 : y % 2 == 0) ? 50 : 150;
    };
    for (const s32 from : {D, I})
        for (const s32 to : {F, D, I}) {
            TestPicture source(VID_YUV_420, 48, 32);
            source.Draw([&](s32 c, s32, s32 y) { return fields(from, source.Height(c), y); });
            // Results with fields need a multiple of four rows, a frame does not. The 23 chroma
            // rows of height 46 are split 12 to 11.
            const s32 height = to == F ? 46 : 48;  // 46 gives the first field one chroma row more
            const TestPicture result =
                Resize(ResizerParam(VID_YUV_420, 48, 32, VID_YUV_420, 32, height, from, to), source);
            for (s32 c = 0; c < 3; ++c)
                for (s32 y = 0; y < result.Height(c); ++y) {
                    // An interleaved source scaled to a frame uses its top field alone, so the
                    // result is 50 throughout. Separate fields scaled to a frame are woven
                    // together, which is why F is checked in the order of I.
                    const bool topOnly = to == F && from == I;
                    const s32 expected = topOnly ? 50 : fields(to == F ? I : to, result.Height(c), y);
                    ASSERT_EQ(expected, result.At(c, 5, y)) << from << " to " << to << ", component " << c << ", " << y;
                }
        }
}

}  // namespace
}  // namespace orv::test
