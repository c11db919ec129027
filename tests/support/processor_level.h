// Modules choose their kernels once for the process, so an older processor is played by a whole run of a program:
// ORV_TEST_CPU names "portable", "sse2" or "ssse3". Including this file is enough.
#pragma once

#include <cstdlib>
#include <string>

#include "runtime/include/cpu_features.h"

namespace orv::test {

inline std::string LimitProcessor() {
    constexpr u32 kSse2 = VID_CPU_MMX | VID_CPU_MMXEXT | VID_CPU_SSE | VID_CPU_SSE2;
    const char* setting = std::getenv("ORV_TEST_CPU");
    const std::string level = setting ? setting : "";
    if (level == "portable") VidCpuLimit(0);
    if (level == "sse2") VidCpuLimit(kSse2);
    if (level == "ssse3") VidCpuLimit(kSse2 | VID_CPU_SSE3 | VID_CPU_SSSE3);
    return level;
}

inline const std::string kProcessorLevel = LimitProcessor();  // empty: all that this processor has

}  // namespace orv::test
