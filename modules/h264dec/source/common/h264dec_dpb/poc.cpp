/*
 * Works out the picture order counts of a picture and a 64-bit key that orders output across
 * sequences. H264DecDecodePOC first updates the frame number offset, then derives the counts by
 * one of three methods that the SPS selects, and last turns them into the key. H264DecPocState
 * carries what one picture leaves for the next, so pictures must come in decoding order.
 * H264DecRestartPOC is for a picture after which counting starts again; it must follow the
 * decoding of that picture's counts.
 */
#include <algorithm>

#include "h264dec/include/dpb.h"

namespace orv::h264dec {
namespace {

struct Counts {
    s64 top, bottom;
};

Counts FromLsb(const H264DecSPS& sps, const H264DecSliceState& slice, H264DecPocState& state) {
    const s32 maxLsb = 1 << sps.u8Log2MaxPicOrderCntLsb;
    const s32 lsb = slice.l32PicOrderCntLsb, previous = state.l32PrevPicOrderCntLsb;
    s64 msb = state.s64PrevPicOrderCntMsb;
    // A jump of half the range or more is a wrap. With maxLsb 16, going from 14 to 2 adds 16 and
    // gives 18, while going from 2 to 14 subtracts 16 and gives -2.
    if (lsb < previous && previous - lsb >= maxLsb / 2)
        msb += maxLsb;
    else if (lsb > previous && lsb - previous > maxLsb / 2)
        msb -= maxLsb;
    // Only reference pictures move the state, so the next picture is compared with the last
    // reference, whatever came between.
    if (slice.u8NalRefIdc != 0) {
        state.s64PrevPicOrderCntMsb = msb;
        state.l32PrevPicOrderCntLsb = lsb;
    }
    return {msb + lsb, msb + lsb + slice.l32DeltaPicOrderCntBottom};
}

Counts FromExpectedCycle(const H264DecSPS& sps, const H264DecSliceState& slice, s64 frameNumOffset) {
    const s64 cycle = sps.u8NumRefFramesInPicOrderCntCycle;
    // An empty cycle leaves frames at 0, which also keeps the divisions by cycle below from being
    // reached.
    s64 frames = cycle == 0 ? 0 : frameNumOffset + slice.l32FrameNum;
    if (slice.u8NalRefIdc == 0 && frames > 0) --frames;
    s64 expected = 0;
    if (frames > 0) {
        s64 cycleDelta = 0;
        for (s64 i = 0; i < cycle; ++i) {
            cycleDelta += sps.al32OffsetForRefFrame[i];
            // With offsets 2 and 4, frame 5 is the first of its cycle: it gets 2 here and two
            // whole cycles of 6 below, 14 in all.
            if (i == (frames - 1) % cycle) expected += cycleDelta;
        }
        expected += (frames - 1) / cycle * cycleDelta;
    }
    if (slice.u8NalRefIdc == 0) expected += sps.l32OffsetForNonRefPic;
    const s64 top = expected + slice.al32DeltaPicOrderCnt[0];
    return {top, top + sps.l32OffsetForTopToBottomField + slice.al32DeltaPicOrderCnt[1]};
}

Counts FromDecodingOrder(const H264DecSliceState& slice, s64 frameNumOffset) {
    // At frame number 3 with no offset, a reference picture gets 6 and another one 5, just before
    // it.
    const s64 count = slice.u8IdrFlag ? 0 : 2 * (frameNumOffset + slice.l32FrameNum) - (slice.u8NalRefIdc == 0);
    return {count, count};
}

}  // namespace

H264DecPoc H264DecDecodePOC(const H264DecSPS& sps, const H264DecSliceState& slice, bool secondField,
                            H264DecPocState& state) {
    // The second field of an IDR picture goes on from the state that the first one left.
    const bool restart = slice.u8IdrFlag && !secondField;
    if (restart) {
        state.s64PrevPicOrderCntMsb = state.l32PrevPicOrderCntLsb = 0;
        state.s64PrevFrameNumOffset = 0;
    } else if (slice.l32FrameNum < state.l32PrevFrameNum) {
        // A smaller frame number means a wrap: with 4 bits, going from 15 to 0 adds 16.
        state.s64PrevFrameNumOffset += s64{1} << sps.u8Log2MaxFrameNum;
    }
    state.l32PrevFrameNum = slice.l32FrameNum;

    const Counts counts = sps.u8PicOrderCntType == 0   ? FromLsb(sps, slice, state)
                          : sps.u8PicOrderCntType == 1 ? FromExpectedCycle(sps, slice, state.s64PrevFrameNumOffset)
                                                       : FromDecodingOrder(slice, state.s64PrevFrameNumOffset);
    const s64 count = slice.u8PicStructure == kFrame      ? std::min(counts.top, counts.bottom)
                      : slice.u8PicStructure == kTopField ? counts.top
                                                          : counts.bottom;
    // Pictures that follow the first one of a sequence may be shown before it, but not before the last sequence's.
    constexpr s64 kSequenceGap = 65536;
    // With a last key of 100 and a count of 0 the key becomes 65636. A later picture with count -4
    // gets 65632, still behind the last sequence.
    if (restart || slice.RestartsCounts()) state.s64OutputBase = state.s64LastKey + kSequenceGap - count;

    // Damaged headers may name any count; the differences that are formed later must not overflow.
    constexpr s64 kLimit = 1 << 30;
    H264DecPoc poc;
    poc.l32Top = static_cast<s32>(std::clamp(counts.top, -kLimit, kLimit));
    poc.l32Bottom = static_cast<s32>(std::clamp(counts.bottom, -kLimit, kLimit));
    poc.l32PicOrderCnt = static_cast<s32>(std::clamp(count, -kLimit, kLimit));
    // Formed from the count before clamping, as 64 bits have room for it.
    poc.s64OutputKey = state.s64OutputBase + count;
    // The largest key counts, since a picture decoded later may have a smaller one.
    state.s64LastKey = std::max(state.s64LastKey, poc.s64OutputKey);
    return poc;
}

void H264DecRestartPOC(const H264DecSliceState& slice, H264DecPoc& poc, H264DecPocState& state) {
    const s32 first = poc.l32PicOrderCnt;
    poc.l32Top -= first;
    poc.l32Bottom -= first;
    poc.l32PicOrderCnt = 0;
    // Moving the base by what the count loses keeps the picture's key valid: with base 100 and
    // count 20 the key is 120, and 120 + 0 afterwards.
    state.s64OutputBase += first;
    state.s64PrevPicOrderCntMsb = 0;
    state.l32PrevPicOrderCntLsb = slice.u8PicStructure == kBottomField ? 0 : poc.l32Top;
    state.s64PrevFrameNumOffset = state.l32PrevFrameNum = 0;
}

}  // namespace orv::h264dec
