// A macroblock on its way from the slice to the picture.
#pragma once

#include "common/mpeg/motion_vector.h"
#include "common/mpeg/mpeg2_codes.h"
#include "mpeg2dec/include/decoder.h"

namespace orv::mpeg2dec {

using mpeg::MotionVector;

// As coded. Type 2 means frame prediction in a frame picture, and an upper and a lower half in a field picture.
enum MotionType : u32 { MOTION_FIELD = 1, MOTION_FRAME = 2, MOTION_16X8 = 2, MOTION_DUAL_PRIME = 3 };

// One record serves a whole slice, since much is predicted from the macroblock before.
struct Macroblock {
    s32 column, row;
    u32 flags;  // mpeg::Mpeg2MbFlags
    u32 motionType;
    bool fieldDct;
    s32 quantiserScale;

    // By first and second vector, then forward and backward. In frame pictures field vectors are doubled vertically.
    MotionVector vectors[2][2];
    s32 fieldSelect[2][2];
    MotionVector dualPrimeCorrection;

    s32 dcPredictors[3];  // less kIntraZero in their own precision
    u32 pattern;          // the first block in the highest bit; the coded ones lie one behind the other
    u8 places[12];        // of each of those, as the inverse DCT wants them
};

// Four blocks of luma, then Cb and Cr in turn.
constexpr s32 ComponentOf(s32 block) {
    return block < 4 ? 0 : 1 + (block & 1);
}

// Reads and dequantises the blocks of the pattern; false for a wrong code.
bool Mpeg2DecDecodeBlocks(Mpeg2DecHandle& decoder, BitReader& reader, Macroblock& mb);

void Mpeg2DecReconstructMacroblock(Mpeg2DecHandle& decoder, const Macroblock& mb);

// Does that at once for skipped macroblocks of a P picture that lie side by side.
void Mpeg2DecCopyMacroblocks(const Mpeg2DecHandle& decoder, s32 column, s32 row, s32 count);

// Puts the substitute in the place of the macroblocks that have not come, up to the one before `end`.
void Mpeg2DecReplaceMacroblocks(Mpeg2DecHandle& decoder, s32 end);

}  // namespace orv::mpeg2dec
