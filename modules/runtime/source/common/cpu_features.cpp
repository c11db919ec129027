#include "runtime/include/cpu_features.h"

#include <cpuid.h>
#include <mmintrin.h>

#include <atomic>

namespace orv {
namespace {

constexpr u32 kSseFamily = VID_CPU_SSE | VID_CPU_SSE2 | VID_CPU_SSE3 | VID_CPU_SSSE3 | VID_CPU_SSE41 | VID_CPU_SSE42;

std::atomic<u32> g_limit{~0u};

// With the extended state save in use, its control register tells whether the system keeps the SSE registers.
bool VidCpuProbeSSE(u32 ecx) {
    constexpr u32 kSystemUsesXsave = 1u << 27;
    if (!(ecx & kSystemUsesXsave)) return true;
    u32 low, high;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low & 2;
}

// The bits of CPUID leaf 1 by feature.
u32 VidCpuId() {
    u32 eax, ebx, ecx, edx;
    if (!__get_cpuid(1, &eax, &ebx, &ecx, &edx)) return 0;
    const auto bit = [](u32 word, int number, u32 flags) { return word >> number & 1 ? flags : 0u; };
    const u32 flags = bit(edx, 4, VID_CPU_TSC) | bit(edx, 23, VID_CPU_MMX) |
                      bit(edx, 25, VID_CPU_MMXEXT | VID_CPU_SSE) | bit(edx, 26, VID_CPU_SSE2) |
                      bit(ecx, 0, VID_CPU_SSE3) | bit(ecx, 9, VID_CPU_SSSE3) | bit(ecx, 19, VID_CPU_SSE41) |
                      bit(ecx, 20, VID_CPU_SSE42);
    return VidCpuProbeSSE(ecx) ? flags : flags & ~kSseFamily;
}

}  // namespace

u32 VidCpuDetect() {
    return (VidCpuId() & g_limit.load(std::memory_order_relaxed)) | VID_CPU_DETECTED;
}

void VidCpuLimit(u32 flags) {
    g_limit.store(flags, std::memory_order_relaxed);
}

void VidEmms() {
    _mm_empty();
}

}  // namespace orv
