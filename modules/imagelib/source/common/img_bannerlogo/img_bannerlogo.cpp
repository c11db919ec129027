// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_bannerlogo.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC140003C;
}

u32 ImgBannerLogoOpen(ImgBannerLogoHandle**, ImgBannerLogoParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgBannerLogoProcess(ImgBannerLogoHandle*, const ImgPicture*) {
    return kNotBuilt;
}
u32 ImgBannerLogoClose(ImgBannerLogoHandle*) {
    return kNotBuilt;
}
u32 ImgBannerLogoSetParam(ImgBannerLogoHandle*, ImgBannerLogoParam*) {
    return kNotBuilt;
}
u32 ImgBannerLogoGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgBannerLogoGetStatus(ImgBannerLogoHandle*, ImgBannerLogoParam*) {
    return kNotBuilt;
}
u32 ImgBannerLogoAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgBannerLogoDebug(ImgBannerLogoHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgBannerLogoGetMemSize(const ImgBannerLogoParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}
u32 ImgBannerLogoProcessPrivate(ImgBannerLogoHandle*, const ImgPicture*) {
    return kNotBuilt;
}

}  // namespace orv
