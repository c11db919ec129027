// What the host is told, and in which order: a picture or an error a call.
//
// Pictures are judged here when they are collected, one by one in decoding order, from nothing but what the pictures
// before them left here. So the answers are the same with any number of workers; they only wait longer in the queue.
#pragma once

#include "h264dec/include/dpb.h"
#include "runtime/include/answer_queue.h"

namespace orv::h264dec {

// How the decoding of a frame or field ended.
struct H264DecOutcome {
    H264DecFrameStore* ptStore;  // null: it was refused before it got one
    s64 s64Call;                 // the input that brought it
    u32 u32Status;
    s32 l32OutputDelay;  // of its sequence
    u8 u8Idr;
    u8 u8KeyPicture;  // decoding can start here
    u8 u8EndsFrame;
};

struct H264DecAnswer {
    H264DecFrameStore* ptStore;  // the picture to write, or null
    u32 u32Status;
};

// All zeros is empty.
class H264DecOutputOrder {
 public:
    // After an error every picture is refused up to the next IDR picture.
    u32 LatchedError() const { return latchedError_; }

    void Judge(const H264DecOutcome& outcome);
    void AddLoneField(H264DecFrameStore& store);
    void AddError(u32 status, s64 call);  // one for an input

    // Nothing is held back any longer. The references stay, for a stream that goes on after the flush.
    void Finish();

    // Forgets all pictures and errors, and waits for a key picture again.
    void Discard();

    // Frees the store of the oldest picture in the queue, which is answered by `status` instead. False: there is none.
    bool GiveUpPicture(u32 status);

    s32 Queued() const { return queue_.Count(); }

    // Takes the oldest answer, with `picturesFirst` the oldest good picture while there is one; VID_NO_PICTURE when the
    // queue is empty. The store stays taken until H264DecReleaseOutput.
    H264DecAnswer Take(bool picturesFirst);

 private:
    static constexpr s32 kQueueLength = 2 * kMaxFrameStores;

    bool PrecedesFirstKeyPicture(const H264DecFrameStore& store) const;
    void Hold(H264DecFrameStore& store);
    H264DecFrameStore& TakeFirstHeld();

    u32 latchedError_;
    s64 lastFailedCall_;
    bool keyPictureSeen_;
    s64 firstOutputKey_;  // of the first key picture

    s32 delay_;
    H264DecFrameStore* held_[kOutputDelay + 1];  // whole pictures that later ones may still overtake
    s32 heldCount_;

    AnswerQueue<H264DecAnswer, kQueueLength> queue_;
};

}  // namespace orv::h264dec
