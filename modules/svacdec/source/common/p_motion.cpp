// References and vectors of macroblocks in P slices.
#include <algorithm>
#include <cstdlib>

#include "common/base/arithmetic.h"
#include "svacdec/source/common/macroblock_layer.h"
#include "svacdec/source/common/motion_neighbours.h"

namespace orv::svacdec {
namespace {

// Reference 1 counts as twice as far away as every other one.
[[gnu::always_inline]] inline SVACDecMv SVACDecScaleMv(const BlockMotion& neighbour, s32 ref) {
    if ((neighbour.ref == 1) == (ref == 1)) return neighbour.mv;
    const auto scale = [=](s32 v) { return static_cast<s16>(ref == 1 ? 2 * v : (v + (v > 0)) >> 1); };
    return {scale(neighbour.mv.x), scale(neighbour.mv.y)};
}

s32 Distance(SVACDecMv a, SVACDecMv b) {
    return std::abs(a.x - b.x) + std::abs(a.y - b.y);
}

// The only neighbour with motion, or the favourite, or the one opposite the side of middle length in the triangle of
// the three vectors.
[[gnu::always_inline]] inline SVACDecMv Predict(const MotionNeighbours& around, const BlockMotion* favourite, s32 ref) {
    if ((around.a.ref >= 0) + (around.b.ref >= 0) + (around.c.ref >= 0) == 1)
        return around.a.ref >= 0 ? around.a.mv : around.b.ref >= 0 ? around.b.mv : around.c.mv;
    if (favourite && favourite->ref == ref) return favourite->mv;
    const SVACDecMv opposite[3] = {SVACDecScaleMv(around.c, ref), SVACDecScaleMv(around.a, ref),
                                   SVACDecScaleMv(around.b, ref)};
    const auto& [c, a, b] = opposite;  // of the sides ab, bc and ca
    const s32 ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
    const s32 middle = MedianOfThree(ab, bc, ca);
    return opposite[(middle != ab) * (1 + (middle != bc))];  // the first side of that length, without a branch
}

SVACDecMv SVACDecPredMv16x16(const SVACDecSliceContext& context, s32 ref) {
    return Predict(MacroblockNeighbours(context, 0), nullptr, ref);
}

[[gnu::always_inline]] inline SVACDecMv SVACDecPredMvPart(const SVACDecMvCache& cache, const Partition& part, s32 ref) {
    const MotionNeighbours around = cache.Around(part);
    return Predict(around, FavouriteNeighbour(around, part), ref);
}

// Whether the list has this entry shows when the macroblock is reconstructed.
s8 ReadReference(SVACDecSliceContext& context) {
    const SVACDecSliceState& slice = context.tSliceState;
    return static_cast<s8>(slice.u8RefIdxAbsent ? 0 : context.tReader.Bits(slice.u8FieldPic ? 2 : 1));
}

void SetWholeMacroblock(SVACDecSliceContext& context, s8 ref, SVACDecMv mv) {
    context.ptMBInfo->tMotion.atList[0] = SVACDecListMotion::Uniform(ref, mv);
    context.l32MaxMvY = std::max<s32>(context.l32MaxMvY, mv.y);
}

// All references come first, then all vectors.
template <size_t kCount>
[[gnu::always_inline]] inline void DecodePartitions(SVACDecSliceContext& context, const Partition (&parts)[kCount]) {
    s8 refs[kCount];
    for (s8& ref : refs)
        ref = ReadReference(context);
    SVACDecMvCache cache;
    SVACDecFillMvCache(context, cache, 0);
#pragma GCC unroll 4
    for (size_t i = 0; i < kCount; ++i) {
        const SVACDecMv mv = ReadVector(context.tReader, SVACDecPredMvPart(cache, parts[i], refs[i]));
        cache.Put(parts[i], {mv, refs[i]});
        context.l32MaxMvY = std::max<s32>(context.l32MaxMvY, mv.y);
    }
    cache.StoreTo(context.ptMBInfo->tMotion.atList[0]);
}

void SVACDecDecodeP8x8(SVACDecSliceContext& context) {
    static constexpr Partition kQuarters[4] = {{0, 2, 2}, {4, 2, 2}, {8, 2, 2}, {12, 2, 2}};
    DecodePartitions(context, kQuarters);
}

}  // namespace

void SVACDecDeriveSkip(SVACDecSliceContext& context) {
    SetWholeMacroblock(context, 0, SVACDecPredMv16x16(context, 0));
}

void SVACDecDecodePMB(SVACDecSliceContext& context, u32 type) {
    static constexpr SVACDecMbType kTypes[kPInterMbTypes] = {kMb16x16, kMb16x8, kMb8x16, kMbP8x8};
    context.ptMBInfo->s8MbType = kTypes[type];
    switch (kTypes[type]) {
        case kMb16x8:
            return DecodePartitions(context, k16x8Partitions);
        case kMb8x16:
            return DecodePartitions(context, k8x16Partitions);
        case kMbP8x8:
            return SVACDecDecodeP8x8(context);
        default:
            const s8 ref = ReadReference(context);
            SetWholeMacroblock(context, ref, ReadVector(context.tReader, SVACDecPredMv16x16(context, ref)));
    }
}

}  // namespace orv::svacdec
