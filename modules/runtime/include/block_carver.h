// Cuts one heap block into the planes and tables of a frame. Under the address sanitizer a poisoned gap lies behind
// every part, so the block is never cleared or copied as a whole. One list of parts serves for counting and cutting:
//
//     s64 Carve(BlockCarver carver, Frame& frame) {
//         frame.luma = carver.Part<u8>(stride * lines, origin);
//         frame.motion = carver.Part<Motion>(blocks);
//         return carver.Bytes();
//     }
//     u8* block = VideoManagerHeapMalloc(manager, Carve(BlockCarver(), frame), BlockCarver::kAlignment);
//     Carve(BlockCarver(block, BlockCarver::kClear), frame);
//
// A block may be cut again in another way.
#pragma once

#include <cstring>

#include "common/base/poison.h"

namespace orv {

class BlockCarver {
 public:
    static constexpr u32 kAlignment = 64;  // of every part, relative to the block
    enum Contents { kKeep, kClear };

    // Without a block it only counts, and its parts are null.
    explicit BlockCarver(void* block = nullptr, Contents contents = kKeep)
        : block_(static_cast<u8*>(block)), contents_(contents) {}

    // Takes `count` elements and points at element `origin` of them.
    template <class T>
    T* Part(s64 count, s64 origin = 0) {
        const s64 start = bytes_, size = count * static_cast<s64>(sizeof(T));
        bytes_ += AlignUp<s64>(size, kAlignment) + kGap;
        if (!block_) return nullptr;
        u8* const part = block_ + start;
        Poison(part, bytes_ - start);
        Unpoison(part, size);
        if (contents_ == kClear) std::memset(part, 0, static_cast<size_t>(size));
        return reinterpret_cast<T*>(part) + origin;
    }

    s64 Bytes() const { return bytes_; }

 private:
    static constexpr s64 kGap = kAddressSanitizer ? 16 << 10 : 0;  // some lines of the widest pictures

    u8* block_;
    Contents contents_;
    s64 bytes_ = 0;
};

}  // namespace orv
