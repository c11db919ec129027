// Decodes the bins of H.264 and H.265. A reader is a working copy of the engine that lives in registers while a
// function runs:
//
//     BasicCabacReader cabac(context.tCabac);
//     while (cabac.Decision(63)) ...
//
// Its destructor stores the state back, so one engine has one reader at a time.
#pragma once

#include <array>
#include <bit>
#include <cstring>

#include "common/cabac/cabac_states.h"

namespace orv {

// A context variable with all that a decision looks up for its state.
struct alignas(8) CabacContext {
    u32 rangesLps;  // four bytes, by bits 6 and 7 of the range: shifting a word is faster than loading a byte
    u8 u8State;     // pStateIdx << 1 | valMPS
    u8 u8NextMps;   // the state after the most
    u8 u8NextLps;   // and after the least probable symbol

    static u32 RangeLps(u32 ranges, u32 range) { return ranges >> ((range >> 3) & 24) & 0xFF; }
};

template <s32 kContexts>
struct CabacEngine {
    size_t value;        // the 9 bits of the offset at the top, the bits fetched ahead below them, then zeros
    u32 u32Range;        // 256..510
    s32 l32BitsLeft;     // bits fetched ahead
    ptrdiff_t position;  // next byte to fetch, counted from pu8End: from 0 on zeros are fetched
    const u8* pu8End;    // of the payload; at least 8 bytes before it are readable
    u8 au8Short[8];      // holds payloads shorter than that
    CabacContext atContext[kContexts];
};

// By state.
inline constexpr std::array<CabacContext, 128> kCabacStates = [] {
    std::array<CabacContext, 128> states{};
    for (u32 s = 0; s < 128; ++s) {
        const u32 index = s >> 1, mps = s & 1;
        for (u32 i = 0; i < 4; ++i)
            states[s].rangesLps |= static_cast<u32>(kCabacRangeLps[index][i]) << 8 * i;
        states[s].u8State = static_cast<u8>(s);
        states[s].u8NextMps = static_cast<u8>(kCabacNextMps[index] << 1 | mps);
        states[s].u8NextLps = static_cast<u8>(kCabacNextLps[index] << 1 | (index == 0 ? mps ^ 1 : mps));
    }
    return states;
}();

// A context at the start of a slice.
inline CabacContext CabacContextAtStart(s32 slope, s32 offset, s32 qp) {
    return kCabacStates[static_cast<u8>(CabacInitialState(slope, offset, qp))];
}

// condition ? a : b, and never a branch.
template <class T>
[[gnu::always_inline]] inline T Select(u32 condition, T a, T b) {
    asm("test %[condition], %[condition]\n\tcmovnz %[a], %[b]"
        : [b] "+r"(b)
        : [condition] "r"(condition), [a] "r"(a)
        : "cc");
    return b;
}

template <class Engine>
class BasicCabacReader {
 public:
    explicit BasicCabacReader(Engine& engine)
        : engine_(engine),
          value_(engine.value),
          range_(engine.u32Range),
          bits_(engine.l32BitsLeft),
          position_(engine.position) {}
    BasicCabacReader(const BasicCabacReader&) = delete;
    ~BasicCabacReader() { Store(); }

    // Starts the engine on the bytes from data to end; its contexts stay as they are.
    static void Start(Engine& engine, const u8* data, const u8* end) {
        constexpr ptrdiff_t kShort = sizeof(engine.au8Short);
        ptrdiff_t bytes = end - data;
        if (bytes < kShort) {
            u8 copy[kShort] = {};
            std::memcpy(copy + kShort - bytes, data, static_cast<size_t>(bytes));
            std::memcpy(engine.au8Short, copy, kShort);
            end = engine.au8Short + kShort;
        }
        engine.pu8End = end;
        engine.position = -bytes;
        engine.value = 0;
        engine.u32Range = 510;
        engine.l32BitsLeft = -9;
        BasicCabacReader(engine).Fetch();
    }

    void Store() const {
        engine_.value = value_;
        engine_.u32Range = range_;
        engine_.l32BitsLeft = bits_;
        engine_.position = position_;
    }

    [[gnu::always_inline]] u32 Decision(u32 context) { return Decision(&engine_.atContext[context]); }

    [[gnu::always_inline]] u32 Decision(CabacContext* context) {
        const CabacContext state = *context;
        const u32 rangeLps = CabacContext::RangeLps(state.rangesLps, range_), rangeMps = range_ - rangeLps;
        const size_t limit = static_cast<size_t>(rangeMps) << kOffsetShift;
        if (value_ >= limit) {
            value_ -= limit;
            *context = kCabacStates[state.u8NextLps];
            range_ = rangeLps;
            Renormalise();
            return (state.u8State & 1) ^ 1;
        }
        *context = kCabacStates[state.u8NextMps];
        range_ = rangeMps;
        Renormalise();
        return state.u8State & 1;
    }

    // The same without a branch, for bins that are hard to foresee and only choose what is read next.
    [[gnu::always_inline]] u32 FlatDecision(u32 context) { return FlatDecision(&engine_.atContext[context]); }

    [[gnu::always_inline]] u32 FlatDecision(CabacContext* context) { return FlatDecision(context, context->rangesLps); }

    // For a caller that has loaded the context's ranges before it knew that this context would be next.
    [[gnu::always_inline]] u32 FlatDecision(CabacContext* context, u32 rangesLps) {
        const u32 state = context->u8State, rangeLps = CabacContext::RangeLps(rangesLps, range_);
        u32 range = range_ - rangeLps, next = context->u8NextMps;
        size_t value = value_, limit = static_cast<size_t>(range) << kOffsetShift;
        // One comparison chooses all three; the limit turns into a mask that is set for the most probable symbol.
        asm("cmp %[limit], %[value]\n\t"
            "cmovae %[valueLps], %[value]\n\t"
            "cmovae %[rangeLps], %[range]\n\t"
            "cmovae %[nextLps], %[next]\n\t"
            "sbb %[limit], %[limit]"
            : [value] "+&r"(value), [range] "+&r"(range), [next] "+&r"(next), [limit] "+&r"(limit)
            : [valueLps] "rm"(value - limit), [rangeLps] "rm"(rangeLps), [nextLps] "rm"(u32{context->u8NextLps})
            : "cc");
        *context = kCabacStates[next];
        value_ = value;
        range_ = range;
        Renormalise();
        return ((state ^ 1) ^ static_cast<u32>(limit)) & 1;
    }

    [[gnu::always_inline]] u32 Bypass() {
        const size_t limit = static_cast<size_t>(range_) << (kOffsetShift - 1);
        const u32 bin = value_ >= limit;
        value_ -= limit & (0 - static_cast<size_t>(bin));
        Shift(1);
        return bin;
    }

    // The next eight bypass bins, the first on top: they are the quotient of the offset and the range.
    [[gnu::always_inline]] u32 PeekBypass8() {
        if (bits_ < 8) Fetch();
        return static_cast<u32>(value_ >> (kOffsetShift - 8)) / range_ & 0xFF;
    }

    // Passes over the first `count` of these bins.
    [[gnu::always_inline]] void SkipBypass(u32 peeked, u32 count) {
        value_ -= static_cast<size_t>((peeked >> (8 - count)) * range_) << (kOffsetShift - count);
        Shift(count);
    }

    // 0 to 32 bypass bins as a number.
    [[gnu::always_inline]] u32 BypassBits(u32 count) {
        u32 bins = 0;
        while (count > 0) {
            const u32 peeked = PeekBypass8(), taken = count < 8 ? count : 8;
            SkipBypass(peeked, taken);
            bins = bins << taken | peeked >> (8 - taken);
            count -= taken;
        }
        return bins;
    }

    // An Exp-Golomb code of order k in bypass bins; orders that no valid stream reaches end it.
    [[gnu::always_inline]] u32 BypassExpGolomb(u32 k) {
        u32 value = 0;
        for (; k < 16 && Bypass(); ++k)
            value += 1u << k;
        u32 suffix = 0;
        while (k-- > 0)
            suffix = suffix << 1 | Bypass();
        return value + suffix;
    }

    // 1 ends the arithmetic code; the state then stays as it is.
    [[gnu::always_inline]] u32 Terminate() {
        if (value_ >= static_cast<size_t>(range_ - 2) << kOffsetShift) return 1;
        range_ -= 2;
        Renormalise();
        return 0;
    }

 private:
    static constexpr u32 kWordBits = 8 * sizeof(size_t);
    static constexpr u32 kOffsetShift = kWordBits - 9;
    static constexpr u32 kFetchBits = kWordBits - 16;

    // Brings the highest bit of the range to bit 8.
    [[gnu::always_inline]] void Renormalise() {
        const u32 highest = static_cast<u32>(__builtin_clz(range_)) ^ 31;
        range_ = range_ << 8 >> highest;
        Shift(8 - highest);
    }

    [[gnu::always_inline]] void Shift(u32 shift) {
        value_ <<= shift;
        bits_ -= static_cast<s32>(shift);
        if (bits_ <= 0) Fetch();  // a bypass bin looks at one bit more than a decision
    }

    [[gnu::always_inline]] void Fetch() {
        constexpr ptrdiff_t kWordBytes = sizeof(size_t);
        size_t word = 0;
        if (position_ <= -kWordBytes) {
            word = Load(engine_.pu8End + position_);
        } else if (position_ < 0) {
            word = Load(engine_.pu8End - kWordBytes) << (8 * (kWordBytes + position_));
        }
        position_ += kFetchBits / 8;
        value_ |= word >> (kWordBits - kFetchBits) << (7 - bits_);
        bits_ += kFetchBits;
    }

    [[gnu::always_inline]] static size_t Load(const u8* bytes) {
        size_t word;
        std::memcpy(&word, bytes, sizeof(word));
        if constexpr (sizeof(word) == 8)
            return __builtin_bswap64(word);
        else
            return __builtin_bswap32(word);
    }

    Engine& engine_;
    size_t value_;
    u32 range_;
    s32 bits_;
    ptrdiff_t position_;
};

// First whole byte behind what has been decoded: PCM samples start there. May lie behind the end.
template <s32 kContexts>
ptrdiff_t CabacBytesLeft(const CabacEngine<kContexts>& engine) {
    return engine.l32BitsLeft / 8 - engine.position;
}

// More was decoded than there is.
template <s32 kContexts>
bool CabacOverrun(const CabacEngine<kContexts>& engine) {
    return engine.position * 8 > engine.l32BitsLeft;
}

}  // namespace orv
