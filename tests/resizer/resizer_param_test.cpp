// What the resizer refuses, and that a refusal changes nothing.
#include <climits>

#include "resizer_fixture.h"

namespace orv::test {
namespace {

constexpr s32 F = VID_IMAGE_FRAME, D = VID_IMAGE_FIELD, I = VID_IMAGE_FRM_I;
constexpr s32 I420 = VID_YUV_420;

// The instance is temporary and is closed at the end of the statement, after its status has been
// turned into a name.
std::string OpenError(const ImgResizerParam& param) {
    return ErrorName(TestResizer(param).status);
}

TEST(ResizerParam, RefusesBadRecordsWithTheirOwnErrors) {
    struct Case {
        // A pointer to the member lets one loop spoil any field of the record.
        s32 ImgResizerParam::*field;
        s32 value;
        const char* error;
    };
    using P = ImgResizerParam;
    // Values lie next to a limit where there is one: 721 is odd, 0x3002 is the first even width
    // above 0x3000, a cut of 576 leaves no row of the source, and 256 is one more than a byte
    // holds. INT_MIN and INT_MAX - 1 are even, so they cannot be refused for being odd.
    for (const Case& c :
         {Case{&P::l32SrcWidth, 721, "SELF_SRCWIDTH_ILLEGAL"}, Case{&P::l32SrcWidth, 0x3002, "SELF_SRCWIDTH_ILLEGAL"},
          Case{&P::l32SrcWidth, -2, "SELF_SRCWIDTH_ILLEGAL"}, Case{&P::l32DstWidth, 0x3002, "SELF_DSTWIDTH_ILLEGAL"},
          Case{&P::l32SrcHeight, 0x8000, "SELF_SRCHEIGHT_ILLEGAL"}, Case{&P::l32DstHeight, 0, "SELF_DSTHEIGHT_ILLEGAL"},
          Case{&P::l32SrcYuvType, 421, "SELF_SRCYUVTYPE_ILLEGAL"},
          Case{&P::l32DstYuvType, 0, "SELF_DSTYUVTYPE_ILLEGAL"},
          Case{&P::l32SrcImageType, 4, "SELF_SRCIMAGETYPE_ILLEGAL"},
          Case{&P::l32DstImageType, 0, "SELF_DSTIMAGETYPE_ILLEGAL"}, Case{&P::l32CutLineTop, 576, "CUTLINE_ILLEGAL"},
          Case{&P::l32CutLineBottom, INT_MIN, "CUTLINE_ILLEGAL"}, Case{&P::l32CutPointLeft, 1, "CUTPOINT_ILLEGAL"},
          Case{&P::l32FillLineTop, INT_MAX - 1, "FILLLINE_ILLEGAL"},
          Case{&P::l32OffsetPointLeft, 720, "FILLPOINT_ILLEGAL"}, Case{&P::l32FillY, 256, "YCOLOR_ILLEGAL"},
          Case{&P::l32FillU, -1, "UCOLOR_ILLEGAL"}, Case{&P::l32FillV, 256, "VCOLOR_ILLEGAL"}}) {
        // Starts from a good record each time, so the error belongs to the one changed field.
        ImgResizerParam param = ResizerParam(I420, 720, 576, I420, 720, 576);
        param.*c.field = c.value;
        EXPECT_EQ(c.error, OpenError(param)) << c.value;
    }
    // Sums that pass the end of 32 bits.
    ImgResizerParam param = ResizerParam(I420, 720, 576, I420, 720, 576);
    // Four times 1 << 30 is 1 << 32, which is 0 in 32 bits. A check that adds in s32 could take
    // these margins for none.
    param.l32FillLineTop = param.l32FillLineBottom = param.l32OffsetLineTop = param.l32OffsetLineBottom = 1 << 30;
    EXPECT_EQ("FILLLINE_ILLEGAL", OpenError(param));
}

TEST(ResizerParam, FieldsNeedWholeChromaRows) {
    // 574 rows make 287 chroma rows, which two fields cannot share equally. Separate fields are
    // refused by the height of their own side, interleaved ones by the fill lines, and frames are
    // accepted.
    EXPECT_EQ("SELF_SRCHEIGHT_ILLEGAL", OpenError(ResizerParam(I420, 720, 574, I420, 720, 574, D, F)));
    EXPECT_EQ("SELF_DSTHEIGHT_ILLEGAL", OpenError(ResizerParam(I420, 720, 574, I420, 720, 574, F, D)));
    EXPECT_EQ("FILLLINE_ILLEGAL", OpenError(ResizerParam(I420, 720, 574, I420, 720, 574, I, I)));
    EXPECT_EQ("", OpenError(ResizerParam(I420, 720, 574, I420, 720, 574, F, F)));
}

TEST(ResizerParam, WidthIsLimitedByTheLineBuffers) {
    // At equal size the full 0x3000 is allowed. Once the picture is scaled, 5964 is still accepted
    // and the next even width is not.
    EXPECT_EQ("", OpenError(ResizerParam(I420, 0x3000, 100, I420, 0x3000, 100)));
    EXPECT_EQ("", OpenError(ResizerParam(I420, 5964, 100, I420, 720, 50)));
    EXPECT_EQ("SELF_SRCWIDTH_ILLEGAL", OpenError(ResizerParam(I420, 5966, 100, I420, 720, 50)));
}

TEST(ResizerParam, ARefusedSetParamKeepsTheOldGeometry) {
    const ImgResizerParam good = ResizerParam(I420, 16, 16, I420, 8, 8);
    TestResizer resizer(good);
    // The record itself is valid, but YV12 to YV12 has no scaling kernel, so the refusal comes
    // late, after the checks of the fields.
    ImgResizerParam noKernel = ResizerParam(VID_YUV_YV12, 64, 64, VID_YUV_YV12, 32, 32);
    EXPECT_EQ("END", ErrorName(ImgResizerSetParam(resizer.handle, &noKernel)));
    ImgResizerParam status = {};
    EXPECT_EQ(0u, ImgResizerGetStatus(resizer.handle, &status));
    // Compares the whole record, so a single field taken over from the refused one is found.
    EXPECT_EQ(0, std::memcmp(&good, &status, sizeof(good)));

    TestPicture source(I420, 16, 16, 9), result(I420, 8, 8);
    EXPECT_EQ(0u, resizer.Process(source, result));
    // The last V sample is the last of the 96 bytes. It was 0 before, so the old 16x16 to 8x8
    // geometry was really run to its end.
    EXPECT_EQ(9, result.At(2, 3, 3));
}

TEST(ResizerParam, ProcessRefusesBadPictures) {
    TestResizer resizer(ResizerParam(I420, 16, 16, I420, 8, 8));
    // Both buffers have the size of the source, because some calls below pass a picture with the
    // source's stride as destination.
    u8 memory[2][16 * 16 * 3 / 2];
    const ImgPicture source = {memory[0], nullptr, nullptr, 16, 8, 0};
    ImgPicture destination = {memory[1], nullptr, nullptr, 8, 4, 0};
    // Pictures are passed by value, so what Process writes into the destination record does not
    // reach the next call.
    const auto error = [&](ImgPicture from, ImgPicture to) {
        return ErrorName(ImgResizerProcess(resizer.handle, &from, &to));
    };
    // The good pair must pass first; otherwise the errors below would prove nothing about the
    // changed member.
    EXPECT_EQ("", error(source, destination));
    ImgPicture bad = source;
    bad.l32YStride = 15;
    EXPECT_EQ("SELF_SRCSTRIDE_ILLEGAL", error(bad, destination));
    // This picture still points to the source's memory, so the call is wrong in two ways. The
    // expected name shows that strides are checked before equal pointers.
    bad.l32YStride = 7;
    EXPECT_EQ("SELF_DSTSTRIDE_ILLEGAL", error(source, bad));
    bad = source;
    bad.pu8Y = nullptr;
    EXPECT_EQ("SELF_INPUT_DATA_POINTER", error(bad, destination));
    EXPECT_EQ("SELF_OUTPUT_DATA_POINTER", error(source, bad));
    EXPECT_EQ("SELF_INPUT_OUTPUT_POINTER_SAME", error(source, source));
}

TEST(ResizerParam, NamesItsErrorsAndVersion) {
    EXPECT_EQ("SELF_INIT_POINTER", ErrorName(0xC6A00001));
    EXPECT_EQ("END", ErrorName(0xC6A00038));
    char text[100] = "";
    // One past the last code is unknown, and the text must stay as it was.
    EXPECT_EQ(VID_ERR_CODE_UNKNOWN, ImgResizerAnalyzeErrorCode(0xC6A00039, sizeof text, text));
    EXPECT_STREQ("", text);
    s32 length = 0;
    ASSERT_EQ(0u, ImgResizerGetVersion(text, sizeof(text), &length));
    // Only the beginning is compared, as the time that follows differs between builds. A buffer of
    // 100 bytes is enough, one of 99 is refused.
    EXPECT_EQ(0, std::string(text, static_cast<size_t>(length))
                     .find("ImageResizer Version: imagelib_v300.ImageResizer.034, Compile time: "));
    EXPECT_EQ("SELF_VERSION_BUFLEN_TOO_SHORT", ErrorName(ImgResizerGetVersion(text, 99, &length)));
}

}  // namespace
}  // namespace orv::test
