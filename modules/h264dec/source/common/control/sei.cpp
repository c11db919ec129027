#include "h264dec/include/sei.h"

#include <algorithm>

#include "common/bits/bit_reader.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

constexpr s32 kMaxMessages = 128;
enum PayloadType : s32 { kUserDataUnregistered = 5, kRecoveryPoint = 6 };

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
            ReadUserData(payload, size, sei.tPrivate);
        } else if (type == kRecoveryPoint) {
            const u32 frames = BitReader(payload, size).Ue();
            if (frames < 1 << 16) sei.l32RecoveryFrameCnt = static_cast<s32>(frames);
        }
        payload += size;
    }
    return 0;
}

}  // namespace orv::h264dec
