// Threads, semaphores, locks, atomic counters and pages of memory: the only way to the operating system.
// Every operation accepts null records.
#pragma once

#include "common/base/types.h"

namespace orv {

struct OSThread;
struct OSSem;
struct OSCritiSec;
using OSThreadHandle = OSThread*;
using OSSemHandle = OSSem*;
using OSCritiSecHandle = OSCritiSec*;

using OSThreadRoutine = u32 (*)(void* argument);

OSThreadHandle OSCreateThread(OSThreadRoutine routine, void* argument);
void OSCloseThread(OSThreadHandle thread);       // waits until the thread has ended
s32 OSSetThreadPriority(OSThreadHandle thread);  // the highest normal level; 0 when refused
u64 OSBindCurrentThread2CPU(s32 processor);      // the previous mask; a negative number changes nothing

enum OSWaitResult : u32 { OS_WAIT_SIGNALLED = 0, OS_WAIT_TIMEOUT = 1, OS_WAIT_FAILED = 2 };
constexpr s32 kOSWaitForever = -1;

OSSemHandle OSCreateSem();
s32 OSSetSem(OSSemHandle sem);  // 1, or 0 when refused
u32 OSWaitSem(OSSemHandle sem, s32 milliseconds);
void OSCloseSem(OSSemHandle sem);

// An event counts like a semaphore: each set lets one wait through.
inline OSSemHandle OSCreateEvent() {
    return OSCreateSem();
}
inline s32 OSSetEvent(OSSemHandle event) {
    return OSSetSem(event);
}
inline u32 OSWaitEvent(OSSemHandle event, s32 milliseconds) {
    return OSWaitSem(event, milliseconds);
}
inline void OSCloseEvent(OSSemHandle event) {
    OSCloseSem(event);
}

// A thread may enter a lock that it holds; it leaves as often as it entered.
OSCritiSecHandle OSCreateCritiSec();
s32 OSLockCritiSec(OSCritiSecHandle lock);
s32 OSUnlockCritiSec(OSCritiSecHandle lock);
void OSCloseCritiSec(OSCritiSecHandle lock);

class OSLockGuard {
 public:
    explicit OSLockGuard(OSCritiSecHandle lock) : lock_(lock) { OSLockCritiSec(lock_); }
    ~OSLockGuard() { OSUnlockCritiSec(lock_); }
    OSLockGuard(const OSLockGuard&) = delete;
    OSLockGuard& operator=(const OSLockGuard&) = delete;

 private:
    OSCritiSecHandle lock_;
};

// Pages filled with zeros, straight from the system; null when it has none. Large pages are only a wish.
constexpr s64 kOSLargePage = 2 << 20;
void* OSMapPages(s64 bytes, bool largePages);
void OSUnmapPages(void* pages, s64 bytes);

s64 OSMicroseconds();                        // of a clock that only goes forward
void OSSleep(s32 milliseconds);              // 0 gives up the rest of the time slice
s32 AtomicAddl32(s32* counter, s32 addend);  // the previous value

}  // namespace orv
