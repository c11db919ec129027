// Workers that decode several pictures at once, each picture by one thread.
//
// The rules that keep them from waiting for each other in a circle, and the frames from being overwritten:
// 1. The calling thread prepares every picture alone: it reads the headers, chooses the frame that receives the
//    picture and lists the frames that it refers to. Only this thread knows which frames are references or free.
// 2. A picture in flight holds all these frames. The calling thread frees them when it collects the picture, and
//    pictures are collected in the order in which they were handed over.
// 3. A worker waits for nothing but rows (RowProgress) of pictures that were handed over before its own. So the oldest
//    picture never waits, and every other one waits for an event that is sure to come.
// 4. Every picture ends by publishing all its rows, also after an error: what could not be decoded is filled from a
//    reference or with a constant, since the frame's old content depends on the number of workers.
//
// And those that let the host see the same with any number of workers:
// 5. A picture is judged when it is collected, not when it is prepared: only then is it known whether one before it
//    has failed. An error of the calling thread takes its place behind the pictures in flight.
// 6. Every call collects the pictures that are finished, without waiting for the others.
// 7. Answers that are still owed, pictures and errors alike, outlast a change of size and come out at the flush: the
//    pictures first, since many hosts flush only as long as pictures come.
#pragma once

#include "common/base/types.h"
#include "runtime/include/os_utility.h"

namespace orv {

constexpr s32 kMaxRingMembers = 8;

enum DecThreadCommand : u32 { DEC_THREAD_CMD_DECODE = 0xAAAA0000, DEC_THREAD_CMD_EXIT = 0x55550000 };

// A ring of n + 1 picture decoders with a worker each, of which n work at a time: the calling thread prepares the next
// picture in the one that is left. All zeros is a closed ring.
//
//     if (ring.Full()) TakeBack(*ring.Collect());
//     Prepare(ring.Next());
//     ring.Start();
//     ring.Drain([&](Member& member) { TakeBack(member); });
template <class Member>
class FrameRing {
 public:
    using DecodePicture = void (*)(Member& member);

    // Returns false when a thread could not be had; the ring is closed then.
    bool Open(DecodePicture decode, Member* const* members, s32 count);
    void Close();  // lets pictures in flight end first

    Member& Next() const { return *workers_[next_].member; }
    void Start();
    bool Full() const { return inFlight_ == count_ - 1; }
    // The oldest picture in flight when it has ended; null when there is none.
    Member* Collect() { return CollectWithin(kOSWaitForever); }

    // Take back all pictures in flight, or those whose workers have finished.
    template <class TakeBack>
    void Drain(TakeBack takeBack) {
        while (Member* const member = Collect())
            takeBack(*member);
    }
    template <class TakeBack>
    void CollectFinished(TakeBack takeBack) {
        while (Member* const member = CollectWithin(0))
            takeBack(*member);
    }

 private:
    struct Worker {
        DecodePicture decode;
        Member* member;
        DecThreadCommand u32Cmd;  // written before the semaphore is set
        OSSemHandle ptCmdSem;
        OSSemHandle ptDoneSem;
        OSThreadHandle ptThread;
    };

    static u32 Run(void* worker);
    Member* CollectWithin(s32 milliseconds);

    Worker workers_[kMaxRingMembers];
    s32 count_;
    s32 next_;
    s32 inFlight_;
};

template <class Member>
u32 FrameRing<Member>::Run(void* argument) {
    auto* worker = static_cast<Worker*>(argument);
    while (OSWaitSem(worker->ptCmdSem, kOSWaitForever) == OS_WAIT_SIGNALLED &&
           worker->u32Cmd == DEC_THREAD_CMD_DECODE) {
        worker->decode(*worker->member);
        OSSetSem(worker->ptDoneSem);
    }
    return 0;
}

template <class Member>
bool FrameRing<Member>::Open(DecodePicture decode, Member* const* members, s32 count) {
    *this = {};
    count_ = count;
    for (s32 i = 0; i < count; ++i) {
        Worker& worker = workers_[i];
        worker.decode = decode;
        worker.member = members[i];
        worker.ptCmdSem = OSCreateSem();
        worker.ptDoneSem = OSCreateSem();
        if (worker.ptCmdSem && worker.ptDoneSem) worker.ptThread = OSCreateThread(Run, &worker);
        if (!worker.ptThread) {
            Close();
            return false;
        }
    }
    return true;
}

template <class Member>
void FrameRing<Member>::Close() {
    while (Collect()) {
    }
    for (Worker& worker : workers_) {
        worker.u32Cmd = DEC_THREAD_CMD_EXIT;
        OSSetSem(worker.ptCmdSem);
        OSCloseThread(worker.ptThread);
        OSCloseSem(worker.ptCmdSem);
        OSCloseSem(worker.ptDoneSem);
    }
    *this = {};
}

template <class Member>
void FrameRing<Member>::Start() {
    Worker& worker = workers_[next_];
    worker.u32Cmd = DEC_THREAD_CMD_DECODE;
    next_ = (next_ + 1) % count_;
    ++inFlight_;
    OSSetSem(worker.ptCmdSem);
}

template <class Member>
Member* FrameRing<Member>::CollectWithin(s32 milliseconds) {
    if (inFlight_ == 0) return nullptr;
    Worker& oldest = workers_[(next_ + count_ - inFlight_) % count_];
    if (OSWaitSem(oldest.ptDoneSem, milliseconds) == OS_WAIT_TIMEOUT) return nullptr;
    --inFlight_;
    return oldest.member;
}

}  // namespace orv
