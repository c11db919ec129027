#include "h264dec/include/output_order.h"

#include <algorithm>

#include "h264dec/include/errors.h"

namespace orv::h264dec {

void H264DecOutputOrder::Judge(const H264DecOutcome& outcome) {
    H264DecFrameStore* const store = outcome.ptStore;
    if (outcome.u8Idr) latchedError_ = 0;
    if (outcome.u8KeyPicture && !keyPictureSeen_ && latchedError_ == 0) {
        keyPictureSeen_ = true;
        firstOutputKey_ = store->s64OutputKey;
    }
    // Before the first key picture nothing depends on one that is refused.
    if (!store && !keyPictureSeen_ && !outcome.u8Idr) return AddError(outcome.u32Status, outcome.s64Call);
    // A stream that was joined lacks the references of its first pictures; nobody gets to see these.
    const bool passedOver = store && PrecedesFirstKeyPicture(*store);
    if (latchedError_ == 0 && !passedOver) latchedError_ = outcome.u32Status;
    if (latchedError_ != 0) AddError(latchedError_, outcome.s64Call);
    if (!store) return;
    if (latchedError_ != 0 || passedOver) return H264DecReleaseOutput(*store);
    delay_ = outcome.l32OutputDelay;
    if (outcome.u8EndsFrame && store->u8Waiting) Hold(*store);
}

void H264DecOutputOrder::AddLoneField(H264DecFrameStore& store) {
    if (store.u8Waiting) Hold(store);
}

void H264DecOutputOrder::AddError(u32 status, s64 call) {
    // The rest of the queue is kept for pictures, of which there are no more than stores.
    if (call == lastFailedCall_ || queued_ >= kQueueLength - kMaxFrameStores) return;
    lastFailedCall_ = call;
    queue_[queued_++] = {nullptr, status};
}

void H264DecOutputOrder::Finish() {
    while (heldCount_ > 0)
        queue_[queued_++] = {&TakeFirstHeld(), 0};
}

void H264DecOutputOrder::Discard() {
    while (heldCount_ > 0)
        H264DecReleaseOutput(TakeFirstHeld());
    while (queued_ > 0)
        if (H264DecFrameStore* store = Take(false).ptStore) H264DecReleaseOutput(*store);
    keyPictureSeen_ = false;
    latchedError_ = 0;
}

bool H264DecOutputOrder::GiveUpPicture(u32 status) {
    H264DecAnswer* const end = queue_ + queued_;
    H264DecAnswer* const oldest = std::find_if(queue_, end, [](const H264DecAnswer& answer) { return answer.ptStore; });
    if (oldest == end) return false;
    H264DecReleaseOutput(*oldest->ptStore);
    *oldest = {nullptr, status};
    if (queued_ > kQueueLength - kMaxFrameStores) {  // as in AddError
        std::copy(oldest + 1, end, oldest);
        --queued_;
    }
    return true;
}

H264DecAnswer H264DecOutputOrder::Take(bool picturesFirst) {
    if (queued_ == 0) return {nullptr, VID_NO_PICTURE};
    H264DecAnswer* const end = queue_ + queued_;
    H264DecAnswer* next = std::find_if(queue_, end, [](const H264DecAnswer& answer) { return answer.u32Status == 0; });
    if (!picturesFirst || next == end) next = queue_;
    const H264DecAnswer answer = *next;
    std::copy(next + 1, end, next);
    --queued_;
    return answer;
}

bool H264DecOutputOrder::PrecedesFirstKeyPicture(const H264DecFrameStore& store) const {
    return !keyPictureSeen_ || store.s64OutputKey < firstOutputKey_;
}

void H264DecOutputOrder::Hold(H264DecFrameStore& store) {
    held_[heldCount_++] = &store;
    while (heldCount_ > delay_) {
        H264DecFrameStore& first = TakeFirstHeld();
        queue_[queued_++] = {&first, first.u8Fields == kFrame ? 0 : kErrors["ERR_VID_H264DEC_LOST_FIELD"]};
    }
}

H264DecFrameStore& H264DecOutputOrder::TakeFirstHeld() {
    H264DecFrameStore** const end = held_ + heldCount_--;
    H264DecFrameStore** const first =
        std::min_element(held_, end, [](auto* a, auto* b) { return a->s64OutputKey < b->s64OutputKey; });
    H264DecFrameStore& store = **first;
    std::copy(first + 1, end, first);
    return store;
}

}  // namespace orv::h264dec
