// The address sanitizer takes every large block fresh from the system, and a fuzzer that opens an instance for each
// input would spend most of its time on page faults. So the linker sends malloc, calloc and free here, where
// large blocks are used again. They are poisoned while they wait, and behind their end.
#include "large_blocks.h"

#include <sanitizer/asan_interface.h>

#include <bit>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>

extern "C" void* __real_malloc(size_t bytes);
extern "C" void* __real_calloc(size_t count, size_t size);
extern "C" void __real_free(void* block);

namespace {

constexpr size_t kLeastBytes = 64 << 10, kMostBytes = 16 << 20;

class LargeBlocks {
 public:
    static LargeBlocks& Get() {
        static auto* const blocks = new LargeBlocks;  // outlives all that may call free
        return *blocks;
    }

    void* Take(size_t bytes) {
        const std::lock_guard lock(mutex_);
        const size_t room = std::bit_ceil(bytes);
        std::deque<void*>& waiting = waiting_[room];
        while (waiting.size() < 2) {  // so that a block does not come back right after its free
            waiting.push_front(__real_malloc(room));
            __asan_poison_memory_region(waiting.front(), room);
        }
        void* const block = waiting.front();
        waiting.pop_front();
        taken_[block] = bytes;
        __asan_unpoison_memory_region(block, bytes);
        return block;
    }

    // False for a block that is not from here.
    bool GiveBack(void* block) {
        const std::lock_guard lock(mutex_);
        const auto taken = taken_.extract(block);
        if (!taken) return false;
        __asan_poison_memory_region(block, taken.mapped());
        waiting_[std::bit_ceil(taken.mapped())].push_back(block);
        return true;
    }

    size_t Taken() {
        const std::lock_guard lock(mutex_);
        return taken_.size();
    }

 private:
    std::mutex mutex_;
    std::map<size_t, std::deque<void*>> waiting_;  // by their room
    std::map<void*, size_t> taken_;                // with the bytes asked for
};

bool IsLarge(size_t bytes) {
    return bytes >= kLeastBytes && bytes <= kMostBytes;
}

}  // namespace

size_t LargeBlocksInUse() {
    return LargeBlocks::Get().Taken();
}

extern "C" void* __wrap_malloc(size_t bytes) {
    return IsLarge(bytes) ? LargeBlocks::Get().Take(bytes) : __real_malloc(bytes);
}

extern "C" void* __wrap_calloc(size_t count, size_t size) {
    if (size != 1 || !IsLarge(count)) return __real_calloc(count, size);
    return std::memset(LargeBlocks::Get().Take(count), 0, count);
}

extern "C" void __wrap_free(void* block) {
    if (!LargeBlocks::Get().GiveBack(block)) __real_free(block);
}
