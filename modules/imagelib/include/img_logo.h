// Draws a logo or a text over a picture.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgLogoParam {
    VidLogoPart tLogo;
    VidOverlayPicture tPicture;
};

struct ImgLogoHandle;

u32 ImgLogoOpen(ImgLogoHandle** handle, const ImgLogoParam* param, VideoManager* manager);
u32 ImgLogoProcess(ImgLogoHandle* handle, const ImgPicture* picture);
u32 ImgLogoClose(ImgLogoHandle* handle);
u32 ImgLogoSetParam(ImgLogoHandle* handle, const ImgLogoParam* param);
u32 ImgLogoGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgLogoGetStatus(ImgLogoHandle* handle, ImgLogoParam* param);
u32 ImgLogoAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgLogoDebug(ImgLogoHandle* handle, const char* command);
u32 ImgLogoGetMemSize(const ImgLogoParam* param, s32* bytes);

// Draws into planes and strides of the caller's own.
u32 ImgLogoProcessPrivate(ImgLogoHandle* handle, const ImgPicture* picture);

}  // namespace orv
