// The modes of intra blocks.
#include <array>

#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Reads the luma and chroma prediction modes of an intra block. The modes to the left and above
// are turned by SVAC2DecGetIntraPredCandlist into five candidates and a context, and
// SVAC2ReadIntraYModeNew then reads either a candidate or one of the modes outside the list.
// Sub-blocks are read in rising order, because later ones look up earlier ones in au8SubMode. The
// chroma mode comes last, since it may simply repeat the luma mode.
s32 ModeOfNeighbour(const SVAC2DecModeInfo* info, s32 subBlock) {
    if (!info || info->IsInter()) return kModeDc;
    return info->HasSubBlocks() ? info->au8SubMode[subBlock] : info->u8Mode;
}

s32 SVAC2DecAboveblockMode(const SVAC2DecBlockContext& block, s32 subBlock) {
    // Sub-blocks are numbered 0 and 1 in the top row, 2 and 3 below. Sub-block 1 therefore looks
    // at sub-block 3 of the block above, while sub-block 3 looks at sub-block 1 of its own block.
    return subBlock < 2 ? ModeOfNeighbour(block.ptAbove, subBlock + 2) : block.ptInfo->au8SubMode[subBlock - 2];
}

s32 SVAC2DecLeftblockMode(const SVAC2DecBlockContext& block, s32 subBlock) {
    return subBlock % 2 == 0 ? ModeOfNeighbour(block.ptLeft, subBlock + 1) : block.ptInfo->au8SubMode[subBlock - 1];
}

void SVAC2DecSortIntraPredCandlist(s32 (&candidates)[kIntraCandidates]) {
    for (s32 i = 0; i < kIntraCandidates - 1; ++i) {
        for (s32 j = i + 1; j < kIntraCandidates; ++j) {
            const s32 low = std::min(candidates[i], candidates[j]);
            candidates[j] = std::max(candidates[i], candidates[j]);
            candidates[i] = low;
        }
    }
}

u8 SVAC2ReadIntraYModeNew(SVAC2DecBlockContext& block, s32 subBlock) {
    static constexpr u8 kOtherModeProbs[] = {80, 84, 110, 128, 128, 110, 80};
    SVAC2DecReader& reader = block.tReader;
    s32 candidates[kIntraCandidates];
    const s32 ctx = SVAC2DecGetIntraPredCandlist(SVAC2DecLeftblockMode(block, subBlock),
                                                 SVAC2DecAboveblockMode(block, subBlock), candidates);
    if (SVAC2DecRead(reader, kOtherModeProbs[ctx]))  // the first candidate, or one of the other four
        return static_cast<u8>(candidates[SVAC2DecReadBit(reader) ? 1 + SVAC2DecReadLiteral(reader, 2) : 0]);
    // One of the 32 other modes
    SVAC2DecSortIntraPredCandlist(candidates);
    s32 mode = SVAC2DecReadLiteral(reader, 5);
    // Skips over the candidates, which works only if they are distinct and in rising order. With
    // 0, 1, 2, 10, 26 and a coded 8, the first three raise it to 11, 10 raises it to 12, and 26
    // leaves it there.
    for (const s32 candidate : candidates)
        mode += mode >= candidate;
    return static_cast<u8>(mode);
}

u8 SVAC2DecReadIntraUVModeNew(SVAC2DecReader& reader, u8 lumaMode) {
    static constexpr u8 kModes[] = {kModeDc, kModePlane, kModeVertical, kModeHorizontal};
    constexpr u32 kSameAsLumaProb = 175;
    if (!SVAC2DecRead(reader, kSameAsLumaProb)) return lumaMode;
    const u8 mode = kModes[SVAC2DecReadLiteral(reader, 2)];
    // Luma's own mode has a shorter code above, so a listed mode equal to it is free to mean
    // kModeTm.
    return mode == lumaMode ? u8{kModeTm} : mode;
}

}  // namespace

s32 SVAC2DecGetIntraPredCandlist(s32 modeA, s32 modeB, s32 (&candidates)[kIntraCandidates]) {
    const auto list = [&candidates](s32 ctx, const std::array<s32, kIntraCandidates>& modes) {
        std::copy(modes.begin(), modes.end(), candidates);
        return ctx;
    };
    const s32 low = std::min(modeA, modeB), high = std::max(modeA, modeB), middle = (low + high) / 2;
    const bool atEnd = high == kLastAngularMode;
    if (low >= kFirstAngularMode) {
        // The modes next to it, on a circle that runs from 2 to 35
        if (low == high) return list(0, {low, kModeDc, kModeTm, (low + 31) % 34 + 2, (low - 1) % 34 + 2});
        // Five modes in a row around the middle: 10 and 13 give 11, 9, 10, 12, 13. At the end of
        // the range kModeHorizontal replaces the upper one.
        if (high - low < 4)
            return list(2, {middle, middle - 2, middle - 1, middle + 1, atEnd ? kModeHorizontal : middle + 2});
        if (high - low < 12) return list(3, {middle, low, low + 1, high, high - 1});
        return list(4, {low, kModeTm, low + 1, high, high - 1});
    }
    if (low == high)
        return list(1, {low, low == kModeDc ? kModeTm : kModeDc, low == kModePlane ? kModeTm : kModePlane,
                        kModeVertical, kModeHorizontal});
    // One angular mode above the first, so that high - 1 is still angular.
    if (high > kFirstAngularMode)
        return list(5, {low, low == kModeTm ? kModeDc : kModeTm, high - 1, high, atEnd ? kModeHorizontal : high + 1});
    return list(6, {kModeDc, kModeTm, kModePlane, high == kFirstAngularMode ? high : kModeVertical, kModeHorizontal});
}

void SVAC2DecReadIntraBlockModeInfo(SVAC2DecBlockContext& block) {
    SVAC2DecModeInfo& info = *block.ptInfo;
    info.tMotion.as8Ref[0] = kIntraRef;
    info.tMotion.as8Ref[1] = kNoRef;
    info.u8Mode = SVAC2ReadIntraYModeNew(block, 0);
    if (info.HasSubBlocks()) {
        info.au8SubMode[0] = info.u8Mode;
        for (s32 subBlock = 1; subBlock < 4; ++subBlock) {
            // A sub-block without a mode of its own copies the one CodedSubBlock names, which must
            // have been filled earlier in this loop.
            const s32 coded = info.CodedSubBlock(subBlock);
            info.au8SubMode[subBlock] =
                coded == subBlock ? SVAC2ReadIntraYModeNew(block, subBlock) : info.au8SubMode[coded];
        }
        info.u8Mode = info.au8SubMode[3];
    }
    info.u8UvMode = SVAC2DecReadIntraUVModeNew(block.tReader, info.u8Mode);
}

}  // namespace orv::svac2dec
