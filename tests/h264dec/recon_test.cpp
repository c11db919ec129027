// What the reconstruction tells about the motion of a macroblock, beside the samples that the streams prove.
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {
namespace {

// Planes of 3x3 macroblocks with their borders, and a map of valid samples.
struct Picture {
    // 48 samples of picture with a border of 32 on either side, so 112 in both directions.
    static constexpr s32 kStride = 48 + 64, kLines = 48 + 64;
    std::vector<u8> y = std::vector<u8>(kStride * kLines), uv = std::vector<u8>(kStride * kLines / 2);
    // One bit for each luma sample, 14 bytes a line.
    std::vector<u8> map = std::vector<u8>(kStride / 8 * kLines + 4);

    u8* Luma() { return y.data() + 32 * kStride + 32; }
    // Each chroma plane has half the stride and half the lines, 56 by 56, and a border of 16. The
    // second plane lies directly behind the first.
    u8* Chroma(s32 plane) { return uv.data() + plane * kStride * kLines / 4 + 16 * kStride / 2 + 16; }
    u8* Map() { return map.data() + 32 * kStride / 8 + 4; }
    // The lowest bit is the leftmost sample: column 27 is bit 3 of byte 3.
    bool Valid(s32 column, s32 line) { return Map()[line * kStride / 8 + column / 8] >> column % 8 & 1; }
};

// The middle macroblock, predicted from one reference by each list.
class ReconMotion : public testing::Test {
 protected:
    ReconMotion() {
        for (H264DecRefPicList* list : {&context.tRefList0, &context.tRefList1}) {
            // Both lists hold the same single picture, so index 0 is the one valid reference index
            // in either.
            list->l32RefCount = 1;
            H264DecRefPicEntry& entry = list->atEntry[0];
            entry.pu8RefY = reference.Luma();
            entry.pu8RefU = reference.Chroma(0);
            entry.pu8RefV = reference.Chroma(1);
            entry.l32RefYStride = Picture::kStride;
            entry.l32RefUVStride = Picture::kStride / 2;
            entry.pu8RefValidMap = reference.Map();
            entry.u8RefStruct = kFrame;
        }
        H264DecPictureState& current = context.tPic;
        current.pu8PicY = picture.Luma();
        current.pu8PicU = picture.Chroma(0);
        current.pu8PicV = picture.Chroma(1);
        current.l32YStride = Picture::kStride;
        current.l32UVStride = Picture::kStride / 2;
        current.u16PicWidthInMbs = current.u16PicHeightInMbs = 3;
        current.l32CurPicStruct = kFrame;
        current.pu8ValidMap = picture.Map();
        current.ptMbInfoOut = &info;
        context.tSlice.u8SliceType = kSliceB;
        context.tSlice.u8DisableDeblock = 1;
        // The three planes share one buffer, so what is written there is not meaningful and must
        // not be tested.
        context.tRecon.pu8TopY = context.tRecon.pu8TopU = context.tRecon.pu8TopV = rows.data();
        context.u16MbX = context.u16MbY = 1;
        context.ptMBInfo = &mb;
        mb.ptMotion = &motion;
        mb.s8MbType = kMb8x8;
    }

    // A quadrant is four consecutive entries of the motion arrays. The index -1 switches the other
    // list off; the vector stored there stays as it was, so tests may call this again with another
    // list.
    void Predict(s32 quadrant, s32 list, H264DecMv mv) {
        for (s32 b = 4 * quadrant; b < 4 * quadrant + 4; ++b) {
            motion.as8RefIdxL0[b] = list == 0 ? 0 : -1;
            motion.as8RefIdxL1[b] = list == 1 ? 0 : -1;
            (list == 0 ? motion.atMvL0 : motion.atMvL1)[b] = mv;
        }
    }

    std::unique_ptr<H264DecSliceContext> memory = std::make_unique<H264DecSliceContext>();
    // Must stay behind memory: members are initialised in the order of declaration, and this
    // reference is bound to what memory points at.
    H264DecSliceContext& context = *memory;
    Picture reference, picture;
    H264DecMBInfo mb = {};
    H264DecMbMotion motion = {};
    VidMbInfo info = {};
    std::vector<u8> rows = std::vector<u8>(64);
};

TEST_F(ReconMotion, MovesHolesWithTheSamples) {
    std::fill(reference.map.begin(), reference.map.end(), u8{0xFF});
    // The cleared lowest bit is the only hole in the reference. The vector (-12, 8) of quadrant 1
    // is in quarter samples, so it moves by (-3, 2): sample (27, 18) reads (24, 20) and inherits
    // the hole. The other quadrants do not cover that place and stand still.
    reference.Map()[20 * Picture::kStride / 8 + 3] = 0xFE;  // column 24 of line 20
    for (s32 quadrant = 0; quadrant < 4; ++quadrant)
        Predict(quadrant, 0, {quadrant == 1 ? s16{-12} : s16{0}, quadrant == 1 ? s16{8} : s16{0}});
    ASSERT_EQ(0u, H264DecReconMB(context, kMbIntra16x16));
    for (s32 y = 16; y < 32; ++y)
        for (s32 x = 16; x < 32; ++x)
            EXPECT_EQ(!(x == 27 && y == 18), picture.Valid(x, y)) << x << ' ' << y;
}

TEST_F(ReconMotion, IntraIsAsSoundAsItsNeighbours) {
    const struct {
        s8 type;
        u8 neighbours, validByte;  // the map around the macroblock
        bool sound;
    } cases[] = {{kMbIntra16x16, 0, 0, true},
                 {kMbIntra16x16, kNbLeft, 0, false},
                 {kMbIntra16x16, kNbTop, 0, false},
                 {kMbIntra16x16, kNbAll, 0xFF, true},
                 {kMbIntraPcm, kNbLeft | kNbTop, 0, true}};
    for (const auto& [type, neighbours, validByte, sound] : cases) {
        std::fill(picture.map.begin(), picture.map.end(), validByte);
        // The macroblock's own bits, bytes 2 and 3 of its lines, are cleared in every case. A
        // valid bit afterwards can then only come from the reconstruction and not from validByte.
        for (s32 line = 16; line < 32; ++line)
            std::fill_n(picture.Map() + line * Picture::kStride / 8 + 2, 2, u8{0});
        mb.s8MbType = type;
        mb.u8NbAvail = neighbours;
        ASSERT_EQ(0u, H264DecReconMB(context, kMbIntra16x16));
        // An invalid neighbour counts only if it is marked available. Raw PCM samples are sound in
        // any case, since they are not predicted.
        EXPECT_EQ(sound, picture.Valid(16, 16)) << int{type} << ' ' << int{neighbours};
    }
}

TEST_F(ReconMotion, GivesTheMeanOfItsVectors) {
    const H264DecMv vectors[4] = {{16, 8}, {16, -8}, {8, 0}, {-32767, 32767}};  // the last ends beside the picture
    // The comparison yields list 1 for quadrant 2 and list 0 for the others, so the mean must take
    // in vectors of both lists.
    for (s32 quadrant = 0; quadrant < 4; ++quadrant)
        Predict(quadrant, quadrant == 2, vectors[quadrant]);
    ASSERT_EQ(0u, H264DecReconMB(context, kMbIntra16x16));
    // The sums are in whole samples: 16, 16 and 8 quarters give 4, 4 and 2. The last vector counts
    // as -32 and 32, which moves its block from (24, 24) to (-8, 56), beside the 48x48 picture.
    // The division drops the fraction: -22 / 4 is -5.
    EXPECT_EQ((4 + 4 + 2 - 32) / 4, context.tRecon.s16InfoMvX);
    EXPECT_EQ((2 - 2 + 0 + 32) / 4, context.tRecon.s16InfoMvY);
    EXPECT_EQ(0, context.tRecon.u8InfoL0Only);
}

TEST_F(ReconMotion, InBSlicesOnlyWholeMacroblocksCountAsListZeroAlone) {
    for (s32 quadrant = 0; quadrant < 4; ++quadrant)
        Predict(quadrant, 0, {4, 4});
    // The motion is the same in all three rounds, list 0 throughout. Only slice and macroblock
    // type decide the flag.
    for (const auto& [slice, type, alone] :
         {std::tuple{kSliceB, kMb16x16L0, 1}, {kSliceB, kMb8x8, 0}, {kSliceP, kMb8x8, 1}}) {
        context.tSlice.u8SliceType = slice;
        mb.s8MbType = type;
        ASSERT_EQ(0u, H264DecReconMB(context, kMbIntra16x16));
        EXPECT_EQ(alone, context.tRecon.u8InfoL0Only);
    }
}

}  // namespace
}  // namespace orv::h264dec
