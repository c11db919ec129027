// How far a picture is decoded, for those that predict from it.
#pragma once

#include <atomic>
#include <limits>

#include "common/base/types.h"

namespace orv {

class RowProgress {
 public:
    // Before the picture is handed over
    void Restart() { lines_.store(0, std::memory_order_relaxed); }

    // The picture's first `lines` lines will not change any more.
    void Publish(s32 lines) {
        // Release is not enough: notify_all looks for sleepers, and could do so before the new value can be seen.
        lines_.store(lines, std::memory_order_seq_cst);
        lines_.notify_all();
    }

    // The picture has ended, well or badly.
    void Finish() { Publish(std::numeric_limits<s32>::max()); }

    void WaitFor(s32 lines) const {
        for (s32 done; (done = lines_.load(std::memory_order_acquire)) < lines;)
            lines_.wait(done, std::memory_order_acquire);
    }

 private:
    std::atomic<s32> lines_ = 0;
};

}  // namespace orv
