#include "runtime/include/enc_workers.h"

#include <algorithm>

namespace orv {
namespace {

constexpr s64 kPauseMicroseconds = 500, kAwakeMicroseconds = 2000;
constexpr s32 kRunsToStayAwake = 16;  // more than any one picture takes

// A thread that stays awake still gives way to any other that has work.
void Await(OSSemHandle signal, bool awake) {
    if (awake)
        for (const s64 until = OSMicroseconds() + kAwakeMicroseconds; OSMicroseconds() < until; OSSleep(0))
            if (OSWaitSem(signal, 0) == OS_WAIT_SIGNALLED) return;
    OSWaitSem(signal, kOSWaitForever);
}

}  // namespace

bool EncWorkers::Open(s32 shares, const s32* processors, bool highPriority) {
    shares_ = shares;
    for (s32 share = 1; share < shares; ++share) {
        Worker& worker = workers_[share];
        worker = {this, share, processors ? processors[share] : -1, nullptr, OSCreateSem(), OSCreateSem()};
        if (worker.start && worker.done) worker.thread = OSCreateThread(Work, &worker);
        if (!worker.thread) {
            Close();
            return false;
        }
        if (highPriority) OSSetThreadPriority(worker.thread);
    }
    return true;
}

void EncWorkers::Close() {
    routine_ = nullptr;
    for (s32 share = 1; share < shares_; ++share) {
        Worker& worker = workers_[share];
        OSSetSem(worker.start);
        OSCloseThread(worker.thread);
        OSCloseSem(worker.done);
        OSCloseSem(worker.start);
        worker = {};
    }
    shares_ = 0;
}

bool EncWorkers::StaysAwake() const {
    return runsWithoutPause_ == kRunsToStayAwake;
}

void EncWorkers::RunShares(Routine routine, const void* context) {
    const bool paused = OSMicroseconds() - lastRunEnded_ > kPauseMicroseconds;
    runsWithoutPause_ = paused ? 0 : std::min(runsWithoutPause_ + 1, kRunsToStayAwake);
    routine_ = routine;
    context_ = context;
    for (s32 share = 1; share < shares_; ++share)
        OSSetSem(workers_[share].start);
    routine(context, 0);
    for (s32 share = 1; share < shares_; ++share)
        Await(workers_[share].done, StaysAwake());
    lastRunEnded_ = OSMicroseconds();
}

u32 EncWorkers::Work(void* argument) {
    const Worker& worker = *static_cast<Worker*>(argument);
    OSBindCurrentThread2CPU(worker.processor);
    for (bool awake = false;;) {
        Await(worker.start, awake);
        if (!worker.owner->routine_) return 0;
        worker.owner->routine_(worker.owner->context_, worker.share);
        awake = worker.owner->StaysAwake();
        OSSetSem(worker.done);
    }
}

}  // namespace orv
