// What follows from frame numbers: the order of pictures, which of them stay references, and which leaves next.
#include <algorithm>

#include "svacdec/include/dpb.h"

namespace orv::svacdec {
namespace {

// Frame numbers run from 0 to 255 and then start again.
constexpr s32 kFrameNumbers = 256;

// Compares s64OrderKey and not s64Poc, which starts again at each IDR picture.
bool ComesEarlier(const SVACDecFrameStore* a, const SVACDecFrameStore* b) {
    return a->tOrder.s64OrderKey < b->tOrder.s64OrderKey;
}

// Gives up only the hold of the reference list; a store that waits for output stays in use.
void Unmark(SVACDecDpb& dpb, SVACDecFrameStore& store) {
    store.u8RefFields = 0;
    dpb.tReferences.Remove(store);
}

}  // namespace

// For the first picture of a frame.
bool SVACDecFollowsLoss(const SVACDecDpb& dpb, const SVACDecFirstSliceInfo& slice) {
    // The number goes up by one only after a reference frame: after reference 255 comes 0, while
    // after a non-reference 7 comes 7 again.
    const s32 expected = (dpb.tOrder.l32FrameNum + dpb.u8AfterReference) % kFrameNumbers;
    return !slice.u8IdrFlag && slice.l32FrameNum != expected;
}

void SVACDecComputeOrderCount(const SVACDecFirstSliceInfo& slice, SVACDecOrderCount& order) {
    const s32 step = slice.l32FrameNum - order.l32FrameNum;
    order.l32FrameNum = slice.l32FrameNum;
    if (slice.u8IdrFlag) {
        // Reads the last picture's key before it is overwritten below. The new base lies 256 above
        // it, so the IDR picture sorts after all that came before.
        order.s64IdrBase = order.s64OrderKey + kFrameNumbers;
        order.s64FrameNumOffset = order.s64Poc = 0;
    } else {
        order.s64FrameNumOffset += step < 0 ? kFrameNumbers : step;
        // Reference pictures get even counts. A non-reference picture comes one lower, just before
        // a reference picture with the same number and offset.
        order.s64Poc = 2 * (order.l32FrameNum + order.s64FrameNumOffset) - !slice.u8RefFlag;
    }
    order.s64OrderKey = order.s64IdrBase + order.s64Poc;
}

void SVACDecMarkSlidingWindow(SVACDecDpb& dpb, const SVACDecFirstSliceInfo& slice, SVACDecFrameStore& current) {
    // The second field may be a non-reference one; the frame still counts as a reference if its
    // first field was.
    dpb.u8AfterReference = slice.u8RefFlag || current.u8RefFields;
    // Without the current frame for the moment, which is never the one to go.
    dpb.tReferences.Remove(current);
    if (slice.u8IdrFlag) SVACDecDropReferences(dpb);
    if (slice.u8RefFlag) current.u8RefFields |= slice.Structure();
    if (!current.u8RefFields) return;
    // Makes room before the current frame is added, so the list never grows past kMaxRefFrames
    // here. The frame with the lowest order key goes.
    if (dpb.tReferences.Count() == kMaxRefFrames)
        Unmark(dpb, **std::ranges::min_element(dpb.tReferences, ComesEarlier));
    dpb.tReferences.Add(current);
}

void SVACDecDropReferences(SVACDecDpb& dpb) {
    while (dpb.tReferences.Count() > 0)
        Unmark(dpb, **dpb.tReferences.begin());
}

void SVACDecOrderOutput(SVACDecDpb& dpb, s32 delay) {
    while (dpb.tDelayed.Count() > delay) {
        SVACDecFrameStore& first = **std::ranges::min_element(dpb.tDelayed, ComesEarlier);
        // Added before it leaves the other list, so its user count does not touch zero in between.
        // Unwanted or failed pictures just drop out.
        if (first.u8Wanted && !first.u8Failed) dpb.tReady.Add(first);
        dpb.tDelayed.Remove(first);
    }
}

SVACDecFrameStore* SVACDecGetOutputPicture(SVACDecDpb& dpb) {
    if (dpb.tReady.Count() == 0) return nullptr;
    SVACDecFrameStore* const store = *dpb.tReady.begin();
    // This hold belongs to the caller, who gives it back through SVACDecReleaseOutputPicture;
    // until then the store cannot be reused.
    ++store->l32Users;
    dpb.tReady.Remove(*store);
    return store;
}

SVACDecFrameStore* SVACDecGetFlushPicture(SVACDecDpb& dpb) {
    // With a delay of 0 all waiting pictures move on; repeated calls hand them out one by one,
    // then give null.
    SVACDecOrderOutput(dpb, 0);
    return SVACDecGetOutputPicture(dpb);
}

void SVACDecReleaseOutputPicture(SVACDecFrameStore& store) {
    --store.l32Users;
}

}  // namespace orv::svacdec
