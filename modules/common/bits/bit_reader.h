// Reads a payload bit by bit, most significant bit first. Past its end come zeros, and Overrun() tells.
//
//     BitReader reader = BitReader::Rbsp(unit + 1, bytes - 1);
//     const u32 id = reader.Ue();
//     if (id > 31 || reader.Overrun()) return kErrors["..."];
//
// Inner loops work on a local copy, which then lives in registers, and store it back at their end. They may fetch ahead
// for several codes at once: after Fetch() the next 56 bits can be had with Held() and Skip() alone.
#pragma once

#include <bit>
#include <cstring>

#include "common/base/types.h"

namespace orv {

class BitReader {
 public:
    BitReader() = default;
    BitReader(const u8* data, s64 bytes) : BitReader(data, bytes, bytes * 8) {}

    // Over the payload of a NAL unit without emulation prevention: it ends before its stop bit.
    static BitReader Rbsp(const u8* data, s64 bytes) {
        while (bytes > 0 && data[bytes - 1] == 0)
            --bytes;
        const s64 bits = bytes > 0 ? bytes * 8 - 1 - std::countr_zero(data[bytes - 1]) : 0;
        return BitReader(data, bytes, bits);
    }

    // The next 1 to 32 bits; Held() gives them when they have been fetched.
    [[gnu::always_inline]] u32 Peek(u32 bits) {
        if (held_ < 32) Fetch();
        return Held(bits);
    }
    [[gnu::always_inline]] u32 Held(u32 bits) const { return static_cast<u32>(window_ >> (64 - bits)); }

    // Makes sure of the next 56 bits.
    [[gnu::always_inline]] void Fetch() {
        if (data_ + bytes_ - next_ >= 8) {
            u64 word;
            std::memcpy(&word, next_, 8);
            // The bits below the held ones are those that the next filling brings again.
            window_ |= __builtin_bswap64(word) >> held_;
            next_ += (63 - held_) >> 3;
            held_ |= 56;
        } else {
            for (; held_ <= 56; held_ += 8) {
                if (next_ < data_ + bytes_)
                    window_ |= static_cast<u64>(*next_++) << (56 - held_);
                else
                    padding_ += 8;
            }
        }
    }

    // Passes over bits that were peeked at or fetched.
    [[gnu::always_inline]] void Skip(u32 bits) {
        window_ <<= bits;
        held_ -= static_cast<s32>(bits);
    }

    // u(n), 1 to 32 bits
    u32 Bits(u32 bits) {
        const u32 value = Peek(bits);
        Skip(bits);
        return value;
    }

    u32 Flag() { return Bits(1); }

    // ue(v), exact for every code; longer runs of zeros give 0xFFFFFFFF, which no caller accepts.
    u32 Ue() {
        const u32 next = Peek(32);
        const u32 zeros = static_cast<u32>(std::countl_zero(next));
        if (zeros < 16) {
            Skip(2 * zeros + 1);
            return (next >> (31 - 2 * zeros)) - 1;
        }
        Skip(zeros);
        return zeros < 32 ? Bits(zeros + 1) - 1 : ~0u;
    }

    // se(v)
    s32 Se() {
        const u32 code = Ue();
        const u32 magnitude = (code >> 1) + (code & 1);
        return static_cast<s32>(code & 1 ? magnitude : 0 - magnitude);
    }

    // te(v) for values 0 to max, max at least 1
    u32 Te(u32 max) { return max > 1 ? Ue() : Flag() ^ 1; }

    // Passes over the rest of a started byte.
    void ByteAlign() { Skip(static_cast<u32>(held_) & 7); }

    // Bits read so far, and those left; the latter turns negative past the end.
    s64 Position() const { return (next_ - data_) * 8 + padding_ - held_; }
    s64 BitsLeft() const { return endBit_ - Position(); }
    bool Overrun() const { return BitsLeft() < 0; }

    // For raw bytes inside the payload, at a byte boundary: where the next byte lies and how many there are; and the
    // way to go on behind them.
    const u8* BytePointer() const { return data_ + (Position() < bytes_ * 8 ? Position() / 8 : bytes_); }
    s64 BytesLeft() const { return data_ + bytes_ - BytePointer(); }
    void SkipBytes(s64 bytes) {
        const s64 target = Position() / 8 + bytes;
        next_ = data_ + (target < bytes_ ? target : bytes_);
        padding_ = target < bytes_ ? 0 : (target - bytes_) * 8;
        window_ = 0;
        held_ = 0;
    }

 private:
    BitReader(const u8* data, s64 bytes, s64 endBit) : data_(data), next_(data), bytes_(bytes), endBit_(endBit) {}

    u64 window_ = 0;  // the next bits, from the top
    s32 held_ = 0;    // how many of them count
    const u8* data_ = nullptr;
    const u8* next_ = nullptr;
    s64 bytes_ = 0;
    s64 endBit_ = 0;
    s64 padding_ = 0;  // zero bits handed out behind the last byte
};

}  // namespace orv
