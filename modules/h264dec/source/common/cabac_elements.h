// The syntax elements of CABAC macroblocks: their binarisations, and the contexts that their bins take.
#pragma once

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// The macroblocks that contexts depend on. One that is missing is stood in for by a record that raises none.
struct CabacNeighbours {
    const H264DecMbNbInfo &left, &top;

    explicit CabacNeighbours(const H264DecSliceContext& context)
        : left(context.u8MbAvail & kNbLeft ? *context.ptLeftMbNb : kMissing),
          top(context.u8MbAvail & kNbTop ? *context.ptTopMbNb : kMissing) {}

    // Of how many of the two this is true.
    template <class Condition>
    u32 Count(Condition holds) const {
        return u32{holds(left)} + u32{holds(top)};
    }

 private:
    static constexpr H264DecMbNbInfo kMissing = [] {
        H264DecMbNbInfo record = {};
        record.s8MbType = kMbSkip;
        record.u8Cbp = 0x0F;
        return record;
    }();
};

inline bool H264DecCabacMbSkipFlag(H264DecCabacEngine& engine, const CabacNeighbours& around, u8 sliceType) {
    const u32 coded = around.Count([](const H264DecMbNbInfo& mb) { return mb.s8MbType != kMbSkip; });
    return CabacReader(engine).Decision((sliceType == kSliceP ? 11 : 24) + coded);
}

// The types behind I_NxN: `first` is the context of the luma bit. In P and B slices (step 0) the two chroma bits share
// a context, as do the two mode bits.
inline u32 ReadIntraMbType(H264DecCabacEngine& engine, u32 first, u32 step) {
    CabacReader cabac(engine);
    if (cabac.Terminate()) return 25;
    u32 type = 1 + 12 * cabac.FlatDecision(first);
    if (cabac.Decision(first + 1)) type += 4 + 4 * cabac.FlatDecision(first + 1 + step);
    type += 2 * cabac.FlatDecision(first + 2 + step);
    return type + cabac.FlatDecision(first + 2 + 2 * step);
}

// As in the standard's tables of the slice type.
inline u32 H264DecCabacMbType(H264DecCabacEngine& engine, const CabacNeighbours& around, u8 sliceType) {
    const auto decide = [&](u32 context) { return CabacReader(engine).Decision(context); };
    const auto bit = [&](u32 context) { return CabacReader(engine).FlatDecision(context); };
    if (sliceType == kSliceI) {
        const u32 whole = around.Count([](const H264DecMbNbInfo& mb) { return mb.s8MbType >= kMbIntra16x16; });
        return decide(3 + whole) ? ReadIntraMbType(engine, 6, 1) : 0;
    }
    if (sliceType == kSliceP) {
        if (decide(14)) return 5 + (decide(17) ? ReadIntraMbType(engine, 18, 0) : 0);
        return decide(15) ? 2 - bit(17) : 3 * bit(16);
    }
    const auto moves = [](const H264DecMbNbInfo& mb) { return mb.s8MbType != kMbSkip && mb.s8MbType != kMbDirect; };
    if (!decide(27 + around.Count(moves))) return 0;
    if (!decide(30)) return 1 + bit(32);
    u32 bits = bit(31);
    for (u32 i = 0; i < 3; ++i)
        bits = bits << 1 | bit(32);
    if (bits < 8) return 3 + bits;
    if (bits == 13) return 23 + (decide(32) ? ReadIntraMbType(engine, 33, 0) : 0);
    if (bits == 14) return 11;
    if (bits == 15) return 22;
    return 2 * bits - 4 + bit(32);
}

inline u32 H264DecCabacSubMbTypeP(H264DecCabacEngine& engine) {
    CabacReader cabac(engine);
    if (cabac.Decision(21)) return 0;
    if (!cabac.Decision(22)) return 1;
    return 3 - cabac.FlatDecision(23);
}

inline u32 H264DecCabacSubMbTypeB(H264DecCabacEngine& engine) {
    CabacReader cabac(engine);
    if (!cabac.Decision(36)) return 0;
    if (!cabac.Decision(37)) return 1 + cabac.FlatDecision(39);
    u32 type = 3;
    if (cabac.Decision(38)) {
        if (cabac.Decision(39)) return 11 + cabac.FlatDecision(39);
        type = 7;
    }
    type += 2 * cabac.FlatDecision(39);
    return type + cabac.FlatDecision(39);
}

inline bool H264DecCabacTransform8x8Flag(H264DecCabacEngine& engine, const CabacNeighbours& around) {
    return CabacReader(engine).FlatDecision(399u + around.left.u8Transform8x8Flag + around.top.u8Transform8x8Flag);
}

// rem_intra_pred_mode, or -1 for the predicted mode.
inline s32 ReadIntraPredMode(H264DecCabacEngine& engine) {
    CabacReader cabac(engine);
    if (cabac.Decision(68)) return -1;
    u32 mode = cabac.FlatDecision(69);
    mode |= cabac.FlatDecision(69) << 1;
    return static_cast<s32>(mode | cabac.FlatDecision(69) << 2);
}

inline u32 H264DecCabacIntraChromaPredMode(H264DecCabacEngine& engine, const CabacNeighbours& around) {
    CabacReader cabac(engine);
    const u32 directed = around.Count([](const H264DecMbNbInfo& mb) { return mb.u8IntraChromaPredMode != 0; });
    if (!cabac.Decision(64 + directed)) return 0;
    if (!cabac.Decision(67)) return 1;
    return 2 + cabac.FlatDecision(67);
}

// A neighbouring quadrant without coefficients raises the context.
inline u32 ReadCbpLuma(H264DecCabacEngine& engine, const CabacNeighbours& around) {
    CabacReader cabac(engine);
    const u32 left = around.left.u8Cbp, top = around.top.u8Cbp;
    u32 pattern = cabac.FlatDecision(73 + (~left >> 1 & 1) + (~top >> 1 & 2));
    pattern |= cabac.FlatDecision(73 + (~pattern & 1) + (~top >> 2 & 2)) << 1;
    pattern |= cabac.FlatDecision(73 + (~left >> 3 & 1) + (~pattern << 1 & 2)) << 2;
    return pattern | cabac.FlatDecision(73 + (~pattern >> 2 & 1) + (~pattern & 2)) << 3;
}

inline u32 H264DecCabacCbpChroma(H264DecCabacEngine& engine, const CabacNeighbours& around) {
    CabacReader cabac(engine);
    const u32 left = around.left.u8Cbp >> 4, top = around.top.u8Cbp >> 4;
    if (!cabac.Decision(77u + (left != 0) + 2 * (top != 0))) return 0;
    return 1 + cabac.FlatDecision(81u + (left == 2) + 2 * (top == 2));
}

inline s32 ReadQpDelta(H264DecCabacEngine& engine, s32 previousDelta) {
    constexpr s32 kRefusedCode = 53;  // the first beyond the range
    CabacReader cabac(engine);
    if (!cabac.Decision(60u + (previousDelta != 0))) return 0;
    s32 code = 1;
    for (u32 context = 62; code < kRefusedCode && cabac.Decision(context); context = 63)
        ++code;
    return code & 1 ? (code + 1) / 2 : -(code / 2);
}

// `left` and `top`: 1 where the partition there has an index above 0. Stops at a value that no list has.
inline u32 H264DecCabacRefIdx(H264DecCabacEngine& engine, u32 left, u32 top) {
    CabacReader cabac(engine);
    if (!cabac.Decision(54 + left + 2 * top)) return 0;
    u32 value = 1;
    for (u32 context = 58; value < H264DecRefPicList::kEntries && cabac.Decision(context); context = 59)
        ++value;
    return value;
}

// One component (0 horizontal, 1 vertical), by the magnitudes of that component to the left and above.
inline s32 H264DecCabacMvd(H264DecCabacEngine& engine, u32 component, u32 neighbourSum) {
    constexpr u32 kLongestPrefix = 9;
    CabacReader cabac(engine);
    const u32 contexts = 40 + 7 * component;
    if (!cabac.Decision(contexts + (neighbourSum > 2) + (neighbourSum > 32))) return 0;
    u32 value = 1;
    for (u32 context = contexts + 3; value < kLongestPrefix && cabac.Decision(context); ++value)
        context += context < contexts + 6;
    if (value == kLongestPrefix) value += cabac.BypassExpGolomb(3);
    const u32 sign = 0 - cabac.Bypass();
    return static_cast<s32>((value ^ sign) - sign);
}

}  // namespace orv::h264dec
