#include "common/sei/private_data.h"

#include <algorithm>
#include <cstring>

#include "orvcodec/orvcodec.h"

namespace orv {

s32 ReadUserData(const u8* payload, s32 bytes, PrivateUserData& info) {
    constexpr s32 kUuidBytes = 16, kTagBytes = 3, kStructureBytes = 26, kDigestBytes = 40;
    constexpr s32 kStructureNameAt = 4, kFirstHalfAt = 6, kSecondHalfAt = 16;  // within the text behind the UUID
    if (bytes < kStructureBytes) return kUuidBytes + kTagBytes;
    const u8* const text = payload + kUuidBytes;
    if (text[0] == 'V' && (text[1] == '5' || text[1] == '6')) {
        constexpr struct {
            char name[6];
            u8 structure;
        } kStructures[] = {{"FRAME", VID_IMAGE_FRAME}, {"FIELD", VID_IMAGE_FIELD}, {"FRM_I", VID_IMAGE_FRM_I}};
        info.u8TextSeen = 1;
        for (const auto& [name, structure] : kStructures)
            if (std::memcmp(text + kStructureNameAt, name, sizeof name) == 0) info.u8StructCode = structure;
        return kStructureBytes;
    }
    if (bytes >= kDigestBytes && std::memcmp(text, "ORM", kTagBytes) == 0) {
        info.u8DigestPresent = 1;
        std::copy_n(text + kFirstHalfAt, 8, info.au8CarriedDigest.begin());
        std::copy_n(text + kSecondHalfAt, 8, info.au8CarriedDigest.begin() + 8);
        return kDigestBytes;
    }
    return kUuidBytes + kTagBytes;
}

Md5Digest ComputeDigest(const u8* data, s32 bytes) {
    Md5Digest digest = Md5::Of(data, static_cast<size_t>(bytes));
    std::replace(digest.begin(), digest.begin() + 8, u8{0}, u8{0xFF});
    return digest;
}

}  // namespace orv
