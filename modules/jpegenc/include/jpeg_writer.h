// Writes bytes and entropy-coded bits into the caller's buffer. What comes too near to its end is dropped, and
// Full() tells.
#pragma once

#include "common/base/types.h"

namespace orv::jpegenc {

class JpegWriter {
 public:
    JpegWriter(u8* data, s64 bytes) : ptOutBuf(data), next_(data), end_(data + bytes) {}

    s64 BytesWritten() const { return next_ - ptOutBuf; }
    bool Full() const { return next_ == end_; }

    // ---- Marker segments

    void JpegEncPutByte(u32 value) {
        if (!Full()) *next_++ = static_cast<u8>(value);
    }
    void JpegEncPutWord(u32 value) {
        JpegEncPutByte(value >> 8);
        JpegEncPutByte(value);
    }
    void JpegEncWriteBytes(const u8* values, s32 count) {
        for (s32 i = 0; i < count; ++i)
            JpegEncPutByte(values[i]);
    }

    // ---- Entropy-coded data

    // Up to 32 bits; those above them are 0.
    void JpegEncPutBits(u32 bits, s32 count) {
        free_ -= count;
        if (free_ >= 0) {
            window_ = window_ << count | bits;
        } else {
            next_ = Write(next_, end_, window_ << (count + free_) | bits >> -free_);
            free_ += 64;
            window_ = bits;  // those that are out already will be shifted out
        }
    }

    // Fills the last byte with 1 bits.
    void JpegEncFinish();

 private:
    // Writes eight bytes, with a 0 behind each 0xFF, and answers the next position.
    static u8* Write(u8* next, u8* end, u64 bytes);

    u64 window_ = 0;  // the last 64 - free_ bits wait to be written
    s32 free_ = 64;
    u8* ptOutBuf;
    u8* next_;
    u8* end_;
};

}  // namespace orv::jpegenc
