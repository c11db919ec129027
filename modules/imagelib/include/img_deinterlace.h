// Deinterlaces encoder input, planar 4:2:0, in place.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgDeinterlaceParam {
    s32 l32Width, l32Height;  // multiples of 8
    s32 l32YStride, l32ChromaStride;
    s32 l32Mode;       // 0 comb repair, 1 line doubling, 2 motion-adaptive, 3 motion-adaptive with edge directions
    s32 l32FrameType;  // VidImageType
};

struct ImgDeinterlaceHandle;

u32 ImgDeinterlaceOpen(ImgDeinterlaceHandle** handle, const ImgDeinterlaceParam* param, VideoManager* manager);
u32 ImgDeinterlaceProcess(ImgDeinterlaceHandle* handle, const ImgPicture* picture);
u32 ImgDeinterlaceClose(ImgDeinterlaceHandle* handle);
u32 ImgDeinterlaceSetParam(ImgDeinterlaceHandle* handle, const ImgDeinterlaceParam* param);
u32 ImgDeinterlaceGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgDeinterlaceGetStatus(ImgDeinterlaceHandle* handle, ImgDeinterlaceParam* param);
u32 ImgDeinterlaceAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgDeinterlaceDebug(ImgDeinterlaceHandle* handle, const char* command);
u32 ImgDeinterlaceGetMemSize(const ImgDeinterlaceParam* param, s32* bytes);

}  // namespace orv
