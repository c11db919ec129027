// Backward adaptation: moves probabilities towards what a picture's symbols have shown. No picture header can ask for
// it, so the symbol readers count nothing and the decoding path does not come here.
#pragma once

#include "svac2dec/include/headers.h"

namespace orv::svac2dec {

struct MvComponentCounts {
    u32 au32Sign[2];
    u32 au32Classes[11];
    u32 au32Class0[2];
    u32 au32Bits[10][2];
    u32 au32Class0Fraction[2][4];
    u32 au32Fraction[4];
    u32 au32Class0Hp[2];
    u32 au32Hp[2];
};

struct TokenCounts {
    u32 u32Zero, u32One, u32Larger;
    u32 u32End;       // no more tokens followed
    u32 u32EndAsked;  // that question was read
};

// How often each symbol came, in the layout of SVAC2DecProbContext
struct SVAC2DecFrameCounts {
    u32 au32YMode[4][kIntraModes];
    u32 au32UvMode[kIntraModes][kIntraModes];
    u32 au32Partition[kPartitionContexts][4];
    u32 au32DeltaQ[2][8];
    TokenCounts atCoef[kTxSizes][2][2][kCoefBands][kCoefContexts];
    u32 au32InterpFilter[5][4];
    u32 au32InterMode[7][4];
    u32 au32IntraInter[4][2];
    u32 au32CompInter[5][2];
    u32 au32SingleRef[5][4][2];
    u32 au32CompRef[5][3][2];
    u32 au32Skip[3][2];
    u32 au32MvJoints[4];
    MvComponentCounts atMvComponent[2];
};

// Mixes the saved probabilities with the counts of the picture that has this header. Those of transform sizes, of ALF
// and of the third and fourth reference stay as they are in `probs`.
void SVAC2DecAdaptProbs(const SVAC2DecPPS& pps, const SVAC2DecProbContext& saved, const SVAC2DecFrameCounts& counts,
                        SVAC2DecProbContext& probs);

}  // namespace orv::svac2dec
