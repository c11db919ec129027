// The threads of an encoder that splits a picture into shares: share 0 is the caller's own, every other has a worker.
//
//     workers.Run([&](s32 share) { EncodeTile(tiles[share]); });
//
// What the caller wrote before Run is visible to every share, and what the shares wrote is visible after it.
//
// Waking a sleeping thread takes a tenth of a millisecond, twice a run. So while runs follow each other without a
// pause, as when a file is converted, the threads stay awake between them. At a camera's pace they sleep.
#pragma once

#include "common/base/types.h"
#include "runtime/include/os_utility.h"

namespace orv {

class EncWorkers {
 public:
    static constexpr s32 kMaxShares = 8;

    // Starts the workers; the object must stay where it is from now on. Worker i is bound to processors[i] unless that
    // is negative or there is no list. After a failure nothing is left to close.
    bool Open(s32 shares, const s32* processors, bool highPriority);
    void Close();

    // Calls job(share) for every share, side by side, and returns when all have ended.
    template <class Job>
    void Run(const Job& job) {
        RunShares([](const void* context, s32 share) { (*static_cast<const Job*>(context))(share); }, &job);
    }

 private:
    using Routine = void (*)(const void* context, s32 share);

    struct Worker {
        EncWorkers* owner = nullptr;
        s32 share = 0;
        s32 processor = -1;
        OSThreadHandle thread = nullptr;
        OSSemHandle start = nullptr;
        OSSemHandle done = nullptr;
    };

    void RunShares(Routine routine, const void* context);
    bool StaysAwake() const;
    static u32 Work(void* worker);

    Worker workers_[kMaxShares];  // entry 0 is not used
    s32 shares_ = 0;
    Routine routine_ = nullptr;  // null tells a started worker to end
    const void* context_ = nullptr;
    s64 lastRunEnded_ = 0;  // microseconds
    s32 runsWithoutPause_ = 0;
};

}  // namespace orv
