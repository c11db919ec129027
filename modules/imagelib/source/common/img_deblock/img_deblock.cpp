// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_deblock.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC2400001;
}

u32 ImgDeblockOpen(ImgDeblockHandle**, const ImgDeblockParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgDeblockProcess(ImgDeblockHandle*, const ImgDeblockPlanes*) {
    return kNotBuilt;
}
u32 ImgDeblockClose(ImgDeblockHandle*) {
    return kNotBuilt;
}
u32 ImgDeblockSetParam(ImgDeblockHandle*, const ImgDeblockParam*) {
    return kNotBuilt;
}
u32 ImgDeblockGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgDeblockGetStatus(ImgDeblockHandle*, ImgDeblockParam*) {
    return kNotBuilt;
}
u32 ImgDeblockAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgDeblockDebug(ImgDeblockHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgDeblockGetMemSize(const ImgDeblockParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
