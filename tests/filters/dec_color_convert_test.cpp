#include "runtime/include/dec_color_convert.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <vector>

#include "runtime/include/dec_deinterlace.h"
#include "runtime/source/c/dec_color_convert_bgr.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

using Bytes = std::vector<u8>;

// Four pixels of one colour.
TEST(DecColorConvert, KnownColours) {
    const struct {
        Bytes yuv, bgr, bgrFaster;
    } decoded[] = {{{16, 128, 128}, {0, 0, 0}, {0, 0, 0}},
                   {{235, 128, 128}, {254, 254, 254}, {253, 253, 253}},
                   {{128, 128, 128}, {130, 130, 130}, {129, 129, 129}}};
    for (const auto& colour : decoded) {
        const u8* p = colour.yuv.data();
        const u8 y[] = {p[0], p[0]};
        Bytes out(6), faster(6);
        DecI420ToBGR24_c({y, p + 1, p + 2, 2, 1, 2, 1}, out.data(), 6);
        DecI420ToBGR24_sse2({y, p + 1, p + 2, 2, 1, 2, 1}, faster.data(), 6);
        EXPECT_EQ(colour.bgr, Bytes(out.begin() + 3, out.end()));
        EXPECT_EQ(colour.bgrFaster, Bytes(faster.begin() + 3, faster.end()));
    }
    const std::pair<Bytes, Bytes> encoded[] = {
        {{255, 255, 255}, {235, 128, 128}}, {{0, 0, 255}, {81, 90, 239}}, {{255, 0, 0}, {40, 239, 110}}};
    for (const auto& [bgr, yuv] : encoded) {
        Bytes packed, picture(6);
        for (s32 i = 0; i < 4; ++i)
            packed.insert(packed.end(), bgr.begin(), bgr.end());
        DecColorConvertToI420(picture.data(), packed.data(), 2, 2, 2, DEC_PACKED_BGR24);
        EXPECT_EQ(yuv, Bytes(picture.begin() + 3, picture.end()));
    }
}

TEST(DecColorConvert, PackedPicturesAreWrittenBottomUpAndReadTopDown) {
    DecPostProcInitOnce();
    Bytes picture(4 * 4 * 3 / 2), packed(4 * 4 * 2), back(picture.size()), bgr(4 * 4 * 3);
    std::iota(picture.begin(), picture.end(), u8{100});
    DecColorConvertFromI420(packed.data(), picture.data(), 4, 4, 4, DEC_PACKED_UYVY);
    EXPECT_EQ((Bytes{116, 100, 120, 101, 117, 102, 121, 103}), Bytes(packed.end() - 8, packed.end()));
    DecColorConvertToI420(back.data(), packed.data(), 4, 4, 4, DEC_PACKED_UYVY);
    EXPECT_EQ(picture[0], back[12]);
    EXPECT_EQ(picture[16], back[18]);
    DecColorConvertFromI420(bgr.data(), picture.data(), 4, 4, 4, DEC_PACKED_BGR24);
    EXPECT_LT(bgr[4 * 4 * 3 - 2], bgr[1]);  // darker lines come first in the planar picture
}

TEST(DecColorConvert, LayoutsWithoutAType) {
    Bytes planar(2 * 4 * 3 / 2), packed(2 * 4 * 2), back(planar.size());
    std::iota(planar.begin(), planar.end(), u8{0});
    const Picture420 picture = {&planar[0], &planar[8], &planar[10], 2, 1, 2, 4};
    DecI420ToUYVYField(picture, packed.data(), 4);
    EXPECT_EQ((Bytes{8, 0, 10, 1, 9, 2, 11, 3, 8, 4, 10, 5, 9, 6, 11, 7}), packed);
    DecI420ToYUYVField(picture, packed.data(), 4);
    EXPECT_EQ((Bytes{0, 8, 1, 10, 2, 9, 3, 11, 4, 8, 5, 10, 6, 9, 7, 11}), packed);
    DecI420ToYUYV(picture, packed.data(), 4);
    EXPECT_EQ((Bytes{0, 8, 1, 10, 2, 8, 3, 10, 4, 9, 5, 11, 6, 9, 7, 11}), packed);
    DecYUYVToI420(packed.data(), 4, {back.data(), 2, 4, 2});
    EXPECT_EQ(planar, back);

    const Bytes red = {0, 0, 255, 7, 0, 0, 255, 7};
    DecBGR32ToI420(red.data(), 0, {back.data(), 2, 2, 2});
    EXPECT_EQ((Bytes{81, 81, 81, 81, 90, 239}), Bytes(back.begin(), back.begin() + 6));
    const u8 white[] = {235, 235}, noColour = 128;
    Bytes bgr(8, 9);
    DecI420ToBGR32({white, &noColour, &noColour, 2, 1, 2, 1}, bgr.data(), 8);
    EXPECT_EQ((Bytes{253, 253, 253, 0, 253, 253, 253, 0}), bgr);
}

TEST(DecColorConvert, FieldsAndFrames) {
    Bytes frame(4 * 6 * 3 / 2), fields(frame.size()), again(frame.size());
    std::iota(frame.begin(), frame.end(), u8{0});
    DecFrameToFields(frame.data(), fields.data(), 4, 6);
    EXPECT_EQ(8, fields[4]);
    EXPECT_EQ(4, fields[12]);
    DecFieldsToFrame(fields.data(), 4, again.data(), 4, 4, 6);
    EXPECT_EQ(frame, again);
}

TEST(DecColorConvert, TheVectorFormGivesItsCoarserFormula) {
    DecToPackedKernel* const plain = ConvertToBgr<BgrFactors{74, 129, 25, 52, 102, 6}>;
    test::CompareKernels("to BGR", plain, DecI420ToBGR24_sse2, VID_CPU_SSE2, [](auto kernel, test::KernelRun& run) {
        const Picture420 picture = {
            run.Input<u8>(160), run.Input<u8>(40), run.Input<u8>(40), 40, 20, run.Pick({8, 18, 40}), 4};
        kernel(picture, run.Output<u8>(480), 120);
    });
}

TEST(DecColorConvert, TheOtherVectorFormsEqualThePortableOnes) {
    test::CompareKernels(
        "to UYVY", DecI420ToUYVY_c, DecI420ToUYVY_sse2, VID_CPU_SSE2, [](auto kernel, test::KernelRun& run) {
            const Picture420 picture = {
                run.Input<u8>(320), run.Input<u8>(80), run.Input<u8>(80), 80, 40, 2 * run.Number(1, 40), 4};
            kernel(picture, run.Output<u8>(640), 160);
        });
    const auto toPlanes = [](auto kernel, test::KernelRun& run) {
        const DecPlanes<u8> picture(run.Output<u8>(480), 2 * run.Number(1, 40), 4, 80);
        kernel(run.Input<u8>(960), 240, picture);
    };
    test::CompareKernels("from UYVY", DecUYVYToI420_c, DecUYVYToI420_sse2, VID_CPU_SSE2, toPlanes);
    test::CompareKernels("from BGR", DecBGR24ToI420_c, DecBGR24ToI420_sse2, VID_CPU_SSE2, toPlanes);
}

TEST(DecColorConvert, RepairsCombingInAllPlanes) {
    for (DecCombRepairKernel* kernel : {DecCombRepair8_c, DecCombRepair8_sse2}) {
        Bytes plane(20 * 12);
        for (size_t i = 0; i < plane.size(); ++i)
            plane[i] = i / 20 % 2 ? 180 : 60;
        kernel(plane.data(), 20, 20, 12);
        EXPECT_EQ(Bytes(9 * 20, 60), Bytes(plane.begin(), plane.begin() + 9 * 20));
        EXPECT_EQ(180, plane[9 * 20]);  // the last two lines of the field are not looked at
    }
    DecPostProcInitCOnly();
    Bytes picture(16 * 16 * 3 / 2);
    for (size_t i = 0; i < picture.size(); ++i)
        picture[i] = i / (i < 256 ? 16 : 8) % 2 ? 180 : 60;
    DecCombRepair(picture.data(), 16, 16, 16);
    for (const s32 second : {16, 256 + 8, 256 + 64 + 8})
        EXPECT_EQ(60, picture[static_cast<size_t>(second)]);
}

}  // namespace
}  // namespace orv
