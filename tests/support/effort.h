// How many random cases a test tries: fewer where each takes much longer, and ORV_TEST_EFFORT times as many on demand.
#pragma once

#include <algorithm>
#include <cstdlib>

namespace orv::test {

inline int Tries(int usual) {
#if defined(__SANITIZE_THREAD__) || defined(__i386__)  // 32-bit programs may run in an emulator
    constexpr int kSlowdown = 8;
#elif defined(__SANITIZE_ADDRESS__)
    constexpr int kSlowdown = 2;
#else
    constexpr int kSlowdown = 1;
#endif
    const char* effort = std::getenv("ORV_TEST_EFFORT");
    return std::max(usual * (effort ? std::atoi(effort) : 1) / kSlowdown, 1);
}

}  // namespace orv::test
