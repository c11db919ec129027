// Reads marker segments and entropy-coded bits of a JPEG file. Past the end come zeros, and Overrun() tells.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv::jpegdec {

enum JpegMarker : u8 {
    JPEG_SOF0 = 0xC0,
    JPEG_DHT = 0xC4,
    JPEG_SOF7 = 0xC7,
    JPEG_DAC = 0xCC,
    JPEG_RST0 = 0xD0,
    JPEG_RST7 = 0xD7,
    JPEG_SOI = 0xD8,
    JPEG_EOI = 0xD9,
    JPEG_SOS = 0xDA,
    JPEG_DQT = 0xDB,
    JPEG_DRI = 0xDD,
    JPEG_DHP = 0xDE,
    JPEG_EXP = 0xDF,
    JPEG_APP0 = 0xE0,
    JPEG_APP1 = 0xE1,
    JPEG_TEM = 0x01
};

class JpegReader {
 public:
    JpegReader(const u8* data, size_t bytes) : ptCur(data), ptEnd(data + bytes) {}

    bool Overrun() const { return bits_ < 0; }

    // ---- Marker segments

    bool AtEnd() const { return ptCur >= ptEnd; }
    size_t BytesLeft() const { return static_cast<size_t>(ptEnd - ptCur); }

    u32 Byte() {
        if (AtEnd()) {
            bits_ = -1;
            return 0;
        }
        return *ptCur++;
    }
    u32 Word() {
        const u32 high = Byte();
        return high << 8 | Byte();
    }
    u32 DoubleWord() {
        const u32 high = Word();
        return high << 16 | Word();
    }
    // The code of the marker that stands here, 0 when there is none.
    u32 Marker() {
        if (Byte() != 0xFF) return 0;
        u32 code = Byte();
        while (code == 0xFF)  // filling
            code = Byte();
        return code;
    }
    void Skip(size_t bytes) { ptCur += bytes < BytesLeft() ? bytes : BytesLeft(); }

    // The contents of the segment whose length comes next; this reader moves past it.
    JpegReader Segment() {
        const size_t length = Word();
        const size_t bytes = length < 2 ? 0 : length - 2;
        const JpegReader segment(ptCur, bytes < BytesLeft() ? bytes : BytesLeft());
        Skip(bytes);
        return segment;
    }

    // ---- Entropy-coded data: at least 32 bits are valid after Refill, unless a marker or the end is near

    // The next bits, the first on top.
    u64 Window() const { return window_; }

    void Consume(s32 count) {
        window_ <<= count;
        bits_ -= count;
    }

    void Refill() {
        if (bits_ >= 32) return;
        u64 bytes;
        if (ptEnd - ptCur >= 8 && !HasFF(bytes = Load(ptCur))) {
            // The bits of a byte that fits only partly are loaded again with the next refill.
            window_ |= bytes >> bits_;
            const s32 taken = (64 - bits_) >> 3;
            ptCur += taken;
            bits_ += 8 * taken;
        } else {
            *this = RefillBytewise(*this);
        }
    }

    // Leaves the entropy-coded data for the marker behind it, or for the end. Answers whether whole bytes in front
    // of it, other than padding, had not been read.
    bool SeekMarker();

 private:
    static u64 Load(const u8* p) {
        u64 value;
        std::memcpy(&value, p, sizeof value);
        return __builtin_bswap64(value);
    }
    static bool HasFF(u64 bytes) {
        constexpr u64 kLowBits = 0x0101010101010101;
        return (~bytes - kLowBits) & bytes & kLowBits << 7;
    }
    // In entropy-coded data 0xFF 0x00 stands for a byte 0xFF. One at the very end was a marker.
    bool AtMarker() const { return !AtEnd() && *ptCur == 0xFF && (BytesLeft() < 2 || ptCur[1] != 0); }
    // By value, so that the caller's reader stays in registers.
    static JpegReader RefillBytewise(JpegReader reader);

    u64 window_ = 0;
    s32 bits_ = 0;  // valid bits of the window; negative after reading past the end
    const u8* ptCur;
    const u8* ptEnd;
};

}  // namespace orv::jpegdec
