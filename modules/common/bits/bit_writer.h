// Writes bits, most significant bit first, into a buffer whose end it knows: what does not fit is counted but not
// stored, and Overflow() tells.
//
//     BitWriter writer(buffer, capacity);
//     writer.Ue(id);
//     writer.TrailingBits();
//     const s64 bytes = writer.Flush();
//     if (writer.Overflow()) return kErrors["..."];
//
// Inner loops work on a local copy, which then lives in registers, and store it back at their end. A copy also marks a
// place to come back to.
#pragma once

#include <bit>
#include <cstring>

#include "common/base/types.h"

namespace orv {

class BitWriter {
 public:
    BitWriter() = default;
    BitWriter(u8* data, s64 capacity) : data_(data), capacity_(static_cast<ptrdiff_t>(capacity)) {}

    // u(n), 0 to 32 bits; the value has no bits above them.
    [[gnu::always_inline]] void Bits(u32 value, u32 bits) {
        window_ = window_ << bits | value;
        held_ += bits;
        if (held_ < 32) return;
        held_ -= 32;
        const u32 word = __builtin_bswap32(static_cast<u32>(window_ >> held_));
        if (stored_ + 4 <= capacity_) [[likely]]
            std::memcpy(data_ + stored_, &word, 4);
        else
            StoreWhatFits(data_, stored_, capacity_, word, 4);
        stored_ += 4;
    }

    void Flag(bool set) { Bits(set, 1); }

    // ue(v), up to 0xFFFFFFFE
    [[gnu::always_inline]] void Ue(u32 value) {
        const u32 width = static_cast<u32>(std::bit_width(value + 1));
        if (width > 16) [[unlikely]]
            Bits(0, width - 1);
        Bits(value + 1, width > 16 ? width : 2 * width - 1);
    }

    // se(v)
    [[gnu::always_inline]] void Se(s32 value) {
        Ue(value > 0 ? 2 * static_cast<u32>(value) - 1 : 0 - 2 * static_cast<u32>(value));
    }

    // Bits that the started byte still takes, 0 to 7; ByteAlign fills them with zeros.
    u32 BitsToByteEnd() const { return (0 - held_) & 7; }
    void ByteAlign() { Bits(0, BitsToByteEnd()); }

    // The end of a NAL unit's payload: a stop bit, then zeros.
    void TrailingBits() {
        Flag(true);
        ByteAlign();
    }

    // Ends the started byte with zeros and stores all that is held; writing may go on. Returns the bytes so far.
    s64 Flush() {
        ByteAlign();
        StoreWhatFits(data_, stored_, capacity_, __builtin_bswap32(static_cast<u32>(window_ << (32 - held_))),
                      held_ / 8);
        stored_ += held_ / 8;
        held_ = 0;
        return stored_;
    }

    // Bits written so far, also those that did not fit.
    s64 Position() const { return s64{stored_} * 8 + held_; }
    bool Overflow() const { return Position() > s64{capacity_} * 8; }

    u8* Data() const { return data_; }

 private:
    // Not a member of the object, so that a local writer's address is never taken.
    [[gnu::noinline]] static void StoreWhatFits(u8* data, ptrdiff_t at, ptrdiff_t capacity, u32 word, u32 bytes) {
        for (; bytes > 0 && at < capacity; --bytes, word >>= 8)
            data[at++] = static_cast<u8>(word);
    }

    u64 window_ = 0;  // the last bits written, at the bottom
    u32 held_ = 0;    // how many of them are not stored yet: fewer than 32
    u8* data_ = nullptr;
    ptrdiff_t stored_ = 0;
    ptrdiff_t capacity_ = 0;
};

}  // namespace orv
