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

// By the largest size that the block allows, then by context
struct TxCounts {
    u32 au32Tx32[2][4];
    u32 au32Tx16[2][3];
    u32 au32Tx8[2][2];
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
    TxCounts tTx;
    u32 au32Skip[3][2];
    u32 au32MvJoints[4];
    MvComponentCounts atMvComponent[2];
};

// Mixes the saved probabilities with the counts of the picture that has this header. Those of transform sizes, of ALF
// and of the third and fourth reference stay as they are in `probs`.
void SVAC2DecAdaptProbs(const SVAC2DecPPS& pps, const SVAC2DecProbContext& saved, const SVAC2DecFrameCounts& counts,
                        SVAC2DecProbContext& probs);

// Adapts those of the transform sizes too, for a caller that wants it.
void SVAC2DecAdaptTxProbs(const TxProbs& saved, const TxCounts& counts, TxProbs& probs);

// The probabilities that adaptation starts from
struct SavedContexts {
    SVAC2DecProbContext atContext[4];
    s32 l32Index;  // of the one in use
};

enum class ContextReset : u8 { kNone, kInUse = 2, kAll };

// What a picture asks of them. The defaults are what every picture header means.
struct ContextRules {
    bool bErrorResilient = false;
    bool bFrameParallel = true;                 // either of these two switches adaptation off
    bool bRefresh = true;                       // the picture's probabilities are saved
    ContextReset eReset = ContextReset::kNone;  // key pictures reset all
};

// Where a picture starts from the default probabilities, which are in `probs`.
void SVAC2DecResetSavedContexts(const SVAC2DecPPS& pps, const ContextRules& rules, const SVAC2DecProbContext& probs,
                                SavedContexts& saved);

// Behind the tiles of a picture: adapts its probabilities and saves them, as far as the rules say.
void SVAC2DecFinishProbs(const SVAC2DecPPS& pps, const ContextRules& rules, bool corrupted,
                         const SVAC2DecFrameCounts& counts, SVAC2DecProbContext& probs, SavedContexts& saved);

}  // namespace orv::svac2dec
