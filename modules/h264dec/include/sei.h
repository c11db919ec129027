// What the decoder reads from SEI messages.
#pragma once

#include "common/md5/md5.h"
#include "orvcodec/orvcodec.h"

namespace orv::h264dec {

constexpr s32 kNoRecovery = -1;

struct H264DecSei {
    s32 l32Structure = 0;                   // VidImageType that the private message names; 0: not named
    s32 l32RecoveryFrameCnt = kNoRecovery;  // frames until the pictures are whole again
    bool bHint = false;                     // there was such a message
    bool bDigest = false;
    Md5Digest tDigest;
};

// Reads the messages of an SEI unit, from behind its header byte. Returns 0 or an error code.
u32 H264DecDecodeSEI(const u8* payload, s32 bytes, H264DecSei& sei);

}  // namespace orv::h264dec
