// The steps of H264DecReconMB.
#pragma once

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// Predict the macroblock into the picture. Intra 4x4 and 8x8 also add the luma residual, because each block is
// predicted from the one before.
void H264DecReconIntra4x4(H264DecSliceContext& context);
void H264DecReconIntra8x8(H264DecSliceContext& context);
void H264DecReconIntra16x16(H264DecSliceContext& context);
u32 H264DecReconInter(H264DecSliceContext& context);  // 0 or an error code

// Prolongs the edge samples of the lines that are final after macroblock row `mbRow` into the borders, and the rows of
// the validity map.
void H264DecExtendMBBorder(const H264DecPictureState& picture, s32 mbRow);

}  // namespace orv::h264dec
