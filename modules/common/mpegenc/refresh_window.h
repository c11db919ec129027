// Which macroblocks a P picture refreshes.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::mpegenc {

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
