/*
 * Reads surveillance, security and authentication records out of the bitstream into plain
 * structures. Fields carry no tags of their own, so each function must consume exactly the widths
 * given, in the order given; a read left out or moved shifts whatever follows it. For surveillance
 * data a leading type byte picks the reader, while security data starts with two flags that decide
 * which of its parts are present. The position of the bit reader is the only state that the
 * functions share.
 */
#include "svac2dec/include/extensions.h"

#include <span>

namespace orv::svac2dec {
namespace {

template <class Byte>
void ReadBytes(SVAC2DecBitstream& bits, Byte* bytes, size_t count) {
    for (Byte& byte : std::span(bytes, count))
        SVAC2DecBitstreamGetBits(bits, 8, byte);
}

// The part without a date is 8 + 5 + 6 + 6 + 14 + 1 = 40 bits; a date adds 16 more. Without one,
// year, month and day keep what they held before.
void SVAC2DecReadTimeExtendInfo(SVAC2DecTimeInfo& time, SVAC2DecBitstream& bits) {
    SVAC2DecBitstreamGetBits(bits, 8, time.u8FirstValue);
    SVAC2DecBitstreamGetBits(bits, 5, time.u8Hour);
    SVAC2DecBitstreamGetBits(bits, 6, time.u8Minute);
    SVAC2DecBitstreamGetBits(bits, 6, time.u8Second);
    SVAC2DecBitstreamGetBits(bits, 14, time.u16Fraction);
    time.u8HasDate = bits.Flag();
    if (!time.u8HasDate) return;
    // Seven bits cover 2000 to 2127: a stored 24 gives 2024.
    time.u16Year = static_cast<u16>(2000 + bits.Bits(7));
    SVAC2DecBitstreamGetBits(bits, 4, time.u8Month);
    SVAC2DecBitstreamGetBits(bits, 5, time.u8Day);
}

void SVAC2DecGISExtendInfo(SVAC2DecGISInfo& position, SVAC2DecBitstream& bits) {
    SVAC2DecBitstreamGetBits(bits, 8, position.u8FirstValue);
    for (SVAC2DecGISInfo::Angle& angle : position.atAngle) {
        angle.u8Direction = bits.Flag();
        SVAC2DecBitstreamGetBits(bits, 8, angle.u8Degrees);
        SVAC2DecBitstreamGetBits(bits, 20, angle.l32Fraction);
    }
    SVAC2DecBitstreamGetBits(bits, 15, position.u16ThirdValue);
    SVAC2DecBitstreamGetBits(bits, 8, position.u8FourthValue);
    SVAC2DecBitstreamGetBits(bits, 9, position.u16FifthValue);
}

void SVAC2DecOSDExtendInfo(SVAC2DecOSDInfo& osd, SVAC2DecBitstream& bits) {
    // Places in the head of a text; its other bytes change nothing.
    constexpr s32 kLayout = 1, kSize = 4, kTop = 6, kLeft = 8, kTextBytes = 10, kHeadBytes = 14;
    u8 head[kHeadBytes];
    ReadBytes(bits, head, sizeof head);
    // The low byte comes first: bytes 0x2C and 0x01 give 0x012C, which is 300.
    const auto word = [&head](s32 at) { return static_cast<u16>(head[at] | head[at + 1] << 8); };
    // Assigning the whole record also zeroes acText, so nothing of a longer earlier text stays
    // behind a shorter one.
    osd = {
        .u8Layout = head[kLayout], .u8Size = head[kSize], .u16Top = word(kTop), .u16Left = word(kLeft), .acText = {}};
    ReadBytes(bits, osd.acText, head[kTextBytes]);
}

void ReadString(SVAC2DecBitstream& bits, SVAC2DecSecParam::String& string) {
    // The length is stored less one: 0 means one byte and 255 means 256, which no longer fits in a
    // u8.
    string.u16Length = static_cast<u16>(bits.Bits(8) + 1);
    ReadBytes(bits, string.au8Bytes, string.u16Length);
}

void ReadEncryption(SVAC2DecSecParam& security, SVAC2DecBitstream& bits) {
    SVAC2DecBitstreamGetBits(bits, 4, security.u8EncryptionId);
    security.u8FirstKey = bits.Flag();
    security.u8SecondKey = bits.Flag();
    if (security.u8FirstKey) {
        SVAC2DecBitstreamGetBits(bits, 4, security.u8KeyId);
        ReadString(bits, security.atString[0]);
        ReadString(bits, security.atString[1]);
    }
    if (security.u8SecondKey) ReadString(bits, security.atString[2]);
}

void ReadAuthentication(SVAC2DecSecParam& security, SVAC2DecBitstream& bits) {
    SVAC2DecBitstreamGetBits(bits, 2, security.u8AuthenticationType);
    security.u8AuthenticationBit = bits.Flag();
    SVAC2DecBitstreamGetBits(bits, 2, security.u8AuthenticationMode);
    security.u16AuthenticationLength = static_cast<u16>(bits.Bits(8) + 1);
    ReadBytes(bits, security.au8FirstId, sizeof security.au8FirstId);
    ReadBytes(bits, security.au8SecondId, sizeof security.au8SecondId);
}

}  // namespace

void SVAC2DecReadSurveillance(SVAC2DecExtensionInfo& info, SVAC2DecBitstream& bits) {
    const u32 type = bits.Bits(8);
    if (type == kSurveillanceTime) SVAC2DecReadTimeExtendInfo(info.tTime, bits);
    if (type == kSurveillancePosition) SVAC2DecGISExtendInfo(info.tPosition, bits);
    // This check must come before atOsd is indexed. Once kMaxOsdRecords are taken, a further text
    // stays unread in the stream.
    if (type < kSurveillancePosition || type > kSurveillanceText || info.l32OsdCount == kMaxOsdRecords) return;
    if (type == kSurveillanceText) SVAC2DecOSDExtendInfo(info.atOsd[info.l32OsdCount], bits);
    ++info.l32OsdCount;
}

// Skips the contents and returns the bytes passed over: a time record with length 5 gives 7.
s32 SVAC2DecReadSurveillance2(SVAC2DecBitstream& bits) {
    constexpr s32 kTypeAndLengthBytes = 2;
    const s32 length = bits.Bits(8) == kSurveillanceTime ? static_cast<s32>(bits.Bits(8)) : 0;
    for (s32 i = 0; i < length; ++i)
        bits.Bits(8);
    return kTypeAndLengthBytes + length;
}

void SVAC2DecSkipOptionalFields(SVAC2DecBitstream& bits) {
    const bool first = bits.Flag(), second = bits.Flag();
    if (first) bits.Bits(4);
    if (!second) return;
    bits.Bits(8);
    // The last 16 bits are there only if the four before them are not all zero.
    if (bits.Bits(4) != 0) bits.Bits(16);
}

void SVAC2DecReadSecRbsp(SVAC2DecSecParam& security, SVAC2DecBitstream& bits) {
    // Clearing first makes the fields of an absent part read as zero instead of keeping those of
    // the previous record.
    security = {};
    security.u8Encryption = bits.Flag();
    security.u8Authentication = bits.Flag();
    if (security.u8Encryption) ReadEncryption(security, bits);
    if (security.u8Authentication) ReadAuthentication(security, bits);
}

void SVAC2DecReadAuthData(SVAC2DecAuthData& data, SVAC2DecBitstream& bits, bool spatialSvc) {
    SVAC2DecBitstreamGetBits(bits, 8, data.u8FirstId);
    if (spatialSvc) SVAC2DecBitstreamGetBits(bits, 8, data.u8SecondId);
    SVAC2DecBitstreamGetBits(bits, 8, data.u8Count);
    ReadBytes(bits, data.au8Bytes, data.u8Count);
}

}  // namespace orv::svac2dec
