// Smooths a decoded planar 4:2:0 picture; source and destination may be the same planes.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgCrossFilterParam {
    s32 l32SrcWidth, l32SrcHeight, l32SrcYStride, l32SrcChromaStride;
    s32 l32DstWidth, l32DstHeight, l32DstYStride, l32DstChromaStride;
};

struct ImgCrossFilterPlanes {
    const u8 *pu8SrcY, *pu8SrcU, *pu8SrcV;
    u8 *pu8DstY, *pu8DstU, *pu8DstV;
};

struct ImgCrossFilterHandle;

u32 ImgCrossFilterOpen(ImgCrossFilterHandle** handle, const ImgCrossFilterParam* param, VideoManager* manager);
u32 ImgCrossFilterProcess(ImgCrossFilterHandle* handle, const ImgCrossFilterPlanes* planes);
u32 ImgCrossFilterClose(ImgCrossFilterHandle* handle);
u32 ImgCrossFilterSetParam(ImgCrossFilterHandle* handle, const ImgCrossFilterParam* param);
u32 ImgCrossFilterGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgCrossFilterGetStatus(ImgCrossFilterHandle* handle, ImgCrossFilterParam* param);
u32 ImgCrossFilterAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgCrossFilterDebug(ImgCrossFilterHandle* handle, const char* command);
u32 ImgCrossFilterGetMemSize(const ImgCrossFilterParam* param, s32* bytes);

}  // namespace orv
