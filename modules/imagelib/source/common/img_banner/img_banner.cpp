// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_banner.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC1400023;
}

u32 ImgBannerOpen(ImgBannerHandle**, const ImgBannerParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgBannerProcess(ImgBannerHandle*, const ImgPicture*) {
    return kNotBuilt;
}
u32 ImgBannerClose(ImgBannerHandle*) {
    return kNotBuilt;
}
u32 ImgBannerSetParam(ImgBannerHandle*, const ImgBannerParam*) {
    return kNotBuilt;
}
u32 ImgBannerGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgBannerGetStatus(ImgBannerHandle*, ImgBannerParam*) {
    return kNotBuilt;
}
u32 ImgBannerAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgBannerDebug(ImgBannerHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgBannerGetMemSize(const ImgBannerParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}
u32 ImgBannerProcessPrivate(ImgBannerHandle*, const ImgPicture*) {
    return kNotBuilt;
}

}  // namespace orv
