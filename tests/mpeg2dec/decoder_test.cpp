// What the sample streams do not show: refusals, lost fields, damaged slices and rare headers.
#include "mpeg2dec/include/decoder.h"

#include "support/bit_text.h"

namespace orv::test {
namespace {

using namespace mpeg2dec;

std::string Extension(s32 id) {
    return StartCode(0xB5) + Bits(id, 4);
}

std::string Size(s32 width, s32 height) {
    return Bits(width, 12) + Bits(height, 12);
}

std::string Sequence(const Fields& changes = {}) {
    // The parts are named so that a test can replace one, such as the size, and keep the rest.
    // They stand in the order of the bitstream: the sequence header first, then the extension that
    // tells MPEG-2 from MPEG-1.
    const Fields fields = {{"start", StartCode(0xB3)},
                           {"size", Size(32, 32)},
                           {"rates and matrices", "0001 0011" + Bits(5000, 18) + "1" + Bits(100, 10) + "0 0 0"},
                           {"extension", Extension(1) + Bits(0x48, 8) + "0"},
                           {"chroma", "01"},
                           {"rest", Bits(0, 16) + "1" + Bits(0, 16)}};
    return Text(fields, changes);
}

std::string PictureHeaderAlone(s32 type, s32 time = 0) {
    // Each kind of prediction adds four bits of old-style vector range: none for I, one group for
    // P, two for B. They are fixed at 0111, since MPEG-2 takes its ranges from the f_codes in the
    // picture coding extension.
    return StartCode(0) + Bits(time, 10) + Bits(type, 3) + Bits(0xFFFF, 16) + Repeat("0111", type - 1) + "0";
}

std::string Picture(s32 type, s32 structure = FRAME_PICTURE, s32 time = 0, s32 fCode = 1) {
    // The bit behind the structure is 1 for frame pictures, whose macroblocks then carry no motion
    // type. Field pictures need 0, so their macroblocks must name one, which is why
    // kUnmovedFromTop has two bits more for it.
    return PictureHeaderAlone(type, time) + Extension(8) + Repeat(Bits(fCode, 4), 4) + "00" + Bits(structure, 2) + "0" +
           Bits(structure == FRAME_PICTURE, 1) + Bits(0, 8);
}

std::string Slice(s32 row) {
    // Start codes count rows from 1. Quantiser code 4 stands for a scale of 8 here, which the
    // expected sample values further down depend on.
    return StartCode(row + 1) + Bits(4, 5) + "0";
}

// An intra macroblock whose luma is 4 to 7 above that before it, and a row of two that ends up 8 to 14 above grey.
std::string Brighter(s32 step, const std::string& type = "1") {
    // The code 101 announces a DC difference of three bits. Its top bit must be set for a positive
    // one, so step has to be 4 to 7; 0 to 3 would mean -7 to -4. The other five blocks repeat
    // their predicted DC.
    return "1" + type + "101" + Bits(step, 3) + "10" + Repeat("100 10", 3) + Repeat("00 10", 2);
}
std::string IntraRow(s32 row, s32 step) {
    // DC prediction starts at grey in each slice and runs on through it, so the steps add up: with
    // step 4 the two macroblocks are 132 and 136, with step 5 they are 133 and 138.
    return Slice(row) + Repeat(Brighter(step), 2);
}
const std::string kIntraFrame = Picture(PICTURE_I) + IntraRow(0, 4) + IntraRow(1, 5);
const std::string kUnmoved = "1 001 1 1", kUnmovedRow = Slice(1) + Repeat(kUnmoved, 2);
const std::string kUnmovedFromTop = "1 001 01 0 1 1";  // in a field
// Damage is answered with this one name, whichever code was the bad one: a type, a vector, a
// coefficient or a lost field.
const std::string kDamaged = "INVALID_MACADDRESS_INCREMENT";

// Every macroblock is predicted from the I or P picture that was sent last.
const std::string kBFrame = Picture(PICTURE_B) + Slice(0) + Repeat("1 010 1 1", 2) + Slice(1) + Repeat("1 010 1 1", 2);
const std::string kPFrame = Picture(PICTURE_P) + Slice(0) + Repeat(kUnmoved, 2) + kUnmovedRow;
std::string Group(bool closed) {
    return StartCode(0xB8) + Bits(0, 25) + (closed ? "10" : "00");
}

void Flush(TextDecoder& decoder) {
    // The flag goes in together with whatever the input held before. A flush gives no picture,
    // even if a field is still waiting for its partner.
    decoder.input.u8Flush = 1;
    EXPECT_EQ(VID_NO_PICTURE, decoder.Process(decoder.input, decoder.output));
}

TEST(Mpeg2Decoder, RefusesByNameAndGoesOn) {
    const std::pair<std::string, const char*> cases[] = {
        {Sequence(), "NO_PICTURE"},
        {Sequence() + PictureHeaderAlone(PICTURE_I) + IntraRow(0, 4), "UNSUPPORT_VOTYPEID"},  // MPEG-1
        {Sequence() + Picture(4) + IntraRow(0, 4), "UNSUPPORT_VOTYPEID"},
        {Sequence({{"chroma", "00"}}) + kIntraFrame, "UNSUPPORT_VOTYPEID"},
        {Sequence({{"size", Size(32, 24)}}) + kIntraFrame, "INI_WIDTH_HEIGHT"},
        {Sequence({{"size", Size(48, 16)}}) + kIntraFrame, "INI_WIDTH_HEIGHT"},
        {Sequence({{"chroma", "10"}}) + kIntraFrame, "INI_WIDTH_HEIGHT"},  // 4:2:2 at the largest size
        {Sequence() + Extension(5) + "10 0001" + kIntraFrame, "UNSUPPORT_SCALABLE"},
        {Picture(PICTURE_I) + Extension(9) + IntraRow(0, 4), "UNSUPPORT_SCALABLE"},
        {Repeat(Brighter(4), 2), "UNEXPECTED_NEXT_START_CODE"},
        {IntraRow(1, 4) + kIntraFrame, "UNEXPECTED_NEXT_START_CODE"},
        {StartCode(0xB3) + Size(16, 16) + kIntraFrame, "UNEXPECTED_NEXT_START_CODE"}};
    TextDecoder decoder(MPEG2_DEC, 32, 32);
    EXPECT_EQ("INI_WIDTH_HEIGHT", decoder.Decode(kIntraFrame));
    // The decoder is shared, so the cases without a sequence header use the one that the round
    // before has left. Each round checks that a refusal writes no samples and that a new sequence
    // then decodes: 128 + 5 + 5 = 138 in the last corner.
    for (const auto& [stream, answer] : cases) {
        EXPECT_EQ(answer, decoder.Decode(stream));
        EXPECT_TRUE(decoder.IsFlat(TextDecoder::kUntouched));
        ASSERT_EQ("", decoder.Decode(StartCode(0xB7) + Sequence() + kIntraFrame));
        EXPECT_EQ(138, decoder.Luma(31, 31));
    }
}

TEST(Mpeg2Decoder, AFieldWithoutItsPartnerFillsTheFrameAlone) {
    const auto field = [](s32 structure, s32 time) {
        // The time also sets the brightness, 132 + time in the left macroblock, so a sample tells
        // which field it came from. Times above 3 would not fit the three bits of the step.
        return Picture(PICTURE_I, structure, time) + IntraRow(0, 4 + time);
    };
    for (const s32 survivor : {TOP_FIELD, BOTTOM_FIELD}) {
        TextDecoder decoder(MPEG2_DEC, 32, 32);
        EXPECT_EQ("NO_PICTURE", decoder.Decode(Sequence() + field(survivor, 0)));
        // The new time shows that the partner of the first field is lost. That first field now
        // comes out on the lines of both parities, reported as damaged, while the new field waits
        // for its own partner.
        EXPECT_EQ(kDamaged, decoder.Decode(field(TOP_FIELD, 1)));
        EXPECT_EQ(132, decoder.Luma(0, 0));
        EXPECT_EQ(132, decoder.Luma(0, 31));
        ASSERT_EQ("", decoder.Decode(field(BOTTOM_FIELD, 1)));
        EXPECT_EQ(133, decoder.Luma(0, 0));
        EXPECT_EQ(133, decoder.Luma(0, 31));

        EXPECT_EQ("NO_PICTURE", decoder.Decode(field(survivor, 2)));
        EXPECT_EQ("", decoder.Decode(kIntraFrame)) << "a sound picture comes out as one";

        EXPECT_EQ("NO_PICTURE", decoder.Decode(field(TOP_FIELD, 3)));
        const std::string unmovedField = Slice(0) + Repeat(kUnmovedFromTop, 2);
        EXPECT_EQ("", decoder.Decode(Picture(PICTURE_P, BOTTOM_FIELD, 3) + unmovedField));
        EXPECT_EQ(VID_PICTURE_I, decoder.output.l32PictureType);
        EXPECT_EQ(135, decoder.Luma(0, 31));

        const std::string bField = Picture(PICTURE_B, survivor, 4) + Slice(0) + Repeat("1 010 01 0 1 1", 2);
        EXPECT_EQ("NO_PICTURE", decoder.Decode(bField));
        EXPECT_EQ("", decoder.Decode(kPFrame)) << "nothing is predicted from a B frame";

        // Where a group has but one frame, the fields of all have the same time.
        const s32 other = TOP_FIELD + BOTTOM_FIELD - survivor;
        EXPECT_EQ("NO_PICTURE", decoder.Decode(Group(true) + field(survivor, 0)));
        // Time and parity would fit the waiting field, but the group header in between parts them.
        // The waiting one comes out alone, and the field sent here is completed by the next call.
        EXPECT_EQ(kDamaged, decoder.Decode(Group(true) + field(other, 0)));
        EXPECT_EQ("", decoder.Decode(field(survivor, 0)));

        EXPECT_EQ("NO_PICTURE", decoder.Decode(field(survivor, 0)));
        Flush(decoder);
        // The same holds after a flush: two fields of opposite parity and equal time are not
        // joined across it.
        EXPECT_EQ(kDamaged, decoder.Decode(field(other, 0))) << "a key frame from elsewhere";
        EXPECT_EQ("", decoder.Decode(field(survivor, 0)));
    }
}

TEST(Mpeg2Decoder, WaitsForThePicturesThatOthersArePredictedFrom) {
    TextDecoder decoder(MPEG2_DEC, 32, 32);
    EXPECT_EQ("NO_PICTURE", decoder.Decode(Sequence() + kPFrame));
    for (const std::string& openGroup : {Group(false), std::string()}) {
        ASSERT_EQ("", decoder.Decode(openGroup + kIntraFrame));
        EXPECT_EQ("NO_PICTURE", decoder.Decode(kBFrame));
        ASSERT_EQ("", decoder.Decode(Group(true) + kIntraFrame));
        EXPECT_EQ("", decoder.Decode(kBFrame + StartCode(0xB7)));  // ends the sequence
        ASSERT_EQ("", decoder.Decode(Group(true) + kIntraFrame));
        EXPECT_EQ("", decoder.Decode(kBFrame)) << "in a closed group";
        // Behind a flush a host may go on, or begin elsewhere.
        for (s32 flushes = 0; flushes < 2; ++flushes) {
            ASSERT_EQ("", decoder.Decode(kPFrame));
            Flush(decoder);
        }
    }
}

TEST(Mpeg2Decoder, ShowsAStreamWithoutIPicturesOnceItIsRefreshed) {
    const std::string renewed = Repeat(Brighter(4, "00011"), 2), kept = Repeat(kUnmoved, 2);
    // The second macroblock is moved too: vectors are coded as differences from the one before, so
    // the zeros in kUnmoved keep the half line upwards.
    const std::string raised = "1 001 1 011" + kUnmoved;  // by half a line, out of the row above
    const auto frame = [](const std::string& top, const std::string& middle, const std::string& bottom) {
        return Picture(PICTURE_P) + Slice(0) + top + Slice(1) + middle + Slice(2) + bottom;
    };
    const std::string first = frame(renewed, kept, kept), second = frame(kept, renewed, kept);
    const std::string third = frame(kept, raised, renewed), all = frame(renewed, renewed, renewed);
    const std::string bFrame = kBFrame + Slice(2) + Repeat("1 010 1 1", 2);
    // A field of a 48-line frame has 24 lines and so needs two rows of macroblocks, the second of
    // them partly below the picture.
    const auto field = [&](s32 structure) {
        return Picture(PICTURE_P, structure) + Slice(0) + renewed + Slice(1) + renewed;
    };
    // Entry i is followed by ends[i], which must bring the first visible picture. The answers ask
    // for two full rounds of renewed rows, because in the first a row may still be copied from a
    // stale one, as third does with the middle. In the first list, second, third and first make
    // one round, and the same three make the next. Damage or a lost field starts the count again.
    const std::vector<std::string> silentStarts[] = {
        {second, third, first, second, bFrame, third},
        {all, frame(renewed, renewed, renewed + "00000000 1"), all},  // damage
        {all, field(TOP_FIELD), all},                                 // a lost field
        {field(TOP_FIELD), field(BOTTOM_FIELD), field(TOP_FIELD)},
        std::vector(300, second + third)};  // the top row never comes
    const std::string ends[] = {first, all, all, field(BOTTOM_FIELD),
                                Picture(PICTURE_I) + IntraRow(0, 4) + IntraRow(1, 4) + IntraRow(2, 4)};
    TextDecoder decoder(MPEG2_DEC, 32, 48);
    EXPECT_EQ("NO_PICTURE", decoder.Decode(Sequence({{"size", Size(32, 48)}})));
    for (size_t i = 0; i < std::size(ends); ++i) {
        SCOPED_TRACE(i);
        for (const std::string& picture : silentStarts[i]) {
            EXPECT_EQ("NO_PICTURE", decoder.Decode(picture));
            EXPECT_TRUE(decoder.IsFlat(TextDecoder::kUntouched));
        }
        ASSERT_EQ("", decoder.Decode(ends[i]));
        // The left macroblock of the middle row is 128 + 4 = 132 in all five cases. In the first
        // it was copied from half a line higher, which gives the same value only if the top row
        // was renewed before.
        EXPECT_EQ(132, decoder.Luma(0, 16));
        // Even now a B frame has to wait for one more reference picture, since it lies between
        // two.
        EXPECT_EQ("NO_PICTURE", decoder.Decode(bFrame));
        EXPECT_EQ("", decoder.Decode(first));
        EXPECT_EQ("", decoder.Decode(bFrame));
        // The next list expects silence again, so a flush must also forget which rows were
        // renewed.
        Flush(decoder);  // the host seeks
    }
}

TEST(Mpeg2Decoder, LostMacroblocksShowTheLastPicture) {
    const std::string damagedRows[] = {"",                                     // a picture without its first row
                                       Slice(0) + "00000000 111",              // address
                                       Slice(0) + "1 000000 111",              // type
                                       Slice(0) + "1 001 00000010 111",        // vector
                                       Slice(0) + "1 01 000000000 111",        // pattern
                                       Slice(0) + "1 01 1010 000000000000 1",  // coefficient
                                       Slice(0) + Repeat("00000001000", 3) + kUnmoved};  // beyond the picture
    for (const std::string& damaged : damagedRows) {
        SCOPED_TRACE(damaged);
        TextDecoder decoder(MPEG2_DEC, 32, 32);
        ASSERT_EQ("", decoder.Decode(Sequence() + kIntraFrame));
        // A copy is needed because the next call writes into decoder.picture. Its macroblocks
        // differ in brightness, so one taken from the wrong place would show.
        const std::vector<u8> last = decoder.picture;
        EXPECT_EQ(kDamaged, decoder.Decode(Picture(PICTURE_P) + damaged + kUnmovedRow));
        EXPECT_EQ(PICTURE_P, static_cast<u32>(decoder.output.l32PictureType));
        EXPECT_EQ(last, decoder.picture);
        ASSERT_EQ("", decoder.Decode(kBFrame)) << "it is predicted from";
        EXPECT_EQ(last, decoder.picture);
    }
}

TEST(Mpeg2Decoder, ABadLevelOrRunEndsOnlyItsBlock) {
    // With scale 8 and weight 16, level 20 gives (2 * 20 + 1) * 16 * 8 / 32 = 164, and an eighth
    // of that is 20.5 per sample. The bad codes behind it are the two forbidden levels, -2048 and
    // 0, and a run that leads past position 63.
    const std::string escape = "000001", dcOfTwenty = escape + Bits(0, 6) + Bits(20, 12);  // adds 20.5 to the block
    for (const std::string& bad : {Bits(0, 6) + Bits(0x800, 12), Bits(0, 6) + Bits(0, 12), Bits(63, 6) + Bits(9, 12)}) {
        TextDecoder decoder(MPEG2_DEC, 32, 32);
        ASSERT_EQ("", decoder.Decode(Sequence() + kIntraFrame));
        EXPECT_EQ(kDamaged, decoder.Decode(Picture(PICTURE_P) + Slice(0) + "1 01 1010" + dcOfTwenty + escape + bad +
                                           kUnmoved + kUnmovedRow));
        // The coefficient read before the bad code still counts: 132 + 20.5. Either rounding will
        // do. The macroblock behind it is read as usual and keeps its 136.
        EXPECT_NEAR(152.5, decoder.Luma(0, 0), 0.5) << bad;
        EXPECT_EQ(136, decoder.Luma(16, 0)) << bad;
    }
}

TEST(Mpeg2Decoder, ClampsVectorsAndTakesSlicesInAnyOrder) {
    TextDecoder decoder(MPEG2_DEC, 32, 32);
    ASSERT_EQ("", decoder.Decode(Sequence() + kIntraFrame));
    // The first slice stops after one of its two macroblocks, which counts as damage although the
    // row is sent again later. Row 0 comes second and must still land at the top.
    EXPECT_EQ(kDamaged, decoder.Decode(Picture(PICTURE_I) + Slice(1) + Brighter(5) + IntraRow(0, 4) + IntraRow(1, 5)));
    EXPECT_EQ(132, decoder.Luma(0, 0));
    // Motion code 16 with f_code 9 and a remainder of 0 means 15 * 256 + 1 = 3841 half samples,
    // far to the right and below. Clamped, each macroblock reads the bottom right corner of the
    // reference, where the samples are 138.
    const std::string farAhead = "0000001100 0 00000000", row = "1 010" + farAhead + farAhead + "1 010 1 1";
    ASSERT_EQ("", decoder.Decode(Picture(PICTURE_B, FRAME_PICTURE, 0, 9) + Slice(0) + row + Slice(1) + row));
    EXPECT_EQ(3, decoder.output.l32PictureType);
    EXPECT_TRUE(std::count(decoder.picture.begin(), decoder.picture.begin() + 32 * 32, 138) == 32 * 32);

    EXPECT_EQ(kDamaged, decoder.Decode(Picture(PICTURE_P, FRAME_PICTURE, 0, 0) + Slice(0) + kUnmoved + kUnmovedRow))
        << "an f_code of 0 ends the slice";
}

TEST(Mpeg2Decoder, TakesMatricesFromTheirExtensionUntilTheNextSequenceHeader) {
    // Row 0 of the first block is a cosine whose height the second weight decides.
    const std::string row = Slice(0) + "1 1  100 0100 0 10" + Repeat("100 10", 3) + Repeat("00 10", 2);
    const std::string sequence = Sequence({{"size", Size(16, 16)}});
    TextDecoder decoder(MPEG2_DEC, 16, 16);
    const auto firstSample = [&](const std::string& headers) {
        EXPECT_EQ("", decoder.Decode(headers + row));
        return decoder.Luma(0, 0) - 128;
    };
    // Level 2 at scale 8 gives 2 * 2 * weight * 8 / 32, which equals the weight. A coefficient of
    // 200 raises the first sample by 34.7, so 35; the default weight of 16 raises it by 2.8, so 3.
    EXPECT_EQ(35, firstSample(sequence + Picture(PICTURE_I) + Extension(3) + "1" + Repeat(Bits(200, 8), 64) + "000"));
    EXPECT_EQ(35, firstSample(Picture(PICTURE_I)));
    EXPECT_EQ(3, firstSample(sequence + Picture(PICTURE_I)));
}

TEST(Mpeg2Decoder, ReadsWhatAStreamSaysAboutItself) {
    const std::vector<u8> bytes = BytesOf(
        Sequence() + Extension(2) + "001 0" + Bits(704, 14) + "1" + Bits(576, 14) + StartCode(0xB2) + "01000001" +
        StartCode(0xB8) + Bits(0x1001, 25) + "1 0" + Picture(PICTURE_I) + Extension(7) + Repeat(Bits(-5, 16) + "1", 4) +
        Extension(4) + "1 00000011 1 0000000 1" + Bits(1, 20) + "1" + Bits(2, 22) + "1" + Bits(3, 22));
    Units units(bytes.data(), bytes.data() + bytes.size());
    Headers headers = {};
    ASSERT_EQ(0u, Mpeg2DecGetHeaders(headers, units));
    EXPECT_EQ(576u, headers.notes.display_vertical_size);
    EXPECT_TRUE(headers.notes.closed_gop);
    EXPECT_EQ(-5, headers.notes.frame_centre_vertical_offset[1]);
    // The number comes in three parts of 20, 22 and 22 bits with a marker between them, so the
    // first part, 1, is shifted by 44 and the second, 2, by 22.
    EXPECT_EQ((u64{1} << 44) + (2 << 22) + 3, headers.notes.copyright_number);
}

TEST(Mpeg2Decoder, HasRoomForWholeMacroblocksInBothFields) {
    EXPECT_EQ(1873344, MemSize(MPEG2_DEC, 720, 576));
    EXPECT_EQ(-1, MemSize(MPEG2_DEC, 16, -8));
    TextDecoder decoder(MPEG2_DEC, 32, 16);
    // An interlaced sequence is coded in whole macroblocks per field, so 16 lines are sent as 32.
    // The second slice row lies below the visible picture, but memory has to hold it.
    ASSERT_EQ("", decoder.Decode(Sequence({{"size", Size(32, 16)}}) + kIntraFrame));
    EXPECT_EQ(16, decoder.output.l32Height);
    EXPECT_EQ(136, decoder.Luma(31, 15));
    EXPECT_EQ("", TextDecoder(MPEG2_DEC, 32, 24).Decode(Sequence() + kIntraFrame)) << "as 1080 for 1088 lines";
}

}  // namespace
}  // namespace orv::test
