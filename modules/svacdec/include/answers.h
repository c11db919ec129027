// What the host's calls are answered with. An answer is settled when all pictures up to the end of its call have been
// taken back, and from nothing later. So it is the one that the call gets without workers; with them a later call
// hands it out.
#pragma once

#include "runtime/include/answer_queue.h"
#include "svacdec/include/dpb.h"

namespace orv::svacdec {

// A picture, an error, or both: a frame that lacks a field.
struct SVACDecAnswer {
    SVACDecFrameStore* ptFrameStore;  // held until SVACDecReleaseOutputPicture
    u32 u32Error;
};

// Starts as all zeros.
class SVACDecAnswers {
 public:
    // For the call that is settled next: the first error counts, and a frame that has ended waits for its turn.
    void NoteFailure(u32 error);
    void NoteFrame(SVACDecDpb& dpb, SVACDecFrameStore& store);

    void SettleCall(SVACDecDpb& dpb);
    void SettleFlush(SVACDecDpb& dpb);  // puts errors behind all pictures

    s32 Owed() const { return owed_.Count(); }
    SVACDecAnswer Take(bool hasBuffer);  // the oldest; without a buffer pictures wait

    // The first leaves those that are owed: only workers have kept them from the host. All errors stay.
    void DropWaitingPictures(SVACDecDpb& dpb);
    void DropAllPictures(SVACDecDpb& dpb);

 private:
    void TellOfDroppedPictures();

    AnswerQueue<SVACDecAnswer, kMaxOwedAnswers> owed_;
    u32 callError_;
    bool picturesDropped_;  // and the host has not been told
    s32 quietCalls_;        // until it may be told again
};

}  // namespace orv::svacdec
