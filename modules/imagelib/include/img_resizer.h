// Crops, scales and converts a picture between layouts and field arrangements, inside a destination with margins.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

// The full sizes, the margins cut from the source, and around the written picture those left alone (offset) and
// painted (fill). Sizes and margins are even.
struct ImgResizerParam {
    s32 l32SrcWidth, l32SrcHeight;
    s32 l32SrcYuvType, l32SrcImageType;
    s32 l32CutLineTop, l32CutLineBottom, l32CutPointLeft, l32CutPointRight;
    s32 al32Reserved1[2];
    s32 l32DstWidth, l32DstHeight;
    s32 l32DstYuvType, l32DstImageType;
    s32 l32OffsetLineTop, l32OffsetLineBottom, l32OffsetPointLeft, l32OffsetPointRight;
    s32 l32FillLineTop, l32FillLineBottom, l32FillPointLeft, l32FillPointRight;
    s32 l32FillY, l32FillU, l32FillV;
    s32 al32Reserved2[3];
    const void* ptExtension;  // an ImgResizerModeItem or null
    s32 al32Reserved3[3];
};

constexpr u32 IMG_ITEM_RESIZER_MODE = 0xAAAA;
constexpr s32 IMG_RESIZER_MODE_NEAREST = 0x5555;

struct ImgResizerModeItem {
    u32 u32Type;
    s32 l32Mode;
};

struct ImgResizerHandle;

u32 ImgResizerOpen(ImgResizerHandle** handle, const ImgResizerParam* param, VideoManager* manager);
u32 ImgResizerProcess(ImgResizerHandle* handle, const ImgPicture* source, ImgPicture* destination);
u32 ImgResizerClose(ImgResizerHandle* handle);
u32 ImgResizerSetParam(ImgResizerHandle* handle, const ImgResizerParam* param);
u32 ImgResizerGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgResizerGetStatus(ImgResizerHandle* handle, ImgResizerParam* param);
u32 ImgResizerAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgResizerDebug(ImgResizerHandle* handle, const char* command);
u32 ImgResizerGetMemSize(const ImgResizerParam* param, s32* bytes);

}  // namespace orv
