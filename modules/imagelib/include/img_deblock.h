// Smooths the block edges of a decoded planar 4:2:0 picture into a second one.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgDeblockParam {
    s32 l32SrcWidth, l32SrcHeight, l32SrcYStride, l32SrcChromaStride;
    s32 l32DstWidth, l32DstHeight, l32DstYStride, l32DstChromaStride;
};

struct ImgDeblockPlanes {
    const u8 *pu8SrcY, *pu8SrcU, *pu8SrcV;
    u8 *pu8DstY, *pu8DstU, *pu8DstV;
    s32 l32Strength;
};

struct ImgDeblockHandle;

u32 ImgDeblockOpen(ImgDeblockHandle** handle, const ImgDeblockParam* param, VideoManager* manager);
u32 ImgDeblockProcess(ImgDeblockHandle* handle, const ImgDeblockPlanes* planes);
u32 ImgDeblockClose(ImgDeblockHandle* handle);
u32 ImgDeblockSetParam(ImgDeblockHandle* handle, const ImgDeblockParam* param);
u32 ImgDeblockGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgDeblockGetStatus(ImgDeblockHandle* handle, ImgDeblockParam* param);
u32 ImgDeblockAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgDeblockDebug(ImgDeblockHandle* handle, const char* command);
u32 ImgDeblockGetMemSize(const ImgDeblockParam* param, s32* bytes);

}  // namespace orv
