// Not built yet: refuses with the module's own error.
#include "imagelib/include/img_motionsurveil.h"

namespace orv {
namespace {
constexpr u32 kNotBuilt = 0xC1E00001;
}

u32 ImgMotionSurveilOpen(ImgMotionSurveilHandle**, const ImgMotionParam*, VideoManager*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilProcess(ImgMotionSurveilHandle*, const ImgMotionInput*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilClose(ImgMotionSurveilHandle*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilSetParam(ImgMotionSurveilHandle*, const ImgMotionParam*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilGetVersion(char*, s32, s32*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilGetStatus(ImgMotionSurveilHandle*, ImgMotionParam*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilAnalyzeErrorCode(u32, s32, char*) {
    return VID_ERR_CODE_UNKNOWN;
}
u32 ImgMotionSurveilDebug(ImgMotionSurveilHandle*, const char*) {
    return kNotBuilt;
}
u32 ImgMotionSurveilGetMemSize(const ImgMotionParam*, s32* bytes) {
    *bytes = 32;
    return 0;
}

}  // namespace orv
