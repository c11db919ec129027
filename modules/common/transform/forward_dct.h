// The accurate integer form of the Loeffler-Ligtenberg-Moschytz forward transform: the portable one of the encoders.
#pragma once

#include "common/base/types.h"

namespace orv {

// In place, 8x8 samples in raster order. A flat block of 1 gives a DC of 8.
void DCT8x8_c(s16* block);

}  // namespace orv
