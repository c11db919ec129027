#include "svacdec/include/answers.h"

#include <utility>

#include "svacdec/include/errors.h"

namespace orv::svacdec {

void SVACDecAnswers::NoteFailure(u32 error) {
    if (callError_ == 0) callError_ = error;
}

// Inputs that bring pictures faster than the host fetches them lose the oldest in the end.
void SVACDecAnswers::NoteFrame(SVACDecDpb& dpb, SVACDecFrameStore& store) {
    dpb.tDelayed.Add(store);
    SVACDecOrderOutput(dpb, kOutputDelay);
    if (dpb.tDelayed.Count() + dpb.tReady.Count() <= kMaxWaitingPictures) return;
    SVACDecReleaseOutputPicture(*SVACDecGetOutputPicture(dpb));
    picturesDropped_ = true;
}

void SVACDecAnswers::SettleCall(SVACDecDpb& dpb) {
    if (quietCalls_ > 0) --quietCalls_;
    if (owed_.Count() == kMaxOwedAnswers) return;  // a host without a buffer has let them pile up
    if (callError_ != 0)
        owed_.Add({nullptr, std::exchange(callError_, 0)});
    else if (picturesDropped_ && quietCalls_ == 0)
        TellOfDroppedPictures();
    else if (SVACDecFrameStore* const store = SVACDecGetOutputPicture(dpb))
        owed_.Add({store, store->l32Complete ? 0 : kErrors["ERR_VID_SVACDEC_LOST_FIELD"]});
}

void SVACDecAnswers::SettleFlush(SVACDecDpb& dpb) {
    if (owed_.Count() < kMaxOwedAnswers) {
        if (SVACDecFrameStore* const store = SVACDecGetFlushPicture(dpb))
            owed_.Add({store, 0});
        else if (picturesDropped_)
            TellOfDroppedPictures();
    }
    std::stable_partition(owed_.begin(), owed_.end(), [](const SVACDecAnswer& answer) { return answer.u32Error == 0; });
}

SVACDecAnswer SVACDecAnswers::Take(bool hasBuffer) {
    SVACDecAnswer* const next =
        std::ranges::find_if(owed_, [=](const SVACDecAnswer& answer) { return hasBuffer || !answer.ptFrameStore; });
    return next == owed_.end() ? SVACDecAnswer{} : owed_.Take(next);
}

void SVACDecAnswers::DropWaitingPictures(SVACDecDpb& dpb) {
    dpb.tDelayed.Clear();
    dpb.tReady.Clear();
}

void SVACDecAnswers::DropAllPictures(SVACDecDpb& dpb) {
    DropWaitingPictures(dpb);
    for (s32 left = owed_.Count(); left > 0; --left) {
        const SVACDecAnswer answer = owed_.TakeOldest();
        if (answer.ptFrameStore) SVACDecReleaseOutputPicture(*answer.ptFrameStore);
        if (answer.u32Error != 0) owed_.Add({nullptr, answer.u32Error});
    }
}

// The notice takes the place of a picture, so a host that keeps sending too much gets it only now and then.
void SVACDecAnswers::TellOfDroppedPictures() {
    owed_.Add({nullptr, kErrors["ERR_VID_SVACDEC_ALLOC_RECPIC"]});
    picturesDropped_ = false;
    quietCalls_ = kMaxWaitingPictures;
}

}  // namespace orv::svacdec
