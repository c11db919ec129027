// Cuts an elementary stream into the pieces that a decoder takes one a call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

using ByteSpan = std::span<const uint8_t>;

// What a unit behind a start code is to the picture before it.
enum class UnitRole {
    kFirst,   // the first unit of a picture's data
    kMore,    // more data of the same picture
    kPrefix,  // belongs to the picture that follows
    kOther,   // stays with what precedes it
};

struct StreamSyntax {
    std::function<UnitRole(ByteSpan unit)> role = {};  // sees every unit once, in order
    bool longStartCodes = false;                       // a zero before a start code belongs to it
    uint8_t code = 0x01, codeMask = 0xFF;              // the byte that follows the two zeros of a start code
    size_t (*length)(ByteSpan stream) = nullptr;       // of the first piece; for streams without start codes
};

StreamSyntax JpegSyntax();
StreamSyntax H264Syntax();
StreamSyntax H265Syntax();
StreamSyntax Mpeg4Syntax();
StreamSyntax H263Syntax();
StreamSyntax Mpeg2Syntax();
StreamSyntax SvacSyntax();
StreamSyntax Svac2Syntax();

class AccessUnits {
 public:
    AccessUnits(ByteSpan stream, StreamSyntax syntax);

    // The next piece, start codes included; empty at the end.
    ByteSpan Next();

 private:
    size_t FindStartCode(size_t from) const;
    ByteSpan TakeUpTo(size_t end);

    ByteSpan stream_;
    StreamSyntax syntax_;
    size_t taken_ = 0;
    size_t nextUnit_;  // the first start code that has not been looked at
    bool hasPicture_ = false;
};
