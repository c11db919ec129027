// What follows from the number of a picture: whether it is a key picture, and which macroblocks it refreshes.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::mpegenc {

// Counts delivered pictures only, so a key picture that was refused is followed by another.
struct PictureCounter {
    s64 delivered;
    s64 lastKey;
    s32 keyInterval;
    bool keyOwed;  // the host asked for a key picture, and none has been delivered since

    // Whether the next picture is a key picture. If so, the interval counts from it.
    bool ChooseKey(bool forced) {
        keyOwed = forced || (keyOwed && delivered == lastKey);
        const bool key = keyOwed || (delivered - lastKey) % keyInterval == 0;
        if (key) lastKey = delivered;
        return key;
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
