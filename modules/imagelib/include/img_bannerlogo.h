// Draws up to 36 logos that may move, each with a banner behind it. The record is ImgBannerLogoParam.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

struct ImgBannerLogoHandle;

u32 ImgBannerLogoOpen(ImgBannerLogoHandle** handle, ImgBannerLogoParam* param, VideoManager* manager);
u32 ImgBannerLogoProcess(ImgBannerLogoHandle* handle, const ImgPicture* picture);
u32 ImgBannerLogoClose(ImgBannerLogoHandle* handle);
u32 ImgBannerLogoSetParam(ImgBannerLogoHandle* handle, ImgBannerLogoParam* param);
u32 ImgBannerLogoGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgBannerLogoGetStatus(ImgBannerLogoHandle* handle, ImgBannerLogoParam* param);
u32 ImgBannerLogoAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgBannerLogoDebug(ImgBannerLogoHandle* handle, const char* command);
u32 ImgBannerLogoGetMemSize(const ImgBannerLogoParam* param, s32* bytes);

// Draws into planes and strides of the caller's own.
u32 ImgBannerLogoProcessPrivate(ImgBannerLogoHandle* handle, const ImgPicture* picture);

// Takes the logos and banners of another instance, and goes on where that one is.
void ImgBannerLogoTakeOver(ImgBannerLogoHandle* handle, const ImgBannerLogoHandle* other);

// The caller draws nothing until the next SetParam, and the host may release its logos. Those that come back unchanged
// go on.
void ImgBannerLogoSwitchOff(ImgBannerLogoHandle* handle);

// For changes that may still be refused elsewhere: Restore brings back the logos that were there at the last Remember,
// or none when there has not been one.
void ImgBannerLogoRemember(ImgBannerLogoHandle* handle);
void ImgBannerLogoRestore(ImgBannerLogoHandle* handle);

}  // namespace orv
