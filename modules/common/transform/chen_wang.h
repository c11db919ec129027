// The 8x8 inverse DCT of Chen and Wang in 32-bit integers: the portable transform of H.263 and MPEG-4.
#pragma once

#include "common/base/types.h"

namespace orv {

// In place, in raster order; the results are clipped to -256..255.
void IDCT8x8_c(s16* block);

}  // namespace orv
