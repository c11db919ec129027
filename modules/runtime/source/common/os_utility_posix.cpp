// Threads, locks, pages and the clock on POSIX systems.
#include <link.h>
#include <pthread.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <new>

#include "runtime/include/os_utility.h"

namespace orv {

struct OSThread {
    pthread_t thread;
    OSThreadRoutine routine;
    void* argument;
};

struct OSSem {
    sem_t sem;
};

struct OSCritiSec {
    pthread_mutex_t mutex;
};

namespace {

constexpr int kSemMax = 0x40000000;

// The system's own choice of stacks, mostly 8 MB, fills the address space of a 32-bit host with a few dozen decoders.
// Codecs take some 20 KB; the rest is for the host's signal handlers.
constexpr bool kSmallStacks = sizeof(void*) == 4;
constexpr size_t kSmallStackBytes = 256 << 10;

// The system puts the thread_local variables of all modules on the stack, too.
size_t ThreadLocalBytes() {
    size_t bytes = 0;
    const auto add = [](dl_phdr_info* module, size_t, void* sum) {
        for (const auto* part = module->dlpi_phdr; part != module->dlpi_phdr + module->dlpi_phnum; ++part)
            if (part->p_type == PT_TLS) *static_cast<size_t*>(sum) += part->p_memsz + part->p_align;
        return 0;
    };
    dl_iterate_phdr(add, &bytes);
    return bytes;
}

void* RunThread(void* argument) {
    const auto* thread = static_cast<const OSThread*>(argument);
    thread->routine(thread->argument);
    return nullptr;
}

bool StartThread(OSThread& thread) {
    pthread_attr_t attributes;
    if (kSmallStacks && pthread_attr_init(&attributes) == 0) {
        pthread_attr_setstacksize(&attributes, kSmallStackBytes + ThreadLocalBytes());
        const bool started = pthread_create(&thread.thread, &attributes, RunThread, &thread) == 0;
        pthread_attr_destroy(&attributes);
        if (started) return true;
    }
    return pthread_create(&thread.thread, nullptr, RunThread, &thread) == 0;
}

timespec FromNow(s32 milliseconds) {
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    time.tv_sec += milliseconds / 1000;
    time.tv_nsec += milliseconds % 1000 * 1000000L;
    if (time.tv_nsec >= 1000000000L) {
        ++time.tv_sec;
        time.tv_nsec -= 1000000000L;
    }
    return time;
}

}  // namespace

OSThreadHandle OSCreateThread(OSThreadRoutine routine, void* argument) {
    auto* thread = new (std::nothrow) OSThread{{}, routine, argument};
    if (thread && !StartThread(*thread)) {
        delete thread;
        return nullptr;
    }
    return thread;
}

void OSCloseThread(OSThreadHandle thread) {
    if (!thread) return;
    pthread_join(thread->thread, nullptr);
    delete thread;
}

s32 OSSetThreadPriority(OSThreadHandle thread) {
    if (!thread) return 0;
    // Ordinary threads of this system share one level, which is then also the highest.
    const sched_param param = {sched_get_priority_max(SCHED_OTHER)};
    return pthread_setschedparam(thread->thread, SCHED_OTHER, &param) == 0;
}

u64 OSBindCurrentThread2CPU(s32 processor) {
    if (processor < 0) return 0;
    cpu_set_t previous, wanted;
    CPU_ZERO(&wanted);
    CPU_SET(processor % 32, &wanted);
    if (pthread_getaffinity_np(pthread_self(), sizeof previous, &previous) != 0 ||
        pthread_setaffinity_np(pthread_self(), sizeof wanted, &wanted) != 0)
        return 0;
    u64 mask = 0;
    for (int i = 0; i < 64; ++i)
        if (CPU_ISSET(i, &previous)) mask |= u64{1} << i;
    return mask;
}

OSSemHandle OSCreateSem() {
    auto* sem = new (std::nothrow) OSSem;
    if (sem && sem_init(&sem->sem, 0, 0) != 0) {
        delete sem;
        return nullptr;
    }
    return sem;
}

s32 OSSetSem(OSSemHandle sem) {
    int count = 0;
    if (!sem || sem_getvalue(&sem->sem, &count) != 0 || count >= kSemMax) return 0;
    return sem_post(&sem->sem) == 0;
}

u32 OSWaitSem(OSSemHandle sem, s32 milliseconds) {
    if (!sem) return OS_WAIT_FAILED;
    const timespec until = milliseconds > 0 ? FromNow(milliseconds) : timespec{};
    int result;
    do {
        result = milliseconds < 0    ? sem_wait(&sem->sem)
                 : milliseconds == 0 ? sem_trywait(&sem->sem)
                                     : sem_timedwait(&sem->sem, &until);
    } while (result != 0 && errno == EINTR);
    if (result == 0) return OS_WAIT_SIGNALLED;
    return errno == ETIMEDOUT || errno == EAGAIN ? OS_WAIT_TIMEOUT : OS_WAIT_FAILED;
}

void OSCloseSem(OSSemHandle sem) {
    if (!sem) return;
    sem_destroy(&sem->sem);
    delete sem;
}

OSCritiSecHandle OSCreateCritiSec() {
    auto* lock = new (std::nothrow) OSCritiSec;
    if (!lock) return nullptr;
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&lock->mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
    return lock;
}

s32 OSLockCritiSec(OSCritiSecHandle lock) {
    if (lock) pthread_mutex_lock(&lock->mutex);
    return 1;
}

s32 OSUnlockCritiSec(OSCritiSecHandle lock) {
    if (lock) pthread_mutex_unlock(&lock->mutex);
    return 1;
}

void OSCloseCritiSec(OSCritiSecHandle lock) {
    if (!lock) return;
    pthread_mutex_destroy(&lock->mutex);
    delete lock;
}

void* OSMapPages(s64 bytes, bool largePages) {
    // Large pages start at multiples of their size: more is mapped, and what lies around the block is given back.
    const size_t size = static_cast<size_t>(AlignUp<s64>(bytes, sysconf(_SC_PAGESIZE)));
    const size_t spare = largePages ? kOSLargePage : 0;
    void* const mapped = mmap(nullptr, size + spare, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    if (!largePages) return mapped;
    const size_t before = (0 - reinterpret_cast<uintptr_t>(mapped)) % spare;
    u8* const pages = static_cast<u8*>(mapped) + before;
    if (before != 0) munmap(mapped, before);
    munmap(pages + size, spare - before);
#ifdef MADV_HUGEPAGE
    madvise(pages, size, MADV_HUGEPAGE);
#endif
    return pages;
}

void OSUnmapPages(void* pages, s64 bytes) {
    if (pages) munmap(pages, static_cast<size_t>(bytes));
}

s64 OSMicroseconds() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return s64{time.tv_sec} * 1000000 + time.tv_nsec / 1000;
}

void OSSleep(s32 milliseconds) {
    if (milliseconds <= 0) {
        sched_yield();
        return;
    }
    timespec rest = {milliseconds / 1000, milliseconds % 1000 * 1000000L};
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}

s32 AtomicAddl32(s32* counter, s32 addend) {
    return __atomic_fetch_add(counter, addend, __ATOMIC_SEQ_CST);
}

}  // namespace orv
