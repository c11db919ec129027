// Not built yet: passes pictures through.
#include "imagelib/include/img_temporalfilter.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC6400001;
}

u32 ImgTemporalFilterOpen(ImgTemporalFilterHandle** handle, const ImgTemporalFilterParam*, VideoManager* manager) {
    *handle = static_cast<ImgTemporalFilterHandle*>(VideoManagerSlowMalloc(manager, 16, 16));
    return *handle ? 0 : kNotBuilt;
}
u32 ImgTemporalFilterProcess(ImgTemporalFilterHandle*, const ImgPicture*) {
    return 0;
}
u32 ImgTemporalFilterClose(ImgTemporalFilterHandle*) {
    return 0;
}
u32 ImgTemporalFilterSetParam(ImgTemporalFilterHandle*, const ImgTemporalFilterParam*) {
    return 0;
}
u32 ImgTemporalFilterGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgTemporalFilterGetStatus(ImgTemporalFilterHandle*, ImgTemporalFilterParam*) {
    return kNotBuilt;
}
u32 ImgTemporalFilterAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgTemporalFilterDebug(ImgTemporalFilterHandle*, const char*) {
    return 0;
}
u32 ImgTemporalFilterGetMemSize(const ImgTemporalFilterParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
