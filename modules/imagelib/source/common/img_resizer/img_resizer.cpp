// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_resizer.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC6A00003;
}

u32 ImgResizerOpen(ImgResizerHandle**, const ImgResizerParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgResizerProcess(ImgResizerHandle*, const ImgPicture*, ImgPicture*) {
    return kNotBuilt;
}
u32 ImgResizerClose(ImgResizerHandle*) {
    return kNotBuilt;
}
u32 ImgResizerSetParam(ImgResizerHandle*, const ImgResizerParam*) {
    return kNotBuilt;
}
u32 ImgResizerGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgResizerGetStatus(ImgResizerHandle*, ImgResizerParam*) {
    return kNotBuilt;
}
u32 ImgResizerAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgResizerDebug(ImgResizerHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgResizerGetMemSize(const ImgResizerParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
