// Marks decoded pictures as references, and unmarks them.
#include <algorithm>

#include "h264dec/include/dpb.h"

namespace orv::h264dec {
namespace {

// Removes the frames that are no longer marked at all.
void Compact(H264DecRefFrames& refs) {
    // Keeps the order of the remaining frames. Operations only clear marks, so frames without any
    // stay in the list until this runs.
    H264DecRefFrame* end = std::remove_if(refs.atFrame, refs.atFrame + refs.l32Count, [](const H264DecRefFrame& frame) {
        return (frame.u8ShortTerm | frame.u8LongTerm) == 0;
    });
    refs.l32Count = static_cast<s32>(end - refs.atFrame);
}

// The marking operations of one picture.
class H264DecAdaptiveRefPicMarking {
 public:
    H264DecAdaptiveRefPicMarking(H264DecRefFrames& refs, const H264DecSliceState& slice) : refs_(refs), slice_(slice) {}

    // Returns the index for the current picture when it becomes a long-term reference, else -1.
    s32 Apply(const H264DecFrameStore* current) {
        s32 currentIndex = -1;
        // The list ends with an operation of 0, which must be there even if it is otherwise empty.
        for (const H264DecMarkingOp* op = slice_.atMarkingOps; op->u32Operation != 0; ++op) {
            switch (op->u32Operation) {
                case 1:
                    ShortTermUnused(op->u32DifferenceOfPicNumsMinus1);
                    break;
                case 2:
                    LongTermUnused(static_cast<s32>(op->u32LongTermPicNum));
                    break;
                case 3:
                    ShortTermToLongTerm(*op);
                    break;
                case 4:
                    LongTermUnusedFrom(static_cast<s32>(op->u32MaxLongTermFrameIdxPlus1));
                    break;
                case 5:
                    // This also drops the entry of a first field of the current frame, so
                    // H264DecStoreRefPicStatus then adds the frame anew.
                    refs_.l32Count = 0;
                    break;
                default:
                    // The current picture takes the index. Another frame that holds it loses its
                    // long-term marks, but a first field in the same store keeps them.
                    currentIndex = static_cast<s32>(op->u32LongTermFrameIdx);
                    FreeLongTermIndex(currentIndex, current);
                    break;
            }
        }
        return currentIndex;
    }

    bool missedLongTerm = false;  // a picture that was to become a long-term reference is not there

 private:
    struct Range {
        H264DecRefFrame *first, *last;
        H264DecRefFrame* begin() const { return first; }
        H264DecRefFrame* end() const { return last; }
    };

    Range Frames() { return {refs_.atFrame, refs_.atFrame + refs_.l32Count}; }

    // Which fields of a frame a picture number means, given the frame's own number; 0 when it means another frame.
    u8 FieldsNamed(s32 frameNumber, s32 picNum) const {
        if (slice_.l32PicStructure == kFrame) return frameNumber == picNum ? kFrame : 0;
        if (frameNumber != picNum >> 1) return 0;
        // For fields, a frame number n stands for 2n + 1 with the parity of the current field and
        // for 2n with the other. While a bottom field is decoded, 9 is the bottom field of frame 4
        // and 8 its top field.
        return picNum & 1 ? slice_.l32PicStructure : slice_.l32PicStructure ^ kFrame;
    }

    // Returns the frame only if all the named fields are still short-term. `fields` has a meaning
    // only when the result is not null.
    H264DecRefFrame* FindShortTerm(u32 differenceMinus1, u8& fields) {
        const s32 current = slice_.l32PicStructure == kFrame ? slice_.l32FrameNum : 2 * slice_.l32FrameNum + 1;
        // In a field with frame number 5, current is 11, so a differenceMinus1 of 1 gives 9: the
        // field of the same parity in frame 4. The subtraction is unsigned because a damaged value
        // could overflow a signed one.
        const s32 picNum = static_cast<s32>(static_cast<u32>(current) - differenceMinus1 - 1);
        for (H264DecRefFrame& frame : Frames()) {
            // Compares wrapped numbers, so H264DecUpdateFrameNumWrap must have run for the current
            // picture.
            fields = FieldsNamed(frame.l32FrameNumWrap, picNum);
            if (fields && (frame.u8ShortTerm & fields) == fields) return &frame;
        }
        return nullptr;
    }

    void ShortTermUnused(u32 differenceMinus1) {
        u8 fields;
        if (H264DecRefFrame* frame = FindShortTerm(differenceMinus1, fields))
            frame->u8ShortTerm &= static_cast<u8>(~fields);
    }

    void LongTermUnused(s32 longTermPicNum) {
        for (H264DecRefFrame& frame : Frames()) {
            const u8 fields = FieldsNamed(frame.l32LongTermFrameIdx, longTermPicNum);
            // For a frame that is not meant, fields is 0: the test passes, but the mask then
            // clears nothing.
            if ((frame.u8LongTerm & fields) == fields) frame.u8LongTerm &= static_cast<u8>(~fields);
        }
    }

    void ShortTermToLongTerm(const H264DecMarkingOp& op) {
        u8 fields;
        H264DecRefFrame* frame = FindShortTerm(op.u32DifferenceOfPicNumsMinus1, fields);
        if (!frame) {
            missedLongTerm = true;
            return;
        }
        // Has to come before the new mark is set. Passing the frame's own store lets its other
        // field keep the same index.
        FreeLongTermIndex(static_cast<s32>(op.u32LongTermFrameIdx), frame->ptStore);
        frame->u8ShortTerm &= static_cast<u8>(~fields);
        frame->u8LongTerm |= fields;
        frame->l32LongTermFrameIdx = static_cast<s32>(op.u32LongTermFrameIdx);
    }

    void LongTermUnusedFrom(s32 index) {
        // With index 2, the long-term frames 0 and 1 stay; with 0, none does. Short-term marks are
        // untouched.
        for (H264DecRefFrame& frame : Frames())
            if (frame.l32LongTermFrameIdx >= index) frame.u8LongTerm = 0;
    }

    // The two fields of a frame share an index, so the frame of `owner` keeps it.
    void FreeLongTermIndex(s32 index, const H264DecFrameStore* owner) {
        for (H264DecRefFrame& frame : Frames())
            if (frame.l32LongTermFrameIdx == index && frame.ptStore != owner) frame.u8LongTerm = 0;
    }

    H264DecRefFrames& refs_;
    const H264DecSliceState& slice_;
};

H264DecRefFrame* FindFrame(H264DecRefFrames& refs, const H264DecFrameStore* store) {
    for (s32 i = 0; i < refs.l32Count; ++i)
        if (refs.atFrame[i].ptStore == store) return &refs.atFrame[i];
    return nullptr;
}

// The sliding window: makes room for one more frame, dismissing the oldest.
H264DecRefFrame& AddFrame(H264DecRefFrames& refs, const H264DecSPS& sps) {
    // At least 1, because the current picture is stored even if the stream allows no references.
    const s32 limit = std::max<s32>(sps.u8MaxNumRefFrames, 1);
    while (refs.l32Count >= limit) {
        // Long-term frames go last: only a damaged stream has nothing else.
        const auto older = [](const H264DecRefFrame& a, const H264DecRefFrame& b) {
            // Any frame with a short-term mark goes before those that are only long-term; among
            // equals the lowest wrapped number is the oldest.
            if (!a.u8ShortTerm != !b.u8ShortTerm) return a.u8ShortTerm != 0;
            return a.l32FrameNumWrap < b.l32FrameNumWrap;
        };
        H264DecRefFrame* oldest = std::min_element(refs.atFrame, refs.atFrame + refs.l32Count, older);
        // Closes the gap without changing the order of the others.
        std::copy(oldest + 1, refs.atFrame + refs.l32Count, oldest);
        --refs.l32Count;
    }
    return refs.atFrame[refs.l32Count++] = {};
}

// Marks the current picture: as short-term for a negative `longTermIndex`.
void H264DecStoreRefPicStatus(H264DecRefFrames& refs, const H264DecSPS& sps, const H264DecSliceState& slice,
                              const H264DecPoc& poc, H264DecFrameStore* store, s32 longTermIndex) {
    // The second field finds the entry of the first and adds its mark there, so a frame takes one
    // place and the window slides once.
    H264DecRefFrame* frame = FindFrame(refs, store);
    if (!frame) {
        frame = &AddFrame(refs, sps);
        frame->ptStore = store;
        frame->u8FieldCoded = slice.l32PicStructure != kFrame;
        frame->l32FrameNum = slice.RestartsCounts() ? 0 : slice.l32FrameNum;
        // Until the other field comes, both count as this one.
        frame->l32TopPoc = frame->l32BottomPoc = poc.l32PicOrderCnt;
    }
    // Each field replaces only its own order count; a frame sets both.
    if (slice.l32PicStructure & kTopField) frame->l32TopPoc = poc.l32Top;
    if (slice.l32PicStructure & kBottomField) frame->l32BottomPoc = poc.l32Bottom;
    if (longTermIndex < 0) {
        frame->u8ShortTerm |= slice.l32PicStructure;
    } else {
        frame->u8LongTerm |= slice.l32PicStructure;
        frame->l32LongTermFrameIdx = longTermIndex;
    }
}

}  // namespace

// Numbers above the current one come from before the counter wrapped. With 16 numbers and the
// current one at 2, frame 15 becomes -1 and so counts as older than frame 1. A newly added frame
// has no valid l32FrameNumWrap until this runs.
void H264DecUpdateFrameNumWrap(H264DecRefFrames& refs, s32 frameNum, s32 maxFrameNum) {
    for (s32 i = 0; i < refs.l32Count; ++i) {
        H264DecRefFrame& frame = refs.atFrame[i];
        frame.l32FrameNumWrap = frame.l32FrameNum - (frame.l32FrameNum > frameNum ? maxFrameNum : 0);
    }
}

s32 H264DecMissingFrames(const H264DecSPS& sps, s32 previous, s32 frameNum) {
    const s32 mask = (1 << sps.u8Log2MaxFrameNum) - 1;
    // Counts modulo the number range: with 4 bits, 14 followed by 1 gives -14 & 15 = 2, for frames
    // 15 and 0. Equal numbers are handled apart, as the formula would give 15.
    return frameNum == previous ? 0 : (frameNum - previous - 1) & mask;
}

void H264DecFillFrameNumGap(H264DecRefFrames& refs, const H264DecSPS& sps, s32 missing, s32 frameNum) {
    const s32 mask = (1 << sps.u8Log2MaxFrameNum) - 1;
    // Goes from the oldest missing number to the newest, and only makes the last kMaxRefFrames of
    // a longer gap.
    for (s32 i = std::min(missing, kMaxRefFrames); i > 0; --i) {
        const s32 number = (frameNum - i) & mask;
        // AddFrame picks the oldest by wrapped number, so these must be renewed for each number,
        // including those of the frames just added.
        H264DecUpdateFrameNumWrap(refs, number, mask + 1);
        H264DecRefFrame& frame = AddFrame(refs, sps);
        // The entry gets no store: it takes a place in the window as a lost frame would have, but
        // has no picture.
        frame.u8ShortTerm = kFrame;
        frame.l32FrameNum = number;
    }
}

bool H264DecRefPicMarking(H264DecRefFrames& refs, const H264DecSPS& sps, const H264DecSliceState& slice,
                          const H264DecPoc& poc, H264DecFrameStore* store) {
    // An IDR picture can become long-term by its own flag, with index 0. With adaptive marking the
    // operations decide instead.
    s32 longTermIndex = slice.u8IdrFlag && slice.u8LongTermReferenceFlag ? 0 : -1;
    bool found = true;
    if (slice.u8AdaptiveRefPicMarkingModeFlag) {
        H264DecAdaptiveRefPicMarking marking(refs, slice);
        longTermIndex = marking.Apply(store);
        found = !marking.missedLongTerm;
        // Must come before the current picture is stored: unmarked frames would count against the
        // limit and could make AddFrame dismiss a frame still in use.
        Compact(refs);
    }
    H264DecStoreRefPicStatus(refs, sps, slice, poc, store, longTermIndex);
    // False tells the caller that a picture due to become long-term was missing; the current one
    // is stored all the same.
    return found;
}

}  // namespace orv::h264dec
