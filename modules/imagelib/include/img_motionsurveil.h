// Tells whether something moved in the areas of ImgMotionParam since the previous picture.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgMotionInput {
    const u8* pu8Y;  // pitch equal to the width
    u8* pu8Result;   // receives 1 when something moved, else 0
};

struct ImgMotionSurveilHandle;

u32 ImgMotionSurveilOpen(ImgMotionSurveilHandle** handle, const ImgMotionParam* param, VideoManager* manager);
u32 ImgMotionSurveilProcess(ImgMotionSurveilHandle* handle, const ImgMotionInput* input);
u32 ImgMotionSurveilClose(ImgMotionSurveilHandle* handle);
u32 ImgMotionSurveilSetParam(ImgMotionSurveilHandle* handle, const ImgMotionParam* param);
u32 ImgMotionSurveilGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgMotionSurveilGetStatus(ImgMotionSurveilHandle* handle, ImgMotionParam* param);
u32 ImgMotionSurveilAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgMotionSurveilDebug(ImgMotionSurveilHandle* handle, const char* command);
u32 ImgMotionSurveilGetMemSize(const ImgMotionParam* param, s32* bytes);

}  // namespace orv
