// What the image modules share: the picture they work on and the services they hold.
//
// Every module offers Open, Process, Close, SetParam, GetVersion, GetStatus, AnalyzeErrorCode, Debug and GetMemSize;
// each returns 0 or an error code of the module. Process works in place unless it takes two pictures.
#pragma once

#include <algorithm>
#include <new>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/video_manager.h"

namespace orv {

constexpr bool ImgIsPacked(s32 yuvType) {
    return yuvType == VID_YUV_422 || yuvType == VID_YUV_YUYV;
}

// Null chroma pointers are derived from the luma pointer, the luma stride and the height given at Open.
struct ImgPicture {
    u8* pu8Y;
    u8* pu8U;
    u8* pu8V;
    s32 l32YStride;  // bytes; pixels for the packed layouts
    s32 l32ChromaStride;
    s32 l32Flag;  // the resizer sets it to 1 in the destination when it sees a scene change
};

// Completes a record that gives only the luma plane: the chroma planes then follow it directly.
inline void ImgDeriveChroma(ImgPicture& picture, s32 yuvType, s32 height) {
    if (picture.pu8U && picture.pu8V) return;
    const ptrdiff_t lumaBytes = static_cast<ptrdiff_t>(picture.l32YStride) * height;
    u8* chroma = picture.pu8Y + lumaBytes;
    const auto place = [&](u8*& first, u8*& second, ptrdiff_t distance, s32 stride) {
        first = chroma;
        second = chroma + distance;
        picture.l32ChromaStride = stride;
    };
    switch (yuvType) {
        case VID_YUV_420:
            return place(picture.pu8U, picture.pu8V, lumaBytes / 4, picture.l32YStride / 2);
        case VID_YUV_YV12:
            return place(picture.pu8V, picture.pu8U, lumaBytes / 4, picture.l32YStride / 2);
        case VID_YUV_422P:
            return place(picture.pu8U, picture.pu8V, lumaBytes / 2, picture.l32YStride / 2);
        case VID_YUV_NV12:
            return place(picture.pu8U, picture.pu8V, 1, picture.l32YStride);
        case VID_YUV_NV21:
            return place(picture.pu8V, picture.pu8U, 1, picture.l32YStride);
    }
}

// Base of the handles: what a module holds from Open to Close.
struct ImgHandle {
    VideoManager* ptManager;
    u8* pu8Scratch;  // kScratchBytes; nothing in it outlives a call
    s32 l32DmaHandle;
};

constexpr u32 kImgHandleAlignment = 8;

// The module's codes for what Open cannot have.
struct ImgOpenErrors {
    u32 handle, scratch, dmaHandle;
};

// Takes the handle, all zeros but for its services. Nothing stays taken after a failure.
template <class Handle>
u32 ImgTakeHandle(Handle*& handle, VideoManager* manager, const ImgOpenErrors& errors,
                  const char* file = __builtin_FILE(), s32 line = __builtin_LINE()) {
    void* block = VideoManagerSlowMalloc(manager, sizeof(Handle), kImgHandleAlignment, VID_MEM_FILL_ALLOC, file, line);
    if (!block) return errors.handle;
    handle = new (block) Handle{};
    handle->ptManager = manager;
    handle->pu8Scratch = VideoManagerGetFastScratch(manager, kScratchBytes);
    handle->l32DmaHandle = VideoManagerGetDmaHandle(manager);
    if (handle->pu8Scratch && handle->l32DmaHandle) return 0;
    VideoManagerSlowFree(manager, block, VID_MEM_FILL_FREE, file, line);
    return handle->pu8Scratch ? errors.dmaHandle : errors.scratch;
}

// Gives back what ImgTakeHandle took; error is the module's code for a handle that is not a live one.
template <class Handle>
u32 ImgReleaseHandle(Handle* handle, u32 error, const char* file = __builtin_FILE(), s32 line = __builtin_LINE()) {
    VideoManager* manager = handle->ptManager;
    VideoManagerFreeFastScratch(manager, handle->pu8Scratch, file, line);
    return VideoManagerSlowFree(manager, handle, VID_MEM_FILL_FREE, file, line) ? error : 0;
}

// The answer of GetMemSize: the figure that hosts may know, or the handle and the buffers where they need more.
template <class Handle>
s32 ImgMemSize(s64 documented, s64 bufferBytes = 0) {
    const s64 need = bufferBytes + static_cast<s64>(sizeof(Handle)) + kImgHandleAlignment;
    return static_cast<s32>(std::min<s64>(std::max(documented, need), INT32_MAX));
}

// Base of the handles that come with a buffer: all that the answer of GetMemSize leaves beside the handle.
struct ImgBufferHandle : ImgHandle {
    u8* pu8Buffer;
    s64 s64MemSize;  // another size of picture is served when it needs no more
};

constexpr u32 kImgBufferAlignment = 16;

// What a module's memory size must contain beside its buffer.
template <class Handle>
constexpr s64 kImgBufferHandleBytes = sizeof(Handle) + kImgHandleAlignment + kImgBufferAlignment;

template <class Handle>
u32 ImgTakeBufferHandle(Handle*& handle, VideoManager* manager, s64 memSize, const ImgOpenErrors& errors,
                        u32 bufferError, const char* file = __builtin_FILE(), s32 line = __builtin_LINE()) {
    // The large block comes first. The arena takes nothing back, so a request that is refused over and over again must
    // not use up a handle each time.
    void* const buffer = VideoManagerSlowMalloc(manager, memSize - kImgBufferHandleBytes<Handle>, kImgBufferAlignment,
                                                VID_MEM_FILL_ALLOC, file, line);
    if (!buffer) return bufferError;
    if (const u32 error = ImgTakeHandle(handle, manager, errors, file, line)) {
        VideoManagerSlowFree(manager, buffer, VID_MEM_FILL_FREE, file, line);
        return error;
    }
    handle->pu8Buffer = static_cast<u8*>(buffer);
    handle->s64MemSize = memSize;
    return 0;
}

template <class Handle>
u32 ImgReleaseBufferHandle(Handle* handle, u32 error, const char* file = __builtin_FILE(),
                           s32 line = __builtin_LINE()) {
    VideoManagerSlowFree(handle->ptManager, handle->pu8Buffer, VID_MEM_FILL_FREE, file, line);
    return ImgReleaseHandle(handle, error, file, line);
}

}  // namespace orv
