// Where the pictures of each format begin.
#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "access_units.h"
#include "common/bits/bit_reader.h"

namespace {

UnitRole H264Role(ByteSpan unit) {
    const int type = unit[0] & 31;
    // The slice header starts with the number of its first macroblock; 0 is a single 1 bit.
    if (type == 1 || type == 2 || type == 5)
        return unit.size() > 1 && unit[1] & 0x80 ? UnitRole::kFirst : UnitRole::kMore;
    const bool prefix = (type >= 6 && type <= 9) || (type >= 14 && type <= 18) || type == 26;
    // An encoder's private digest of an access unit is its last unit.
    constexpr size_t kTag = 19;
    const bool digest = type == 6 && unit.size() > kTag + 3 && std::memcmp(&unit[kTag], "ORM", 3) == 0;
    return prefix && !digest ? UnitRole::kPrefix : UnitRole::kOther;
}

UnitRole H265Role(ByteSpan unit) {
    const int type = unit[0] >> 1 & 63;
    if (type < 32) return unit.size() > 2 && unit[2] & 0x80 ? UnitRole::kFirst : UnitRole::kMore;
    const bool prefix = type <= 35 || type == 39 || (type >= 41 && type <= 44) || (type >= 48 && type <= 55);
    return prefix ? UnitRole::kPrefix : UnitRole::kOther;
}

UnitRole Mpeg4Role(ByteSpan unit) {
    constexpr uint8_t kSequenceEnd = 0xB1, kVop = 0xB6, kStuffing = 0xC3;
    if (unit[0] == kVop) return UnitRole::kFirst;
    return unit[0] == kSequenceEnd || unit[0] == kStuffing ? UnitRole::kOther : UnitRole::kPrefix;
}

UnitRole Mpeg2Role(ByteSpan unit) {
    constexpr uint8_t kPicture = 0x00, kSequence = 0xB3, kGroup = 0xB8;
    if (unit[0] == kPicture) return UnitRole::kFirst;
    return unit[0] == kSequence || unit[0] == kGroup ? UnitRole::kPrefix : UnitRole::kOther;
}

// Up to a start of image that follows an end of image. Thumbnails lie in the segments in front of the picture, and what
// a photo lists as its further pictures ("MPF") shows the same once more.
size_t JpegLength(ByteSpan stream) {
    constexpr uint8_t kEnd[] = {0xFF, 0xD9}, kStart[] = {0xFF, 0xD8}, kFurtherPictures[] = {'M', 'P', 'F', 0};
    size_t picture = sizeof kStart;
    while (picture + 8 <= stream.size() && stream[picture] == 0xFF && stream[picture + 1] >> 4 == 0xE) {
        if (std::equal(std::begin(kFurtherPictures), std::end(kFurtherPictures), &stream[picture + 4]))
            return stream.size();
        picture += 2 + (stream[picture + 2] << 8 | stream[picture + 3]);
    }
    for (auto end = stream.begin() + std::min(picture, stream.size());; ++end) {
        end = std::search(end, stream.end(), std::begin(kEnd), std::end(kEnd));
        if (end == stream.end()) return stream.size();
        const auto next = std::find_if(end + sizeof kEnd, stream.end(), [](uint8_t byte) { return byte != 0; });
        if (stream.end() - next >= 2 && std::equal(std::begin(kStart), std::end(kStart), next))
            return static_cast<size_t>(next - stream.begin());
    }
}

int SvacType(ByteSpan unit) {
    return unit[0] >> 2 & 15;
}

UnitRole Svac2Role(ByteSpan unit) {
    const int type = SvacType(unit);
    return type >= 1 && type <= 4 ? UnitRole::kMore : type == 15 ? UnitRole::kOther : UnitRole::kPrefix;
}

// An SVAC slice starts a picture when its header differs from the one before; to read it takes the parameter sets.
class SvacRoles {
 public:
    UnitRole operator()(ByteSpan unit) {
        constexpr int kSlice = 1, kIdrSlice = 2, kSps = 7, kPps = 8;
        if (unit[0] & 0x80) return Svac2Role(unit);
        const std::vector<uint8_t> head = Head(unit);
        orv::BitReader reader(head.data(), static_cast<int64_t>(head.size()));
        reader.Bits(8);
        const int type = SvacType(unit);
        if (type == kSlice || type == kIdrSlice) {
            const Identity identity = ReadSlice(unit[0], type == kIdrSlice, reader);
            return std::exchange(picture_, identity) == identity ? UnitRole::kMore : UnitRole::kFirst;
        }
        if (type == kSps) ReadSps(reader);
        if (type == kPps) ReadPps(reader);
        return type == kSps || type == kPps ? UnitRole::kPrefix : UnitRole::kOther;
    }

 private:
    struct Identity {
        uint32_t pps, frameNumber;
        bool reference, field, bottom;
        bool operator==(const Identity&) const = default;
    };

    // The first bytes of a unit, without emulation prevention.
    static std::vector<uint8_t> Head(ByteSpan unit) {
        constexpr size_t kHeadBytes = 32;
        std::vector<uint8_t> head;
        for (size_t i = 0; i < unit.size() && i < kHeadBytes; ++i)
            if (i < 2 || unit[i] != 3 || unit[i - 1] != 0 || unit[i - 2] != 0) head.push_back(unit[i]);
        return head;
    }

    void ReadSps(orv::BitReader& reader) {
        reader.Bits(16);  // profile and level
        const uint32_t id = reader.Ue();
        reader.Bits(2);              // chroma format
        for (int i = 0; i < 4; ++i)  // bit depths and size
            reader.Ue();
        hasFields_[id % hasFields_.size()] = !reader.Flag();
    }

    void ReadPps(orv::BitReader& reader) {
        const uint32_t id = reader.Ue();
        spsOf_[id % spsOf_.size()] = static_cast<uint8_t>(reader.Ue() % hasFields_.size());
    }

    Identity ReadSlice(uint8_t header, bool idr, orv::BitReader& reader) const {
        constexpr uint8_t kAuthenticated = 0x01, kReference = 0x40;
        if (header & kAuthenticated) reader.Bits(8);
        Identity identity = {};
        identity.reference = header & kReference;
        identity.pps = reader.Ue();
        identity.frameNumber = reader.Bits(8);
        if (idr) reader.Ue();
        identity.field = hasFields_[spsOf_[identity.pps % spsOf_.size()]] && reader.Flag();
        identity.bottom = identity.field && reader.Flag();
        return identity;
    }

    std::array<bool, 32> hasFields_ = {};
    std::array<uint8_t, 256> spsOf_ = {};
    std::optional<Identity> picture_;
};

}  // namespace

StreamSyntax JpegSyntax() {
    return {.length = JpegLength};
}
StreamSyntax H264Syntax() {
    return {.role = H264Role, .longStartCodes = true};
}
StreamSyntax H265Syntax() {
    return {.role = H265Role, .longStartCodes = true};
}
StreamSyntax Mpeg4Syntax() {
    return {.role = Mpeg4Role};
}
StreamSyntax H263Syntax() {
    return {.role = [](ByteSpan) { return UnitRole::kFirst; }, .code = 0x80, .codeMask = 0xFC};
}
StreamSyntax Mpeg2Syntax() {
    return {.role = Mpeg2Role};
}
StreamSyntax SvacSyntax() {
    return {.role = SvacRoles(), .longStartCodes = true};
}
StreamSyntax Svac2Syntax() {
    return {.role = Svac2Role, .longStartCodes = true};
}
