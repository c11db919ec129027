// Which kernel serves which parameters, and how it is run.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_kernels.h"
#include "imagelib/source/common/img_resizer/resizer_param.h"

namespace orv::resizer {

// For checked parameters. Leaves the kernel alone when it returns an error.
u32 ImgResizerSelectKernel(const ImgResizerParam& param, bool nearest, bool roundsWeights,
                           const ImgResizerKernel*& kernel);

// The part of the source that the kernel reads, and the part of the destination that is written.
Picture SourcePicture(const ImgResizerParam& param, const ImgResizerKernel& kernel, const ImgPicture& memory);
Picture WrittenPicture(const ImgResizerParam& param, const ImgPicture& memory);

// Paints the margins and converts the picture field by field.
void RunKernel(const ImgResizerWork& work, const ImgResizerKernel& kernel, const ImgResizerParam& param,
               const Picture& source, const Picture& written);

}  // namespace orv::resizer
