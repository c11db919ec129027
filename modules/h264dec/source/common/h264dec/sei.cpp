#include "h264dec/include/sei.h"

#include <algorithm>
#include <cstring>

#include "common/bits/bit_reader.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

constexpr s32 kMaxMessages = 128;
enum PayloadType : s32 { kUserDataUnregistered = 5, kRecoveryPoint = 6 };

// The private messages of our encoders: behind the UUID "V5x" or "V6x", a byte and the name of the picture structure,
// or a maker's tag, three bytes and the digest of the access unit in two halves with two bytes between them.
void ReadUserData(const u8* data, s32 bytes, H264DecSei& sei) {
    constexpr s32 kUuidBytes = 16, kHintBytes = 26, kDigestBytes = 40;
    const u8* const text = data + kUuidBytes;
    if (bytes >= kHintBytes && text[0] == 'V' && (text[1] == '5' || text[1] == '6')) {
        constexpr struct {
            char name[6];
            s32 structure;
        } kStructures[] = {{"FRAME", VID_IMAGE_FRAME}, {"FIELD", VID_IMAGE_FIELD}, {"FRM_I", VID_IMAGE_FRM_I}};
        sei.bHint = true;
        for (const auto& [name, structure] : kStructures)
            if (std::memcmp(text + 4, name, sizeof name) == 0) sei.l32Structure = structure;
    } else if (bytes >= kDigestBytes && std::memcmp(text, "ORM", 3) == 0) {
        sei.bDigest = true;
        std::copy_n(text + 6, 8, sei.tDigest.begin());
        std::copy_n(text + 16, 8, sei.tDigest.begin() + 8);
    }
}

// A number coded as bytes of 255 and a last, smaller one; -1 when the data ends before.
s32 ReadNumber(const u8*& data, const u8* end) {
    s32 number = 0;
    while (data < end) {
        number += *data;
        if (*data++ != 255) return number;
    }
    return -1;
}

}  // namespace

u32 H264DecDecodeSEI(const u8* payload, s32 bytes, H264DecSei& sei) {
    const u8* const end = payload + bytes;
    for (s32 messages = 0; end - payload > 1; ++messages) {  // the last byte holds the stop bit
        if (messages == kMaxMessages) return kErrors["ERR_VID_H264DEC_NALU_TYPE"];
        const s32 type = ReadNumber(payload, end);
        const s64 coded = ReadNumber(payload, end);
        if (coded < 0) break;
        const s32 size = static_cast<s32>(std::min<s64>(coded, end - payload));
        if (type == kUserDataUnregistered) {
            ReadUserData(payload, size, sei);
        } else if (type == kRecoveryPoint) {
            const u32 frames = BitReader(payload, size).Ue();
            if (frames < 1 << 16) sei.l32RecoveryFrameCnt = static_cast<s32>(frames);
        }
        payload += size;
    }
    return 0;
}

}  // namespace orv::h264dec
