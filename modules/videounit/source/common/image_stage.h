// An image module in the chain of an instance.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

// ImageStage<ImgLogoOpen, ImgLogoSetParam, ImgLogoClose> logo;
template <auto kOpen, auto kSetParam, auto kClose>
class ImageStage;

template <class Handle, class Param, u32 (*kOpen)(Handle**, Param*, VideoManager*), u32 (*kSetParam)(Handle*, Param*),
          u32 (*kClose)(Handle*)>
class ImageStage<kOpen, kSetParam, kClose> {
 public:
    // The first record opens the module, later ones change it.
    u32 Configure(Param* param, VideoManager* manager) {
        if (handle_) return kSetParam(handle_, param);
        Handle* handle = nullptr;
        const u32 error = kOpen(&handle, param, manager);
        if (!error) handle_ = handle;
        return error;
    }

    // Opens the module for the largest pictures that later records may name, if there is room for these.
    void Reserve(Param& largest, VideoManager* manager) {
        if (!handle_) Configure(&largest, manager);
    }

    // What the module's operations take; null when it is not open.
    Handle* Get() const { return handle_; }

    u32 Close() {
        Handle* const handle = handle_;
        handle_ = nullptr;
        return handle ? kClose(handle) : 0;
    }

 private:
    Handle* handle_ = nullptr;
};

// Room for a module without picture buffers of its own, also for one that SetParam opens later.
constexpr s64 kSmallModuleBytes = 102400;

// The arena bytes that a module takes for a record; 0 for a record that it refuses.
template <class Param>
s64 ImageStageBytes(u32 (*getMemSize)(const Param*, s32*), const Param& param) {
    s32 bytes = 0;
    return getMemSize(&param, &bytes) == 0 ? bytes : 0;
}

}  // namespace orv
