/*
 * Turns the outcomes of decoding into a queue of answers for the host, each a picture or an error.
 * Judge drops what cannot be shown and passes finished pictures to Hold, which sorts them by
 * output key and queues those beyond the delay. An error latches until the next IDR picture, and
 * until then further outcomes yield errors instead of pictures. Stores stay marked as waiting
 * while they are held or queued, so whoever takes an answer must release its store.
 */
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
    // If the first key picture has output key 100, a picture with key 96 that follows it is passed
    // over: its error is not latched and its store is released.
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

// Several failures within one call are reported once, by the first status.
void H264DecOutputOrder::AddError(u32 status, s64 call) {
    // The rest of the queue is kept for pictures, of which there are no more than stores.
    if (call == lastFailedCall_ || queue_.Count() >= kQueueLength - kMaxFrameStores) return;
    lastFailedCall_ = call;
    queue_.Add({nullptr, status});
}

// Moves the held pictures over in output order. Unlike in Hold, one with a missing field is queued
// as a success.
void H264DecOutputOrder::Finish() {
    while (heldCount_ > 0)
        queue_.Add({&TakeFirstHeld(), 0});
}

void H264DecOutputOrder::Discard() {
    while (heldCount_ > 0)
        H264DecReleaseOutput(TakeFirstHeld());
    while (!queue_.Empty())
        if (H264DecFrameStore* store = Take(false).ptStore) H264DecReleaseOutput(*store);
    keyPictureSeen_ = false;
    latchedError_ = 0;
}

// Frees a store by turning the oldest queued picture into an error at the same place in the queue.
// Returns false if no picture is queued.
bool H264DecOutputOrder::GiveUpPicture(u32 status) {
    H264DecAnswer* const oldest =
        std::ranges::find_if(queue_, [](const H264DecAnswer& answer) { return answer.ptStore; });
    if (oldest == queue_.end()) return false;
    H264DecReleaseOutput(*oldest->ptStore);
    *oldest = {nullptr, status};
    if (queue_.Count() > kQueueLength - kMaxFrameStores) queue_.Take(oldest);  // as in AddError
    return true;
}

H264DecAnswer H264DecOutputOrder::Take(bool picturesFirst) {
    if (queue_.Empty()) return {nullptr, VID_NO_PICTURE};
    // A picture with a lost field has a status other than 0, so it is not preferred here and comes
    // out in its turn.
    H264DecAnswer* next =
        std::ranges::find_if(queue_, [](const H264DecAnswer& answer) { return answer.u32Status == 0; });
    return picturesFirst && next != queue_.end() ? queue_.Take(next) : queue_.TakeOldest();
}

bool H264DecOutputOrder::PrecedesFirstKeyPicture(const H264DecFrameStore& store) const {
    return !keyPictureSeen_ || store.s64OutputKey < firstOutputKey_;
}

void H264DecOutputOrder::Hold(H264DecFrameStore& store) {
    held_[heldCount_++] = &store;
    // With a delay of 1, key 8 is held at first; when key 4 arrives, two are held and 4 is queued.
    // If the delay has shrunk, several pictures leave at once.
    while (heldCount_ > delay_) {
        H264DecFrameStore& first = TakeFirstHeld();
        queue_.Add({&first, first.u8Fields == H264DEC_PIC_COMPLETE ? 0 : kErrors["ERR_VID_H264DEC_LOST_FIELD"]});
    }
}

H264DecFrameStore& H264DecOutputOrder::TakeFirstHeld() {
    // The end is taken with the old count, which must be above zero, and the count drops
    // afterwards.
    H264DecFrameStore** const end = held_ + heldCount_--;
    H264DecFrameStore** const first =
        std::min_element(held_, end, [](auto* a, auto* b) { return a->s64OutputKey < b->s64OutputKey; });
    H264DecFrameStore& store = **first;
    std::copy(first + 1, end, first);
    return store;
}

}  // namespace orv::h264dec
