// What the image modules share: the picture they work on and the services they hold.
//
// Every module offers Open, Process, Close, SetParam, GetVersion, GetStatus, AnalyzeErrorCode, Debug and GetMemSize;
// each returns 0 or an error code of the module. Process works in place unless it takes two pictures.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"
#include "videounit/include/video_manager.h"

namespace orv {

// Null chroma pointers are derived from the luma pointer, the strides and the height given at Open.
struct ImgPicture {
    u8* pu8Y;
    u8* pu8U;
    u8* pu8V;
    s32 l32YStride;  // bytes; pixels for the packed layouts
    s32 l32ChromaStride;
    s32 l32Flag;  // the resizer sets it to 1 in the destination when it sees a scene change
};

}  // namespace orv
