// What all forms of the chroma intra prediction share.
#pragma once

#include "svacdec/include/macroblock.h"

namespace orv::svacdec {
namespace {  // the including file may be compiled for another processor

// Every chroma mode but the plane predicts like a luma mode. Unknown modes stay unknown.
inline u32 LumaModeLike(u32 chromaMode) {
    constexpr u8 kNone = 0xFF;
    static constexpr u8 kModes[] = {kLumaDc,     kLumaHorizontal, kLumaVertical, kNone,
                                    kLumaDcLeft, kLumaDcTop,      kLumaDc128};
    return chromaMode <= kChromaDc128 ? kModes[chromaMode] : kNone;
}

// The value of the first sample and the steps to its neighbours, in 32nds.
struct ChromaPlane {
    explicit ChromaPlane(const SVACDecIntraNb8& around)
        : across(Slope(around.au8Top, around.u8Corner)),
          down(Slope(around.au8Left, around.u8Corner)),
          origin(16 * (around.au8Top[7] + around.au8Left[7]) - 3 * (across + down) + 16) {}

    static s32 Slope(const u8* edge, s32 corner) {
        const s32 sum = edge[4] - edge[2] + 2 * (edge[5] - edge[1]) + 3 * (edge[6] - edge[0]) + 4 * (edge[7] - corner);
        return (17 * sum + 16) >> 5;
    }

    s32 across, down, origin;
};

}  // namespace
}  // namespace orv::svacdec
