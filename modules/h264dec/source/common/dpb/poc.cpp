// Picture order counts of all three types.
#include <algorithm>

#include "h264dec/include/dpb.h"

namespace orv::h264dec {
namespace {

// Modulo 2^32
struct Counts {
    u32 top, bottom;
};

Counts FromLsb(const H264DecSPS& sps, const H264DecSliceState& slice, H264DecPocState& state) {
    const s32 maxLsb = 1 << sps.u8Log2MaxPicOrderCntLsb;
    const s64 lsb = slice.l32PicOrderCntLsb, previous = state.l32PrevPicOrderCntLsb;
    u32 msb = state.u32PrevPicOrderCntMsb;
    if (lsb < previous && previous - lsb >= maxLsb / 2)
        msb += maxLsb;
    else if (lsb > previous && lsb - previous > maxLsb / 2)
        msb -= maxLsb;
    if (slice.u8NalRefIdc != 0) {
        state.u32PrevPicOrderCntMsb = msb;
        state.l32PrevPicOrderCntLsb = slice.l32PicOrderCntLsb;
    }
    const u32 top = msb + slice.l32PicOrderCntLsb;
    return {top, top + slice.l32DeltaPicOrderCntBottom};
}

Counts FromExpectedCycle(const H264DecSPS& sps, const H264DecSliceState& slice, s64 frameNumOffset) {
    const s64 cycle = sps.u8NumRefFramesInPicOrderCntCycle;
    s64 frames = cycle == 0 ? 0 : frameNumOffset + slice.l32FrameNum;
    if (slice.u8NalRefIdc == 0 && frames > 0) --frames;
    u32 expected = 0;
    if (frames > 0) {
        u32 cycleDelta = 0;
        for (s64 i = 0; i < cycle; ++i) {
            cycleDelta += sps.al32OffsetForRefFrame[i];
            if (i == (frames - 1) % cycle) expected += cycleDelta;
        }
        expected += static_cast<u32>((frames - 1) / cycle) * cycleDelta;
    }
    if (slice.u8NalRefIdc == 0) expected += sps.l32OffsetForNonRefPic;
    const u32 top = expected + slice.al32DeltaPicOrderCnt[0];
    return {top, top + sps.l32OffsetForTopToBottomField + slice.al32DeltaPicOrderCnt[1]};
}

Counts FromDecodingOrder(const H264DecSliceState& slice, s64 frameNumOffset) {
    const s64 count = slice.u8IdrFlag ? 0 : 2 * (frameNumOffset + slice.l32FrameNum) - (slice.u8NalRefIdc == 0);
    return {static_cast<u32>(count), static_cast<u32>(count)};
}

s64 NextOutputKey(s32 count, bool startsSequence, H264DecPocState& state) {
    // Pictures that follow the first one of a sequence may be shown before it, but not before the last sequence's.
    constexpr s32 kSequenceGap = 1 << 16;
    // Only a damaged header leaps further, and no number of them may use up the keys.
    constexpr s32 kLongestStep = 1 << 20;
    const s32 step = Clip3(-kLongestStep, kLongestStep, PocDistance(count, state.l32PrevPicOrderCnt));
    const s64 key = startsSequence ? state.s64LastKey + kSequenceGap : state.s64PrevKey + step;
    state.l32PrevPicOrderCnt = count;
    state.s64PrevKey = key;
    state.s64LastKey = std::max(state.s64LastKey, key);
    return key;
}

}  // namespace

H264DecPoc H264DecDecodePOC(const H264DecSPS& sps, const H264DecSliceState& slice, bool secondField,
                            H264DecPocState& state) {
    const bool restart = slice.u8IdrFlag && !secondField;
    if (restart) {
        state.u32PrevPicOrderCntMsb = state.l32PrevPicOrderCntLsb = 0;
        state.s64PrevFrameNumOffset = 0;
    } else if (slice.l32FrameNum < state.l32PrevFrameNum) {
        state.s64PrevFrameNumOffset += s64{1} << sps.u8Log2MaxFrameNum;
    }
    state.l32PrevFrameNum = slice.l32FrameNum;

    const Counts counts = sps.u8PicOrderCntType == 0   ? FromLsb(sps, slice, state)
                          : sps.u8PicOrderCntType == 1 ? FromExpectedCycle(sps, slice, state.s64PrevFrameNumOffset)
                                                       : FromDecodingOrder(slice, state.s64PrevFrameNumOffset);
    H264DecPoc poc;
    poc.l32Top = static_cast<s32>(counts.top);
    poc.l32Bottom = static_cast<s32>(counts.bottom);
    poc.l32PicOrderCnt = slice.l32PicStructure == kFrame      ? EarlierPoc(poc.l32Top, poc.l32Bottom)
                         : slice.l32PicStructure == kTopField ? poc.l32Top
                                                              : poc.l32Bottom;
    poc.s64OutputKey = NextOutputKey(poc.l32PicOrderCnt, restart || slice.RestartsCounts(), state);
    return poc;
}

void H264DecRestartPOC(const H264DecSliceState& slice, H264DecPoc& poc, H264DecPocState& state) {
    const s32 first = poc.l32PicOrderCnt;
    poc.l32Top = PocDistance(poc.l32Top, first);
    poc.l32Bottom = PocDistance(poc.l32Bottom, first);
    poc.l32PicOrderCnt = state.l32PrevPicOrderCnt = 0;
    state.u32PrevPicOrderCntMsb = 0;
    state.l32PrevPicOrderCntLsb = slice.l32PicStructure == kBottomField ? 0 : poc.l32Top;
    state.s64PrevFrameNumOffset = state.l32PrevFrameNum = 0;
}

}  // namespace orv::h264dec
