#include "runtime/include/os_utility.h"

#include <gtest/gtest.h>

#include <atomic>

#include "runtime/include/cpu_features.h"

namespace orv {
namespace {

TEST(OsUtility, EventsCountAndTimeOut) {
    OSSemHandle event = OSCreateEvent();
    EXPECT_EQ(OS_WAIT_TIMEOUT, OSWaitEvent(event, 0));
    EXPECT_EQ(OS_WAIT_TIMEOUT, OSWaitEvent(event, 5));
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(1, OSSetEvent(event));
    for (const s32 timeout : {0, 1000, kOSWaitForever})
        EXPECT_EQ(OS_WAIT_SIGNALLED, OSWaitEvent(event, timeout));
    EXPECT_EQ(OS_WAIT_TIMEOUT, OSWaitEvent(event, 0));
    OSCloseEvent(event);
}

struct Shared {
    OSCritiSecHandle lock = OSCreateCritiSec();
    s32 plain = 0;
    s32 atomic = 0;
};

u32 CountUp(void* argument) {
    auto* shared = static_cast<Shared*>(argument);
    for (int i = 0; i < 10000; ++i) {
        const OSLockGuard outer(shared->lock), inner(shared->lock);
        ++shared->plain;
        AtomicAddl32(&shared->atomic, 1);
    }
    return 0;
}

TEST(OsUtility, ThreadsLockAndCount) {
    Shared shared;
    OSThreadHandle threads[4];
    OSLockCritiSec(shared.lock);  // keeps the threads alive until the priority is set
    for (OSThreadHandle& thread : threads)
        thread = OSCreateThread(CountUp, &shared);
    EXPECT_NE(0, OSSetThreadPriority(threads[0]));
    OSUnlockCritiSec(shared.lock);
    for (OSThreadHandle thread : threads)
        OSCloseThread(thread);
    EXPECT_EQ(40000, shared.plain);
    EXPECT_EQ(40000, AtomicAddl32(&shared.atomic, -1));
    EXPECT_EQ(39999, shared.atomic);
    OSCloseCritiSec(shared.lock);
}

// A host's own data for every thread. The system takes it from the thread's stack.
thread_local volatile u8 hostsData[200 << 10];

u32 UseStack(void*) {
    volatile u8 stack[100 << 10];
    for (size_t i = 0; i < sizeof stack; i += 1024) {
        stack[i] = 1;
        hostsData[i] = 1;
    }
    return 0;
}

TEST(OsUtility, ThreadsHaveRoomBesideTheHostsData) {
    OSThreadHandle thread = OSCreateThread(UseStack, nullptr);
    EXPECT_NE(nullptr, thread);
    OSCloseThread(thread);
}

TEST(OsUtility, NullRecordsAreAccepted) {
    EXPECT_EQ(1, OSLockCritiSec(nullptr));
    EXPECT_EQ(1, OSUnlockCritiSec(nullptr));
    EXPECT_EQ(0, OSSetSem(nullptr));
    EXPECT_EQ(OS_WAIT_FAILED, OSWaitSem(nullptr, 0));
    EXPECT_EQ(0, OSSetThreadPriority(nullptr));
    EXPECT_EQ(0u, OSBindCurrentThread2CPU(-1));
    OSCloseSem(nullptr);
    OSCloseThread(nullptr);
    OSCloseCritiSec(nullptr);
}

TEST(CpuFeatures, LimitCapsTheFlags) {
    EXPECT_TRUE(VidCpuDetect() & VID_CPU_SSE2);  // both builds require it
    VidCpuLimit(VID_CPU_SSE2);
    EXPECT_EQ(u32{VID_CPU_DETECTED | VID_CPU_SSE2}, VidCpuDetect());
    VidCpuLimit(0);
    EXPECT_EQ(u32{VID_CPU_DETECTED}, VidCpuDetect());
    VidCpuLimit(~0u);
}

TEST(CpuFeatures, EmmsGivesTheRegistersBack) {
    __asm__ volatile("pxor %%mm0, %%mm0" ::: "mm0");
    VidEmms();
    volatile long double one = 1;  // computed in the registers that MMX shares
    EXPECT_EQ(2, one + one);
}

}  // namespace
}  // namespace orv
