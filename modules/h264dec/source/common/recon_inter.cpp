// Inter prediction of macroblocks.
#include <algorithm>
#include <array>
#include <cstring>

#include "common/h264/motion_compensation.h"
#include "h264dec/include/errors.h"
#include "h264dec/include/kernels.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// Component 0 is luma; 1 and 2, Cb and Cr, share one denominator.
s32 LogDenominator(const H264DecWeights& weights, s32 component) {
    return component == 0 ? weights.u8LumaLog2WD : weights.u8ChromaLog2WD;
}

// Mean of the two offsets, with halves rounded up: 3 and 4 give 4, -3 and -4 give -3. Offsets of 5
// and -5 cancel to (0 + 1) >> 1 = 0.
s32 BiOffset(const H264DecWeights& weights, s32 ref0, s32 ref1, s32 component) {
    return (weights.as16OffsetL0[ref0][component] + weights.as16OffsetL1[ref1][component] + 1) >> 1;
}

// Whether the weights do more than copy a prediction.
bool IsWeighted(const H264DecWeights& weights, s32 list, s32 ref) {
    // A weight of 1 << denominator is a factor of one, for example 32 with a denominator of 5. A
    // single component that differs marks the reference, since one bit stands for all three
    // planes.
    for (s32 i = 0; i < 3; ++i)
        if (weights.Weights(list)[ref][i] != 1 << LogDenominator(weights, i) || weights.Offsets(list)[ref][i])
            return true;
    return false;
}

// Whether the weights do more than average two predictions.
bool IsWeightedPair(const H264DecWeights& weights, s32 ref0, s32 ref1) {
    for (s32 i = 0; i < 3; ++i) {
        // WeightTwo shifts by one bit more than the denominator, so two weights of `one` amount to
        // a plain average: 32 and 32 with a shift of 6 give each prediction half.
        const s32 one = 1 << LogDenominator(weights, i);
        if (weights.as16BiWeightL0[ref0][ref1][i] != one || weights.as16BiWeightL1[ref0][ref1][i] != one ||
            BiOffset(weights, ref0, ref1, i))
            return true;
    }
    return false;
}

// A part of the macroblock that moves as a whole, in luma samples; `index` is its first 4x4 block. Its width is a
// template argument of the functions that predict it.
struct Part {
    // The position counts from the corner of the macroblock. `index` selects the motion to use,
    // and the part with index 0 also does the prefetching.
    s32 x, y, height, index;
};

constexpr Part kWholeMb = {0, 0, 16, 0};

struct Plane {
    u8* samples;
    ptrdiff_t stride;
};

// Where a prediction goes: Y, Cb and Cr.
using Target = std::array<Plane, 3>;

// Chroma has half the size in both directions: a part at (8, 4) starts 4 samples and 2 lines into
// the chroma block.
[[gnu::always_inline]] inline Target InPicture(const H264DecSliceContext& context, const Part& part) {
    const H264DecReconState& recon = context.tRecon;
    const ptrdiff_t strideY = context.tPic.l32YStride, strideUV = context.tPic.l32UVStride;
    const ptrdiff_t chroma = part.x / 2 + part.y / 2 * strideUV;
    return {{{recon.pu8MbY + part.x + part.y * strideY, strideY},
             {recon.pu8MbU + chroma, strideUV},
             {recon.pu8MbV + chroma, strideUV}}};
}

// The luma position in the reference that a vector leads to. Samples outside the picture equal those at its edge, so
// any position beyond these limits gives the same block, and the borders of the reference hold what it reads.
struct RefPosition {
    s32 x, y;

    // The six-tap luma filter reads two samples before a block and three after it. At -18 a block
    // of 16 reads up to -18 + 15 + 3 = 0, the first column; at width + 1 it reads from width - 1,
    // the last one. Beyond that nothing changes. The shift rounds down, so a vector of -1 is
    // position -1 plus three quarters; the vector itself stays unclipped and still carries that
    // fraction to the kernels.
    RefPosition(const H264DecSliceContext& context, const Part& part, H264DecMv mv)
        : x(Clip3(-18, 16 * context.tPic.u16PicWidthInMbs + 1, 16 * context.u16MbX + part.x + (mv.x >> 2))),
          y(Clip3(-18, 16 * context.tPic.u16PicHeightInMbs + 1, 16 * context.u16MbY + part.y + (mv.y >> 2))) {}
};

// Takes over which of the reference samples are valid; the second prediction can only remove some.
[[gnu::noinline]] void CopyValidity(const H264DecSliceContext& context, const H264DecRefPicEntry& ref,
                                    const RefPosition& from, const Part& part, s32 width, bool second) {
    // The reference map gets the width and height of the current one, so both pictures need the
    // same size, as the limits in RefPosition also assume.
    const ValidMap map = context.tPic.Validity();
    const ValidMap reference = {ref.pu8RefValidMap, ref.l32RefYStride / 8, map.width, map.height};
    const ValidMapBlock block = {
        16 * context.u16MbX + part.x, 16 * context.u16MbY + part.y, width, part.height, from.x, from.y};
    (second ? ValidMapAnd : ValidMapCopy)(map, reference, block);
}

template <s32 kWidth>
[[gnu::always_inline]] inline void PredictChroma(const H264DecRefPicEntry& ref, ptrdiff_t offset, H264DecMv mv,
                                                 s32 height, const Target& to) {
    const ptrdiff_t stride = ref.l32RefUVStride;
    const u8 *const u = ref.pu8RefU + offset, *const v = ref.pu8RefV + offset;
    // Chroma two samples wide belongs to 4x4 luma blocks and is done plane by plane. A luma vector
    // in quarter samples counts eighths in chroma, hence the mask of 7: -3 becomes 5 eighths after
    // the position rounded down to -1.
    if constexpr (kWidth == 2) {
        h264::InterpolateChroma<2>(to[1].samples, to[1].stride, u, stride, mv.x & 7, mv.y & 7, height);
        h264::InterpolateChroma<2>(to[2].samples, to[2].stride, v, stride, mv.x & 7, mv.y & 7, height);
    } else {
        const auto kernel = kWidth == 8 ? H264DecDspTable.H264DecMcChromaUV8x8 : H264DecDspTable.H264DecMcChromaUV4x4;
        // Both planes are written with the stride of Cb, so a target must have the same stride for
        // Cb and Cr.
        kernel(to[1].samples, to[2].samples, to[1].stride, u, v, stride, mv, height);
    }
}

template <s32 kWidth>
[[gnu::always_inline]] inline void PredictFromList(const H264DecSliceContext& context, const H264DecRefPicEntry& ref,
                                                   H264DecMv mv, const Part& part, const Target& to, bool second) {
    const H264DecPictureState& picture = context.tPic;
    // Luma, validity and normally chroma all start from this one clipped position, so they
    // describe the same block.
    const RefPosition from(context, part, mv);
    const u8* const source = ref.pu8RefY + from.y * ptrdiff_t{ref.l32RefYStride} + from.x;
    const auto luma = kWidth == 16  ? H264DecDspTable.H264DecMcLuma16x16
                      : kWidth == 8 ? H264DecDspTable.H264DecMcLuma8x8
                                    : H264DecDspTable.H264DecMcLuma4x4;
    luma(to[0].samples, to[0].stride, source, ref.l32RefYStride, mv, part.height);
    if (picture.pu8ValidMap) CopyValidity(context, ref, from, part, kWidth, second);

    // Halving the clipped luma line gives the chroma line, because macroblock and part positions
    // are even: -18 becomes -9.
    s32 chromaY = from.y >> 1;
    if (picture.l32CurPicStruct != kFrame && ref.u8RefStruct != picture.l32CurPicStruct) {
        // Chroma lines of the two fields lie a quarter of a line apart from where their luma lines are.
        mv.y = static_cast<s16>(mv.y + (picture.l32CurPicStruct == kTopField ? -2 : 2));
        // The correction can move the vector into another whole line, so the line is worked out
        // anew: 1 becomes -1 in a top field, which is line -1 instead of 0. The limits are those
        // of luma, halved. Luma is already predicted and keeps the uncorrected vector.
        chromaY = Clip3(-9, 8 * picture.u16PicHeightInMbs, 8 * context.u16MbY + part.y / 2 + (mv.y >> 3));
    }
    const ptrdiff_t chroma = chromaY * ptrdiff_t{ref.l32RefUVStride} + (from.x >> 1);
    if (part.index == 0)  // the macroblocks to the right are likely to move alike
        PrefetchAhead(source, ref.pu8RefU + chroma, ref.pu8RefV + chroma, ref.l32RefYStride, ref.l32RefUVStride,
                      context.u16MbX);
    PredictChroma<kWidth / 2>(ref, chroma, mv, part.height / 2, to);
}

// Works in place on a finished prediction. Width and height are in luma samples and halved for the
// two chroma planes.
void WeightOne(const H264DecWeights& weights, s32 list, s32 ref, s32 width, s32 height, const Target& to) {
    for (s32 i = 0; i < 3; ++i)
        H264DecDspTable.H264DecWeightedPred(to[i].samples, to[i].stride, width >> (i > 0), height >> (i > 0),
                                            weights.Weights(list)[ref][i], weights.Offsets(list)[ref][i],
                                            LogDenominator(weights, i));
}

void WeightTwo(const H264DecWeights& weights, s32 ref0, s32 ref1, s32 width, s32 height, const Target& to,
               const Target& second) {
    // `to` holds the list 0 prediction and `second` that of list 1, matching the order of the
    // weights. This kernel takes the height before the width, unlike the one in WeightOne.
    for (s32 i = 0; i < 3; ++i)
        H264DecDspTable.H264DecWeightedBiPred(
            to[i].samples, to[i].stride, second[i].samples, second[i].stride, height >> (i > 0), width >> (i > 0),
            weights.as16BiWeightL0[ref0][ref1][i], weights.as16BiWeightL1[ref0][ref1][i],
            BiOffset(weights, ref0, ref1, i), LogDenominator(weights, i) + 1);
}

template <s32 kWidth>
void Average(const Plane& to, const Plane& second, s32 height) {
    // `to` is passed twice, as the first prediction and as the place for the mean. The width of 2
    // is needed for the chroma of 4x4 parts.
    const H264DecKernelTable& table = H264DecDspTable;
    const auto kernel = kWidth == 16  ? table.H264DecPixAvg16x16
                        : kWidth == 8 ? table.H264DecPixAvg8x8
                        : kWidth == 4 ? table.H264DecPixAvg4x4
                                      : table.H264DecPixAvg2x2;
    kernel(to.samples, to.stride, second.samples, second.stride, to.samples, to.stride, height);
}

template <s32 kWidth>
[[gnu::noinline]] u32 PredictPart(H264DecSliceContext& context, const Part& part) {
    H264DecReconState& recon = context.tRecon;
    const H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const s32 ref0 = motion.as8RefIdxL0[part.index], ref1 = motion.as8RefIdxL1[part.index];
    // A negative index means that the list is unused. It is raised to 0 just to name an existing
    // entry, which is not read for samples in that case.
    const H264DecRefPicEntry& entry0 = context.tRefList0.atEntry[std::max(ref0, 0)];
    const H264DecRefPicEntry& entry1 = context.tRefList1.atEntry[std::max(ref1, 0)];
    // The AND of the indices is negative only when both are, that is when the part has no
    // reference at all: -1 & 0 is 0, -1 & -1 is -1. The test precedes all writing, so a part that
    // fails leaves the picture as it was.
    if ((ref0 >= 0 && !entry0.pu8RefY) || (ref1 >= 0 && !entry1.pu8RefY) || (ref0 & ref1) < 0)
        return kErrors["ERR_VID_H264DEC_REF_FRAME_NULL"];

    const Target to = InPicture(context, part);
    if (ref0 >= 0) PredictFromList<kWidth>(context, entry0, motion.atMvL0[part.index], part, to, false);
    // With both lists unused ruled out above, `ref0` is at least 0 here and can serve as a shift
    // count.
    if (ref1 < 0) {
        if (recon.au32WeightedRefs[0] >> ref0 & 1) WeightOne(context.tWeights, 0, ref0, kWidth, part.height, to);
        return 0;
    }
    if (ref0 < 0) {
        // This is the first prediction of the part although it comes from list 1, so it replaces
        // the validity instead of narrowing it.
        PredictFromList<kWidth>(context, entry1, motion.atMvL1[part.index], part, to, false);
        if (recon.au32WeightedRefs[1] >> ref1 & 1) WeightOne(context.tWeights, 1, ref1, kWidth, part.height, to);
        return 0;
    }
    // The list 1 prediction waits in a buffer, since list 0 already occupies the picture. Luma
    // takes 16 * 16 = 256 bytes and Cb 8 * 8 = 64, so Cr starts at 320 and ends at 384. A part
    // lies at the start of each plane, wherever it is in the macroblock.
    const Target second = {{{recon.au8PredL1, 16}, {recon.au8PredL1 + 256, 8}, {recon.au8PredL1 + 320, 8}}};
    PredictFromList<kWidth>(context, entry1, motion.atMvL1[part.index], part, second, true);
    if (recon.au32WeightedPairs[ref0] >> ref1 & 1) {
        WeightTwo(context.tWeights, ref0, ref1, kWidth, part.height, to, second);
    } else {
        Average<kWidth>(to[0], second[0], part.height);
        Average<kWidth / 2>(to[1], second[1], part.height / 2);
        Average<kWidth / 2>(to[2], second[2], part.height / 2);
    }
    return 0;
}

// What a fixed camera sends most: a macroblock of a frame that is a copy of the same place in a reference.
[[gnu::noinline]] void CopyFromReference(const H264DecSliceContext& context, const H264DecRefPicEntry& ref) {
    const H264DecPictureState& picture = context.tPic;
    const H264DecReconState& recon = context.tRecon;
    // The offsets within the current picture are applied to the reference, which therefore must
    // have the same strides. The Cb offset serves Cr as well.
    const ptrdiff_t luma = recon.pu8MbY - picture.pu8PicY, chroma = recon.pu8MbU - picture.pu8PicU;
    const ptrdiff_t strideY = picture.l32YStride, strideUV = picture.l32UVStride;
    const u8 *const fromY = ref.pu8RefY + luma, *const fromU = ref.pu8RefU + chroma,
                    *const fromV = ref.pu8RefV + chroma;
    u8 *const toY = recon.pu8MbY, *const toU = recon.pu8MbU, *const toV = recon.pu8MbV;
    PrefetchAhead(fromY, fromU, fromV, strideY, strideUV, context.u16MbX);
    for (s32 y = 0; y < 16; ++y)
        std::memcpy(toY + y * strideY, fromY + y * strideY, 16);
    for (s32 y = 0; y < 8; ++y) {
        std::memcpy(toU + y * strideUV, fromU + y * strideUV, 8);
        std::memcpy(toV + y * strideUV, fromV + y * strideUV, 8);
    }
}

[[gnu::noinline]] void PredictWhole(const H264DecSliceContext& context, const H264DecRefPicEntry& ref, H264DecMv mv) {
    PredictFromList<16>(context, ref, mv, kWholeMb, InPicture(context, kWholeMb), false);
}

// The most frequent case, one picture of list 0 without weights, takes a short way.
[[gnu::always_inline]] inline u32 H264DecReconInter16x16(H264DecSliceContext& context) {
    const H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const s32 ref = motion.as8RefIdxL0[0];
    // The type is tested first: a macroblock that uses only list 1 has a negative `ref`, which
    // must not become a shift count.
    if (context.ptMBInfo->s8MbType != kMb16x16L0 || context.tRecon.au32WeightedRefs[0] >> ref & 1)
        return PredictPart<16>(context, kWholeMb);
    const H264DecRefPicEntry& entry = context.tRefList0.atEntry[ref];
    if (!entry.pu8RefY) return kErrors["ERR_VID_H264DEC_REF_FRAME_NULL"];
    // A plain copy is right only under all three conditions: between fields of different parity
    // even a zero vector shifts chroma, and the copy does not update a validity map.
    if (motion.atMvL0[0] == H264DecMv{0, 0} && context.tPic.l32CurPicStruct == kFrame && !context.tPic.pu8ValidMap)
        CopyFromReference(context, entry);
    else
        PredictWhole(context, entry, motion.atMvL0[0]);
    return 0;
}

// Vectors of an unused list are compared too. A difference there costs an extra part but does not
// change the prediction.
bool SameMotion(const H264DecMbMotion& motion, s32 a, s32 b) {
    return motion.atMvL0[a] == motion.atMvL0[b] && motion.atMvL1[a] == motion.atMvL1[b] &&
           motion.as8RefIdxL0[a] == motion.as8RefIdxL0[b] && motion.as8RefIdxL1[a] == motion.as8RefIdxL1[b];
}

// Predicts a square area of four quarters in as few parts as their motion allows. `split` has a bit for each quarter
// that consists of quarters itself.
template <s32 kSize>
[[gnu::noinline]] u32 H264DecReconInterPart(H264DecSliceContext& context, const Part& area, u32 split) {
    // The quarters of a macroblock start at blocks 0, 4, 8 and 12, those of an 8x8 area at
    // consecutive blocks.
    constexpr s32 kHalf = kSize / 2, kStep = kSize == 16 ? 4 : 1;  // samples and 4x4 blocks of a quarter
    const H264DecMbMotion& motion = *context.ptMBInfo->ptMotion;
    const s32 first = area.index;
    const auto same = [&](s32 a, s32 b) { return SameMotion(motion, first + a * kStep, first + b * kStep); };
    // `same` looks at the first block of each quarter, which speaks for the whole quarter only if
    // that is not split. Any split bit therefore rules out merging.
    const bool rowsAlike = !split && same(0, 1) && same(2, 3), columnsAlike = !split && same(0, 2) && same(1, 3);
    if (rowsAlike && columnsAlike) return PredictPart<kSize>(context, area);
    for (s32 quarter = 0; quarter < 4; ++quarter) {
        const s32 x = kHalf * (quarter & 1), y = kHalf * (quarter >> 1);
        // The quarter was covered by the one to its left or above it. In a 16x8 macroblock the
        // rows are alike, so quarters 0 and 2 remain, predicted 16 wide and 8 high with the motion
        // of blocks 0 and 8.
        if ((x && rowsAlike) || (y && columnsAlike)) continue;
        const Part part = {area.x + x, area.y + y, columnsAlike ? kSize : kHalf, first + quarter * kStep};
        const auto predict = [&] {
            if constexpr (kSize == 16)
                if (split >> quarter & 1) return H264DecReconInterPart<kHalf>(context, part, 0);
            return rowsAlike ? PredictPart<kSize>(context, part) : PredictPart<kHalf>(context, part);
        };
        // The first error ends the work; parts predicted before it stay in the picture.
        if (const u32 error = predict()) return error;
    }
    return 0;
}

// Leaves the mean motion of the macroblock for the host: of each block the vector of its first list, in whole samples
// and limited to what lies around the picture.
[[gnu::noinline]] void SummariseMotion(H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecMbMotion& motion = *mb.ptMotion;
    // The division drops the fraction towards zero, so -3 counts as 0. For a macroblock at
    // position 32 in a width of 640 the result stays between -48 and 608.
    const auto limited = [](s32 mv, s32 position, s32 size) { return Clip3(-position - 16, size - position, mv / 4); };
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    const s32 width = 16 * context.tPic.u16PicWidthInMbs, height = (frame ? 16 : 32) * context.tPic.u16PicHeightInMbs;
    s32 x = 0, y = 0, blocks = 0;
    // In a B slice a macroblock with a type beyond kMb16x16Bi starts as false and stays so, even
    // if no block uses list 1.
    bool onlyL0 = context.tSlice.u8SliceType != kSliceB || mb.s8MbType <= kMb16x16Bi;
    // An unsplit quadrant counts once and a split one four times: with one split quadrant the sums
    // are divided by 7. There are at least four entries, so the division below is never by zero.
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

// Reduces the weight tables to bit masks, so that PredictPart needs one bit test a part. It must
// run once the weights and reference lists of a slice are set and before its macroblocks are
// predicted.
void H264DecReconStartSlice(H264DecSliceContext& context) {
    const H264DecWeights& weights = context.tWeights;
    H264DecReconState& recon = context.tRecon;
    // The loops below only add bits, so those of the previous slice have to go first. Masks left
    // at zero mean plain prediction.
    std::memset(recon.au32WeightedRefs, 0, sizeof(recon.au32WeightedRefs));
    std::memset(recon.au32WeightedPairs, 0, sizeof(recon.au32WeightedPairs));
    const s32 count[2] = {context.tRefList0.l32RefCount, context.tRefList1.l32RefCount};
    // Bit `ref` stands for that reference: weights on 0 and 2 give a mask of 5. The masks have 32
    // bits, so an index must stay below 32.
    for (s32 list = 0; list < 2 && weights.u8WeightedPred; ++list)
        for (s32 ref = 0; ref < count[list]; ++ref)
            recon.au32WeightedRefs[list] |= u32{IsWeighted(weights, list, ref)} << ref;
    // Pairs depend on a flag of their own, so two-list prediction can be weighted while one-list
    // prediction is not, and the other way round.
    for (s32 ref0 = 0; ref0 < count[0] && weights.u8WeightedBiPred; ++ref0)
        for (s32 ref1 = 0; ref1 < count[1]; ++ref1)
            recon.au32WeightedPairs[ref0] |= u32{IsWeightedPair(weights, ref0, ref1)} << ref1;
}

u32 H264DecReconInter(H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    // The summary reads motion alone, not samples, so it can precede the prediction and is made
    // even if that fails.
    if (context.tPic.ptMbInfoOut) SummariseMotion(context);
    // Types up to kMb16x16Bi take their motion from block 0 for the whole macroblock; the others
    // are compared and divided.
    return mb.s8MbType <= kMb16x16Bi ? H264DecReconInter16x16(context)
                                     : H264DecReconInterPart<16>(context, kWholeMb, mb.u8Split4x4);
}

}  // namespace orv::h264dec
