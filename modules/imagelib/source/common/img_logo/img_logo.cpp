// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_logo.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC1400001;
}

u32 ImgLogoOpen(ImgLogoHandle**, const ImgLogoParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgLogoProcess(ImgLogoHandle*, const ImgPicture*) {
    return kNotBuilt;
}
u32 ImgLogoClose(ImgLogoHandle*) {
    return kNotBuilt;
}
u32 ImgLogoSetParam(ImgLogoHandle*, const ImgLogoParam*) {
    return kNotBuilt;
}
u32 ImgLogoGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgLogoGetStatus(ImgLogoHandle*, ImgLogoParam*) {
    return kNotBuilt;
}
u32 ImgLogoAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgLogoDebug(ImgLogoHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgLogoGetMemSize(const ImgLogoParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}
u32 ImgLogoProcessPrivate(ImgLogoHandle*, const ImgPicture*) {
    return kNotBuilt;
}

}  // namespace orv
