// Direct prediction of frames and fields from stored pictures of either kind, which no stream at hand covers.
#include <gtest/gtest.h>

#include <memory>

#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {
namespace {

constexpr s32 kWidth = 2, kRows = 4, kStride = 64;  // macroblocks; bytes of a frame line

// Where a quadrant's motion must come from: a record of the stored frame's array, and one of its blocks.
struct Source {
    s32 record, block;
};

// One pairing of current and co-located structure. The row counts in macroblocks of the current
// structure, so row 1 of a field covers rows 2 and 3 of the frame. The fraction converts vertical
// vectors: doubled from field to frame, halved from frame to field.
struct Case {
    const char* name;
    H264DecPicStruct current;
    s32 mbRow;
    s32 poc;
    H264DecPicStruct reference;  // structure of the list entries
    bool fieldCoded;             // how the co-located picture was decoded
    Source quadrants[4];
    s32 verticalNumerator, verticalDenominator;
};

// The current macroblock is in column 1, so frame row r has record 2r + 1, and the rows of two
// fields alternate. The fields of the reference have order counts 0 and 8: a frame at 3 takes the
// top field, one at 5 the bottom field, and at 4, equally far from both, also the bottom field.
// Frame row 2 is the upper one of its pair and thus uses the upper half of record 5, blocks 0, 5,
// 2 and 7; row 3 uses the lower half of record 7.
constexpr Case kCases[] = {
    {"FrameFrame", kFrame, 2, 4, kFrame, false, {{5, 0}, {5, 5}, {5, 10}, {5, 15}}, 1, 1},
    {"FrameTopFieldNearer", kFrame, 2, 3, kFrame, true, {{5, 0}, {5, 5}, {5, 2}, {5, 7}}, 2, 1},
    {"FrameBottomFieldNearer", kFrame, 3, 5, kFrame, true, {{7, 8}, {7, 13}, {7, 10}, {7, 15}}, 2, 1},
    {"FrameFieldsAlikeNear", kFrame, 0, 4, kFrame, true, {{3, 0}, {3, 5}, {3, 2}, {3, 7}}, 2, 1},
    {"TopFieldField", kTopField, 1, 4, kTopField, true, {{5, 0}, {5, 5}, {5, 10}, {5, 15}}, 1, 1},
    {"BottomFieldField", kBottomField, 1, 4, kBottomField, true, {{7, 0}, {7, 5}, {7, 10}, {7, 15}}, 1, 1},
    {"TopFieldFrame", kTopField, 1, 4, kTopField, false, {{5, 0}, {5, 5}, {7, 8}, {7, 13}}, 1, 2},
    {"BottomFieldFrame", kBottomField, 0, 4, kBottomField, false, {{1, 0}, {1, 5}, {3, 8}, {3, 13}}, 1, 2},
};

// Builds a slice context by hand: two pictures in list 0, one in list 1, and the stored motion
// that the derivation reads through the list 1 entry.
class DirectMotion : public testing::TestWithParam<Case> {
 protected:
    // Every block of the co-located picture refers to the second picture and has a vector of its own.
    void SetUp() override {
        const Case& c = GetParam();
        context.tPic.l32CurPicStruct = c.current;
        context.tPic.l32CurPoc = c.poc;
        context.tSlice.u8SliceType = kSliceB;
        context.tSlice.u8Direct8x8InferenceFlag = 1;
        context.u16MbX = 1;
        context.u16MbY = static_cast<u16>(c.mbRow);
        context.ptMBInfo = &context.atMBInfoBatch[0];
        // The result is the second record of motion, so that the one before it serves as the left
        // neighbour.
        context.ptMBInfo->ptMotion = &result;
        for (s32 i = 0; i < 2; ++i)
            context.tRefList0.atEntry[i] = Entry(pictures[i], false);
        context.tRefList0.l32RefCount = 2;
        context.tRefList1.atEntry[0] = Entry(pictures[2], c.fieldCoded);
        context.tRefList1.l32RefCount = 1;
        // 256 stands for a factor of one. The list 1 vector is the scaled vector less the stored
        // one, and therefore zero.
        context.al32DistScaleFactor[1] = 256;  // leaves vectors as they are
        // Motion of a field-coded picture names a field, not a frame. The derivation must find the
        // list entry for it even when the list holds frames.
        const u64 referred = IdOf(pictures[1]) + (c.fieldCoded && c.reference != kTopField);
        for (s32 r = 0; r < kWidth * kRows; ++r) {
            for (s32 b = 0; b < 16; ++b)
                stored[r].atMvL0[b] = Vector({r, b});
            std::fill_n(stored[r].au64RefPicL0, 4, referred);
            std::memset(stored[r].as8RefIdxL1, H264DEC_REF_NOT_USED, 16);
        }
    }

    // Identifiers are even, and the bottom field adds one. They start at 2, so that 1 belongs to
    // no picture: pictures[1] lies 128 bytes on and gets 258.
    u32 IdOf(const u8* picture) const { return static_cast<u32>(picture - pictures[0]) * 2 + 2; }

    // A field is every second line of the frame, and its motion every second row of records.
    // Stride and pitch are therefore doubled, and the bottom field starts one line and one row
    // later.
    H264DecRefPicEntry Entry(u8* picture, bool fieldCoded) {
        const H264DecPicStruct structure = GetParam().reference;
        const bool field = structure != kFrame, bottom = structure == kBottomField;
        H264DecRefPicEntry entry = {};
        entry.u32PicId = IdOf(picture) + bottom;
        entry.pu8RefY = picture + (bottom ? kStride : 0);
        entry.l32RefYStride = field ? 2 * kStride : kStride;
        entry.ptMotion = stored + (bottom ? kWidth : 0);
        entry.u16MotionPitch = field ? 2 * kWidth : kWidth;
        entry.u8RefStruct = structure;
        entry.u8FieldCoded = fieldCoded;
        entry.l32TopPoc = 0;
        entry.l32BottomPoc = 8;
        return entry;
    }

    static H264DecMv Vector(Source source) {
        // The horizontal part identifies record and block: record 5, block 10 gives 510. The
        // vertical part is odd, so halving it also shows the rounding: -43 becomes -21, towards
        // zero.
        return {static_cast<s16>(100 * source.record + source.block), static_cast<s16>(-4 * source.block - 3)};
    }

    u32 Derive(u8& split) { return H264DecDirectMotion(context, split); }

    std::unique_ptr<H264DecSliceContext> memory = std::make_unique<H264DecSliceContext>();
    H264DecSliceContext& context = *memory;
    H264DecMbMotion stored[kWidth * kRows] = {};
    H264DecMbMotion motion[2] = {};  // of the macroblock to the left and of the current one
    H264DecMbMotion& result = motion[1];
    u8 pictures[3][2 * kStride];
};

TEST_P(DirectMotion, TemporalTakesTheCornersOfTheRightMacroblocks) {
    const Case& c = GetParam();
    u8 split = 0;
    ASSERT_EQ(0u, Derive(split));
    // No quadrant is split, since with 8x8 inference its four blocks share the vector of one
    // corner.
    EXPECT_EQ(0, split);
    for (s32 b = 0; b < 16; ++b) {
        // Blocks are numbered by quadrant, four to each, so b / 4 is the quadrant.
        H264DecMv mv = Vector(c.quadrants[b / 4]);
        mv.y = static_cast<s16>(mv.y * c.verticalNumerator / c.verticalDenominator);
        EXPECT_EQ(1, result.as8RefIdxL0[b]);
        EXPECT_EQ(0, result.as8RefIdxL1[b]);
        EXPECT_EQ(mv.x, result.atMvL0[b].x) << b;
        EXPECT_EQ(mv.y, result.atMvL0[b].y) << b;
        EXPECT_EQ((H264DecMv{0, 0}), result.atMvL1[b]);
    }
}

TEST_P(DirectMotion, SpatialStopsBlocksThatStoodStill) {
    const Case& c = GetParam();
    context.tSlice.u8DirectSpatialMvPredFlag = 1;
    H264DecMbMotion& left = motion[0];
    // Block 5 is the top right one of the left macroblock and touches the current one. It is the
    // only neighbour available, so its vectors and references become the prediction: reference 0
    // in list 0 and reference 1 in list 1.
    left.atMvL0[5] = {12, -8};
    left.atMvL1[5] = {5, 6};
    left.as8RefIdxL1[5] = 1;
    context.u8MbAvail = kNbLeft;
    const Source still = c.quadrants[2];
    // Within one unit of zero in both directions counts as standing still. The other stored
    // vectors have a vertical part of -3 or less and do not.
    stored[still.record].atMvL0[still.block] = {1, -1};
    u8 split = 0;
    ASSERT_EQ(0u, Derive(split));
    EXPECT_EQ(kMbDirect, context.ptMBInfo->s8MbType);
    for (s32 b = 0; b < 16; ++b) {
        EXPECT_EQ(b / 4 == 2 ? (H264DecMv{0, 0}) : (H264DecMv{12, -8}), result.atMvL0[b]) << b;
        EXPECT_EQ((H264DecMv{5, 6}), result.atMvL1[b]);  // reference 1: never stopped
    }

    // With a long-term picture in list 1, standing still no longer matters. All blocks then move
    // alike and the type becomes a plain 16x16 one.
    context.tRefList1.atEntry[0].u8LongTerm = 1;
    ASSERT_EQ(0u, Derive(split));
    EXPECT_EQ(kMb16x16Bi, context.ptMBInfo->s8MbType);
    EXPECT_EQ((H264DecMv{12, -8}), result.atMvL0[8]);
}

INSTANTIATE_TEST_SUITE_P(Structures, DirectMotion, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

class DirectMotionOfFrames : public DirectMotion {};

TEST_P(DirectMotionOfFrames, BlocksMoveAloneWithoutInference) {
    context.tSlice.u8Direct8x8InferenceFlag = 0;
    H264DecMbMotion& record = stored[GetParam().quadrants[0].record];
    std::fill_n(record.atMvL0, 4, H264DecMv{7, 7});                // quadrant 0 moves as a whole
    std::memset(record.as8RefIdxL0 + 4, H264DEC_REF_NOT_USED, 4);  // quadrant 1 refers through list 1
    std::memset(record.as8RefIdxL1 + 4, 0, 4);
    std::fill_n(record.atMvL1 + 4, 4, H264DecMv{9, 9});
    // The list 1 vector refers to the same picture as the others do, so it is used like a list 0
    // vector.
    record.au64RefPicL1[1] = record.au64RefPicL0[0];
    u8 split = 0;
    ASSERT_EQ(0u, Derive(split));
    // One bit for each quadrant whose blocks differ. Quadrants 0 and 1 were made uniform above,
    // which leaves 2 and 3.
    EXPECT_EQ(0b1100, split);
    EXPECT_EQ((H264DecMv{7, 7}), result.atMvL0[3]);
    EXPECT_EQ((H264DecMv{9, 9}), result.atMvL0[4]);
    // Block 11 has its own vector, not that of block 10, as it would with inference.
    EXPECT_EQ(Vector({GetParam().quadrants[0].record, 11}), result.atMvL0[11]);
}

TEST_P(DirectMotionOfFrames, SpecialReferencesGiveDefinedMotion) {
    H264DecMbMotion& record = stored[GetParam().quadrants[0].record];
    record.as8RefIdxL0[0] = H264DEC_REF_NOT_USED;  // intra
    record.au64RefPicL0[1] = 1;                    // a picture that list 0 lacks
    record.au64RefPicL0[2] = IdOf(pictures[0]);
    context.tRefList0.atEntry[0].u8LongTerm = 1;
    // Differs from one, so that a long-term vector scaled by mistake would show.
    context.al32DistScaleFactor[0] = 128;
    context.al32DistScaleFactor[1] = 128;  // half way
    record.atMvL0[15] = {-7, 9};
    u8 split = 0;
    ASSERT_EQ(0u, Derive(split));
    // Intra blocks and references that list 0 lacks both end up at reference 0 with zero vectors.
    for (const s32 b : {0, 4}) {
        EXPECT_EQ(0, result.as8RefIdxL0[b]);
        EXPECT_EQ((H264DecMv{0, 0}), result.atMvL0[b]);
        EXPECT_EQ((H264DecMv{0, 0}), result.atMvL1[b]);
    }
    EXPECT_EQ(Vector({GetParam().quadrants[0].record, 10}), result.atMvL0[8]);  // long-term: not scaled
    EXPECT_EQ((H264DecMv{0, 0}), result.atMvL1[8]);
    // Scaling adds 128 and shifts right by 8: (-7 * 128 + 128) >> 8 is -3, and (9 * 128 + 128) >>
    // 8 is 5. Less the stored vector, that leaves 4 and -4 for list 1.
    EXPECT_EQ((H264DecMv{-3, 5}), result.atMvL0[12]);
    EXPECT_EQ((H264DecMv{4, -4}), result.atMvL1[12]);

    // A list 1 entry without samples has to be reported as an error.
    context.tRefList1.atEntry[0].pu8RefY = nullptr;
    EXPECT_NE(0u, Derive(split));
}

INSTANTIATE_TEST_SUITE_P(Structures, DirectMotionOfFrames, testing::Values(kCases[0]),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace orv::h264dec
