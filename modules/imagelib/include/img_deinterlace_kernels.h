// The comb repair of the encoder-input deinterlacer, in place on interleaved lines. The forms have different rules. All
// other modes are those of the decoder deinterlacer.
#pragma once

#include "runtime/include/dec_deinterlace.h"

namespace orv {

DecDeinterlaceKernel ImgDeinterlaceCombRepair_c, ImgDeinterlaceCombRepair_sse2;

}  // namespace orv
