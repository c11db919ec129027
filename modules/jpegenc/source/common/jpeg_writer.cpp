/*
 * Moves the bit window to the buffer, adding the zero byte that JPEG requires behind each 0xFF of
 * entropy-coded data. JpegEncFinish must follow the last bits, before the next marker.
 */
#include "jpegenc/include/jpeg_writer.h"

#include <cstring>

namespace orv::jpegenc {

u8* JpegWriter::Write(u8* next, u8* end, u64 bytes) {
    constexpr u64 kLowBits = 0x0101010101010101;
    const bool stuffing = (~bytes - kLowBits) & bytes & kLowBits << 7;  // there is a byte 0xFF
    // Answering end makes Full() true for good, so later output is dropped as well.
    if (end - next < 16) return end;                                    // what they may take with stuffing
    if (!stuffing) {
        bytes = __builtin_bswap64(bytes);
        std::memcpy(next, &bytes, sizeof bytes);
        return next + sizeof bytes;
    }
    for (s32 shift = 56; shift >= 0; shift -= 8) {
        *next++ = static_cast<u8>(bytes >> shift);
        if (next[-1] == 0xFF) *next++ = 0;
    }
    return next;
}

void JpegWriter::JpegEncFinish() {
    // With 3 bits waiting, free_ is 61 and five 1 bits complete the byte.
    const s32 filling = free_ & 7;
    JpegEncPutBits((1u << filling) - 1, filling);
    for (; free_ < 64; free_ += 8) {
        const u32 byte = static_cast<u8>(window_ >> (56 - free_));
        JpegEncPutByte(byte);
        if (byte == 0xFF) JpegEncPutByte(0);
    }
}

}  // namespace orv::jpegenc
