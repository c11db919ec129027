// Takes noise out of a sequence of contiguous planar 4:2:0 pictures.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv {

// Gives callers a noise filter for picture sequences behind an opaque handle. One parameter block,
// with size, strides and a noise setting, goes into opening, changing and sizing the filter, and a
// status query takes a writable one. The handle type is merely declared, so callers can hold a
// pointer but not look inside.
struct ImgTemporalFilterParam {
    s32 l32Width, l32Height;
    s32 l32YStride, l32ChromaStride;
    s32 l32AddNoise;
};

struct ImgTemporalFilterHandle;

u32 ImgTemporalFilterOpen(ImgTemporalFilterHandle** handle, const ImgTemporalFilterParam* param, VideoManager* manager);
u32 ImgTemporalFilterProcess(ImgTemporalFilterHandle* handle, const ImgPicture* picture);
u32 ImgTemporalFilterClose(ImgTemporalFilterHandle* handle);
u32 ImgTemporalFilterSetParam(ImgTemporalFilterHandle* handle, const ImgTemporalFilterParam* param);
u32 ImgTemporalFilterGetVersion(char* buffer, s32 length, s32* textLength);
u32 ImgTemporalFilterGetStatus(ImgTemporalFilterHandle* handle, ImgTemporalFilterParam* param);
u32 ImgTemporalFilterAnalyzeErrorCode(u32 code, s32 length, char* buffer);
u32 ImgTemporalFilterDebug(ImgTemporalFilterHandle* handle, const char* command);
u32 ImgTemporalFilterGetMemSize(const ImgTemporalFilterParam* param, s32* bytes);

}  // namespace orv
