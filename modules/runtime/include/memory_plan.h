// One list of a module's arena blocks serves GetMemSize, Open and Close:
//
//     void PlanBuffers(MemoryPlan& plan, Decoder* decoder, s64 width) {
//         plan.Block(decoder ? &decoder->pu8Line : nullptr, width);
//     }
//
// Block takes the address of the pointer to the block. A counting plan only adds up, so there it may be null; a taking
// plan hands out, a releasing plan gives back.
//
// The H.265 and SVAC2 decoders and the MPEG-2 encoder do not count: GetMemSize answers the promised figure by its
// formula. That is safe because static_asserts beside it show that no instance takes more.
#pragma once

#include "common/base/types.h"
#include "runtime/include/video_manager.h"

namespace orv {

class MemoryPlan {
 public:
    static MemoryPlan Counting() { return MemoryPlan(nullptr, false); }
    static MemoryPlan Taking(VideoManager* manager) { return MemoryPlan(manager, false); }
    static MemoryPlan Releasing(VideoManager* manager) { return MemoryPlan(manager, true); }

    // Null also stands for a place in a record that could not be had.
    template <class T>
    void Block(T** block, s64 count, u32 alignment = 16) {
        const s64 bytes = count * static_cast<s64>(sizeof(T));
        bytes_ += bytes + alignment;
        if (!manager_ || !block) return;
        if (releasing_) {
            if (*block) VideoManagerSlowFree(manager_, *block);
            *block = nullptr;
        } else {
            *block = static_cast<T*>(VideoManagerSlowMalloc(manager_, bytes, alignment));
            if (!*block) failed_ = true;
        }
    }

    s64 Bytes() const { return bytes_; }
    bool Failed() const { return failed_; }  // a block could not be had; the others are still to be released

 private:
    MemoryPlan(VideoManager* manager, bool releasing) : manager_(manager), releasing_(releasing) {}

    VideoManager* manager_;
    bool releasing_;
    bool failed_ = false;
    s64 bytes_ = 0;
};

}  // namespace orv
