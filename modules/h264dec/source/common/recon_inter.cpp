// Inter prediction of macroblocks.
#include <cstring>

#include "common/h264/motion_compensation.h"
#include "h264dec/include/errors.h"
#include "h264dec/include/kernels.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// A part of the macroblock that moves as a whole, in luma samples; `index` is its first 4x4 block.
struct Part {
    s32 x, y, width, height, index;
};

struct Plane {
    u8* samples;
    ptrdiff_t stride;
};

// Where a prediction goes: Y, Cb and Cr.
using Target = Plane[3];

// Samples outside the picture equal those at its edge, so any position beyond these limits gives the same block, and
// the borders of the reference hold what it reads.
struct RefPosition {
    s32 x, y;

    RefPosition(s32 x, s32 y, s32 width, s32 height, s32 farthest)
        : x(Clip3(-farthest, width + 1, x)), y(Clip3(-farthest, height + 1, y)) {}
};

// Takes over which of the reference samples are valid; the second prediction can only remove some.
void CopyValidity(const H264DecSliceContext& context, const H264DecRefPicEntry& ref, const RefPosition& from,
                  const Part& part, bool second) {
    const ptrdiff_t refStride = ref.l32RefYStride / 8, stride = context.tPic.l32YStride / 8;
    const u8* src = ref.pu8RefValidMap + from.y * refStride + (from.x >> 3);
    u8* dst = context.tPic.pu8ValidMap + 2 * context.u16MbX + (16 * context.u16MbY + part.y) * stride;
    const u32 mask = ((1u << part.width) - 1) << part.x;
    for (s32 y = 0; y < part.height; ++y, src += refStride, dst += stride) {
        u32 bits;
        u16 row;
        std::memcpy(&bits, src, sizeof(bits));
        std::memcpy(&row, dst, sizeof(row));
        bits = (bits >> (from.x & 7)) << part.x & mask;
        row = static_cast<u16>(second ? row & (bits | ~mask) : bits | (row & ~mask));
        std::memcpy(dst, &row, sizeof(row));
    }
}

void PredictLuma(const H264DecRefPicEntry& ref, const RefPosition& from, H264DecMv mv, const Part& part,
                 const Target& to) {
    const auto kernel = part.width == 16  ? H264DecDspTable.H264DecMcLuma16x16
                        : part.width == 8 ? H264DecDspTable.H264DecMcLuma8x8
                                          : H264DecDspTable.H264DecMcLuma4x4;
    const ptrdiff_t stride = ref.l32RefYStride;
    kernel(to[0].samples, to[0].stride, ref.pu8RefY + from.y * stride + from.x, stride, mv, part.height);
}

void PredictChroma(const H264DecRefPicEntry& ref, const RefPosition& from, H264DecMv mv, const Part& part,
                   const Target& to) {
    const ptrdiff_t stride = ref.l32RefUVStride, offset = from.y * stride + from.x;
    const u8 *const u = ref.pu8RefU + offset, *const v = ref.pu8RefV + offset;
    const s32 height = part.height / 2;
    if (part.width == 4) {
        h264::InterpolateChroma<2>(to[1].samples, to[1].stride, u, stride, mv.x & 7, mv.y & 7, height);
        h264::InterpolateChroma<2>(to[2].samples, to[2].stride, v, stride, mv.x & 7, mv.y & 7, height);
        return;
    }
    const auto kernel = part.width == 16 ? H264DecDspTable.H264DecMcChromaUV8x8 : H264DecDspTable.H264DecMcChromaUV4x4;
    kernel(to[1].samples, to[2].samples, to[1].stride, u, v, stride, mv, height);
}

void PredictFromList(H264DecSliceContext& context, const H264DecRefPicEntry& ref, H264DecMv mv, const Part& part,
                     const Target& to, bool second) {
    const H264DecPictureState& picture = context.tPic;
    const s32 width = 16 * picture.u16PicWidthInMbs, height = 16 * picture.u16PicHeightInMbs;
    const s32 x = 16 * context.u16MbX + part.x, y = 16 * context.u16MbY + part.y;
    const RefPosition luma(x + (mv.x >> 2), y + (mv.y >> 2), width, height, 18);
    PredictLuma(ref, luma, mv, part, to);
    if (picture.pu8ValidMap && ref.pu8RefValidMap) CopyValidity(context, ref, luma, part, second);

    // Chroma lines of the two fields lie a quarter of a line apart from where their luma lines are.
    if (picture.u8PicStructure != kFrame && ref.u8RefStruct != picture.u8PicStructure)
        mv.y = static_cast<s16>(mv.y + (picture.u8PicStructure == kTopField ? -2 : 2));
    const RefPosition chroma(x / 2 + (mv.x >> 3), y / 2 + (mv.y >> 3), width / 2, height / 2, 9);
    PredictChroma(ref, chroma, mv, part, to);
}

s32 LogDenominator(const H264DecWeights& weights, s32 component) {
    return component == 0 ? weights.u8LumaLog2WD : weights.u8ChromaLog2WD;
}

void WeightOne(const H264DecWeights& weights, s32 list, s32 ref, const Part& part, const Target& to) {
    for (s32 i = 0; i < 3; ++i) {
        const s32 weight = weights.as16Weight[list][ref][i], offset = weights.as16Offset[list][ref][i];
        const s32 denominator = LogDenominator(weights, i);
        if (weight == 1 << denominator && offset == 0) continue;  // most references of a slice
        H264DecDspTable.H264DecWeightedPred(to[i].samples, to[i].stride, part.width >> (i > 0), part.height >> (i > 0),
                                            weight, offset, denominator);
    }
}

void Average(const Plane& to, const Plane& second, s32 width, s32 height) {
    const H264DecKernelTable& table = H264DecDspTable;
    const auto kernel = width == 16  ? table.H264DecPixAvg16x16
                        : width == 8 ? table.H264DecPixAvg8x8
                        : width == 4 ? table.H264DecPixAvg4x4
                                     : table.H264DecPixAvg2x2;
    kernel(to.samples, to.stride, second.samples, second.stride, to.samples, to.stride, height);
}

// Joins two predictions in `to`.
void Combine(const H264DecWeights& weights, s32 ref0, s32 ref1, const Part& part, const Target& to,
             const Target& second) {
    for (s32 i = 0; i < 3; ++i) {
        const s32 width = part.width >> (i > 0), height = part.height >> (i > 0);
        const s32 w0 = weights.as16BiWeightL0[ref0][ref1][i], w1 = weights.as16BiWeightL1[ref0][ref1][i];
        const s32 offset = (weights.as16Offset[0][ref0][i] + weights.as16Offset[1][ref1][i] + 1) >> 1;
        const s32 denominator = LogDenominator(weights, i);
        if (!weights.u8WeightedBiPred || (w0 == 1 << denominator && w1 == w0 && offset == 0))
            Average(to[i], second[i], width, height);
        else
            H264DecDspTable.H264DecWeightedBiPred(to[i].samples, to[i].stride, second[i].samples, second[i].stride,
                                                  height, width, w0, w1, offset, denominator + 1);
    }
}

u32 PredictPart(H264DecSliceContext& context, const Part& part) {
    H264DecReconState& recon = context.tRecon;
    const H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const H264DecWeights& weights = context.tWeights;
    const s32 ref0 = motion.as8RefIdxL0[part.index], ref1 = motion.as8RefIdxL1[part.index];
    const H264DecRefPicEntry* const entry0 = ref0 < 0 ? nullptr : &context.tRefList0.atEntry[ref0];
    const H264DecRefPicEntry* const entry1 = ref1 < 0 ? nullptr : &context.tRefList1.atEntry[ref1];
    if ((!entry0 && !entry1) || (entry0 && !entry0->pu8RefY) || (entry1 && !entry1->pu8RefY))
        return kErrors["ERR_VID_H264DEC_REF_FRAME_NULL"];

    const ptrdiff_t strideY = context.tPic.l32YStride, strideUV = context.tPic.l32UVStride;
    const ptrdiff_t chroma = part.x / 2 + part.y / 2 * strideUV;
    const Target to = {{recon.pu8MbY + part.x + part.y * strideY, strideY},
                       {recon.pu8MbU + chroma, strideUV},
                       {recon.pu8MbV + chroma, strideUV}};
    if (entry0) PredictFromList(context, *entry0, motion.atMvL0[part.index], part, to, false);
    if (entry0 && entry1) {
        const Target second = {{recon.au8PredL1, 16}, {recon.au8PredL1 + 256, 8}, {recon.au8PredL1 + 320, 8}};
        PredictFromList(context, *entry1, motion.atMvL1[part.index], part, second, true);
        Combine(weights, ref0, ref1, part, to, second);
        return 0;
    }
    if (entry1) PredictFromList(context, *entry1, motion.atMvL1[part.index], part, to, false);
    if (weights.u8WeightedPred) WeightOne(weights, entry0 ? 0 : 1, entry0 ? ref0 : ref1, part, to);
    return 0;
}

bool SameMotion(const H264DecMbMotion& motion, s32 a, s32 b) {
    return motion.atMvL0[a] == motion.atMvL0[b] && motion.atMvL1[a] == motion.atMvL1[b] &&
           motion.as8RefIdxL0[a] == motion.as8RefIdxL0[b] && motion.as8RefIdxL1[a] == motion.as8RefIdxL1[b];
}

// Predicts a square area of four quarters in as few parts as their motion allows. `split` has a bit for each quarter
// that consists of quarters itself.
u32 PredictArea(H264DecSliceContext& context, const Part& area, u32 split) {
    const H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const s32 step = area.width == 16 ? 4 : 1, half = area.width / 2;  // 4x4 blocks and samples of a quarter
    const s32 first = area.index;
    const bool rowsAlike =
        !split && SameMotion(motion, first, first + step) && SameMotion(motion, first + 2 * step, first + 3 * step);
    const bool columnsAlike =
        !split && SameMotion(motion, first, first + 2 * step) && SameMotion(motion, first + step, first + 3 * step);
    const s32 width = rowsAlike ? area.width : half, height = columnsAlike ? area.width : half;
    for (s32 quarter = 0; quarter < 4; ++quarter) {
        const s32 x = half * (quarter & 1), y = half * (quarter >> 1);
        if ((x && rowsAlike) || (y && columnsAlike)) continue;
        const Part part = {area.x + x, area.y + y, width, height, first + quarter * step};
        const u32 error = split >> quarter & 1 ? PredictArea(context, part, 0) : PredictPart(context, part);
        if (error) return error;
    }
    return 0;
}

// Leaves the mean motion of the macroblock for the host: of each block the vector of its first list, in whole samples
// and limited to what lies around the picture.
void SummariseMotion(H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecMbMotion& motion = *mb.ptMotion;
    const auto limited = [](s32 mv, s32 position, s32 size) { return Clip3(-position - 16, size - position, mv / 4); };
    const bool frame = context.tPic.u8PicStructure == kFrame;
    const s32 width = 16 * context.tPic.u16PicWidthInMbs, height = (frame ? 16 : 32) * context.tPic.u16PicHeightInMbs;
    s32 x = 0, y = 0, blocks = 0;
    bool onlyL0 = true;
    for (s32 b = 0; b < 16; b += mb.u8Split4x4 >> b / 4 & 1 ? 1 : 4, ++blocks) {
        const H264DecMv mv = motion.as8RefIdxL0[b] >= 0 ? motion.atMvL0[b] : motion.atMvL1[b];
        x += limited(mv.x, 16 * context.u16MbX, width);
        y += limited(mv.y, 16 * context.u16MbY, height);
        onlyL0 &= motion.as8RefIdxL1[b] < 0;
    }
    context.tRecon.s16InfoMvX = static_cast<s16>(x / blocks);
    context.tRecon.s16InfoMvY = static_cast<s16>(y / blocks);
    context.tRecon.u8InfoL0Only = onlyL0;
}

}  // namespace

u32 H264DecReconInter(H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    if (context.tPic.ptMbInfoOut) SummariseMotion(context);
    const Part whole = {0, 0, 16, 16, 0};
    return mb.s8MbType <= kMb16x16Bi ? PredictPart(context, whole) : PredictArea(context, whole, mb.u8Split4x4);
}

}  // namespace orv::h264dec
