// Which parameters the resizer accepts, and the areas that they describe.
#pragma once

#include "imagelib/include/img_resizer.h"
#include "imagelib/source/common/img_resizer/resizer_picture.h"

namespace orv::resizer {

constexpr s32 IMG_RESIZER_MAX_WIDTH = 0x3000;  // of the used source and of what is written

u32 ImgResizerCheckParam(const ImgResizerParam& param);

// The part of the source that is used, the active picture in the destination, and that picture with its painted
// margins. Valid for checked parameters.
Rectangle SourceArea(const ImgResizerParam& param);
Rectangle ActiveArea(const ImgResizerParam& param);
Rectangle WrittenArea(const ImgResizerParam& param);

}  // namespace orv::resizer
