#include "runtime/include/enc_workers.h"

namespace orv {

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

void EncWorkers::RunShares(Routine routine, const void* context) {
    routine_ = routine;
    context_ = context;
    for (s32 share = 1; share < shares_; ++share)
        OSSetSem(workers_[share].start);
    routine(context, 0);
    for (s32 share = 1; share < shares_; ++share)
        OSWaitSem(workers_[share].done, kOSWaitForever);
}

u32 EncWorkers::Work(void* argument) {
    const Worker& worker = *static_cast<Worker*>(argument);
    OSBindCurrentThread2CPU(worker.processor);
    for (;;) {
        OSWaitSem(worker.start, kOSWaitForever);
        if (!worker.owner->routine_) return 0;
        worker.owner->routine_(worker.owner->context_, worker.share);
        OSSetSem(worker.done);
    }
}

}  // namespace orv
