// The reference lists of a picture. All its slices share them.
#include <algorithm>
#include <functional>
#include <span>

#include "svacdec/include/dpb.h"

namespace orv::svacdec {
namespace {

using Lists = SVACDecRefPicList[2];

std::span<const SVACDecRefPicEntry> Entries(const SVACDecRefPicList& list) {
    return {list.atEntry, static_cast<size_t>(list.l32Count)};
}

// Does not check for room in atEntry; the callers' counts have to stay within it.
void Append(SVACDecRefPicList& list, const SVACDecRefPicEntry& entry) {
    list.atEntry[list.l32Count++] = entry;
}

// Entries with equal keys keep their order.
template <class Before>
void SVACDecSortRefList(SVACDecRefPicList& list, Before before) {
    for (s32 i = 1; i < list.l32Count; ++i)
        for (s32 j = i; j > 0 && before(list.atEntry[j].s64SortKey, list.atEntry[j - 1].s64SortKey); --j)
            std::swap(list.atEntry[j], list.atEntry[j - 1]);
}

// Only the store and the structure count, so two fields of one frame differ.
bool SVACDecRefListsEqual(const SVACDecRefPicList& a, const SVACDecRefPicList& b) {
    return std::ranges::equal(Entries(a), Entries(b), [](const SVACDecRefPicEntry& x, const SVACDecRefPicEntry& y) {
        return x.ptFrameStore == y.ptFrameStore && x.l32PicStructure == y.l32PicStructure;
    });
}

// Fields of the picture's own parity and of the other one take turns, as long as there are both.
SVACDecRefPicList FieldsOf(const SVACDecRefPicList& frames, u8 ownParity) {
    // With own-parity fields of frames A, B and C but the other parity only of A, the result is A
    // own, A other, B own, C own. Once one kind runs out, the rest of the other follows in order.
    const u8 parities[2] = {ownParity, static_cast<u8>(ownParity ^ kFrame)};
    SVACDecRefPicList kinds[2] = {}, fields = {};
    for (s32 kind = 0; kind < 2; ++kind)
        for (const SVACDecRefPicEntry& frame : Entries(frames))
            if (frame.ptFrameStore->u8RefFields & parities[kind])
                Append(kinds[kind], SVACDecFillRefPicEntry(*frame.ptFrameStore, parities[kind]));
    // Each frame gives at most one field of each kind, so the frame count is enough for this loop.
    for (s32 i = 0; i < frames.l32Count; ++i)
        for (const SVACDecRefPicList& kind : kinds)
            if (i < kind.l32Count) Append(fields, kind.atEntry[i]);
    return fields;
}

// Each list goes on with the frames of the other one.
void FinishBLists(const SVACDecSliceState& slice, Lists& lists) {
    // List 0 comes in sorted downwards, list 1 is sorted upwards, so both begin with the nearest
    // picture. For a current count of 20 and references 12, 16, 24 and 28, list 0 becomes 16, 12,
    // 24, 28 and list 1 becomes 24, 28, 16, 12.
    SVACDecSortRefList(lists[1], std::less());
    // A copy is needed: list 0 grows first, and list 1 must get only its original part.
    const Lists halves = {lists[0], lists[1]};
    for (s32 i = 0; i < 2; ++i) {
        for (const SVACDecRefPicEntry& entry : Entries(halves[1 - i]))
            Append(lists[i], entry);
        if (slice.u8FieldPic) lists[i] = FieldsOf(lists[i], slice.Structure());
    }
    // Happens for instance when no later picture exists: both lists are 16, 12, and list 1 turns
    // into 12, 16. The comparison comes before the cut below, so it sees the full lists.
    if (lists[1].l32Count > 1 && SVACDecRefListsEqual(lists[0], lists[1]))
        std::swap(lists[1].atEntry[0], lists[1].atEntry[1]);
    // Only shortens: a list with fewer entries than the slice asks for stays as short as it is.
    for (s32 i = 0; i < 2; ++i)
        lists[i].l32Count = std::min<s32>(lists[i].l32Count, slice.au8NumRefActive[i]);
}

void SVACDecFinishRefLists(const SVACDecSliceState& slice, Lists& lists) {
    SVACDecSortRefList(lists[0], std::greater());
    if (slice.u8SliceType == kSliceB)
        FinishBLists(slice, lists);
    else if (slice.u8FieldPic)
        lists[0] = FieldsOf(lists[0], slice.Structure());
}

}  // namespace

// Expects the order of the current picture in dpb.tOrder. IDR pictures get empty lists.
void SVACDecInitRefLists(const SVACDecDpb& dpb, const SVACDecSliceState& slice, Lists& lists) {
    lists[0].l32Count = lists[1].l32Count = 0;
    if (slice.u8IdrFlag) return;
    const bool bidirectional = slice.u8SliceType == kSliceB;
    // B slices sort by output order, the others by the running frame number offset. Both start
    // again at an IDR picture, but that one also drops the older references, so the keys stay
    // comparable.
    const auto key = [=](const SVACDecOrderCount& order) {
        return bidirectional ? order.s64Poc : order.s64FrameNumOffset;
    };
    for (const SVACDecFrameStore* store : dpb.tReferences) {
        SVACDecRefPicEntry entry = store->tFrame;
        entry.s64SortKey = key(store->tOrder);
        // The second field may refer to the first field of its own frame. Their offsets are equal,
        // so the test for earlier keys alone would leave it out of list 0.
        const bool firstField =
            store->s16Structure != kFrame && store->tOrder.s64FrameNumOffset == dpb.tOrder.s64FrameNumOffset;
        if (entry.s64SortKey < key(dpb.tOrder) || firstField)
            Append(lists[0], entry);
        else if (bidirectional)
            Append(lists[1], entry);
    }
    SVACDecFinishRefLists(slice, lists);
}

}  // namespace orv::svacdec
