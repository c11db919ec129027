// Only tests reach this file.
// References and vectors of macroblocks in B slices. No stream gets this far: slice headers give B slices no lists.
#include <algorithm>
#include <cstdlib>
#include <span>

#include "common/base/arithmetic.h"
#include "svacdec/include/errors.h"
#include "svacdec/source/common/macroblock_layer.h"
#include "svacdec/source/common/motion_neighbours.h"

namespace orv::svacdec {
namespace {

// A bit for each list that a partition uses.
enum Lists : u8 { kDirect = 0, kL0 = 1, kL1 = 2, kBoth = 3 };

// The types 4 to 21 come in pairs, 16x8 and 8x16.
constexpr u32 kFirstSplitType = 4, kSubMbType = 22;
// By pair of types and then by partition, the upper or left one first.
constexpr u8 kSplitLists[9][2] = {{kL0, kL0},   {kL1, kL1},   {kL0, kL1},   {kL1, kL0},    {kL0, kBoth},
                                  {kL1, kBoth}, {kBoth, kL0}, {kBoth, kL1}, {kBoth, kBoth}};

// Indexed by the sub-macroblock type as read from the stream. Width and height also serve as loop
// steps, so {2, 1} means two partitions, one above the other.
constexpr struct {
    u8 lists, width, height;  // of the partitions, in 4x4 blocks
} kSubTypes[13] = {{kDirect, 2, 2}, {kL0, 2, 2},   {kL1, 2, 2},   {kBoth, 2, 2}, {kL0, 2, 1}, {kL0, 1, 2},  {kL1, 2, 1},
                   {kL1, 1, 2},     {kBoth, 2, 1}, {kBoth, 1, 2}, {kL0, 1, 1},   {kL1, 1, 1}, {kBoth, 1, 1}};

using References = s8[2][4];  // by list and partition or sub-macroblock

// A single neighbour with the same reference wins outright. Otherwise the median is taken for x
// and y separately, so the result may be no neighbour's vector: (4, 0), (10, 6) and (-2, 8) give
// (4, 6). With B and C both unavailable A is used, whatever its reference.
SVACDecMv PredictMedian(const MotionNeighbours& around, s32 ref) {
    const auto& [a, b, c] = around;
    const s32 matches = (a.ref == ref) + (b.ref == ref) + (c.ref == ref);
    if (matches == 1) return a.ref == ref ? a.mv : b.ref == ref ? b.mv : c.mv;
    if (b.ref == kRefUnavailable && c.ref == kRefUnavailable) return a.mv;
    return {MedianOfThree(a.mv.x, b.mv.x, c.mv.x), MedianOfThree(a.mv.y, b.mv.y, c.mv.y)};
}

// Takes the neighbours from the context, since a whole macroblock has no earlier partitions of its
// own to consider.
SVACDecMv SVACDecPredMvB16x16(const SVACDecSliceContext& context, s32 ref, s32 list) {
    return PredictMedian(MacroblockNeighbours(context, list), ref);
}

// The favoured neighbour of the partition's shape counts only if it uses the same reference;
// failing that, the median decides.
SVACDecMv SVACDecPredMvBPart(const SVACDecMvCache& cache, const Partition& part, s32 ref) {
    const MotionNeighbours around = cache.Around(part);
    const BlockMotion* const favourite = FavouriteNeighbour(around, part);
    return favourite && favourite->ref == ref ? favourite->mv : PredictMedian(around, ref);
}

// All of list 0, then all of list 1.
u32 ReadReferences(SVACDecSliceContext& context, std::span<const u8> lists, References& refs) {
    for (s32 list = 0; list < 2; ++list) {
        const u32 active = context.tSliceState.au8NumRefActive[list];
        for (size_t i = 0; i < lists.size(); ++i) {
            // Set even for partitions that skip this list: the negative value later tells
            // DecodePartition to read no vector.
            refs[list][i] = kRefUnused;
            if (!(lists[i] >> list & 1)) continue;
            // With one active reference the stream holds no index, and 0 is implied.
            const u32 ref = active > 1 ? context.tReader.Te(active - 1) : 0;
            // Checked against the list as built, which may be shorter than the active count: with
            // 4 active and 2 present, index 2 is refused. This also refuses an implied 0 when the
            // list is empty.
            if (ref >= static_cast<u32>(context.atRefList[list].l32Count))
                return kErrors["ERR_VID_SVACDEC_MAX_REF_NUM"];
            refs[list][i] = static_cast<s8>(ref);
        }
    }
    return 0;
}

// The prediction is made from the cache before the new vector goes in, and later partitions then
// predict from it. An unused partition is entered too, with a zero vector, so that its neighbours
// see that it has no reference here.
void DecodePartition(SVACDecSliceContext& context, SVACDecMvCache& cache, const Partition& part, s32 ref) {
    cache.Put(part, {ref < 0 ? SVACDecMv{} : ReadVector(context.tReader, SVACDecPredMvBPart(cache, part, ref)), ref});
}

u32 Decode16x16(SVACDecSliceContext& context, u8 lists) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    // Types 1, 2 and 3 equal the bit masks kL0, kL1 and kBoth, so one number serves as type and as
    // list mask.
    mb.s8MbType = static_cast<s8>(lists);  // the three types are numbered alike
    References refs;
    if (const u32 error = ReadReferences(context, {&lists, 1}, refs)) return error;
    for (s32 list = 0; list < 2; ++list) {
        const s8 ref = refs[list][0];
        const SVACDecMv mv =
            ref < 0 ? SVACDecMv{} : ReadVector(context.tReader, SVACDecPredMvB16x16(context, ref, list));
        mb.tMotion.atList[list] = SVACDecListMotion::Uniform(ref, mv);
    }
    return 0;
}

u32 DecodeSplit(SVACDecSliceContext& context, const u8 (&lists)[2], bool sideBySide) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    // True if the first partition uses list 1 and the second uses nothing else: {kBoth, kL1}
    // qualifies, {kL1, kBoth} does not.
    const bool backward = lists[0] & kL1 && lists[1] == kL1;
    mb.s8MbType = sideBySide ? (backward ? kMb8x16L1 : kMb8x16) : (backward ? kMb16x8L1 : kMb16x8);
    References refs;
    if (const u32 error = ReadReferences(context, lists, refs)) return error;
    for (s32 list = 0; list < 2; ++list) {
        // Each list predicts from its own vectors, so the cache is filled anew.
        SVACDecMvCache cache;
        SVACDecFillMvCache(context, cache, list);
        for (s32 i = 0; i < 2; ++i)
            DecodePartition(context, cache, (sideBySide ? k8x16Partitions : k16x8Partitions)[i], refs[list][i]);
        cache.StoreTo(mb.tMotion.atList[list]);
    }
    return 0;
}

// Expects the motion of direct sub-macroblocks to be in place already, because it is read from the
// macroblock and not from the stream.
void DecodeSubMacroblocks(SVACDecSliceContext& context, s32 list, const s8 (&refs)[4]) {
    SVACDecListMotion& motion = context.ptMBInfo->tMotion.atList[list];
    SVACDecMvCache cache;
    SVACDecFillMvCache(context, cache, list);
    for (s32 k = 0; k < 4; ++k) {
        const auto& [lists, width, height] = kSubTypes[context.ptMBInfo->u8SubMbTypes[k]];
        if (lists == kDirect) {
            // Direct motion enters the cache in its turn, so that later sub-macroblocks can
            // predict from it.
            cache.Put({4 * k, 2, 2}, {motion.atMv[k], motion.as8Ref[k]});
            continue;
        }
        // Blocks are numbered in decoding order, four to a sub-macroblock: k = 2, y = 1, x = 0 is
        // block 10. A height or width of 2 ends its loop after one step.
        for (s32 y = 0; y < 2; y += height)
            for (s32 x = 0; x < 2; x += width)
                DecodePartition(context, cache, {4 * k + 2 * y + x, width, height}, refs[k]);
    }
    cache.StoreTo(motion);
}

u32 SVACDecDecodeB8x8(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    u8 lists[4];
    // The four types stand together in the stream before any reference, so they are read in a loop
    // of their own.
    for (s32 k = 0; k < 4; ++k) {
        const u32 type = context.tReader.Ue();
        if (type >= std::size(kSubTypes)) return kErrors["ERR_VID_SVACDEC_INTER_SUB_PART_MODE"];
        mb.u8SubMbTypes[k] = static_cast<u8>(type);
        lists[k] = kSubTypes[type].lists;
    }
    // Derivation fills the motion of the whole macroblock and may change its type. It therefore
    // runs before the type is set below and before the coded sub-macroblocks replace their share
    // of the motion.
    if (std::ranges::count(lists, kDirect) > 0) SVACDecDeriveDirect(context);
    mb.s8MbType = kMbB8x8;
    References refs;
    if (const u32 error = ReadReferences(context, lists, refs)) return error;
    for (s32 list = 0; list < 2; ++list)
        DecodeSubMacroblocks(context, list, refs[list]);
    return 0;
}

// The smaller of two valid indices, or the only valid one: (2, 1) gives 1 and (2, -1) gives 2. The
// result is negative only if both are.
s32 MinPositive(s32 a, s32 b) {
    return a >= 0 && b >= 0 ? std::min(a, b) : std::max(a, b);
}

// Whether the block hardly moves against its own first reference.
bool StandsStill(const SVACDecMotionInfo& colocated, s32 block) {
    // The comparison serves as the list index: list 0, unless the block does not use it, and then
    // list 1.
    const SVACDecListMotion& motion = colocated.atList[colocated.atList[0].as8Ref[block] == kRefUnused];
    return motion.as8Ref[block] == 0 && std::abs(motion.atMv[block].x) <= 1 && std::abs(motion.atMv[block].y) <= 1;
}

// Looks at the same macroblock position in the first picture of list 1, whose motion must still be
// available.
void StopStillBlocks(const SVACDecSliceContext& context, SVACDecMBInfo& mb) {
    const SVACDecRefPicEntry& next = context.atRefList[1].atEntry[0];
    const SVACDecMotionInfo& colocated = next.ptMBInfo[context.l32MbY * next.l32MBInfoStride + context.l32MbX];
    for (SVACDecListMotion& motion : mb.tMotion.atList) {
        for (s32 block = 0; block < 4; ++block) {
            // Only vectors with reference 0 are cleared, list by list, so a block may lose one
            // vector and keep the other.
            if (motion.as8Ref[block] != 0 || !StandsStill(colocated, block)) continue;
            motion.atMv[block] = {};
            // The four vectors may now differ, so the macroblock can no longer count as 16x16.
            mb.s8MbType = kMbB8x8;
        }
    }
}

}  // namespace

void SVACDecDeriveDirect(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    if (!context.tSliceState.u8DirectSpatial) return;  // temporal prediction is not supported
    s32 lists = 0;
    for (s32 list = 0; list < 2; ++list) {
        const MotionNeighbours around = MacroblockNeighbours(context, list);
        // Each list gets the lowest valid index among its three neighbours, and stays unused if
        // none has one.
        const s32 ref = MinPositive(around.a.ref, MinPositive(around.b.ref, around.c.ref));
        mb.tMotion.atList[list] = ref < 0
                                      ? SVACDecListMotion::Uniform(kRefUnused)
                                      : SVACDecListMotion::Uniform(static_cast<s8>(ref), PredictMedian(around, ref));
        lists |= (ref >= 0) << list;
    }
    // The mask doubles as a 16x16 type, as in Decode16x16. This must precede StopStillBlocks,
    // which may replace the type with kMbB8x8.
    mb.s8MbType = static_cast<s8>(lists != 0 ? lists : kBoth);
    if (lists != 0)
        StopStillBlocks(context, mb);
    else
        mb.tMotion = {};
}

// `type` must not exceed 22. Types 4 to 21 select pairs 0 to 8, and odd ones are split side by
// side: type 11 gives (11 - 4) / 2 = 3, so its left half uses list 1 and its right half list 0.
u32 SVACDecDecodeBMB(SVACDecSliceContext& context, u32 type) {
    if (type == kSubMbType) return SVACDecDecodeB8x8(context);
    if (type >= kFirstSplitType) return DecodeSplit(context, kSplitLists[(type - kFirstSplitType) / 2], type % 2);
    if (type != 0) return Decode16x16(context, static_cast<u8>(type));
    // A provisional type, which the derivation replaces when it goes through.
    context.ptMBInfo->s8MbType = kMbDirect;
    SVACDecDeriveDirect(context);
    return 0;
}

}  // namespace orv::svacdec
