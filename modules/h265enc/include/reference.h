// Makes the last reconstruction fit for motion search: its border, and its planes of half samples. The work is cut into
// stripes, which the tiles' threads take as they come, so nobody waits for a thread that is still waking up.
#pragma once

#include <atomic>

#include "common/base/types.h"

namespace orv::h265enc {

struct H265EncHandle;

// The stripes of all steps are numbered through. One may be begun when all of the steps before its own are finished.
class StripeQueue {
 public:
    // While no thread works on it.
    void Restart() { taken_ = finished_ = 0; }

    s32 Take() { return taken_.fetch_add(1, std::memory_order_relaxed); }
    void Finish(s32 endOfStep);
    void WaitFor(s32 endOfStep) const;

 private:
    std::atomic<s32> taken_ = 0, finished_ = 0;
};

// For any number of threads at once; returns when the reference is complete, whoever has done the work.
void PrepareReference(H265EncHandle& encoder);

}  // namespace orv::h265enc
