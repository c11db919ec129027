// MD5 of data that comes in pieces.
#pragma once

#include <array>

#include "common/base/types.h"

namespace orv {

using Md5Digest = std::array<u8, 16>;

class Md5 {
 public:
    void Update(const void* data, size_t bytes);
    Md5Digest Final();  // ends the computation; use a new object for the next one

    static Md5Digest Of(const void* data, size_t bytes) {
        Md5 md5;
        md5.Update(data, bytes);
        return md5.Final();
    }

 private:
    void Blocks(const u8* data, size_t count);

    std::array<u32, 4> state_ = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    u64 bytes_ = 0;
    u8 pending_[64];
};

}  // namespace orv
