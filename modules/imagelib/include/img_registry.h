// Only tests reach this file.
// The image modules by number and name, behind operations of one form. The frame calls each module directly; this is
// for code that treats them all alike. The two filters behind the decoders have no entry.
#pragma once

#include <span>

#include "imagelib/include/img_module.h"

namespace orv {

// The records are those of each module's own header. Only the resizer reads the output of Process.
struct ImgModuleOps {
    u32 (*Open)(void** handle, void* param, VideoManager* manager);
    u32 (*Process)(void* handle, const void* input, void* output);
    u32 (*Close)(void* handle);
    u32 (*SetParam)(void* handle, void* param);
    u32 (*GetVersion)(char* buffer, s32 length, s32* textLength);
    u32 (*GetStatus)(void* handle, void* param);
    u32 (*AnalyzeErrorCode)(u32 code, s32 length, char* buffer);
    u32 (*Debug)(void* handle, const char* command);
    u32 (*GetMemSize)(const void* param, s32* bytes);
};

struct ImgModuleDesc {
    u32 moduleId;
    const ImgModuleOps* operations;
    const char* name;
};

std::span<const ImgModuleDesc* const> ImageRegistry();

}  // namespace orv
