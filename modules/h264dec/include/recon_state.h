// What reconstruction keeps from one macroblock to the next, and its scratch blocks.
#pragma once

#include "common/base/types.h"

namespace orv::h264dec {

struct H264DecReconState {
    u8* pu8MbY;  // first samples of the macroblock in the picture
    u8* pu8MbU;
    u8* pu8MbV;

    // Unfiltered samples around the next macroblocks, for intra prediction: the bottom row of every macroblock above
    // (16 luma, 8 chroma samples a column), the right column of the previous one and the sample above left.
    u8* pu8TopY;
    u8* pu8TopU;
    u8* pu8TopV;
    u8 au8LeftY[16];
    u8 au8LeftU[8];
    u8 au8LeftV[8];
    u8 u8CornerY, u8CornerU, u8CornerV;

    // Motion of the macroblock just reconstructed, for VidMbInfo.
    s16 s16InfoMvX, s16InfoMvY;
    u8 u8InfoL0Only;

    // Of the slice, a bit for each reference index and for each pair of them: predictions are weighted. Where the
    // weights come down to a copy or a plain average, the bit is 0.
    u32 au32WeightedRefs[2];
    u32 au32WeightedPairs[32];  // by list-0 index

    alignas(16) u8 au8PredL1[384];  // second prediction: 16x16 luma, 8x8 Cb, 8x8 Cr
};

}  // namespace orv::h264dec
