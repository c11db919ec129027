// The prediction modes and the coded block pattern of intra macroblocks.
#include <algorithm>

#include "svacdec/include/errors.h"
#include "svacdec/source/common/block_cache.h"
#include "svacdec/source/common/code_tables.h"
#include "svacdec/source/common/macroblock_layer.h"

namespace orv::svacdec {
namespace {

constexpr s8 kNoMode = -1;
using ModeCache = s8[kCacheSize];

// Takes the modes of the given blocks of the upper and of the left macroblock.
void FillModeCache(const SVACDecSliceContext& context, ModeCache& cache, const u8 (&above)[4], const u8 (&beside)[4]) {
    const auto fill = [&](const SVACDecMbNbInfo& neighbour, u32 which, const u8* blocks, s32 first, s32 step) {
        const s8 other = context.u8NbAvail & which ? s8{kLumaDc} : kNoMode;
        for (s32 i = 0; i < 4; ++i)
            cache[first + i * step] = IsIntra(neighbour.u8MbType) ? neighbour.u8IntraMode[blocks[i]] : other;
    };
    fill(*context.ptTopMbNb, kNbTop, above, kCacheTop, 1);
    fill(*context.ptLeftMbNb, kNbLeft, beside, kCacheLeft, kCacheRow);
}

void SVACDecFillIntra4x4Cache(const SVACDecSliceContext& context, ModeCache& cache) {
    FillModeCache(context, cache, {10, 11, 14, 15}, {5, 7, 13, 15});
}

// An 8x8 block goes by the first 4x4 block of the 8x8 block next to it, which does not touch it.
void SVACDecFillIntra8x8Cache(const SVACDecSliceContext& context, ModeCache& cache) {
    FillModeCache(context, cache, {8, 8, 12, 12}, {4, 4, 12, 12});
}

s32 SVACDecPredIntraMode(const ModeCache& cache, s32 block) {
    const s32 mode = std::min(cache[kCachePosition[block] - 1], cache[kCachePosition[block] - kCacheRow]);
    return mode < 0 ? s32{kLumaDc} : mode;
}

// Both give the mode that the kernels get, or kNoMode when it needs a missing neighbour. The tables go by the
// neighbours that are there: none, left, top, both.
s32 SVACDecCheckLumaIntraMode(u32 avail, s32 mode, s32 block) {
    static constexpr s8 kModes[4][5] = {{kNoMode, kNoMode, kLumaDc128, kNoMode, kNoMode},
                                        {kNoMode, kLumaHorizontal, kLumaDcLeft, kNoMode, kNoMode},
                                        {kLumaVertical, kNoMode, kLumaDcTop, kNoMode, kNoMode},
                                        {kLumaVertical, kLumaHorizontal, kLumaDc, kLumaDownLeft, kLumaDownRight}};
    constexpr s32 kColumnBits = 0b0101, kRowBits = 0b1010;  // of a block's number
    const u32 inside = (block & kColumnBits ? kNbLeft : 0) | (block & kRowBits ? kNbTop : 0);
    return kModes[(avail | inside) & (kNbLeft | kNbTop)][mode];
}

s32 SVACDecCheckChromaIntraMode(u32 avail, u32 mode) {
    static constexpr s8 kModes[4][4] = {{kChromaDc128, kNoMode, kNoMode, kNoMode},
                                        {kChromaDcLeft, kChromaHorizontal, kNoMode, kNoMode},
                                        {kChromaDcTop, kNoMode, kChromaVertical, kNoMode},
                                        {kChromaDc, kChromaHorizontal, kChromaVertical, kChromaPlane}};
    return kModes[avail & (kNbLeft | kNbTop)][mode];
}

// A set flag confirms the predicted mode; else two bits choose among the other four.
s32 ReadLumaMode(SVACDecBitReader& reader, s32 predicted) {
    const s32 bits = static_cast<s32>(reader.Peek(3));
    const bool confirmed = bits >= 4;
    reader.Skip(confirmed ? 1 : 3);
    return confirmed ? predicted : bits + (bits >= predicted);
}

// One mode for every kBlocks 4x4 blocks.
template <s32 kBlocks>
bool ReadLumaModes(SVACDecSliceContext& context) {
    ModeCache cache;
    (kBlocks == 1 ? SVACDecFillIntra4x4Cache : SVACDecFillIntra8x8Cache)(context, cache);
    SVACDecBitReader reader = context.tReader;
    bool usable = true;
#pragma GCC unroll 16
    for (s32 block = 0; block < 16; block += kBlocks) {
        const s32 mode = ReadLumaMode(reader, SVACDecPredIntraMode(cache, block));
        const s32 remapped = SVACDecCheckLumaIntraMode(context.u8NbAvail, mode, block);
        usable &= remapped != kNoMode;
        for (s32 i = block; i < block + kBlocks; ++i) {
            cache[kCachePosition[i]] = context.ptCurMbNb->u8IntraMode[i] = static_cast<s8>(mode);
            context.ptMBInfo->u8LumaPredMode[i] = static_cast<u8>(remapped);
        }
    }
    context.tReader = reader;
    return usable;
}

bool ReadIntra4x4Patterns(SVACDecBitReader& reader, SVACDecMBInfo& mb) {
    const u32 code = reader.Ue();
    if (code >= std::size(kIntraCbp)) return false;
    mb.u8Cbp = kIntraCbp[code];
    for (s32 block = 0; block < 4; ++block) {
        mb.u8SubCbp[block] = 0;
        if (!(mb.u8Cbp >> block & 1)) continue;
        const u32 subCode = reader.Ue();
        if (subCode >= std::size(kSubCbp)) return false;
        mb.u8SubCbp[block] = kSubCbp[subCode];
    }
    return true;
}

}  // namespace

u32 SVACDecDecodeIntraMB(SVACDecSliceContext& context, u32 type) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    const bool intra4x4 = type == 0;
    mb.s8MbType = intra4x4 ? kMbIntra4x4 : kMbIntra8x8;
    mb.u8IntraAvail = context.u8NbAvail;
    if (!(intra4x4 ? ReadLumaModes<1>(context) : ReadLumaModes<4>(context)))
        return kErrors["ERR_VID_SVACDEC_I_4x4MB_LUMA_INTRA_PRED_MODE"];

    const u32 chromaMode = context.tReader.Ue();
    if (chromaMode > kChromaPlane) return kErrors["ERR_VID_SVACDEC_P_FRAME_CHORMA_INTRA_PRED_MODE_EXCEED_PLANE_8"];
    const s32 remapped = SVACDecCheckChromaIntraMode(mb.u8IntraAvail, chromaMode);
    if (remapped == kNoMode) return kErrors["ERR_VID_SVACDEC_I_16x16MB_CHROMA_INTRA_PRED_MODE"];
    mb.u8ChromaPredMode = static_cast<u8>(remapped);

    if (intra4x4) return ReadIntra4x4Patterns(context.tReader, mb) ? 0 : kErrors["ERR_VID_SVACDEC_INTRA_MB_CBP"];
    mb.u8Cbp = kIntraCbp[type - 1];
    return 0;
}

}  // namespace orv::svacdec
