// The macroblock layer and the reference lists of B slices, which no stream can reach.
#include <gtest/gtest.h>

#include <memory>

#include "stream_writer.h"
#include "svacdec/include/dpb.h"
#include "svacdec/include/errors.h"
#include "svacdec/include/kernels.h"
#include "svacdec/include/slice_loop.h"

namespace orv::svacdec {
namespace {

// A slice of three by two macroblocks with three references in each list.
class BSlice : public testing::Test {
 protected:
    BSlice() {
        context_->tCurPic.l32Width = 48;
        context_->tCurPic.l32Height = 32;
        SVACDecResetPictureState(*context_);
        context_->l32SkipRun = -1;
        context_->tSliceState.u8SliceType = kSliceB;
        context_->tSliceState.u8DirectSpatial = 1;
        for (s32 list = 0; list < 2; ++list)
            context_->atRefList[list].l32Count = context_->tSliceState.au8NumRefActive[list] = 3;
        context_->atRefList[1].atEntry[0].ptMBInfo = colocated_;
        context_->atRefList[1].atEntry[0].l32MBInfoStride = 3;
        for (SVACDecMotionInfo& motion : colocated_)
            motion.atList[0] = motion.atList[1] = SVACDecListMotion::Uniform(kRefUnused);
    }

    // Parses the next macroblock and tells its type, then reference and vector of each 8x8 block in both lists.
    std::string Parse(const Syntax& syntax) {
        const Bytes bytes = Payload(syntax);
        SVACDecSliceContext& context = *context_;
        context.tReader = SVACDecBitReader::Rbsp(bytes.data(), std::ssize(bytes));
        SVACDecPrepareMacroblock(context);
        if (const u32 error = SVACDecDspTable.SVACDecDecodeMB(context))
            return kErrorNames[error - kErrors["ERR_VID_SVACDEC_START_VALUE"]];
        EXPECT_EQ(0, context.tReader.BitsLeft());
        *context.SliceNumAt(context.l32MbX, context.l32MbY) = context.s16SliceNum;
        SVACDecDspTable.SVACDecNextMBAddr(context);
        context.l32SkipRun = -1;

        std::ostringstream text;
        text << int{context.ptMBInfo->s8MbType};
        for (const SVACDecListMotion& motion : context.ptMBInfo->tMotion.atList) {
            text << " |";
            for (s32 k = 0; k < 4; ++k)
                if (motion.as8Ref[k] < 0)
                    text << " -";
                else
                    text << ' ' << int{motion.as8Ref[k]} << ':' << motion.atMv[k].x << ',' << motion.atMv[k].y;
        }
        return text.str();
    }

    // A coded macroblock without residual: its types and references, then its vector differences.
    std::string Coded(const std::vector<u32>& codes, const std::vector<s32>& differences = {}) {
        return Parse([&](BitWriter& writer) {
            writer.Ue(0);
            for (const u32 code : codes)
                writer.Ue(code);
            for (const s32 difference : differences)
                writer.Se(difference);
            writer.Ue(0);
        });
    }

    std::string Skipped() {
        return Parse([](BitWriter& writer) { writer.Ue(1); });
    }

    const std::unique_ptr<SVACDecSliceContext> context_ = std::make_unique<SVACDecSliceContext>();
    SVACDecMotionInfo colocated_[6];
};

TEST_F(BSlice, PredictsVectorsFromNeighbours) {
    EXPECT_EQ("3 | 0:8,4 0:8,4 0:8,4 0:8,4 | 1:-2,6 1:-2,6 1:-2,6 1:-2,6", Coded({3, 0, 1}, {8, 4, -2, 6}));
    // With nothing above, the left vector counts whatever its reference.
    EXPECT_EQ("1 | 2:9,5 2:9,5 2:9,5 2:9,5 | - - - -", Coded({1, 2}, {1, 1}));
    // 8x16, both lists and list 1: the right half has only the left one beside it.
    EXPECT_EQ("8 | 0:20,0 - 0:20,0 - | 0:3,3 1:4,2 0:3,3 1:4,2", Coded({19, 0, 0, 1}, {11, -5, 3, 3, 1, -1}));
    // 16x8 in list 0: the upper half follows the one above, the lower half the only match, which is the upper half.
    EXPECT_EQ("4 | 0:10,4 0:10,4 0:10,-3 0:10,-3 | - - - -", Coded({4, 0, 0}, {2, 0, 0, -7}));
    // Two matches: the median of (10, 4), (9, 5) and (20, 0).
    EXPECT_EQ("1 | 0:10,4 0:10,4 0:10,4 0:10,4 | - - - -", Coded({1, 0}, {0, 0}));
}

TEST_F(BSlice, DerivesDirectMotion) {
    EXPECT_EQ("3 | 0:0,0 0:0,0 0:0,0 0:0,0 | 0:0,0 0:0,0 0:0,0 0:0,0", Skipped());
    Coded({3, 0, 2}, {8, 4, -2, 6});
    // Blocks that stand still in the next picture do so here: by list 0, or by list 1 where list 0 is unused.
    colocated_[2].atList[0] = {{{1, -1}, {2, 0}, {}, {}}, {0, 0, kRefUnused, 1}};
    colocated_[2].atList[1] = SVACDecListMotion::Uniform(0);
    EXPECT_EQ("14 | 0:0,0 0:8,4 0:0,0 0:8,4 | 2:-2,6 2:-2,6 2:-2,6 2:-2,6", Coded({0}));
    // The lowest reference of the neighbours wins.
    EXPECT_EQ("3 | 0:0,0 0:0,0 0:0,0 0:0,0 | 0:0,0 0:0,0 0:0,0 0:0,0", Skipped());
}

TEST_F(BSlice, SplitsSubMacroblocks) {
    Coded({2, 1}, {6, 6});
    // Direct; four 4x4 of list 0; 8x8 of list 1; two 8x4 of list 0. The last is predicted from (0, 0) to its left,
    // the third 4x4 block above, and the direct block above left.
    EXPECT_EQ("14 | - 0:5,1 - 0:9,9 | 1:6,6 - 1:7,7 -",
              Coded({22, 0, 10, 2, 4, 0, 0, 1}, {5, 1, 0, 0, 4, 8, 0, 0, 0, 0, 1, 1, 1, 1}));
}

TEST_F(BSlice, ReadsReferencesByTheirCount) {
    context_->tSliceState.au8NumRefActive[0] = 1;
    context_->tSliceState.au8NumRefActive[1] = 2;
    EXPECT_EQ("3 | 0:0,0 0:0,0 0:0,0 0:0,0 | 1:0,0 1:0,0 1:0,0 1:0,0", Parse([](BitWriter& writer) {
                  writer.Ue(0);
                  writer.Ue(3);
                  writer.Flag(false);       // an inverted bit for list 1, nothing for list 0
                  writer.Bits(0b11111, 5);  // no differences, no residual
              }));
}

TEST_F(BSlice, TakesIntraTypesAndRefusesUnknownOnes) {
    EXPECT_EQ("ERR_VID_SVACDEC_MAX_REF_NUM", Coded({1, 3}));
    EXPECT_EQ("ERR_VID_SVACDEC_INTER_SUB_PART_MODE", Coded({22, 1, 1, 1, 13}));
    EXPECT_EQ("ERR_VID_SVACDEC_INTER_MB_TYPE", Coded({88}));
    EXPECT_EQ("17 | - - - - | - - - -", Coded({23 + 1 + kEmptyPattern, 0, 0, 0, 0}));
}

TEST_F(BSlice, PredictsEachHalfFromItsOwnList) {
    constexpr s32 kStride = 48 + 2 * kLumaBorder, kBytes = kStride * (32 + 2 * kLumaBorder);
    constexpr s32 kOrigin = kLumaBorder * kStride + kLumaBorder;
    Bytes forward(kBytes, 10), backward(kBytes, 90), luma(kBytes), chroma(kBytes);
    SVACDecRowsDone rows;
    rows.l32TopRowsDone.Finish();
    rows.l32BottomRowsDone.Finish();
    const auto place = [&](SVACDecRefPicEntry& entry, Bytes& y, Bytes& uv) {
        entry = context_->tCurPic;
        entry.pu8Y = &y[kOrigin];
        entry.pu8U = entry.pu8V = &uv[kOrigin];
        entry.l32YStride = entry.l32UVStride = kStride;
        entry.l32PicStructure = kFrame;
        entry.ptRowsDone = &rows;
    };
    place(context_->tCurPic, luma, chroma);
    for (s32 list = 0; list < 2; ++list) {
        context_->atRefList[list].l32Count = context_->tSliceState.au8NumRefActive[list] = 1;
        place(context_->atRefList[list].atEntry[0], list ? backward : forward, list ? backward : forward);
    }
    const Bytes bytes = Payload([](BitWriter& writer) {
        writer.Ue(0);
        writer.Ue(8);             // 16x8, list 0 above list 1
        writer.Bits(0b11111, 5);  // no differences, no residual
    });
    context_->tReader = SVACDecBitReader::Rbsp(bytes.data(), std::ssize(bytes));
    ASSERT_EQ(0u, SVACDecDecodeSlice(*context_));
    EXPECT_EQ(10, luma[kOrigin + 7 * kStride + 15]);
    EXPECT_EQ(90, luma[kOrigin + 8 * kStride]);
    EXPECT_EQ(90, chroma[kOrigin + 4 * kStride]);
}

TEST(BLists, LeadAwayFromThePicture) {
    const auto dpb = std::make_unique<SVACDecDpb>();
    for (s32 i = 0; i < 2; ++i) {
        SVACDecFrameStore& store = dpb->atFrameStore[i];
        store.tFrame.ptFrameStore = &store;
        store.s16Structure = kFrame;
        store.tOrder.s64Poc = 8 * i;
        dpb->tReferences.Add(store);
    }
    SVACDecSliceState slice = {};
    slice.u8SliceType = kSliceB;
    slice.au8NumRefActive[0] = 2;
    slice.au8NumRefActive[1] = 1;
    const auto lists = [&](s64 poc) {
        SVACDecRefPicList built[2];
        dpb->tOrder.s64Poc = poc;
        SVACDecInitRefLists(*dpb, slice, built);
        std::vector<s64> order;
        for (const SVACDecRefPicList& list : built)
            for (s32 i = 0; i < list.l32Count; ++i)
                order.push_back(list.atEntry[i].ptFrameStore->tOrder.s64Poc);
        return order;
    };
    EXPECT_EQ((std::vector<s64>{0, 8, 8}), lists(3));
    EXPECT_EQ((std::vector<s64>{8, 0, 0}), lists(11));  // equal lists: the second begins otherwise
}

}  // namespace
}  // namespace orv::svacdec
