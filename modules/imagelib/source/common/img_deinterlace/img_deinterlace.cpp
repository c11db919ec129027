// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_deinterlace.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC7400001;
}

u32 ImgDeinterlaceOpen(ImgDeinterlaceHandle**, const ImgDeinterlaceParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceProcess(ImgDeinterlaceHandle*, const ImgPicture*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceClose(ImgDeinterlaceHandle*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceSetParam(ImgDeinterlaceHandle*, const ImgDeinterlaceParam*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceGetStatus(ImgDeinterlaceHandle*, ImgDeinterlaceParam*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgDeinterlaceDebug(ImgDeinterlaceHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgDeinterlaceGetMemSize(const ImgDeinterlaceParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
