// The arithmetic coder of H.264 and H.265. Like BitWriter it knows the end of its buffer: what does not fit is counted
// but not stored, and Overflow() tells.
//
//     const s64 header = writer.Flush();
//     CabacEncoder coder(writer.Data(), capacity, header);
//     coder.Decision(states[3], bin);
//     coder.Continue();                   // between macroblocks or coding tree units
//     const s64 bytes = coder.Finish();   // after the last one; the header's bytes included
//
// Inner loops work on a local copy, which then lives in registers, and store it back at their end.
#pragma once

#include <array>
#include <bit>
#include <cstring>

#include "common/base/types.h"
#include "common/cabac/cabac_states.h"

namespace orv {

// The model after a bin, by state and bin.
inline constexpr auto kCabacNextState = [] {
    std::array<std::array<CabacState, 2>, 128> next{};
    for (u32 state = 0; state < 128; ++state) {
        const u32 index = state / 2, likely = state % 2;
        next[state][likely] = static_cast<CabacState>(kCabacNextMps[index] * 2u + likely);
        next[state][1 - likely] = static_cast<CabacState>(kCabacNextLps[index] * 2u + (index ? likely : 1 - likely));
    }
    return next;
}();

class CabacEncoder {
 public:
    CabacEncoder() = default;
    // The code starts behind the first `used` bytes of the buffer.
    CabacEncoder(u8* data, s64 capacity, s64 used = 0)
        : data_(data), stored_(static_cast<ptrdiff_t>(used)), capacity_(static_cast<ptrdiff_t>(capacity)) {}

    [[gnu::always_inline]] void Decision(CabacState& model, bool bin) {
        const u32 state = static_cast<u32>(model);
        const u32 unlikelyRange = kCabacRangeLps[state / 2][range_ / 64 - 4];
        const u32 likelyRange = range_ - unlikelyRange;
        const u32 unlikely = 0 - ((state ^ bin) & 1);  // a mask: bins cannot be foreseen, so there is no branch
        model = kCabacNextState[state][bin];
        low_ += likelyRange & unlikely;
        Renormalise(likelyRange ^ ((likelyRange ^ unlikelyRange) & unlikely));
    }

    [[gnu::always_inline]] void Bypass(bool bin) { ShiftIn(bin, 1); }

    // 0 to 32 bypass bins, the highest first; the value has no bits above them.
    [[gnu::always_inline]] void BypassBins(u32 value, u32 count) {
        if (count > 16) [[unlikely]] {
            ShiftIn(value >> 16, count - 16);
            value &= 0xFFFF;
            count = 16;
        }
        ShiftIn(value, count);
    }

    // The Exp-Golomb code of this order in bypass bins; values below 2^30.
    [[gnu::always_inline]] void BypassExpGolomb(u32 value, u32 order) {
        const u32 shifted = value + (1u << order);
        const u32 suffixBins = static_cast<u32>(std::bit_width(shifted)) - 1;
        const u32 ones = suffixBins - order;
        BypassBins((2u << ones) - 2, ones + 1);
        BypassBins(shifted - (1u << suffixBins), suffixBins);
    }

    // The terminating bin with value 0: the slice goes on.
    [[gnu::always_inline]] void Continue() { Renormalise(range_ - 2); }

    // The terminating bin with value 1, the rest of the code, the stop bit and zeros up to the end of its byte.
    // Returns the bytes in the buffer.
    s64 Finish() {
        low_ = (low_ + range_ - 2) | 1;
        const u32 bits = pending_ + kRangeBits, bytes = (bits + 7) / 8;
        Store(data_, stored_, capacity_, low_ << (8 * bytes - bits), bytes);
        stored_ += bytes;
        low_ = pending_ = 0;
        return stored_;
    }

    // Bits so far, also those that did not fit.
    s64 Position() const { return s64{stored_} * 8 + pending_; }
    bool Overflow() const { return Position() > s64{capacity_} * 8; }

 private:
    static constexpr u32 kRangeBits = 9;

    [[gnu::always_inline]] void Renormalise(u32 range) {
        const u32 shift = static_cast<u32>(__builtin_clz(range)) - (32 - kRangeBits);
        range_ = range << shift;
        low_ <<= shift;
        Advance(shift);
    }

    [[gnu::always_inline]] void ShiftIn(u32 bins, u32 count) {
        low_ = (low_ << count) + bins * range_;
        Advance(count);
    }

    [[gnu::always_inline]] void Advance(u32 bits) {
        pending_ += bits;
        if (pending_ < 32) [[likely]]
            return;
        pending_ -= 32;
        const u32 kept = pending_ + kRangeBits;
        Store(data_, stored_, capacity_, low_ >> kept, 4);
        stored_ += 4;
        low_ &= (u64{1} << kept) - 1;
    }

    // Stores the low bytes of the code and adds the bit above them to the bytes before, which never carry beyond the
    // start of the code. Not a member of the object, so that a local coder's address is never taken.
    [[gnu::noinline]] static void Store(u8* data, ptrdiff_t at, ptrdiff_t capacity, u64 code, u32 bytes) {
        if (at + static_cast<ptrdiff_t>(bytes) > capacity) return;
        if (code >> (8 * bytes))
            for (ptrdiff_t before = at - 1; ++data[before] == 0;)
                --before;
        if (bytes == 4) [[likely]] {
            const u32 word = __builtin_bswap32(static_cast<u32>(code));
            std::memcpy(data + at, &word, 4);
            return;
        }
        while (bytes-- > 0)
            data[at++] = static_cast<u8>(code >> (8 * bytes));
    }

    u64 low_ = 0;  // the interval's start: 9 bits, the pending bits above them, and a carry
    u32 range_ = 510;
    u32 pending_ = 0;  // fewer than 32
    u8* data_ = nullptr;
    ptrdiff_t stored_ = 0;
    ptrdiff_t capacity_ = 0;
};

}  // namespace orv
