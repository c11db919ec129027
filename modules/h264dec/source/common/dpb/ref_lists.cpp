// The reference picture lists of a slice.
#include <algorithm>
#include <cstdlib>

#include "h264dec/include/dpb.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

// Builds and modifies lists of frames for a frame, of fields for a field. A picture number (short-term) or long-term
// picture number names a frame by its own number; for a field it is twice that, plus 1 for the parity of the current
// field.
class RefListBuilder {
 public:
    RefListBuilder(const H264DecRefFrames& refs, u8 structure, s32 poc)
        : refs_(refs), structure_(structure), poc_(poc) {}

    void InitP(H264DecRefPicList& list) const {
        Frames frames;
        Collect(frames, [this](const H264DecRefFrame& frame) { return Usable(frame.u8ShortTerm); });
        H264DecSortRefPicLists(frames, 0, [](const H264DecRefFrame& frame) { return -frame.l32FrameNumWrap; });
        Append(list, frames, &H264DecRefFrame::u8ShortTerm);
        AppendLongTerm(list);
    }

    // List 0 goes from the current picture back in time and then forward, list 1 the other way round.
    void InitB(H264DecRefPicList& list, bool backFirst) const {
        Frames frames;
        for (const bool back : {backFirst, !backFirst}) {
            const s32 first = frames.count;
            Collect(frames, [this, back](const H264DecRefFrame& frame) {
                // The first field of the current frame may have the same count.
                const bool earlier = structure_ == kFrame ? Distance(frame) < 0 : Distance(frame) <= 0;
                return frame.ptStore && Usable(frame.u8ShortTerm) && earlier == back;
            });
            H264DecSortRefPicLists(frames, first,
                                   [this](const H264DecRefFrame& frame) { return std::abs(Distance(frame)); });
        }
        Append(list, frames, &H264DecRefFrame::u8ShortTerm);
        AppendLongTerm(list);
    }

    // Returns false when a frame is named that is not there.
    bool H264DecModifyRefPicList(H264DecRefPicList& list, const H264DecListOp* ops, const H264DecSPS& sps, s32 frameNum,
                                 s32 active) const {
        const s32 fields = structure_ == kFrame ? 0 : 1;
        const s32 current = (frameNum << fields) + fields;
        Modification state = {list, active, 1 << (sps.u8Log2MaxFrameNum + fields), current, current, 0};
        for (; ops->u32ModificationOfPicNumsIdc != 3 && state.place < active; ++ops) {
            const bool found = ops->u32ModificationOfPicNumsIdc == 2 ? H264DecModifyLongTermRef(state, *ops)
                                                                     : H264DecModifyShortTermRef(state, *ops);
            if (!found && structure_ == kFrame) return false;
        }
        return true;
    }

 private:
    struct Frames {
        const H264DecRefFrame* apFrame[2 * kMaxRefFrames];
        s32 count = 0;
    };

    struct Modification {
        H264DecRefPicList& list;
        s32 active;
        s32 maxPicNum, currentPicNum, predictedPicNum;
        s32 place;  // of the next entry
    };

    bool H264DecModifyShortTermRef(Modification& state, const H264DecListOp& op) const {
        const u32 difference = op.u32ModificationOfPicNumsIdc == 0 ? 0 - (op.u32Value + 1) : op.u32Value + 1;
        const s32 number = static_cast<s32>((state.predictedPicNum + difference) & (state.maxPicNum - 1));
        state.predictedPicNum = number;
        H264DecRefPicEntry entry;
        if (!Find(number > state.currentPicNum ? number - state.maxPicNum : number, false, entry)) return false;
        Insert(state.list, state.place++, state.active, entry);
        return true;
    }

    bool H264DecModifyLongTermRef(Modification& state, const H264DecListOp& op) const {
        H264DecRefPicEntry entry;
        if (!Find(static_cast<s32>(op.u32Value), true, entry)) return false;
        Insert(state.list, state.place++, state.active, entry);
        return true;
    }

    // From the current picture, in display order
    s64 Distance(const H264DecRefFrame& frame) const {
        return PocDistance(EarlierPoc(frame.l32TopPoc, frame.l32BottomPoc), poc_);
    }

    bool Usable(u8 marks) const { return structure_ == kFrame ? marks == kFrame : marks != 0; }

    template <class Predicate>
    void Collect(Frames& frames, Predicate wanted) const {
        for (s32 i = 0; i < refs_.l32Count; ++i)
            if (wanted(refs_.atFrame[i])) frames.apFrame[frames.count++] = &refs_.atFrame[i];
    }

    template <class Key>
    static void H264DecSortRefPicLists(Frames& frames, s32 first, Key key) {
        std::sort(frames.apFrame + first, frames.apFrame + frames.count,
                  [key](const H264DecRefFrame* a, const H264DecRefFrame* b) { return key(*a) < key(*b); });
    }

    static void H264DecSortLongTermRefs(Frames& frames) {
        H264DecSortRefPicLists(frames, 0, [](const H264DecRefFrame& frame) { return frame.l32LongTermFrameIdx; });
    }

    void AppendLongTerm(H264DecRefPicList& list) const {
        Frames frames;
        Collect(frames, [this](const H264DecRefFrame& frame) { return Usable(frame.u8LongTerm); });
        H264DecSortLongTermRefs(frames);
        Append(list, frames, &H264DecRefFrame::u8LongTerm);
    }

    // Appends the frames, or their marked fields: the current field's parity and the other one in turn, and when one
    // has run out the rest of the other.
    void Append(H264DecRefPicList& list, const Frames& frames, u8 H264DecRefFrame::*marks) const {
        const bool longTerm = marks == &H264DecRefFrame::u8LongTerm;
        s32 next[2] = {0, 0};
        u8 structure = structure_;
        for (s32 misses = 0; misses < 2;) {
            s32& i = next[structure == kBottomField];
            while (i < frames.count && (frames.apFrame[i]->*marks & structure) != structure)
                ++i;
            if (i < frames.count) {
                H264DecFillRefPicEntry(list.atEntry[list.l32RefCount++], *frames.apFrame[i++], structure, longTerm);
                misses = 0;
            } else {
                ++misses;
            }
            if (structure_ != kFrame) structure ^= kFrame;
        }
    }

    bool Find(s32 number, bool longTerm, H264DecRefPicEntry& entry) const {
        for (s32 i = 0; i < refs_.l32Count; ++i) {
            const H264DecRefFrame& frame = refs_.atFrame[i];
            const u8 marks = longTerm ? frame.u8LongTerm : frame.u8ShortTerm;
            const u8 structure = structure_ == kFrame || number & 1 ? structure_ : structure_ ^ kFrame;
            const s32 frameNumber = structure_ == kFrame ? number : number >> 1;
            if ((marks & structure) == structure &&
                frameNumber == (longTerm ? frame.l32LongTermFrameIdx : frame.l32FrameNumWrap)) {
                H264DecFillRefPicEntry(entry, frame, structure, longTerm);
                return true;
            }
        }
        return false;
    }

    // Puts an entry in its place; it disappears from the places behind, or else the last entry does.
    static void Insert(H264DecRefPicList& list, s32 place, s32 active, const H264DecRefPicEntry& entry) {
        H264DecRefPicEntry* const first = list.atEntry + place;
        H264DecRefPicEntry* const last = list.atEntry + active - 1;
        H264DecRefPicEntry* const old = std::find_if(first, last, [&entry](const H264DecRefPicEntry& other) {
            return other.pu8RefY == entry.pu8RefY && other.l32PicNum == entry.l32PicNum &&
                   other.u8LongTerm == entry.u8LongTerm;
        });
        std::copy_backward(first, old, old + 1);
        *first = entry;
    }

    void H264DecFillRefPicEntry(H264DecRefPicEntry& entry, const H264DecRefFrame& frame, u8 structure,
                                bool longTerm) const {
        entry = {};
        const s32 number = longTerm ? frame.l32LongTermFrameIdx : frame.l32FrameNumWrap;
        entry.l32PicNum = structure_ == kFrame ? number : 2 * number + (structure == structure_);
        entry.u8RefStruct = structure;
        entry.u8FieldCoded = frame.u8FieldCoded;
        entry.u8LongTerm = longTerm;
        entry.l32TopPoc = frame.l32TopPoc;
        entry.l32BottomPoc = frame.l32BottomPoc;
        const H264DecFrameStore* store = frame.ptStore;
        if (!store) return;  // left out of the stream: takes its place, but nobody may refer to it
        const H264DecPlanes planes = H264DecPlanesOf(*store, structure);
        entry.ptFrameStore = frame.ptStore;
        entry.u32PicId = store->u32PicId + (structure == kBottomField);
        entry.pu8RefY = planes.pu8Y;
        entry.pu8RefU = planes.pu8U;
        entry.pu8RefV = planes.pu8V;
        entry.l32RefYStride = planes.l32YStride;
        entry.l32RefUVStride = planes.l32UVStride;
        entry.pu8RefValidMap = planes.pu8ValidMap;
        entry.ptMotion = planes.ptMotion;
        entry.u16MotionPitch = static_cast<u16>(planes.l32MotionPitch);
    }

    const H264DecRefFrames& refs_;
    u8 structure_;
    s32 poc_;
};

bool SameEntries(const H264DecRefPicList& a, const H264DecRefPicList& b) {
    return a.l32RefCount == b.l32RefCount &&
           std::equal(a.atEntry, a.atEntry + a.l32RefCount, b.atEntry,
                      [](const H264DecRefPicEntry& one, const H264DecRefPicEntry& other) {
                          return one.pu8RefY == other.pu8RefY && one.u8LongTerm == other.u8LongTerm;
                      });
}

void Truncate(H264DecRefPicList& list, s32 active) {
    for (; list.l32RefCount > active; --list.l32RefCount)
        list.atEntry[list.l32RefCount - 1] = {};
}

}  // namespace

u32 H264DecInitRefPicLists(const H264DecRefFrames& refs, const H264DecSPS& sps, const H264DecSliceState& slice, s32 poc,
                           H264DecRefPicList& list0, H264DecRefPicList& list1) {
    const H264DecSliceParams& params = slice.tParams;
    const RefListBuilder builder(refs, slice.l32PicStructure, poc);
    list0 = {};
    list1 = {};
    if (params.u8SliceType == kSliceI) return 0;
    if (params.u8SliceType == kSliceP) {
        builder.InitP(list0);
    } else {
        builder.InitB(list0, true);
        builder.InitB(list1, false);
        if (list1.l32RefCount > 1 && SameEntries(list0, list1)) std::swap(list1.atEntry[0], list1.atEntry[1]);
        Truncate(list1, params.u8NumRefIdxL1Active);
    }
    Truncate(list0, params.u8NumRefIdxL0Active);

    H264DecRefPicList* const lists[2] = {&list0, &list1};
    const s32 active[2] = {params.u8NumRefIdxL0Active, params.u8NumRefIdxL1Active};
    for (s32 i = 0; i < 2; ++i) {
        if (slice.atListOps[i][0].u32ModificationOfPicNumsIdc == 3) continue;
        if (!builder.H264DecModifyRefPicList(*lists[i], slice.atListOps[i], sps, slice.l32FrameNum, active[i]))
            return kErrors["ERR_VID_H264DEC_INIT_REFLIST_NULL"];
        lists[i]->l32RefCount = active[i];
    }
    return 0;
}

}  // namespace orv::h264dec
