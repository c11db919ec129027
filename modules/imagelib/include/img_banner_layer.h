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

// Paints a line of bytes in which a pattern of four repeats: a single plane's sample, a chroma pair or a pixel pair.
// A fill does not read the alpha.
using ImgBannerKernel = void(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha);

ImgBannerKernel ImgBannerFill_c, ImgBannerFill_sse2, ImgBannerBlend_c, ImgBannerBlend_sse2;

}  // namespace orv
