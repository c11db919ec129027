// From a prediction to levels and back, for one block of the context's CTU. The square is that of the luma; a chroma
// block has half its side.
#pragma once

#include "h265enc/include/encoder.h"

namespace orv::h265enc {

// Of blocks of 4x4; all larger ones have the DCT.
enum Transform4x4 { kDct, kDst };

// Tells whether a level is not 0.
bool TransformAndQuant(H265EncContext& context, s32 component, const H265EncSquare& square, ConstPlane prediction,
                       Transform4x4 transform, s16* levels);

// The same with the levels in their place in the CTU's record, and the reconstruction in the picture.
bool CodeBlock(H265EncContext& context, s32 component, const H265EncSquare& square, ConstPlane prediction,
               Transform4x4 transform);

}  // namespace orv::h265enc
