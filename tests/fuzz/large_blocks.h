// The fuzzers' store of large blocks. The leak checker takes them all for reachable, so the fuzzers count them.
#pragma once

#include <cstddef>
#include <cstdlib>

size_t LargeBlocksInUse();

template <class Run>
void RunWithoutLeak(Run run) {
    const size_t before = LargeBlocksInUse();
    run();
    if (LargeBlocksInUse() != before) std::abort();
}
