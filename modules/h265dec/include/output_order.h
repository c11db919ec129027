// What the host is told, and in which order: one picture or error for each input.
//
// Pictures are judged one by one in decoding order, from nothing but what those before them left here. So the answers
// are the same with any number of workers; they only wait longer in the queue.
#pragma once

#include "h265dec/include/dpb.h"
#include "runtime/include/answer_queue.h"

namespace orv::h265dec {

struct H265DecOutcome {
    H265DecDpbFrame* ptFrame;  // null: it failed before it got one
    u32 u32Status;
    bool startsSequence;  // nothing from here on can overtake an older picture
    s32 l32ReorderLimit;
};

struct H265DecAnswer {
    H265DecDpbFrame* ptFrame;  // a picture, still held; or null
    u32 u32Status;
};

// All zeros is empty.
class H265DecOutputOrder {
 public:
    // After a failed slice every picture is refused up to the next IDR or CRA picture.
    bool Latched() const { return latched_; }

    void Judge(const H265DecOutcome& outcome);
    void AddError(u32 status) { queue_.Add({nullptr, status}); }

    // The stream or its sequence has ended: nothing is held back any longer.
    void Finish();

    // The same for a flush, which hands out all pictures before the errors.
    void Flush();

    // Another stream begins: the pictures that are held back are dropped. What is due already still comes, since it
    // would have come before without workers.
    void Discard();

    bool Empty() const { return queue_.Empty(); }
    // The next answer is a picture, and there is room for others behind it.
    bool CanWait() const { return !Empty() && queue_.Oldest().ptFrame && queue_.Count() <= kMaxFrames; }
    H265DecAnswer Take();  // VID_NO_PICTURE when empty

 private:
    void ReleaseBeyond(s32 limit);

    bool latched_;
    H265DecDpbFrame* waiting_[kMaxReferences];  // pictures that later ones may still overtake
    s32 waitingCount_;
    H265DecPlace released_;  // of the picture that stopped waiting last
    // Answers fall behind only while the queue is empty or can wait. What was waiting or in flight then comes on top.
    AnswerQueue<H265DecAnswer, 2 * kMaxFrames> queue_;
};

}  // namespace orv::h265dec
