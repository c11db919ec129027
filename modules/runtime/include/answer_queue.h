// The answers that a decoder still owes its host, the oldest first.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv {

// All zeros is an empty queue. Its owner knows why there are never more than kCapacity answers.
template <class Answer, s32 kCapacity>
class AnswerQueue {
 public:
    Answer* begin() { return answers_; }
    Answer* end() { return answers_ + count_; }
    s32 Count() const { return count_; }
    bool Empty() const { return count_ == 0; }
    const Answer& Oldest() const { return answers_[0]; }

    void Add(const Answer& answer) { answers_[count_++] = answer; }

    Answer Take(Answer* place) {
        const Answer answer = *place;
        std::copy(place + 1, end(), place);
        --count_;
        return answer;
    }
    Answer TakeOldest() { return Take(begin()); }

 private:
    Answer answers_[kCapacity];
    s32 count_;
};

}  // namespace orv
