#include "runtime/source/common/system_blocks.h"

#include <cstdlib>
#include <cstring>

#include "common/base/poison.h"
#include "runtime/include/os_utility.h"

namespace orv {
namespace {

constexpr s64 kMappedBytes = 128 << 10;
constexpr s64 kGap = kAddressSanitizer ? 128 << 10 : 0;

// Stands in front of every block.
struct Origin {
    void* memory;
    s64 mappedBytes;  // 0: from the C library
};

Origin Take(s64 bytes, BlockUse use) {
    if (bytes < kMappedBytes || kAddressSanitizer) {
        const size_t size = static_cast<size_t>(bytes);
        return {use == BlockUse::kRecords ? std::calloc(size, 1) : std::malloc(size), 0};
    }
    // Pictures are read a line here and a line there: in large pages they cost far fewer page faults and address
    // translations. A last page that would be more than half empty is left to small ones.
    const bool largePages = use == BlockUse::kPictures && bytes >= kOSLargePage;
    if (largePages && bytes % kOSLargePage > kOSLargePage / 2) bytes = AlignUp(bytes, kOSLargePage);
    return {OSMapPages(bytes, largePages), bytes};
}

}  // namespace

u8* VideoManagerAlignedMalloc(s64 bytes, u32 alignment, BlockUse use) {
    constexpr s64 kFront = kGap + sizeof(Origin);
    const s64 whole = kFront + alignment + bytes + kGap;
    const Origin origin = Take(whole, use);
    if (!origin.memory) return nullptr;
    u8* const front = static_cast<u8*>(origin.memory) + kFront;
    u8* const block = front + (0 - reinterpret_cast<uintptr_t>(front)) % alignment;
    std::memcpy(block - sizeof origin, &origin, sizeof origin);
    Poison(origin.memory, block - static_cast<u8*>(origin.memory));
    Poison(block + bytes, static_cast<u8*>(origin.memory) + whole - (block + bytes));
    return block;
}

void VideoManagerAlignedFree(void* block) {
    if (!block) return;
    Origin origin;
    const u8* const place = static_cast<u8*>(block) - sizeof origin;
    Unpoison(place, sizeof origin);
    std::memcpy(&origin, place, sizeof origin);
    if (origin.mappedBytes != 0)
        OSUnmapPages(origin.memory, origin.mappedBytes);
    else
        std::free(origin.memory);
}

}  // namespace orv
