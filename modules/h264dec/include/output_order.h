// What the host is told, and in which order: a picture or an error a call.
//
// Pictures are judged here when they are collected, one by one in decoding order, from nothing but what the pictures
// before them left here. The answer of a call is settled when all pictures up to its end have been judged. So it is the
// one that the call gets without workers; with them a later call hands it out.
//
// A stream is in one of three states:
//   - joining: nothing has come that decoding can start at. What is there lacks its references and is passed over.
//   - playing: from a good key picture on.
//   - refusing: a picture has failed, and its error answers for all that follow, up to the next good key picture.
// All pictures are decoded in every state, since a gradual refresh ends at a key picture that needs those before it.
#pragma once

#include <optional>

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
    u8 u8Intra;          // all its slices are I slices
    u8 u8StartsRefresh;  // the stream announces that pictures will be whole again,
    u8 u8EndsRefresh;    // and that they are from this one on
    u8 u8SecondField;
    u8 u8EndsFrame;
};

struct H264DecAnswer {
    H264DecFrameStore* ptStore;  // the picture to write, or null
    u32 u32Status;
};

// All zeros is empty.
class H264DecOutputOrder {
 public:
    void Judge(const H264DecOutcome& outcome);
    void AddLoneField(H264DecFrameStore& store);
    void AddError(u32 status, s64 call);  // one for an input
    void NoteLoss();                      // references lack between the latest picture and the next one

    // Nothing is held back any longer. The references stay, for a stream that goes on after the flush.
    void Finish();

    // The stream goes on elsewhere, with a key picture.
    void Rejoin();

    // Forgets what is not owed yet, and waits for a key picture again.
    void Discard();

    // A call gets the oldest answer that no call before it got, if there is one.
    void SettleCall();

    // A flush gets the oldest picture, and an error only when no picture is left.
    void SettleFlush();

    s32 Owed() const { return owed_; }
    bool Empty() const { return queue_.Empty(); }

    // Takes the oldest answer that is owed; VID_NO_PICTURE when there is none. The store stays taken until
    // H264DecReleaseOutput.
    H264DecAnswer Take();

 private:
    enum State : u8 { kJoining, kPlaying, kRefusing };

    bool IsKeyPicture(const H264DecOutcome& outcome);
    bool IsPassedOver(const H264DecOutcome& outcome, bool key) const;
    bool IsShownBeforeKey(const H264DecFrameStore& store) const;
    void Refuse(const H264DecOutcome& outcome, bool key);
    void Hold(H264DecFrameStore& store);
    void ReleaseBeyond(s32 limit, u32 lostField);
    void AddPicture(H264DecFrameStore& store, u32 status);
    void QueueError(u32 status);
    H264DecAnswer* FirstWaiting() { return queue_.begin() + owed_; }

    State state_;
    u32 error_;  // that answers while refusing
    s64 lastFailedCall_;
    bool refreshFailed_;
    bool behindLoss_;  // the next picture but B pictures
    // The output key of a key picture, until it leaves those held back; behind a flush, as long as B pictures come.
    // What is shown before it and comes meanwhile may lack references, but nothing later refers to that. None behind an
    // IDR picture, which nothing refers across.
    std::optional<s64> lastKey_;
    bool leadingLack_;  // it does: the stream was joined there, or such a picture has failed

    s32 delay_;
    H264DecFrameStore* held_[kOutputDelay + 1];  // whole pictures that later ones may still overtake
    s32 heldCount_;
    s64 releasedKey_;  // the largest that has left them

    // The answers that are owed, and behind them those that wait for their call: pictures, errors, and one too many
    static constexpr s32 kMaxWaitingErrors = kMaxWaitingPictures;
    AnswerQueue<H264DecAnswer, kMaxOwedAnswers + kMaxWaitingPictures + kMaxWaitingErrors + 1> queue_;
    s32 owed_;
};

}  // namespace orv::h264dec
