// An instance lies at the start of an arena of its own, which its member manager leads to.
#pragma once

#include <new>

#include "runtime/include/video_manager.h"

namespace orv {

template <class Instance>
constexpr s64 kInstanceBytes = sizeof(Instance) + 16;

struct InstanceErrors {
    u32 arena;  // the system has no such memory
    u32 record;
};

template <class Instance>
u32 CreateInstance(s64 arenaBytes, const InstanceErrors& errors, Instance** created) {
    if (arenaBytes > INT32_MAX) return errors.arena;
    const VideoManagerConfig config = {static_cast<s32>(arenaBytes)};
    VideoManager* manager = nullptr;
    if (VideoManagerOpen(&manager, &config) != 0) return errors.arena;
    void* const record = VideoManagerSlowMalloc(manager, sizeof(Instance), 16);
    if (!record) {
        VideoManagerClose(manager);
        return errors.record;
    }
    *created = new (record) Instance;
    (*created)->manager = manager;
    return 0;
}

// Frees the record and then the arena with everything in it; the answers of the manager are 0 or -1.
struct InstanceEnd {
    s32 record, arena;
};

template <class Instance>
InstanceEnd DestroyInstance(Instance* instance) {
    VideoManager* const manager = instance->manager;
    const s32 record = VideoManagerSlowFree(manager, instance);
    return {record, VideoManagerClose(manager)};
}

}  // namespace orv
