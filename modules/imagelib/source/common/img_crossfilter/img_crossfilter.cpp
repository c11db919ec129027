// Not built yet: passes pictures through.
#include "imagelib/include/img_crossfilter.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC3800001;
}

u32 ImgCrossFilterOpen(ImgCrossFilterHandle** handle, const ImgCrossFilterParam*, VideoManager* manager) {
    *handle = static_cast<ImgCrossFilterHandle*>(VideoManagerSlowMalloc(manager, 16, 16));
    return *handle ? 0 : kNotBuilt;
}
u32 ImgCrossFilterProcess(ImgCrossFilterHandle*, const ImgCrossFilterPlanes*) {
    return 0;
}
u32 ImgCrossFilterClose(ImgCrossFilterHandle*) {
    return 0;
}
u32 ImgCrossFilterSetParam(ImgCrossFilterHandle*, const ImgCrossFilterParam*) {
    return 0;
}
u32 ImgCrossFilterGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgCrossFilterGetStatus(ImgCrossFilterHandle*, ImgCrossFilterParam*) {
    return kNotBuilt;
}
u32 ImgCrossFilterAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgCrossFilterDebug(ImgCrossFilterHandle*, const char*) {
    return 0;
}
u32 ImgCrossFilterGetMemSize(const ImgCrossFilterParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
