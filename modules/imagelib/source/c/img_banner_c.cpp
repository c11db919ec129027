// Fills and blends banners, in plain C++.
#include "imagelib/include/img_banner_layer.h"

namespace orv {

void ImgBannerFill_c(u8* line, s32 bytes, const u8 (&pattern)[4], u8) {
    for (s32 x = 0; x < bytes; ++x)
        line[x] = pattern[x % 4];
}

void ImgBannerBlend_c(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha) {
    for (s32 x = 0; x < bytes; ++x)
        line[x] = static_cast<u8>((line[x] * (255 - alpha) + pattern[x % 4] * alpha) >> 8);
}

}  // namespace orv
