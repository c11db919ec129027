// Decodes bins. A reader is a working copy of the engine that lives in registers while a function runs:
//
//     CabacReader cabac(context.tCabac);
//     while (cabac.H264DecCabacDecodeDecision(63)) ...
//
// Its destructor stores the state back, so one engine has one reader at a time.
#pragma once

#include <array>
#include <bit>
#include <cstring>

#include "common/cabac/cabac_states.h"
#include "h264dec/include/cabac.h"

namespace orv::h264dec {

// By state.
inline constexpr std::array<H264DecCabacContext, 128> kCabacStates = [] {
    std::array<H264DecCabacContext, 128> states{};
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

// condition ? a : b, and never a branch.
template <class T>
[[gnu::always_inline]] inline T Select(u32 condition, T a, T b) {
    asm("test %[condition], %[condition]\n\tcmovnz %[a], %[b]"
        : [b] "+r"(b)
        : [condition] "r"(condition), [a] "r"(a)
        : "cc");
    return b;
}

class CabacReader {
 public:
    explicit CabacReader(H264DecCabacEngine& engine)
        : engine_(engine),
          value_(engine.value),
          range_(engine.u32Range),
          bits_(engine.l32BitsLeft),
          position_(engine.position) {}
    CabacReader(const CabacReader&) = delete;
    ~CabacReader() { Store(); }

    void Store() const {
        engine_.value = value_;
        engine_.u32Range = range_;
        engine_.l32BitsLeft = bits_;
        engine_.position = position_;
    }

    [[gnu::always_inline]] u32 H264DecCabacDecodeDecision(u32 context) {
        return H264DecCabacDecodeDecision(&engine_.atContext[context]);
    }

    [[gnu::always_inline]] u32 H264DecCabacDecodeDecision(H264DecCabacContext* context) {
        const H264DecCabacContext state = *context;
        const u32 rangeLps = state.RangeLps(range_), rangeMps = range_ - rangeLps;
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
    [[gnu::always_inline]] u32 FlatDecision(H264DecCabacContext* context) {
        const H264DecCabacContext state = *context;
        const u32 rangeLps = state.RangeLps(range_), rangeMps = range_ - rangeLps;
        const size_t limit = static_cast<size_t>(rangeMps) << kOffsetShift;
        const u32 lps = value_ >= limit;
        value_ = Select(lps, value_ - limit, value_);
        *context = kCabacStates[Select(lps, u32{state.u8NextLps}, u32{state.u8NextMps})];
        // Both outcomes are renormalised before it is known which one holds.
        const u32 shiftLps = ShiftFor(rangeLps), shiftMps = ShiftFor(rangeMps);
        range_ = Select(lps, rangeLps << shiftLps, rangeMps << shiftMps);
        Shift(Select(lps, shiftLps, shiftMps));
        return (state.u8State ^ lps) & 1;
    }

    [[gnu::always_inline]] u32 H264DecCabacDecodeBypass() {
        const size_t limit = static_cast<size_t>(range_) << (kOffsetShift - 1);
        const u32 bin = value_ >= limit;
        value_ -= limit & (0 - static_cast<size_t>(bin));
        Shift(1);
        return bin;
    }

    // An Exp-Golomb code of order k in bypass bins; orders that no valid stream reaches end it.
    [[gnu::always_inline]] u32 BypassExpGolomb(u32 k) {
        u32 value = 0;
        for (; k < 16 && H264DecCabacDecodeBypass(); ++k)
            value += 1u << k;
        u32 suffix = 0;
        while (k-- > 0)
            suffix = suffix << 1 | H264DecCabacDecodeBypass();
        return value + suffix;
    }

    // 1 ends the arithmetic code; the state then stays as it is.
    [[gnu::always_inline]] u32 H264DecCabacDecodeTerminate() {
        if (value_ >= static_cast<size_t>(range_ - 2) << kOffsetShift) return 1;
        range_ -= 2;
        Renormalise();
        return 0;
    }

 private:
    static constexpr u32 kWordBits = 8 * sizeof(size_t);
    static constexpr u32 kOffsetShift = kWordBits - 9;
    static constexpr u32 kFetchBits = kWordBits - 16;

    [[gnu::always_inline]] static u32 ShiftFor(u32 range) { return static_cast<u32>(__builtin_clz(range)) - 23; }

    [[gnu::always_inline]] void Renormalise() {
        const u32 shift = ShiftFor(range_);
        range_ <<= shift;
        Shift(shift);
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

    friend void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end);

    H264DecCabacEngine& engine_;
    size_t value_;
    u32 range_;
    s32 bits_;
    ptrdiff_t position_;
};

// Starts the engine on the bytes from data to end.
void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end);

// Context variables at the start of a slice; the type is an H264DecSliceType.
void H264DecCabacCtxInit(H264DecCabacEngine& engine, u8 sliceType, s32 qp, u8 cabacInitIdc);

// First whole byte behind what has been decoded: I_PCM samples start there. May lie behind the end.
inline ptrdiff_t CabacBytesLeft(const H264DecCabacEngine& engine) {
    return engine.l32BitsLeft / 8 - engine.position;
}

// More was decoded than there is.
inline bool CabacOverrun(const H264DecCabacEngine& engine) {
    return engine.position * 8 > engine.l32BitsLeft;
}

}  // namespace orv::h264dec
