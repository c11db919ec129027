// What the processor can do, and the emptying of its MMX state.
#pragma once

#include "common/base/types.h"

namespace orv {

enum VidCpuFlags : u32 {
    VID_CPU_MMX = 0x001,
    VID_CPU_MMXEXT = 0x002,
    VID_CPU_SSE = 0x004,
    VID_CPU_SSE2 = 0x008,
    VID_CPU_SSE3 = 0x010,
    VID_CPU_SSSE3 = 0x020,
    VID_CPU_TSC = 0x040,
    VID_CPU_DETECTED = 0x080,
    VID_CPU_SSE41 = 0x100,
    VID_CPU_SSE42 = 0x200
};

// A module selects its kernels once for the whole process, level by level:
//     static const bool once = (table = KernelsFor(VidCpuDetect()), true);
u32 VidCpuDetect();

// Makes VidCpuDetect answer at most these bits from now on; for tests, before any kernel is selected.
void VidCpuLimit(u32 flags);

void VidEmms();

}  // namespace orv
