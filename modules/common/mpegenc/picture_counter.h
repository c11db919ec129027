// What follows from the number of a picture: whether it is a key picture, and which macroblocks it refreshes.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::mpegenc {

// Counts delivered pictures only.
struct PictureCounter {
    s64 delivered;
    s64 lastKey;
    s32 keyInterval;
    bool keyOwed;  // the host asked for a key picture, or one was refused, and none has been delivered since
    s32 keyPause;  // calls until a key picture is tried again

    // Whether the next picture is a key picture.
    bool ChooseKey(bool forced) {
        keyOwed |= forced;
        keyPause = std::max(keyPause - 1, 0);
        const bool due = keyOwed || (delivered - lastKey) % keyInterval == 0;
        return due && (delivered == 0 || keyPause == 0);
    }

    void Deliver(bool key) {
        if (key) {
            lastKey = delivered;
            keyOwed = false;
        }
        ++delivered;
    }

    // The next picture is a key picture again. When the coarsest quantiser did not help either, others come out for a
    // second before that.
    void Refuse(bool key, bool coarsest, s32 callsPerSecond) {
        keyOwed |= key;
        if (key && coarsest) keyPause = callsPerSecond;
    }
};

// The macroblocks that a P picture of H.263 or MPEG-4 codes intra in any case: the next 66th of the picture.
class RefreshWindow {
 public:
    RefreshWindow(s64 picture, s32 macroblocks)
        : macroblocks_(macroblocks),
          count_(std::max(1, macroblocks / 66)),
          first_(static_cast<s32>((picture - 1) * count_ % macroblocks)) {}

    bool Holds(s32 index) const { return (index < first_ ? index + macroblocks_ : index) - first_ < count_; }

 private:
    s32 macroblocks_, count_, first_;
};

}  // namespace orv::mpegenc
