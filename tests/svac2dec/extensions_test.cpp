// The units beside the pictures, and the text that is drawn from them.
#include <sys/resource.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "stream_writer.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

// Fields as pairs of value and width
Bytes UnitOf(s32 type, const std::vector<std::pair<u32, u32>>& fields) {
    return Unit(type, [&](BitWriter& bits) {
        for (const auto& [value, width] : fields)
            bits.Bits(value, width);
    });
}

Bytes Text(const std::string& text, u32 layout, u32 left = 0, u32 top = 0, u32 size = 16) {
    std::vector<std::pair<u32, u32>> fields;
    for (const u32 byte : {u32{kSurveillanceText}, 0u, layout, 0u, 0u, size, 0u, top & 255, top >> 8, left & 255,
                           left >> 8, static_cast<u32>(text.size()), 0u, 0u, 0u})
        fields.emplace_back(byte, 8);
    for (const char byte : text)
        fields.emplace_back(static_cast<u8>(byte), 8);
    return UnitOf(kUnitSurveillance, fields);
}

constexpr Sequence kSequence = {.width = 320, .height = 200};

Bytes PictureWith(const Bytes& units) {
    return kSequence.Header() + Picture{}.Header(kSequence) + units + Slice();
}

struct Box {
    s32 left = 9999, top = 9999, right = -1, bottom = -1;
    bool Empty() const { return right < 0; }
};

// Around all that the text has changed in a grey picture; nothing but luma changes, and only to white.
Box WhiteBox(const Bytes& units) {
    Decoder decoder(kSequence.width, kSequence.height);
    EXPECT_EQ("I", decoder.Decode(PictureWith(units)));
    Box box;
    for (s32 i = 0; i < std::ssize(decoder.picture); ++i) {
        if (decoder.picture[i] == 128) continue;
        const s32 x = i % kSequence.width, y = i / kSequence.width;
        EXPECT_TRUE(decoder.picture[i] == 255 && y < s32{kSequence.height}) << x << ", " << y;
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), std::max(box.bottom, y)};
    }
    return box;
}

class Svac2Text : public testing::Test {
 protected:
    void SetUp() override { ASSERT_FALSE(font.empty()) << "install fonts-wqy-microhei"; }
    const std::string font = GetSystemDefaultFont(GetSystemFontPath()).path;
};

// The first case, so that no other has found the font for the process.
TEST_F(Svac2Text, ComesBackWithTheFilesThatAHostCanOpen) {
    rlimit usual;
    ASSERT_EQ(0, getrlimit(RLIMIT_NOFILE, &usual));
    Decoder decoder(kSequence.width, kSequence.height);
    for (const rlimit& limit : {rlimit{0, usual.rlim_max}, usual}) {
        ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &limit));
        EXPECT_EQ("I", decoder.Decode(PictureWith(Text("A", 0))));
        EXPECT_EQ(limit.rlim_cur != 0, std::ranges::count(decoder.picture, 255) != 0);
    }
}

TEST_F(Svac2Text, LiesWhereItsLayoutSays) {
    constexpr s32 kMargin = 32;  // two characters
    const std::string lines = "Gate 4\n\n东门 12";
    const Box placed = WhiteBox(Text(lines, 0, 100, 60));
    EXPECT_NEAR(100, placed.left, 4);
    EXPECT_NEAR(64, placed.top, 4);
    EXPECT_NEAR(32, placed.bottom - placed.top, 6);  // two lines

    const Box topRight = WhiteBox(Text(lines, kOsdTopRight)), bottomLeft = WhiteBox(Text(lines, kOsdBottomLeft));
    EXPECT_TRUE(topRight.top < kMargin && topRight.right > 320 - kMargin && topRight.right < 319);
    EXPECT_TRUE(bottomLeft.left < kMargin && bottomLeft.bottom > 200 - kMargin && bottomLeft.bottom < 199);

    // A short line is padded to the widest so far, and the block is kept inside the picture.
    const Box alone = WhiteBox(Text("东", kOsdRightAligned, 200, 999));
    const Box padded = WhiteBox(Text("         ", kOsdRightAligned) + Text("东", kOsdRightAligned, 200, 999));
    EXPECT_TRUE(alone.bottom > 200 - kMargin && alone.bottom < 199);
    EXPECT_GT(padded.left, alone.left + 16);
}

TEST_F(Svac2Text, IsClippedToThePicture) {
    std::string tall;
    for (s32 i = 0; i < 12; ++i)
        tall += "WWWWWWWWWWWWWWWWWW\xE4\xFF\n";
    for (const u32 layout : {0u, u32{kOsdTopRight}, u32{kOsdBottomLeft}, u32{kOsdRightAligned}}) {
        EXPECT_FALSE(WhiteBox(Text(tall, layout, 0, 0, 60)).Empty());
        WhiteBox(Text(tall, layout, 0, 0, 255));
    }
    EXPECT_TRUE(WhiteBox(Text("far", 0, 65535, 65535)).Empty());
}

TEST_F(Svac2Text, HasThreeRecordsWhichOtherUnitsUseUp) {
    const Bytes placeholder = UnitOf(kUnitSurveillance, {{kSurveillancePlaceholder, 8}});
    const Bytes position = UnitOf(kUnitSurveillance, {{kSurveillancePosition, 8}});
    EXPECT_FALSE(WhiteBox(placeholder + position + Text("A", 0)).Empty());
    EXPECT_TRUE(WhiteBox(placeholder + position + placeholder + Text("A", 0)).Empty());
}

TEST_F(Svac2Text, PrefersTheNamedFontsInTheirOrder) {
    namespace fs = std::filesystem;
    const fs::path folder = fs::path(testing::TempDir()) / ("orvcodec-fonts-" + std::to_string(getpid()));
    const char* const folders[] = {folder.c_str()};
    fs::create_directories(folder / "below");
    std::ofstream(folder / "simhei.ttf") << "no font";
    EXPECT_FALSE(GetSystemDefaultFont(folders));
    for (const char* name : {"any.ttf", "tahoma.ttf", "below/MSYH.ttc"}) {
        fs::create_symlink(font, folder / name);
        EXPECT_EQ((folder / name).string(), GetSystemDefaultFont(folders).path);
    }
    fs::remove_all(folder);
}

TEST(Svac2Overlay, BlendsWhatIsNotOpaqueWhite) {
    // 6x2 samples, of which four columns are drawn
    const u8 samples[] = {255, 200, 200, 200, 255, 255, 0, 0, 0, 0, 0, 0, 200, 200, 200, 0, 0, 0};
    const u8 alpha[] = {255, 255, 0, 128, 0, 0, 255, 255, 255, 255, 255, 255, 0, 255, 0};
    Bytes picture(8 * 2 * 3 / 2, 100);
    SVAC2DecAddLogo420Frame_c({&picture[0], &picture[16], &picture[20], 8, 4},
                              {samples, alpha, 6, 2, 0, 2, 0, 0, 0, 0, 8, 2});
    EXPECT_EQ((Bytes{100, 100, 255, 100, 199, 149, 100, 100}), Bytes(picture.begin(), picture.begin() + 8));
    EXPECT_EQ((Bytes{100, 200, 100, 100, 100, 0, 100, 100}), Bytes(picture.begin() + 16, picture.end()));
}

TEST(Svac2Extensions, AreKept) {
    const Bytes time =
        UnitOf(kUnitSurveillance,
               {{kSurveillanceTime, 8}, {6, 8}, {13, 5}, {45, 6}, {59, 6}, {0, 14}, {1, 1}, {21, 7}, {9, 4}, {14, 5}});
    const Bytes position = UnitOf(
        kUnitSurveillance, {{kSurveillancePosition, 8}, {0, 8}, {0, 29}, {1, 1}, {31, 8}, {0, 20}, {0, 23}, {359, 9}});
    // Encryption with the second key alone, which has two bytes; then authentication
    const Bytes security =
        UnitOf(kUnitSecurityAlso, {{0b11, 2}, {5, 4}, {0b01, 2}, {1, 8}, {0xABCD, 16}, {0, 5}, {31, 8}, {'x', 8}});
    const Bytes authentication = UnitOf(kUnitAuthentication, {{7, 8}, {2, 8}, {0x1234, 16}});
    Decoder decoder;
    ASSERT_EQ("I", decoder.Decode(PictureWith(time + position + security + authentication)));

    const SVAC2DecContext& context = *decoder.Insides().aptContext[0];
    const SVAC2DecExtensionInfo& info = context.ptFrame->tExtensions;
    EXPECT_EQ(std::tuple(13, 59, 2021, 14),
              std::tuple(info.tTime.u8Hour, info.tTime.u8Second, info.tTime.u16Year, info.tTime.u8Day));
    EXPECT_EQ(std::tuple(31, 359), std::tuple(info.tPosition.atAngle[1].u8Degrees, info.tPosition.u16FifthValue));
    const SVAC2DecSecParam& keys = decoder.Insides().tSecurity;
    EXPECT_EQ(std::tuple(0xCD, 32, 'x'),
              std::tuple(keys.atString[2].au8Bytes[1], keys.u16AuthenticationLength, keys.au8FirstId[0]));
    EXPECT_EQ(0x34, context.tAuthData.au8Bytes[1]);
}

TEST(Svac2Extensions, CanBePassedOver) {
    const u8 bytes[] = {kSurveillanceTime, 2, 9, 9, kSurveillanceText, 0b1100'0000, 0, 0b0100'0000, 0, 0};
    SVAC2DecBitstream bits(bytes, sizeof bytes);
    EXPECT_EQ(4, SVAC2DecReadSurveillance2(bits));
    EXPECT_EQ(2, SVAC2DecReadSurveillance2(bits));
    SVAC2DecSkipOptionalFields(bits);
    EXPECT_EQ(5 * 8 + 2 + 4 + 8 + 4 + 16, bits.Position());
}

}  // namespace
}  // namespace orv::svac2dec
