// The counts and intra modes of the neighbouring macroblocks, as decisions and writers look them up.
#include <algorithm>

#include "h264enc/include/instance.h"

namespace orv::h264enc {

// Fills the left and upper border of the macroblock's caches, so that a block at its edge finds a
// neighbour at the same distance as an inner block does. Counts go into nzCache and modes into
// modeCache, with a marker where the neighbour is not available. IntraModesToSend loads the mode
// border itself, adds the macroblock's own modes and then predicts from both.
void LoadNonZeroCoeff1(H264EncInstance& inst) {
    u8* const cache = inst.mb.nzCache;
    const H264EncMBInfo* const left = inst.mb.neighbourAvail & kLeft ? &inst.Left() : nullptr;
    const H264EncMBInfo* const top = inst.mb.neighbourAvail & kTop ? &inst.Top() : nullptr;
    for (s32 i = 0; i < 4; ++i) {
        cache[kLumaInCache - 1 + kCacheStride * i] = left ? left->totalCoeffLuma[4 * i + 3] : kCountUnavailable;
        cache[kLumaInCache - kCacheStride + i] = top ? top->totalCoeffLuma[12 + i] : kCountUnavailable;
    }
    for (s32 plane = 0; plane < 2; ++plane) {
        u8* const first = cache + kChromaInCache[plane];
        for (s32 i = 0; i < 2; ++i) {
            first[kCacheStride * i - 1] = left ? left->totalCoeffChroma[4 * plane + 2 * i + 1] : kCountUnavailable;
            first[i - kCacheStride] = top ? top->totalCoeffChroma[4 * plane + 2 + i] : kCountUnavailable;
        }
    }
}

void H264I4x4LoadRef(H264EncInstance& inst, u32 neighbours) {
    s8* const first = inst.mb.modeCache + kLumaInCache;
    for (s32 i = 0; i < 4; ++i) {
        first[kCacheStride * i - 1] = neighbours & kLeft ? inst.Left().rightModes[i] : kModeUnavailable;
        first[i - kCacheStride] = neighbours & kTop ? inst.Top().bottomModes[i] : kModeUnavailable;
    }
}

s32 IntraModesToSend(H264EncInstance& inst, s8 (&remainders)[16]) {
    H264EncMBContext& mb = inst.mb;
    H264I4x4LoadRef(inst, mb.intraAvail);
    for (s32 y = 0; y < 4; ++y)
        std::copy_n(mb.intraModes + 4 * y, 4, mb.modeCache + kLumaInCache + kCacheStride * y);
    s32 count = 0;
    // Blocks run in decoding order. An 8x8 block is read at its first 4x4 block, which gives 4
    // entries instead of 16.
    for (s32 block = 0; block < 16; block += mb.mbType == kI8x8 ? 4 : 1) {
        const s32 place = kLumaBlockInCache[block];
        const s32 mode = mb.modeCache[place], predicted = H264MbPredictIntra4x4Mode(mb, place);
        // -1 says that the prediction holds. Otherwise the mode cannot equal the predicted one, so
        // modes above it move down by one: with 2 predicted, mode 5 gives 4 and mode 1 stays 1.
        remainders[count++] = static_cast<s8>(mode == predicted ? -1 : mode - (mode > predicted));
    }
    return count;
}

}  // namespace orv::h264enc
