// The syntax of one block of levels.
#pragma once

#include "h265enc/include/cabac.h"

namespace orv::h265enc {

// The levels lie row after row; at least one is not 0.
void CodeCoeffNxN(H265EncCabac& cabac, const s16* levels, s32 log2Size, bool chroma, s32 scanIndex);

}  // namespace orv::h265enc
