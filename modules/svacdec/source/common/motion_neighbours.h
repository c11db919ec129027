// The neighbours that vectors are predicted from, in P and in B slices.
#pragma once

#include "svacdec/include/slice_context.h"
#include "svacdec/source/common/block_cache.h"

namespace orv::svacdec {

struct BlockMotion {
    SVACDecMv mv;
    s32 ref;
};

// To the left, above, and above right; above left stands in for the last where that is not available.
struct MotionNeighbours {
    BlockMotion a, b, c;
};

inline BlockMotion MotionOf(const SVACDecMbNbInfo* mb, s32 list, s32 block) {
    const SVACDecListMotion& motion = mb->tMotion.atList[list];
    return {motion.atMv[block], motion.as8Ref[block]};
}

inline MotionNeighbours MacroblockNeighbours(const SVACDecSliceContext& context, s32 list) {
    const bool topRight = context.u8NbAvail & kNbTopRight;
    return {MotionOf(context.ptLeftMbNb, list, 1), MotionOf(context.ptTopMbNb, list, 2),
            topRight ? MotionOf(context.ptTopRightMbNb, list, 2) : MotionOf(context.ptTopLeftMbNb, list, 3)};
}

// Its first 4x4 block, and its size in such blocks.
struct Partition {
    s32 block, width, height;
};

constexpr Partition k16x8Partitions[2] = {{0, 4, 2}, {8, 4, 2}};
constexpr Partition k8x16Partitions[2] = {{0, 2, 4}, {4, 2, 4}};

// The motion of one list in and around a macroblock that has partitions.
struct SVACDecMvCache {
    SVACDecMv mv[kCacheSize];
    s8 ref[kCacheSize];

    BlockMotion At(s32 position) const { return {mv[position], ref[position]}; }
    void Put(s32 position, BlockMotion motion) {
        mv[position] = motion.mv;
        ref[position] = static_cast<s8>(motion.ref);
    }
    void Put(const Partition& part, BlockMotion motion) {
        for (s32 y = 0; y < part.height; ++y)
            for (s32 x = 0; x < part.width; ++x)
                Put(kCachePosition[part.block] + y * kCacheRow + x, motion);
    }

    MotionNeighbours Around(const Partition& part) const {
        const s32 at = kCachePosition[part.block], aboveRight = at - kCacheRow + part.width;
        // The lower right quarter of an 8x8 block looks at one that comes later.
        const bool later = part.block % 4 == 3 || (part.block % 4 == 2 && part.width == 2);
        const bool missing = later || ref[aboveRight] == kRefUnavailable;
        return {At(at - 1), At(at - kCacheRow), At(missing ? at - kCacheRow - 1 : aboveRight)};
    }

    // An 8x8 block with smaller partitions is represented by its first.
    void StoreTo(SVACDecListMotion& motion) const {
        for (s32 block = 0; block < 4; ++block) {
            motion.atMv[block] = mv[kCachePosition[4 * block]];
            motion.as8Ref[block] = ref[kCachePosition[4 * block]];
        }
    }
};

// Fills the places around the macroblock.
[[gnu::always_inline]] inline void SVACDecFillMvCache(const SVACDecSliceContext& context, SVACDecMvCache& cache,
                                                      s32 list) {
    cache.Put(kCacheTopLeft, MotionOf(context.ptTopLeftMbNb, list, 3));
    cache.Put(kCacheTopRight, MotionOf(context.ptTopRightMbNb, list, 2));
    cache.Put(kCacheRight, {{}, kRefUnavailable});
    for (s32 i = 0; i < 4; ++i) {
        cache.Put(kCacheTop + i, MotionOf(context.ptTopMbNb, list, 2 + i / 2));
        cache.Put(kCacheLeft + i * kCacheRow, MotionOf(context.ptLeftMbNb, list, 1 + i / 2 * 2));
    }
}

// The neighbour that a 16x8 or 8x16 partition follows when it has the same reference; null for other shapes.
inline const BlockMotion* FavouriteNeighbour(const MotionNeighbours& around, const Partition& part) {
    if (part.width == 4) return part.block == 0 ? &around.b : &around.a;
    if (part.height == 4) return part.block == 0 ? &around.a : &around.c;
    return nullptr;
}

// Adds the coded difference; vectors wrap around at 16 bits.
[[gnu::always_inline]] inline SVACDecMv ReadVector(SVACDecBitReader& reader, SVACDecMv predicted) {
    const u32 x = static_cast<u32>(reader.Se()), y = static_cast<u32>(reader.Se());
    return {static_cast<s16>(predicted.x + x), static_cast<s16>(predicted.y + y)};
}

}  // namespace orv::svacdec
