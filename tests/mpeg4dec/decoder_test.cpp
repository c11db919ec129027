// What the sample streams do not show: refusals, what a failure leaves behind, and the post-filter.
#include <cstdlib>

#include "support/bit_text.h"

namespace orv::test {
namespace {

std::string Size(s32 width, s32 height) {
    return "1" + Bits(width, 13) + "1" + Bits(height, 13) + "1";
}

std::string Vol(const Fields& changes = {}) {
    // Version 2 is what makes the newpred and reduced fields present and the sprite field two bits
    // wide. With a resolution of 25 the time increment takes five bits, which kTime relies on.
    const Fields fields = {{"start", StartCode(0x20) + "0"},
                           {"object type", Bits(1, 8)},
                           {"version 2 and aspect", "1 0010 001 0001 0"},
                           {"shape", "00"},
                           {"timing", "1" + Bits(25, 16) + "1 0"},
                           {"size", Size(48, 32)},
                           {"interlaced", "0"},
                           {"obmc_disable", "1"},
                           {"sprite", "00"},
                           {"quantisation", "0 0 0"},
                           {"complexity_disable", "1"},
                           {"resync_disable", "0"},
                           {"partitioned", "0"},
                           {"newpred", "0"},
                           {"reduced", "0"},
                           {"scalable", "0"},
                           {"stuffing", "01"}};
    return Text(fields, changes);
}

const std::string kTime = "0 1 00000 1";
const std::string kNotCodedVop = StartCode(0xB6) + "01" + kTime + "0";

std::string IVop(s32 quantiser = 4, s32 dcThreshold = 0) {
    return StartCode(0xB6) + "00" + kTime + "1" + Bits(dcThreshold, 3) + Bits(quantiser, 5);
}
std::string PVop(s32 fcode = 1) {
    return StartCode(0xB6) + "01" + kTime + "1 0 000" + Bits(4, 5) + Bits(fcode, 3);
}

// Intra macroblocks with DC values only: as predicted, and with steps of +1, -1 and +1 in the first luma blocks.
const std::string kFlat = "1 0 0011" + Repeat("011", 4) + Repeat("11", 2);
const std::string kSteps = "1 0 0011  111 110 111 011  101 100";
const std::string kNotCoded = "1", kInterStepsAsIntra = "0 00011" + kSteps.substr(1);

// Ends the byte that `before` has started.
std::string Packet(const std::string& before, s32 number) {
    const auto bits = std::count_if(before.begin(), before.end(), [](char c) { return c == '0' || c == '1'; });
    return before + "0" + Repeat("1", 7 - bits % 8) + Bits(1, 17) + Bits(number, 3) + Bits(4, 5) + "0";
}

TEST(Mpeg4Decoder, RefusesLayersByNameUntilAGoodOneComes) {
    const std::pair<Fields, const char*> cases[] = {
        {{{"object type", Bits(3, 8)}}, "UNSUPPORT_VOTYPEID"},
        {{{"shape", "01"}}, "UNSUPPORT_SHAPE"},
        {{{"size", Size(1936, 32)}}, "OVER_MAXSUPPORT_SIZE"},
        {{{"size", Size(48, 33)}}, "OVER_INIT_SIZE"},
        {{{"size", Size(0, 32)}}, "BITSTREAM"},
        {{{"obmc_disable", "0"}}, "UNSUPPORT_OBMC"},
        {{{"sprite", "10"}}, "UNSUPPORT_SPRITE"},
        {{{"complexity_disable", "0"}}, "UNSUPPORT_COMPLXES"},
        {{{"partitioned", "1"}}, "UNSUPPORT_DP"},
        {{{"reduced", "1"}}, "UNSUPPORT_RRVOP"},
        {{{"scalable", "1"}}, "UNSUPPORT_SCALABLE"},
        {{{"quantisation", "0 1 1" + Repeat(Bits(17, 8), 9)}}, "BITSTREAM"}};  // cut short in a matrix
    const std::string picture = IVop() + Repeat(kFlat, 6);
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    EXPECT_EQ("VOL_NOT_FOUND", decoder.Decode(picture));
    for (const auto& [changes, error] : cases) {
        SCOPED_TRACE(changes[0].first);
        EXPECT_EQ(error, decoder.Decode(Vol(changes) + picture));
        // The picture alone repeats the error, so a refused layer also ends the use of the good
        // one before it.
        EXPECT_EQ(error, decoder.Decode(picture));
        EXPECT_EQ("", decoder.Decode(Vol() + picture));
    }
}

TEST(Mpeg4Decoder, TakesHeadersThatComeAloneAndPassesOverUserData) {
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    const std::string userData = StartCode(0xB2) + Repeat("01000001", 5000);
    // The call fails for want of a picture, but the layer is kept: the next one decodes without
    // sending it again.
    EXPECT_EQ("BITSTREAM", decoder.Decode(Vol() + userData));
    EXPECT_EQ("", decoder.Decode(Repeat(userData, 2) + IVop() + Repeat(kFlat, 6)));
    EXPECT_TRUE(decoder.IsFlat(128));
}

TEST(Mpeg4Decoder, IntraDcsSaturateAndAreCodedByTheQuantiserInFront) {
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    // 33 steps of 32 above grey are 2080, of which 2047 count for the next block: that lies 4 steps below 64.
    const std::string white = "1 0 0011  00001 100001  010 011" + Repeat("011", 2) + Repeat("11", 2);
    ASSERT_EQ("", decoder.Decode(Vol() + IVop(24) + white + Repeat(kFlat, 5)));
    // At quantiser 24 the luma DC scaler is 32. The first block reaches 255, and the second is (64
    // - 4) * 32 / 8 = 240. Without saturation the prediction would be 65 steps and the result 244.
    EXPECT_EQ(255, decoder.Luma(0, 0));
    EXPECT_EQ(240, decoder.Luma(8, 0));

    // From 12 to 14, over the threshold of 13: only the macroblocks behind the change do without DC codes.
    const std::string change = "0001 0 0011 11  111 110 011 011  11 11", withoutDcs = "1 0 0011";
    ASSERT_EQ("", decoder.Decode(IVop(12, 1) + change + Repeat(withoutDcs, 5)));
    // The codes are read because the quantiser in front, 12, is below 13, but the DC is scaled
    // with the new one, 14, whose scaler is 22: grey is 47 steps, one more makes 48 * 22 / 8 =
    // 132. Scaled for 12 it would be 130.
    EXPECT_EQ(132, decoder.Luma(0, 0));
}

TEST(Mpeg4Decoder, FailedVopsLeaveTheReferenceAsItWas) {
    // Four of the six macroblocks are changed before the stream ends or goes wrong, so samples
    // written into the reference by mistake would show in the unmoved pictures below.
    const std::string changed = PVop() + Repeat(kInterStepsAsIntra, 4);
    const std::pair<std::string, const char*> cases[] = {
        {StartCode(0xB5) + "0 0010 0" + kNotCodedVop, "UNSUPPORT_VSOTYPE"},
        {StartCode(0xB6) + "10" + kTime, "UNSUPPORT_BFRAME"},
        {StartCode(0xB6) + "01" + Repeat("1", 129) + kTime, "TIMEBASE"},
        {StartCode(0xB6) + "01 0 1 0000", "BITSTREAM"},
        {IVop(0) + Repeat(kFlat, 6), "BITSTREAM"},
        {PVop(0) + Repeat(kNotCoded, 6), "BITSTREAM"},
        {changed, "BITSTREAM"},
        {Packet(changed, 6) + Repeat(kNotCoded, 6), "BITSTREAM"},
        {IVop() + kSteps + "000000 1" + Repeat(kFlat, 6), "COEFF"},   // MCBPC
        {changed + "0 1 11 00000000000" + Repeat("1", 40), "COEFF"},  // vector
        {changed + "0 1 1011 1 1 0000011 11 0 111111 1 000000000001 1 0111 0" + Repeat("1", 20),
         "COEFF"}};  // position 64
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    ASSERT_EQ("", decoder.Decode(Vol() + IVop() + Repeat(kFlat, 6)));
    for (const auto& [stream, error] : cases) {
        SCOPED_TRACE(stream);
        EXPECT_EQ(error, decoder.Decode(stream));
        // Twice, so that both frames are seen.
        for (s32 i = 0; i < 2; ++i) {
            ASSERT_EQ("", decoder.Decode(PVop() + Repeat(kNotCoded, 6)));
            EXPECT_TRUE(decoder.IsFlat(128));
        }
    }
}

TEST(Mpeg4Decoder, LostPacketsAndUncodedVopsShowTheLastPicture) {
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    ASSERT_EQ("", decoder.Decode(Vol() + IVop() + Repeat(kSteps, 6)));
    const std::vector<u8> first = decoder.picture;
    ASSERT_EQ("", decoder.Decode(kNotCodedVop));
    EXPECT_EQ(VID_PICTURE_SKIPPED, decoder.output.l32PictureType);
    EXPECT_EQ(first, decoder.picture);
    // The packet jumps from macroblock 0 to 5. Macroblocks 1 to 4 are filled from the last
    // picture, and this is not reported as an error.
    ASSERT_EQ("", decoder.Decode(Packet(PVop() + kNotCoded, 5) + kNotCoded));
    EXPECT_EQ(first, decoder.picture);

    ASSERT_EQ("", decoder.Decode(PVop() + Repeat(kInterStepsAsIntra, 6), VID_DECFLAG_NO_OUTPUT));
    EXPECT_TRUE(decoder.IsFlat(TextDecoder::kUntouched));
}

TEST(Mpeg4Decoder, APacketMayLeadBackToFinishedRows) {
    TextDecoder decoder(MPEG4_DEC, 48, 32);
    // Macroblocks 1 to 3 have steps until the packet leads back to 1. Only 1 and 2 are sent again
    // as flat, then the next packet goes on at 4, so macroblock 3 must keep its 129.
    const std::string back = Packet(IVop() + kFlat + Repeat(kSteps, 3), 1) + kFlat;
    ASSERT_EQ("", decoder.Decode(Vol() + Packet(back + kFlat, 4) + Repeat(kFlat, 2)));
    EXPECT_EQ(128, decoder.Luma(16, 0));
    EXPECT_EQ(129, decoder.Luma(0, 16)) << "what was decoded before is no lost packet";
}

// The post-filter sample by sample, on a plane whose macroblocks have this size and one quantiser.
void SmoothPlane(u8* plane, s32 width, s32 height, s32 size, s32 quantiser) {
    const auto smoothEdge = [&](s32 x, s32 y, s32 dx, s32 dy) {
        // The step is taken before a sample changes, and a step of twice the quantiser or more
        // counts as a real edge. A step of 8 from 100 to 108 becomes 101, 102, 104 before the edge
        // and 104, 106, 107 behind it.
        const s32 step = plane[y * width + x] - plane[(y - dy) * width + x - dx];
        if (std::abs(step) >= 2 * quantiser) return;
        for (s32 i = -3; i < 3 && x + i * dx < width && y + i * dy < height; ++i) {
            u8& sample = plane[(y + i * dy) * width + x + i * dx];
            sample = ClipU8(i < 0 ? sample + (step >> -i) : sample - (step >> (i + 1)));
        }
    };
    // The first row and column of macroblocks are left out. The order matters, because later edges
    // read samples that earlier ones have changed: for each macroblock row the edges between lines
    // come first, then those between columns.
    for (s32 top = size; top < height; top += size)
        for (const s32 vertical : {0, 1})
            for (s32 y = top; y < std::min(top + size, height); y += vertical ? 1 : 8)
                for (s32 x = size; x < width; x += vertical ? 8 : 1)
                    smoothEdge(x, y, vertical, 1 - vertical);
}

TEST(Mpeg4Decoder, PostFilterSmoothsCoarseMacroblocksInsideThePicture) {
    struct Case {
        s32 width, height, quantiser;
        u32 flags;
        bool smoothed;
    };
    // The first four cases sit on both sides of the limits: smoothing begins at quantiser 11 with
    // flags 0 and at 31 with flags 3. The others try sizes that do not fill their last
    // macroblocks.
    for (const Case c : {Case{64, 48, 11, 0, true},
                         {64, 48, 10, 0, false},
                         {64, 48, 30, 3, false},
                         {64, 48, 31, 3, true},
                         {1920, 1080, 20, 0, true},
                         {320, 180, 20, 0, true},
                         {58, 42, 20, 0, true},
                         {49, 33, 20, 0, true}}) {
        SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << " at " << c.quantiser);
        TextDecoder decoder(MPEG4_DEC, AlignUp(c.width, 16), AlignUp(c.height, 8));
        const s32 macroblocks = (c.width + 15) / 16 * ((c.height + 15) / 16);
        const std::string vol = Vol({{"size", Size(c.width, c.height)}});
        ASSERT_EQ("", decoder.Decode(vol + IVop(c.quantiser) + Repeat(kSteps, macroblocks), c.flags));
        const std::vector<u8> delivered = decoder.picture;
        // This works as a comparison only because the filter changes the delivered copy and not
        // the frame kept for prediction.
        ASSERT_EQ("", decoder.Decode(kNotCodedVop));  // gives the frame as it is
        std::vector<u8> expected = decoder.picture;
        EXPECT_EQ(c.smoothed, delivered != expected);
        if (!c.smoothed) continue;
        const s32 luma = c.width * c.height;
        SmoothPlane(expected.data(), c.width, c.height, 16, c.quantiser);
        // The chroma planes follow the luma, the second a quarter of the luma size behind the
        // first: at 64x48 they start at 3072 and 3840. Their macroblocks are 8 samples wide.
        for (const s32 start : {luma, luma * 5 / 4})
            SmoothPlane(&expected[start], c.width / 2, c.height / 2, 8, c.quantiser);
        EXPECT_TRUE(delivered == expected);
    }
}

TEST(Mpeg4Decoder, CountsMemoryAndChecksItsParameters) {
    EXPECT_EQ(546960, MemSize(MPEG4_DEC, 352, 288));
    EXPECT_EQ(1916544 + 720 * (288 + 10) + 16, MemSize(MPEG4_DEC, 720, 576));
    // The product of these sides is 2^32, which would wrap to 0 in 32 bits, so the size has to be
    // refused rather than counted.
    EXPECT_EQ(-1, MemSize(MPEG4_DEC, 65536, 65536));
    EXPECT_EQ(-1, MemSize(MPEG4_DEC, -16, 16));

    const auto open = [](s32 width, s32 height, s32 mode) {
        const VidDeinterlaceItem item = {VID_ITEM_DEC_DEINTERLACE, 1, mode};
        const TextDecoder decoder(MPEG4_DEC, width, height, &item);
        return decoder.NameOf(decoder.opened);
    };
    EXPECT_EQ("", open(16, 8, 3));
    // Width 16 is taken and 24 refused, while a height of 8 is enough. Mode 3 is accepted above
    // and mode 4 refused below, each at a size that is valid.
    EXPECT_EQ("INI_WIDTH_HEIGHT", open(24, 8, 0));
    EXPECT_EQ("DI_MODE", open(16, 8, 4));
    EXPECT_EQ("FAST_MEM_DITEMPBUF", open(9840, 8, 0));
}

}  // namespace
}  // namespace orv::test
