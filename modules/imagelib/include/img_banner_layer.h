// A banner ready to be drawn, as the banner module and the compositor hold it.
#pragma once

#include "imagelib/include/img_banner.h"

namespace orv {

struct ImgBannerLayer {
    ImgBannerParam param;
    s32 top, left, width, height;  // in the picture, even
    u8 y, u, v;
};

// Changes nothing when it refuses the parameters.
u32 ImgBannerSetup(ImgBannerLayer& layer, const ImgBannerParam& param);
void ImgBannerDrawLayer(const ImgBannerLayer& layer, const ImgPicture& planes);

// Lines of bytes in which a pattern of four repeats: a single plane's sample, a chroma pair or a pixel pair.
void ImgBannerFill_c(u8* line, s32 bytes, const u8 (&pattern)[4]);
void ImgBannerBlend_c(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha);

}  // namespace orv
