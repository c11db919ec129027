#include "h264dec/include/output_order.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <utility>

#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

constexpr u32 kLostField = kErrors["ERR_VID_H264DEC_LOST_FIELD"];
constexpr u32 kPicturesDropped = kErrors["ERR_VID_H264DEC_ALLOC_RECPIC"];

bool IsPicture(const H264DecAnswer& answer) {
    return answer.ptStore != nullptr;
}

// Others are shown behind all that came before them, even if their order counts went back because pictures were lost or
// the host has jumped.
bool MayOvertake(const H264DecFrameStore& store) {
    return store.u8PictureType == VID_PICTURE_B;
}

}  // namespace

void H264DecOutputOrder::Judge(const H264DecOutcome& outcome) {
    const bool good = outcome.u32Status == 0, key = IsKeyPicture(outcome);
    if (outcome.ptStore && !MayOvertake(*outcome.ptStore)) {
        if (std::exchange(behindLoss_, false)) ReleaseBeyond(0, kLostField);
        if (heldCount_ == 0 && !outcome.u8SecondField) lastKey_.reset();
    }
    if (good && key && (state_ != kPlaying || !lastKey_)) {
        leadingLack_ = state_ != kPlaying;
        state_ = kPlaying;
        lastKey_.reset();
        if (!outcome.u8Idr) lastKey_ = outcome.ptStore->s64OutputKey;
    }
    const bool passedOver = IsPassedOver(outcome, key);
    if (good && !passedOver && state_ == kPlaying) {
        delay_ = outcome.l32OutputDelay;
        if (outcome.u8EndsFrame) Hold(*outcome.ptStore);
        return;
    }
    if (outcome.ptStore) H264DecReleaseOutput(*outcome.ptStore);
    if (!passedOver) Refuse(outcome, key);
}

// Only the first field of a frame counts: what follows refers to both.
bool H264DecOutputOrder::IsKeyPicture(const H264DecOutcome& outcome) {
    if (outcome.u8StartsRefresh) refreshFailed_ = false;
    if (outcome.u32Status != 0) refreshFailed_ = true;
    if (outcome.u8SecondField) return false;
    return outcome.u8Idr || outcome.u8Intra || (outcome.u8EndsRefresh && !refreshFailed_);
}

// Nobody gets to see, or hears of, a picture that lacks its references because the stream was joined.
bool H264DecOutputOrder::IsPassedOver(const H264DecOutcome& outcome, bool key) const {
    const H264DecFrameStore* const store = outcome.ptStore;
    if (!store || key || state_ == kRefusing) return false;
    if (state_ == kJoining) return true;
    if (outcome.u8SecondField) return !store->u8Waiting;  // as its first field
    return leadingLack_ && IsShownBeforeKey(*store);
}

bool H264DecOutputOrder::IsShownBeforeKey(const H264DecFrameStore& store) const {
    return lastKey_ && store.s64OutputKey < *lastKey_;
}

void H264DecOutputOrder::Refuse(const H264DecOutcome& outcome, bool key) {
    if (key || state_ != kRefusing) error_ = outcome.u32Status;
    if (state_ == kPlaying && outcome.ptStore && IsShownBeforeKey(*outcome.ptStore)) {
        leadingLack_ = true;
    } else if (state_ == kPlaying) {
        state_ = kRefusing;
        ReleaseBeyond(0, kLostField);  // nothing can overtake what waits
    }
    AddError(error_, outcome.s64Call);
}

void H264DecOutputOrder::AddLoneField(H264DecFrameStore& store) {
    if (store.u8Waiting) Hold(store);
}

void H264DecOutputOrder::Hold(H264DecFrameStore& store) {
    // What comes now would overtake the old for ever.
    if (store.s64OutputKey <= releasedKey_ && !MayOvertake(store)) {
        ReleaseBeyond(0, kLostField);
        releasedKey_ = std::numeric_limits<s64>::min();
    }
    held_[heldCount_++] = &store;
    ReleaseBeyond(delay_, kLostField);
}

void H264DecOutputOrder::ReleaseBeyond(s32 limit, u32 lostField) {
    const auto earlier = [](const auto* a, const auto* b) { return a->s64OutputKey < b->s64OutputKey; };
    for (; heldCount_ > limit; --heldCount_) {
        H264DecFrameStore** const first = std::min_element(held_, held_ + heldCount_, earlier);
        H264DecFrameStore& store = **first;
        std::copy(first + 1, held_ + heldCount_, first);
        releasedKey_ = std::max(releasedKey_, store.s64OutputKey);
        if (store.s64OutputKey == lastKey_) lastKey_.reset();
        if (store.u8Unwanted)
            H264DecReleaseOutput(store);
        else
            AddPicture(store, store.u8Fields == H264DEC_PIC_COMPLETE ? 0 : lostField);
    }
}

// Inputs that bring pictures faster than the host fetches them lose the oldest in the end. The notice goes behind what
// waits, so a host that keeps sending too much gets it only now and then.
void H264DecOutputOrder::AddPicture(H264DecFrameStore& store, u32 status) {
    queue_.Add({&store, status});
    if (std::count_if(FirstWaiting(), queue_.end(), IsPicture) <= kMaxWaitingPictures) return;
    H264DecReleaseOutput(*queue_.Take(std::find_if(FirstWaiting(), queue_.end(), IsPicture)).ptStore);
    const auto tells = [](const H264DecAnswer& answer) { return answer.u32Status == kPicturesDropped; };
    if (std::none_of(FirstWaiting(), queue_.end(), tells)) QueueError(kPicturesDropped);
}

void H264DecOutputOrder::NoteLoss() {
    refreshFailed_ = behindLoss_ = true;
}

void H264DecOutputOrder::AddError(u32 status, s64 call) {
    if (call != lastFailedCall_) QueueError(status);
    lastFailedCall_ = call;
}

void H264DecOutputOrder::QueueError(u32 status) {
    if (std::count_if(FirstWaiting(), queue_.end(), std::not_fn(IsPicture)) < kMaxWaitingErrors)
        queue_.Add({nullptr, status});
}

void H264DecOutputOrder::Finish() {
    const std::optional<s64> lastKey = lastKey_;
    ReleaseBeyond(0, 0);
    lastKey_ = lastKey;
}

void H264DecOutputOrder::Rejoin() {
    lastKey_.reset();
    state_ = kJoining;
}

void H264DecOutputOrder::Discard() {
    Finish();
    while (FirstWaiting() != queue_.end())
        if (H264DecFrameStore* const store = queue_.Take(FirstWaiting()).ptStore) H264DecReleaseOutput(*store);
    Rejoin();
}

void H264DecOutputOrder::SettleCall() {
    if (owed_ < queue_.Count()) ++owed_;
}

void H264DecOutputOrder::SettleFlush() {
    // What waits is sorted apart from what is owed, which depends on the workers.
    std::stable_partition(FirstWaiting(), queue_.end(), IsPicture);
    SettleCall();
    std::stable_partition(queue_.begin(), FirstWaiting(), IsPicture);
}

H264DecAnswer H264DecOutputOrder::Take() {
    if (owed_ == 0) return {nullptr, VID_NO_PICTURE};
    --owed_;
    return queue_.TakeOldest();
}

}  // namespace orv::h264dec
