// The codec of an instance. It lies in a region of the arena of its own, where another one can take over.
#pragma once

#include "runtime/include/codec_module.h"
#include "runtime/include/video_manager.h"

namespace orv {

// A codec that a parameter record asks for, and the arena bytes it wants.
template <class Ops>
struct CodecChoice {
    const Ops* operations;
    s32 bytes;
};

struct CodecChoiceErrors {
    u32 unknown;     // no codec of that id
    u32 noMemSize;   // it can't tell its size
    u32 incomplete;  // it lacks another operation that every codec needs
};

template <class Ops, class Param>
u32 ChooseCodec(const Ops* operations, const Param& param, const CodecChoiceErrors& errors, CodecChoice<Ops>* choice) {
    if (!operations) return errors.unknown;
    if (!operations->GetMemSize) return errors.noMemSize;
    if (!operations->Open || !operations->Process || !operations->SetParam || !operations->Close)
        return errors.incomplete;
    choice->operations = operations;
    choice->bytes = 0;
    const u32 error = operations->GetMemSize(&param, &choice->bytes);
    if (choice->bytes < 0) choice->bytes = INT32_MAX;  // a sum that overflowed fits nowhere
    return error;
}

struct CodecReplacementErrors {
    u32 unknown, incomplete;  // as above
    u32 tooLarge;             // it doesn't fit the place of the first codec
};

template <class Ops>
class CodecSlot {
 public:
    // Null when no codec is open: after a replacement whose Open failed.
    void* Handle() const { return handle_; }
    const Ops& Operations() const { return *operations_; }

    // Opens the first codec behind everything that the arena holds already.
    template <class Param>
    u32 Open(const CodecChoice<Ops>& choice, const Param& param, VideoManager* manager) {
        VideoManagerGetTop(manager, &region_);
        const u32 error = Start(choice, param, manager);
        VideoManagerSetRegionSize(manager, &region_, choice.bytes);
        bytes_ = choice.bytes;
        return error;
    }

    // Finds out whether another codec can take the place. The current one is still at work.
    template <class Param>
    u32 ChooseReplacement(const Ops* operations, const Param& param, const CodecReplacementErrors& errors,
                          CodecChoice<Ops>* choice) const {
        const u32 error =
            ChooseCodec(operations, param, {errors.unknown, errors.incomplete, errors.incomplete}, choice);
        if (error) return error;
        return choice->bytes <= bytes_ ? 0 : errors.tooLarge;
    }

    // Closes the codec and opens the chosen one in its place.
    template <class Param>
    u32 Replace(const CodecChoice<Ops>& choice, const Param& param, VideoManager* manager) {
        if (const u32 error = Close()) return error;
        VideoManagerEnterRegion(manager, &region_);
        const u32 error = Start(choice, param, manager);
        VideoManagerLeaveRegion(manager, &region_);
        return error;
    }

    u32 Close() {
        void* const handle = handle_;
        handle_ = nullptr;
        return handle ? operations_->Close(handle) : 0;
    }

 private:
    template <class Param>
    u32 Start(const CodecChoice<Ops>& choice, const Param& param, VideoManager* manager) {
        operations_ = choice.operations;
        void* handle = nullptr;
        const u32 error = operations_->Open(&handle, &param, manager);
        if (!error) handle_ = handle;
        return error;
    }

    void* handle_ = nullptr;
    const Ops* operations_ = nullptr;
    VidMemRegion region_ = {};
    s32 bytes_ = 0;
};

}  // namespace orv
