// Draws a coloured rectangle over a picture.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgBannerParam {
    VidBannerPart tBanner;
    VidOverlayPicture tPicture;
};

struct ImgBannerHandle;

u32 ImgBannerOpen(ImgBannerHandle** handle, const ImgBannerParam* param, VideoManager* manager);
u32 ImgBannerProcess(ImgBannerHandle* handle, const ImgPicture* picture);
u32 ImgBannerClose(ImgBannerHandle* handle);
u32 ImgBannerSetParam(ImgBannerHandle* handle, const ImgBannerParam* param);
u32 ImgBannerGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgBannerGetStatus(ImgBannerHandle* handle, ImgBannerParam* param);
u32 ImgBannerAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgBannerDebug(ImgBannerHandle* handle, const char* command);
u32 ImgBannerGetMemSize(const ImgBannerParam* param, s32* bytes);

// Draws into planes and strides of the caller's own.
u32 ImgBannerProcessPrivate(ImgBannerHandle* handle, const ImgPicture* picture);

}  // namespace orv
