// The forms of the post-decode deblocking filter. They are two filters with different edges, order and rounding.
#pragma once

#include "imagelib/include/img_deblock.h"

namespace orv {

using ImgDeblockKernel = void(const ImgDeblockPlanes& planes, const ImgDeblockParam& param);

ImgDeblockKernel ImgDeblockPicture_c, ImgDeblockPicture_sse2;

}  // namespace orv
