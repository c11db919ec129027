// The probabilities that a picture is decoded with. A key picture sets the defaults and every compressed header
// changes some; the tiles change none.
#pragma once

#include "svac2dec/include/block_types.h"
#include "svac2dec/include/bool_decoder.h"

namespace orv::svac2dec {

constexpr s32 kPartitionContexts = 20;
constexpr s32 kCoefBands = 6;
constexpr s32 kCoefContexts = 6;

constexpr s32 CoefContextsOfBand(s32 band) {
    return band == 0 ? 3 : kCoefContexts;
}

// The three decisions of a token: more tokens follow, it is not ZERO, it is not ONE.
using CoefProbs = u8[kCoefBands][kCoefContexts][3];

// By the largest size that the block allows, then by context
struct TxProbs {
    u8 au8Tx32[2][3];
    u8 au8Tx16[2][2];
    u8 au8Tx8[2][1];
};

struct MvComponentProbs {
    u8 u8Sign;
    u8 au8Classes[10];
    u8 u8Class0;
    u8 au8Bits[10];
    u8 au8Class0Fraction[2][3];
    u8 au8Fraction[3];
    u8 u8Class0Hp;
    u8 u8Hp;
};

struct MvProbs {
    u8 au8Joints[3];
    MvComponentProbs atComponent[2];  // row, column
};

// The first index is the context, unless a comment names another.
struct SVAC2DecProbContext {
    u8 au8YMode[4][kIntraModes - 1];  // these two are adapted and never read: intra modes have fixed probabilities
    u8 au8UvMode[kIntraModes][kIntraModes - 1];
    u8 au8Partition[kPartitionContexts][3];
    u8 au8DeltaQ[2][7];
    CoefProbs au8Coef[kTxSizes][2][2];  // transform size, chroma, inter
    u8 au8InterpFilter[5][3];
    u8 au8InterMode[7][3];
    u8 au8IntraInter[4];
    u8 au8Alf[kPlanes][4];  // plane, context
    u8 au8CompInter[5];
    u8 au8SingleRef[5][4];
    u8 au8CompRef[5][3];
    TxProbs tTx;
    u8 au8Skip[3];
    MvProbs tMv;
};

inline constexpr s8 kPartitionTree[] = {0, 2, -1, 4, -2, -3};
inline constexpr s8 kDeltaQTree[] = {0, 2, -1, 4, -2, 6, -3, 8, -4, 10, -5, 12, -6, -7};
inline constexpr s8 kInterpFilterTree[] = {0, 2, 4, -2, -1, -3};
inline constexpr s8 kInterModeTree[] = {-2, 2, 0, 4, -1, -3};  // counted from kModeNearest
inline constexpr s8 kMvJointTree[] = {0, 2, -1, 4, -2, -3};
inline constexpr s8 kMvClassTree[] = {0, 2, -1, 4, 6, 8, -2, -3, 10, 12, -4, -5, -6, 14, 16, 18, -7, -8, -9, -10};
inline constexpr s8 kMvFractionTree[] = {0, 2, -1, 4, -2, -3};

void SVAC2DecDefaultCoefProbsTmp(SVAC2DecProbContext& probs);
void SVAC2DecInitModeProbs(SVAC2DecProbContext& probs);
void SVAC2DecInitMvProbsTmp(SVAC2DecProbContext& probs);

// The update of one probability in a compressed header, and its steps.
void SVAC2DecDiffUpdateProb(SVAC2DecReader& reader, u8& probability);
s32 SVAC2DecodeTermSubExp(SVAC2DecReader& reader);
u8 SVAC2InvRemapProb(s32 delta, s32 probability);

}  // namespace orv::svac2dec
