// The private SEI messages of our encoders, payloads of the type "user data unregistered". Behind the UUID stands
//   - "V5x" or "V6x", a byte and the name of the picture structure, or
//   - the maker's tag, three bytes, and the digest of the access unit in two halves with two bytes between them.
#pragma once

#include "common/md5/md5.h"

namespace orv {

constexpr s32 kDigestUnitBytes = 48;  // the last unit of an access unit, with its start code

struct PrivateUserData {
    u8 u8StructCode = 0;  // VidImageType; 0: not named
    u8 u8TextSeen = 0;    // there was a structure message, whatever it named
    u8 u8DigestPresent = 0;
    Md5Digest au8CarriedDigest = {};
};

// Adds what a payload says to `info`, reading at most `bytes`. Returns the bytes that such a message has: 26, 40, or
// the UUID and three more of one that is not ours.
s32 ReadUserData(const u8* payload, s32 bytes, PrivateUserData& info);

// The digest of the bytes before the digest unit, as the message carries it: without zeros in its first half.
Md5Digest ComputeDigest(const u8* data, s32 bytes);

}  // namespace orv
