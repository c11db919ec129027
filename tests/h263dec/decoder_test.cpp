// What the sample streams do not show: refusals, what a failure leaves behind, and changes of size.
#include "support/bit_text.h"

namespace orv::test {
namespace {

// The width travels as a quarter less one and the height as a plain quarter, with a 1 bit between:
// Size(32, 32) gives 7 and 8. Hence height 0 can be written, which one of the refusals needs,
// while the smallest width is 4. Both must be multiples of 4.
std::string Size(s32 width, s32 height) {
    return Bits(width / 4 - 1, 9) + "1" + Bits(height / 4, 9);
}

// Builds a picture header from named fields in stream order, of which a test replaces some by
// name. Without changes it describes an intra picture of 32x32 samples with quantiser 4. A field
// changed to "" takes no bits at all.
std::string Header(const Fields& changes = {}) {
    const Fields fields = {{"start", "|" + Bits(1, 17) + "00000" + Bits(0, 8)},
                           {"ptype", "10 000 111"},
                           {"ufep", "001"},
                           {"format", "110"},
                           {"modes", "0000000000 0"},
                           {"opptype end", "1000"},
                           {"type", "000"},
                           {"resampling", "00"},
                           {"mpptype end", "0 001"},
                           {"cpm", "0"},
                           {"aspect", "0001"},
                           {"size", Size(32, 32)},
                           {"quant", Bits(4, 5)},
                           {"pei", "0"}};
    return Text(fields, changes);
}

const std::string kPHeader = Header({{"type", "001"}});
// With ufep 000 the fields from format to size are absent, so the decoder has to use those of an
// earlier header.
const std::string kHeaderWithoutOptions =
    Header({{"ufep", "000"}, {"format", ""}, {"modes", ""}, {"opptype end", ""}, {"aspect", ""}, {"size", ""}});
// In a P picture this single bit stands for a whole macroblock, which is then copied from the
// reference.
const std::string kNotCoded = "1";

// Intra macroblocks without coefficients: 1 is the type, 0011 says that no luma block has any, and
// six DC values of 8 bits follow. A DC value counts in steps of 8 and the transform divides by 8,
// so that value 50 gives samples of 50.
std::string Flat(s32 value, s32 macroblocks) {
    return Repeat("1 0011" + Repeat(Bits(value, 8), 6), macroblocks);
}

TEST(H263Decoder, RefusesHeadersByName) {
    const std::pair<Fields, const char*> cases[] = {{{{"start", Repeat("1", 501) + Bits(1, 17)}}, "START_CODE_UNFOUND"},
                                                    {{{"start", Bits(1, 17) + "00001"}}, "START_CODE"},
                                                    {{{"ptype", "00"}}, "START_CODE_EMULATION"},
                                                    {{{"ptype", "11"}}, "DISTINCTION_H261"},
                                                    {{{"ptype", "101"}}, "UNSUPPORT_SPLIT_SCREEN"},
                                                    {{{"ptype", "1001"}}, "UNSUPPORT_DOCUMENT_CAMERA"},
                                                    {{{"ptype", "10 000 110"}}, "UNSUPPORT_SOURCE_FORMAT_RESERVED"},
                                                    {{{"ptype", "10 000 001 0 100"}}, "UNSUPPORT_UMV"},
                                                    {{{"ptype", "10 000 001 0 001"}}, "UNSUPPORT_AP"},
                                                    {{{"ptype", "10 000 001 0 000 1"}}, "UNSUPPORT_PB_FRAME"},
                                                    {{{"ufep", "010"}}, "UNSUPPORT_UFEP_TYPE"},
                                                    {{{"format", "111"}}, "UNSUPPORT_SOURCE_FORMAT_RESERVED"},
                                                    {{{"modes", "1000000000 0"}}, "UNSUPPORT_CUSTOM_PCF"},
                                                    {{{"modes", "0000011000 1"}}, "UNSUPPORT_DF"},
                                                    {{{"modes", "0000000001 0"}}, "UNSUPPORT_AIV"},
                                                    {{{"opptype end", "1001"}}, "OPPTYPE_LAST_4_BITS"},
                                                    {{{"type", "011"}}, "UNSUPPORT_B_FRAME"},
                                                    {{{"resampling", "01"}}, "UNSUPPORT_RRU"},
                                                    {{{"mpptype end", "0 011"}}, "MPPTYPE_LAST_3_BITS"},
                                                    {{{"cpm", "1"}}, "UNSUPPORT_CPM"},
                                                    {{{"aspect", "0000"}}, "PAR_000"},
                                                    {{{"size", Size(32, 0)}}, "UNSUPPORT_SOURCE_FORMAT_000"},
                                                    {{{"size", Size(2048, 32)}}, "OVER_MAXSUPPORT_SIZE"},
                                                    {{{"size", Size(32, 36)}}, "OVER_INIT_SIZE"},
                                                    {{{"pei", Repeat("1 01010101", 109) + "0"}}, "PEI_NUM"}};
    // All cases share this decoder. Its size of 32x32 makes a height of 36 too large for it,
    // whereas a width of 2048 must be refused by the general limit, which therefore has to be
    // tested first.
    TextDecoder decoder(H263_DEC, 32, 32);
    // Four good macroblocks follow each header, enough for 32x32, so that the changed field is
    // what causes the error.
    for (const auto& [changes, error] : cases)
        EXPECT_EQ(std::string("PIC_HEADER_") + error, decoder.Decode(Header(changes) + Flat(50, 4)));
    EXPECT_EQ("UNSUPPORT_FRAME_TYPE", decoder.Decode(Header({{"type", "110"}})));
    // 108 extra bytes still pass and 109 do not. This also shows that the refusals above leave the
    // decoder able to decode.
    EXPECT_EQ("", decoder.Decode(Header({{"pei", Repeat("1 01010101", 108) + "0"}}) + Flat(50, 4)));
}

TEST(H263Decoder, RefusedOptionsHoldUntilNewOnesCome) {
    TextDecoder decoder(H263_DEC, 32, 32);
    const std::string next = kHeaderWithoutOptions + Flat(50, 4);
    // No header has brought a size yet, so the stored one is zero.
    EXPECT_EQ("PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_000", decoder.Decode(next));
    EXPECT_EQ("PIC_HEADER_UNSUPPORT_AIC", decoder.Decode(Header({{"modes", "0000100000 0"}})));
    // This picture has no modes of its own; it fails because the refused ones were stored before
    // they were checked.
    EXPECT_EQ("PIC_HEADER_UNSUPPORT_AIC", decoder.Decode(next));
    // The modes of this header replace the refused ones, but parsing stops at the aspect field,
    // ahead of the size. The next picture therefore gets past the modes and fails for want of a
    // size.
    EXPECT_EQ("PIC_HEADER_PAR_000", decoder.Decode(Header({{"aspect", "0000"}})));
    EXPECT_EQ("PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_000", decoder.Decode(next));
    EXPECT_EQ("", decoder.Decode(Header() + Flat(50, 4)));
    EXPECT_EQ("", decoder.Decode(next));
}

TEST(H263Decoder, FailedPicturesLeaveTheReferenceAsItWas) {
    // The first macroblock of this P picture is intra with value 9, so by the time the error
    // comes, samples other than 50 have been written. The 40 ones keep the reader from running out
    // of data before it meets the damage.
    const std::string changed = kPHeader + "0 00011 0011" + Repeat(Bits(9, 8), 6), more = Repeat("1", 40);
    // The second macroblock is inter with a zero vector and coefficients in its first luma block
    // only; what a case appends is read as those coefficients.
    const std::string oneBlock = changed + "0 1 1011 1 1";
    // The motion cases concern the top right macroblock: one sample to the right leaves the
    // picture, and so does half a sample up. Group number 3 is too high for two rows of
    // macroblocks. In the last case the DC value takes index 0, so a run of 63 leads to index 64,
    // one past the end.
    const std::pair<std::string, const char*> cases[] = {
        {changed, "BITSTREAM"},
        {Header({{"size", Size(16, 32)}}) + Flat(9, 1), "BITSTREAM"},
        {changed + kPHeader + more, "GOB_HEADER_GOB_NUM_OUT_RANGE"},
        {changed + Bits(1, 17) + Bits(3, 5) + more, "GOB_HEADER_GOB_NUM_OUT_RANGE"},
        {Header() + "000000" + more, "MB_HEADER_MCBPC_INTRA_CODE"},
        {changed + "0 010" + more, "MB_HEADER_UNSUPPORT_INTER4V"},
        {changed + "0 1 00000" + more, "MB_HEADER_CBPY_CODE"},
        {changed + "0 1 11 000000000010 0" + more, "MB_HEADER_MVD_CODE"},
        {changed + "0 1 11 0010 1" + more, "MB_HEADER_MVX_OUT_RANGE"},
        {changed + "0 1 11 1 011" + more, "MB_HEADER_MVY_OUT_RANGE"},
        {oneBlock + "000000000" + more, "INTER_BLOCK_INVALID_VLC_CODE"},
        {oneBlock + "0000011 1 000000 10000000" + more, "INTER_BLOCK_COEFF_MODIFIED_QUANT"},
        {Header() + "1 00010 00000001 0000011 1 111111 00000001" + more, "INTRA_BLOCK_COEFF_INDEX_OUT_RANGE"}};
    TextDecoder decoder(H263_DEC, 32, 32);
    ASSERT_EQ("", decoder.Decode(Header() + Flat(50, 4)));
    for (const auto& [stream, error] : cases) {
        EXPECT_EQ(error, decoder.Decode(stream));
        // Twice, so that both frames are seen.
        for (s32 i = 0; i < 2; ++i) {
            // Nothing is coded here, so the output is the reference itself: 50 everywhere, with no
            // trace of the 9s or of the smaller size that failed.
            ASSERT_EQ("", decoder.Decode(kPHeader + Repeat(kNotCoded, 4)));
            EXPECT_TRUE(decoder.IsFlat(50)) << error;
        }
    }
}

TEST(H263Decoder, TellsWhereThePictureEndedAlsoOneMacroblockEarly) {
    TextDecoder decoder(H263_DEC, 32, 32);
    // Three pictures in one buffer: a full one, one whose fourth macroblock is missing, and one
    // that copies its reference.
    std::vector<u8> stream = BytesOf(Header() + Flat(50, 4) + Header() + Flat(70, 3) + kPHeader + Repeat(kNotCoded, 4));
    // The second picture counts as decoded, although a start code comes in place of its last
    // macroblock. That corner keeps the 50 of the picture before, and the third picture inherits
    // both values.
    for (const s32 first : {50, 70, 70}) {
        ASSERT_EQ("", decoder.Decode(stream));
        EXPECT_EQ(first, decoder.Luma(0, 0));
        EXPECT_EQ(50, decoder.Luma(31, 31));
        // After a call l32Length holds the bytes used, so the next picture begins right there.
        stream.erase(stream.begin(), stream.begin() + decoder.input.l32Length);
    }
    EXPECT_LE(stream.size(), 1u);
}

TEST(H263Decoder, PredictsFromZerosAfterAChangeOfSize) {
    TextDecoder decoder(H263_DEC, 32, 32);
    ASSERT_EQ("", decoder.Decode(Header() + Flat(50, 4)));
    // A P picture of a new size has no reference that fits. Its 20x12 samples take two
    // macroblocks, both not coded, and must show zeros, not the 50 of the old picture.
    ASSERT_EQ("", decoder.Decode(Header({{"type", "001"}, {"size", Size(20, 12)}}) + Repeat(kNotCoded, 2)));
    EXPECT_EQ(20u * 12 * 3 / 2, decoder.picture.size());
    EXPECT_TRUE(decoder.IsFlat(0));
}

TEST(H263Decoder, Delivers608LinesAs600OnlyAtWidth800) {
    TextDecoder decoder(H263_DEC, 800, 600);
    // Both headers say 608 lines, which is 38 rows of macroblocks, though the decoder was opened
    // for 600. At width 800 the last 8 lines are left out of the output; at width 16 all are
    // delivered.
    for (const auto& [width, lines] : {std::pair{800, 600}, {16, 608}}) {
        ASSERT_EQ("", decoder.Decode(Header({{"size", Size(width, 608)}}) + Flat(50, width / 16 * 38)));
        EXPECT_EQ(lines, decoder.output.l32Height);
        EXPECT_TRUE(decoder.IsFlat(50));
    }
}

TEST(H263Decoder, CountsMemoryAndChecksItsParameters) {
    EXPECT_EQ(155120, MemSize(H263_DEC, 176, 144));
    // A width of zero yields -1 in place of a size.
    EXPECT_EQ(-1, MemSize(H263_DEC, 0, 144));
    const TextDecoder decoder(H263_DEC, 720, 580);
    EXPECT_EQ("OPEN_INPUT_WIDTH_HEIGHT", decoder.NameOf(decoder.opened));
}

}  // namespace
}  // namespace orv::test
