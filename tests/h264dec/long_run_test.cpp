// What grows for months, started near its limit.
#include <gtest/gtest.h>

#include "decoder_fixture.h"
#include "h264dec/include/decoder.h"
#include "support/stream_files.h"

namespace orv::h264dec {
namespace {

// As if the sequence of the IDR picture just decoded had begun long ago.
void AgeSequence(H264DecMTDecoder& decoder) {
    constexpr s32 kCount = std::numeric_limits<s32>::max() - 11;
    decoder.tPoc.u32PrevPicOrderCntMsb = kCount;
    decoder.tPoc.l32PrevPicOrderCnt = kCount;
    H264DecRefFrame& idr = decoder.tDpb.tRefs.atFrame[0];
    idr.l32TopPoc = idr.l32BottomPoc = kCount;
    idr.ptStore->u32PicId = decoder.tDpb.u32LastPicId = ~0u - 7;
    decoder.s64Call = std::numeric_limits<u32>::max() - 2;
}

// Lists of B pictures, implicit weights, temporal direct prediction and the order of output all hang on the counts.
TEST(H264LongRun, OrderCountsAndPictureNumbersWrap) {
    for (const char* name : {"08-b-spatial.264", "09-b-temporal.264"}) {
        const test::Path path = test::Path(ORV_STREAMS_DIR) / "h264" / name;
        const std::vector<Bytes> units = SplitAccessUnits(test::ReadFile(path));
        H264Decoder decoder(352, 288);
        auto& inside = *static_cast<H264DecMTDecoder*>(decoder.Handle());
        for (const Bytes& unit : units) {
            decoder.Decode(unit);
            if (&unit == &units.front()) AgeSequence(inside);
        }
        decoder.Flush();
        std::vector<std::string> sums;
        for (const DecodedPicture& picture : decoder.pictures)
            sums.push_back(test::SumOf(picture.samples));
        EXPECT_EQ(test::PictureSums(path), sums) << name;
    }
}

// Headers that make the count of type 1 leap as far as it can, again and again.
TEST(H264LongRun, WildCountsDoNotUseUpTheOutputKeys) {
    H264DecSPS sps = {};
    sps.u8Log2MaxFrameNum = 16;
    sps.u8PicOrderCntType = 1;
    sps.u8NumRefFramesInPicOrderCntCycle = 1;
    sps.al32OffsetForRefFrame[0] = std::numeric_limits<s32>::max();
    H264DecSliceState slice = {};
    slice.u8NalRefIdc = 1;
    slice.l32PicStructure = kFrame;
    H264DecPocState state = {};
    state.s64PrevFrameNumOffset = s64{1} << 40;
    for (s32 i = 0; i < 100; ++i) {
        slice.l32FrameNum = i % 2;
        EXPECT_LT(std::abs(H264DecDecodePOC(sps, slice, false, state).s64OutputKey), s64{1} << 32);
    }
}

}  // namespace
}  // namespace orv::h264dec
