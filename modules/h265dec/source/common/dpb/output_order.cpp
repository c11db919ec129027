#include "h265dec/include/output_order.h"

#include "h265dec/include/errors.h"

namespace orv::h265dec {

void H265DecOutputOrder::Judge(const H265DecOutcome& outcome) {
    if (outcome.startsSequence) {
        latched_ = false;
        Finish();
    }
    const u32 status = latched_ ? kErrors["ERR_VID_H265DEC_ERROR_FRAME"] : outcome.u32Status;
    if (status == 0) {
        // Order counts have started anew, as behind a lost IDR picture: the old ones would never be the lowest.
        if (outcome.ptFrame->Place() <= released_) Finish();
        waiting_[waitingCount_++] = outcome.ptFrame;
        // Without leading pictures nothing overtakes the first of a sequence.
        return ReleaseBeyond(outcome.startsSequence ? 0 : outcome.l32ReorderLimit);
    }
    // Slices that are missing or of a refused kind cost only their own picture.
    latched_ = status != kErrors["ERR_VID_H265DEC_DROP_SLICE"] && status != kErrors["ERR_VID_H265DEC_NALU_TYPE"];
    if (latched_) Finish();
    if (outcome.ptFrame) H265DecMarkDpbFrameFree(*outcome.ptFrame);
    AddError(status);
}

void H265DecOutputOrder::ReleaseBeyond(s32 limit) {
    const auto earlier = [](const H265DecDpbFrame* a, const H265DecDpbFrame* b) { return a->Place() < b->Place(); };
    for (; waitingCount_ > limit; --waitingCount_) {
        H265DecDpbFrame** const first = std::min_element(waiting_, waiting_ + waitingCount_, earlier);
        released_ = (*first)->Place();
        if ((*first)->wanted)
            queue_.Add({*first, 0});
        else
            H265DecMarkDpbFrameFree(**first);
        std::copy(first + 1, waiting_ + waitingCount_, first);
    }
}

void H265DecOutputOrder::Finish() {
    ReleaseBeyond(0);
    released_ = {};
}

void H265DecOutputOrder::Flush() {
    Finish();
    std::stable_partition(queue_.begin(), queue_.end(), [](const H265DecAnswer& answer) { return answer.ptFrame; });
}

void H265DecOutputOrder::Discard() {
    for (s32 i = 0; i < waitingCount_; ++i)
        waiting_[i]->wanted = false;
    Finish();
    latched_ = false;
}

H265DecAnswer H265DecOutputOrder::Take() {
    if (Empty()) return {nullptr, VID_NO_PICTURE};
    return queue_.TakeOldest();
}

}  // namespace orv::h265dec
