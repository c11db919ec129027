// The blocks of a macroblock: read from the stream, and turned into samples of the current frame.
#pragma once

#include "h263dec/include/decoder.h"

namespace orv::h263dec {

// All six blocks of an intra macroblock; the coded ones of an inter macroblock, one behind the other.
u32 H263DecDecodeIntraBlocks(H263DecHandle& decoder, u32 cbp);
u32 H263DecDecodeInterBlocks(H263DecHandle& decoder, u32 cbp);

void H263DecReconIntraMB(H263DecHandle& decoder, const Macroblock& mb);
void H263DecReconInterMB(H263DecHandle& decoder, const Macroblock& mb, u32 cbp);

// The quantiser of a block: with Annex T, chroma has finer steps.
inline s32 BlockQuant(const H263DecHandle& decoder, s32 block) {
    static constexpr u8 kChromaQuant[32] = {0,  1,  2,  3,  4,  5,  6,  6,  7,  8,  9,  9,  10, 10, 11, 11,
                                            12, 12, 12, 13, 13, 13, 14, 14, 14, 14, 14, 15, 15, 15, 15, 15};
    return decoder.header.modifiedQuantisation && block >= 4 ? kChromaQuant[decoder.quant] : decoder.quant;
}

}  // namespace orv::h263dec
