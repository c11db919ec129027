// What the decoder reads from SEI messages.
#pragma once

#include "common/sei/private_data.h"

namespace orv::h264dec {

constexpr s32 kNoRecovery = -1;

struct H264DecSei {
    s32 l32RecoveryFrameCnt = kNoRecovery;  // frames until the pictures are whole again
    PrivateUserData tPrivate;
};

// Reads the messages of an SEI unit, from behind its header byte. Returns 0 or an error code.
u32 H264DecDecodeSEI(const u8* payload, s32 bytes, H264DecSei& sei);

}  // namespace orv::h264dec
