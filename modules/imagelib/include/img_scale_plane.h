// Bilinear scaling of one plane, for every image module that needs a smaller or larger copy.
#pragma once

#include "common/base/types.h"

namespace orv {

struct ImgConstPlane {
    const u8* pu8Data;
    ptrdiff_t stride;
    s32 l32Width, l32Height;
};

struct ImgMutablePlane {
    u8* pu8Data;
    ptrdiff_t stride;
    s32 l32Width, l32Height;
};

// The corners of both planes meet; weights are whole eighths, cut. The scratch has kScratchBytes.
void ImgScalePlaneBilinear(u8* scratch, const ImgConstPlane& source, const ImgMutablePlane& destination);

}  // namespace orv
