// The units that travel beside the pictures. Text is drawn; all others are read and kept, and nothing is decrypted or
// verified. Fields whose meaning nothing here depends on are named by their place: "first", "second".
#pragma once

#include "svac2dec/include/units.h"

namespace orv::svac2dec {

enum SVAC2DecSurveillanceType : u8 {
    kSurveillanceTime = 4,
    kSurveillancePosition = 16,
    kSurveillancePlaceholder = 17,
    kSurveillanceText = 18
};

struct SVAC2DecTimeInfo {
    u8 u8FirstValue;
    u8 u8Hour, u8Minute, u8Second;
    u16 u16Fraction;
    u8 u8HasDate;
    u16 u16Year;
    u8 u8Month, u8Day;
};

struct SVAC2DecGISInfo {
    struct Angle {
        u8 u8Direction;
        u8 u8Degrees;
        s32 l32Fraction;
    };
    u8 u8FirstValue;
    Angle atAngle[2];
    u16 u16ThirdValue;
    u8 u8FourthValue;
    u16 u16FifthValue;
};

// Every other value puts the text at its position.
enum OsdLayout : u8 { kOsdTopRight = 0x20, kOsdBottomLeft = 0x21, kOsdRightAligned = 0x22 };

struct SVAC2DecOSDInfo {
    u8 u8Layout;
    u8 u8Size;  // of a character, in samples
    u16 u16Top, u16Left;
    char acText[256];  // UTF-8, lines parted by "\n", ends with a zero
};

constexpr s32 kMaxOsdRecords = 3;

// Of one picture. Positions and placeholders take the place of a text record too, which stays empty.
struct SVAC2DecExtensionInfo {
    SVAC2DecTimeInfo tTime;
    SVAC2DecGISInfo tPosition;
    SVAC2DecOSDInfo atOsd[kMaxOsdRecords];
    s32 l32OsdCount;
};

void SVAC2DecReadSurveillance(SVAC2DecExtensionInfo& info, SVAC2DecBitstream& bits);

// For readers that only want to get past things: a surveillance extension, whose bytes are returned, and a group of
// optional fields.
s32 SVAC2DecReadSurveillance2(SVAC2DecBitstream& bits);
void SVAC2DecSkipOptionalFields(SVAC2DecBitstream& bits);

struct SVAC2DecSecParam {
    struct String {
        u16 u16Length;
        u8 au8Bytes[256];
    };
    u8 u8Encryption, u8Authentication;
    u8 u8EncryptionId;
    u8 u8FirstKey, u8SecondKey;
    u8 u8KeyId;
    String atString[3];
    u8 u8AuthenticationType, u8AuthenticationBit, u8AuthenticationMode;
    u16 u16AuthenticationLength;
    u8 au8FirstId[19];
    u8 au8SecondId[20];
};

void SVAC2DecReadSecRbsp(SVAC2DecSecParam& security, SVAC2DecBitstream& bits);

struct SVAC2DecAuthData {
    u8 u8FirstId, u8SecondId;
    u8 u8Count;
    u8 au8Bytes[255];
};

void SVAC2DecReadAuthData(SVAC2DecAuthData& data, SVAC2DecBitstream& bits, bool spatialSvc);

}  // namespace orv::svac2dec
