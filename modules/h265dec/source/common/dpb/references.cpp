// Order counts, the marking of references, and the lists of a slice.
#include "h265dec/include/dpb.h"
#include "h265dec/include/errors.h"

namespace orv::h265dec {
namespace {

// Finds the frames of one reference picture set and gathers their new marks.
class Marking {
 public:
    // Chosen before Keep changes any mark, so it may be a frame this set drops. It is null if no
    // frame is marked.
    Marking(H265DecDpb& dpb, s64 poc)
        : dpb_(dpb), poc_(poc), substitute_(Latest([](const H265DecDpbFrame&) { return true; })) {}

    // The reference whose order count has the wanted bits under the mask; a missing one is replaced by the latest.
    H265DecReference Keep(s64 wanted, s64 mask, H265DecMark mark) {
        const bool longTerm = mark == H265DecMark::kLongTerm;
        // A long-term search also accepts short-term marks, while a short-term one accepts only
        // its own kind. The mark changes at once, so a frame taken as long-term is no longer found
        // as short-term.
        H265DecDpbFrame* const found = Latest([&](const H265DecDpbFrame& frame) {
            return (longTerm || frame.eMark == mark) && (frame.poc & mask) == wanted;
        });
        // The distance still comes from the wanted count, so motion scales as if the lost picture
        // were there.
        if (!found) return Entry(substitute_, wanted, longTerm, true);
        marks_[found - dpb_.atFrame] = found->eMark = mark;
        // A frame left over from an earlier sequence can match by count alone, so it is used but
        // flagged as a substitute.
        return Entry(found, found->poc, longTerm, found->sequence != dpb_.sequence);
    }

    void DropOthers() const {
        for (s32 i = 0; i < kMaxFrames; ++i)
            dpb_.atFrame[i].eMark = marks_[i];
    }

 private:
    // Damaged streams repeat order counts. The place of a frame must not decide then: it depends on the workers.
    template <class Condition>
    H265DecDpbFrame* Latest(Condition condition) const {
        H265DecDpbFrame* latest = nullptr;
        for (H265DecDpbFrame& frame : dpb_.atFrame) {
            if (frame.eMark == H265DecMark::kUnused || !condition(frame)) continue;
            // Under a mask of 15, counts 9 and 25 both match a wanted 9, and 25 wins.
            if (!latest || std::pair(frame.poc, frame.serial) > std::pair(latest->poc, latest->serial)) latest = &frame;
        }
        return latest;
    }

    H265DecReference Entry(H265DecDpbFrame* frame, s64 poc, bool longTerm, bool substitute) const {
        return {.ptFrame = frame,
                .distance = static_cast<s16>(Clip3<s64>(-32768, 32767, poc_ - poc)),
                .longTerm = longTerm,
                .substitute = substitute,
                .listed = false,
                .u8Id = static_cast<u8>(frame ? frame - dpb_.atFrame : 0)};
    }

    H265DecDpb& dpb_;
    s64 poc_;
    H265DecDpbFrame* substitute_;
    H265DecMark marks_[kMaxFrames] = {};
};

// Whether a key picture was lost, and with it the start of a sequence: order counts repeat, or fall behind those of
// more pictures than can be out of order.
bool CountsHaveStartedAnew(const H265DecDpb& dpb, s64 poc, s32 reorderLimit) {
    s32 later = 0;
    for (const H265DecDpbFrame& frame : dpb.atFrame) {
        if (frame.eMark == H265DecMark::kUnused || frame.sequence != dpb.sequence) continue;
        if (frame.poc == poc) return true;
        // With a limit of 2, marked counts 10, 12 and 14 against a current 3 give three later
        // pictures, hence a new start.
        later += frame.poc > poc;
    }
    return later > reorderLimit;
}

// List 1 begins with the pictures after the current one.
H265DecReference& TemporaryEntry(H265DecReferenceSet& set, s32 list, s32 index) {
    // With two before and one after, list 1 maps indices 0, 1, 2 to entries 2, 0, 1. Long-term
    // entries keep their place in both lists.
    if (list == 0 || index >= set.l32Before + set.l32After) return set.atEntry[index];
    return set.atEntry[index < set.l32After ? set.l32Before + index : index - set.l32After];
}

}  // namespace

void H265DecBeginSequence(H265DecDpb& dpb, const H265DecGeometry& geometry) {
    for (H265DecDpbFrame& frame : dpb.atFrame)
        frame.eMark = H265DecMark::kUnused;
    dpb.tGeometry = geometry;
    dpb.prevPoc = 0;
    ++dpb.sequence;
}

s64 H265DecDecodePOC(H265DecDpb& dpb, const H265DecNalUnit& unit, const H265DecSliceHeader& header,
                     const H265DecSPS& sps) {
    const s64 period = s64{1} << sps.log2MaxPocLsb;
    const s64 forward = (header.slicePocLsb - dpb.prevPoc) & (period - 1);
    // Takes the count nearest to prevPoc. With a period of 16 and prevPoc 30, low bits 1 give
    // forward 3 and count 33; low bits 12 give 14, which becomes -2, and count 28.
    const s64 poc = dpb.prevPoc + (forward > period / 2 ? forward - period : forward);
    if (unit.baseSubLayer && unit.type != kNalTrailN) dpb.prevPoc = poc;
    // Marks stay as they are here. A frame copies the sequence number when it is handed out, so
    // that has to happen after this call.
    if (CountsHaveStartedAnew(dpb, poc, sps.maxNumReorderPics)) ++dpb.sequence;
    return poc;
}

H265DecReferenceSet H265DecMarkPicRefable(H265DecDpb& dpb, s64 poc, const H265DecSliceHeader& header,
                                          const H265DecSPS& sps) {
    constexpr s64 kAllBits = -1;
    const s64 period = s64{1} << sps.log2MaxPocLsb;
    Marking marking(dpb, poc);
    H265DecReference longTerm[kMaxReferences];
    // Long-term entries are searched first, but join the set behind the short-term ones.
    for (s32 i = 0; i < header.numLongTerm; ++i) {
        const H265DecLongTermEntry& entry = header.longTerm[i];
        // For count 37 with low bits 5, period 16 and msbCycle 1 this is 16, so pocLsb 9 means
        // exactly 25.
        const s64 msb = entry.msbPresent ? poc - header.slicePocLsb - entry.msbCycle * period : 0;
        longTerm[i] =
            marking.Keep(msb + entry.pocLsb, entry.msbPresent ? kAllBits : period - 1, H265DecMark::kLongTerm);
    }
    H265DecReferenceSet set = {};
    for (s32 i = 0; i < header.rps.numDeltaPocs; ++i) {
        // Entries this picture does not use are looked up too, since that alone keeps their frames
        // marked for later pictures.
        const H265DecReference entry = marking.Keep(poc + header.rps.deltaPoc[i], kAllBits, H265DecMark::kShortTerm);
        if (!header.rps.used[i]) continue;
        set.atEntry[set.l32Count++] = entry;
        if (i < header.rps.numNegative)
            ++set.l32Before;
        else
            ++set.l32After;
    }
    for (s32 i = 0; i < header.numLongTerm; ++i)
        if (header.longTerm[i].used) set.atEntry[set.l32Count++] = longTerm[i];
    marking.DropOthers();
    // One hold per entry, even if two share a frame; H265DecReleaseReferences gives back as many.
    for (const H265DecReference& entry : set.atEntry)
        if (entry.ptFrame) ++entry.ptFrame->l32Holds;
    return set;
}

void H265DecReleaseReferences(H265DecReferenceSet& set) {
    for (const H265DecReference& entry : set.atEntry)
        if (entry.ptFrame) H265DecMarkDpbFrameFree(*entry.ptFrame);
    set = {};
}

u32 H265DecInitRefPicList(H265DecReferenceSet& set, const H265DecSliceHeader& header, H265DecRefPicLists& lists) {
    if (header.sliceType != kSliceI && set.l32Count == 0)
        return header.sliceType == kSliceP ? kErrors["ERR_VID_H265DEC_SPS_REFNUML0"]
                                           : kErrors["ERR_VID_H265DEC_SPS_REFNUML1"];
    h265::MotionSlice& motion = lists.tMotion;
    motion.maxMergeCandidates = header.maxNumMergeCand;
    motion.collocatedFromL0 = header.collocatedFromL0;
    motion.noBackwardPrediction = true;
    const H265DecRefPicListModification& modification = header.listModification;
    for (s32 list = 0; list < 2; ++list) {
        motion.refCount[list] = header.numRefIdxActive[list];
        for (s32 i = 0; i < motion.refCount[list]; ++i) {
            // Three entries and five active indices give 0, 1, 2, 0, 1.
            const s32 index = modification.modified[list] ? modification.listEntry[list][i] : i % set.l32Count;
            H265DecReference& entry = TemporaryEntry(set, list, index);
            // Set through the reference before the copy, so both the set and the list carry it.
            entry.listed = true;
            lists.atEntry[list][i] = entry;
            if (!entry.ptFrame) return kErrors["ERR_VID_H265DEC_DROP_FRAME"];
            motion.distance[list][i] = entry.distance;
            motion.longTerm[list][i] = entry.longTerm;
            // One reference later than the current picture, in either list, clears this for the
            // whole slice.
            motion.noBackwardPrediction &= entry.distance >= 0;
        }
    }
    return 0;
}

}  // namespace orv::h265dec
