// The steps from a superblock down to samples. They work on the block context of the picture's context, and report bad
// data through its corrupted flag.
#pragma once

#include <cstdlib>
#include <cstring>

#include "svac2dec/include/context.h"

namespace orv::svac2dec {

void SVAC2DecPartition(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size);
void SVAC2DecDecodeBlock(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size);

// Sets 1, 2, 4, 8, 16 or 32 bytes of a context array, without the cost of a call.
inline void FillShort(u8* bytes, u8 value, s32 count) {
    if (count >= 8) {
        std::memset(bytes, value, 8);
        std::memset(bytes + count - 8, value, 8);
        if (count > 16) std::memset(bytes + 8, value, 16);
    } else if (count >= 2) {
        std::memset(bytes, value, 2);
        std::memset(bytes + count - 2, value, 2);
    } else {
        *bytes = value;
    }
}

// ---- Mode information

void SVAC2DecReadModeInfo(SVAC2DecContext& context);
void SVAC2DecReadIntraBlockModeInfo(SVAC2DecBlockContext& block);
void SVAC2DecReadInterBlockModeInfo(SVAC2DecContext& context);
void SVAC2DecReadRefFrames(SVAC2DecContext& context);

constexpr s32 kIntraCandidates = 5;
// The most probable modes beside two neighbours; returns the context of the flag that says that one of them is taken.
s32 SVAC2DecGetIntraPredCandlist(s32 modeA, s32 modeB, s32 (&candidates)[kIntraCandidates]);

struct MvCandidates {
    MotionVector nearest, near;
};
constexpr s32 kWholeBlock = -1;  // in place of a sub-block

s32 SVAC2DecInterModeContext(const SVAC2DecContext& context);
// Without `needNear` the search ends at the nearest candidate.
MvCandidates SVAC2DecFindMvRefs(const SVAC2DecContext& context, s32 ref, s32 subBlock, bool needNear);
// The candidates of the whole block, at the precision that the picture allows
MvCandidates SVAC2DecFindBestRefMvs(const SVAC2DecContext& context, s32 ref, bool needNear);
// Those of a sub-block, for the first or second reference of the block
MvCandidates SVAC2DecAppendSub8x8MvsForIdx(const SVAC2DecContext& context, s32 subBlock, s32 refIndex);

// Only short vectors have eighths.
inline bool SVAC2DecUseMVHP(MotionVector mv) {
    return std::abs(mv.row) < 64 && std::abs(mv.column) < 64;
}

// ---- Samples

// Its place in the block counts 4 samples of its plane.
struct TransformBlock {
    s32 plane;
    s32 txSize;
    s32 column, row;
    u8* dst;
};

void SVAC2DecPredictIntraBlock(const SVAC2DecContext& context, const TransformBlock& transform, s32 mode);
void SVAC2DecBuildInterPredictorsMB(SVAC2DecContext& context);

// The chroma vector of a block with sub-blocks: the mean of all four. Chroma that is halved in one direction only would
// take that of two; no sequence may have it.
MotionVector SVAC2DecModenfoMVPredQ4(const SVAC2DecModeInfo& info, s32 refIndex);
MotionVector SVAC2DecModeInfoMVPredQ2(const SVAC2DecModeInfo& info, s32 refIndex, s32 first, s32 second);

// The steps of the first coefficient and of all others
using DequantPair = s16[2];

// Reads the coefficients into the block context, dequantised, and returns the number of scan positions that were read
// ("eob").
s32 SVAC2DecBlockTokens(SVAC2DecContext& context, const TransformBlock& transform, SVAC2DecTxType type,
                        const DequantPair& steps);

// Adds the residual of at least one scan position and clears the coefficients.
void SVAC2DecInvTransformBlock(s16* coefs, s32 txSize, SVAC2DecTxType type, u8* dst, ptrdiff_t stride, s32 eob);

// No picture can ask for the lossless transform, and the token reader dequantises as it goes: these two are outside
// the decoding path.
void SVAC2DecIWht4x4Add(const s16* coefs, u8* dst, ptrdiff_t stride, s32 eob);
void SVAC2DecDequantBlock(s16* coefs, s32 txSize, const DequantPair& steps);

}  // namespace orv::svac2dec
