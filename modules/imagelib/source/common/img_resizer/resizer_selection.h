// Which parameters the resizer accepts, and which kernel serves them.
#pragma once

#include "imagelib/include/img_resizer.h"
#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

// The part of the source that is used, the active picture in the destination, and that picture with its painted
// margins. Valid for checked parameters.
Rectangle SourceArea(const ImgResizerParam& param);
Rectangle ActiveArea(const ImgResizerParam& param);
Rectangle WrittenArea(const ImgResizerParam& param);

u32 CheckParam(const ImgResizerParam& param);

// Leaves the kernel alone when it returns an error.
u32 SelectKernel(const ImgResizerParam& param, bool nearest, const ImgResizerKernel*& kernel);

}  // namespace orv::resizer
