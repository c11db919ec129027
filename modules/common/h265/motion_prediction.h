// The merge candidates and vector predictors of an H.265 prediction unit. The caller finds the neighbours, in whatever
// form it keeps a picture's motion.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/base/arithmetic.h"
#include "common/base/types.h"

namespace orv::h265 {

constexpr s32 kMaxMergeCandidates = 5;
constexpr s32 kMaxReferences = 16;  // in a list

// In quarter luma samples.
struct Mv {
    s16 x, y;

    bool operator==(const Mv& other) const { return std::memcmp(this, &other, sizeof(Mv)) == 0; }
};

// A list that is not used has index -1 and vector 0.
struct Motion {
    Mv mv[2] = {};
    s8 refIdx[2] = {-1, -1};

    bool Uses(s32 list) const { return refIdx[list] >= 0; }
    bool operator==(const Motion& other) const { return std::memcmp(this, &other, sizeof(Motion)) == 0; }
};

// What later pictures know of the motion at the first sample of a 16x16 block. All zeros is intra.
struct CollocatedMotion {
    Mv mv[2];
    s16 distance[2];  // as in MotionSlice
    bool used[2];
    bool longTerm[2];
};

struct MotionSlice {
    s32 refCount[2];                  // active entries; list 1 is empty in P slices
    s16 distance[2][kMaxReferences];  // order count of the picture less that of the reference
    bool longTerm[2][kMaxReferences];
    s32 maxMergeCandidates;
    bool noBackwardPrediction;  // no distance is negative
    bool collocatedFromL0;
};

// Null where there is none: not available, intra, or no temporal prediction. For merging, also where the neighbour lies
// in the same merge region, or in the other prediction unit of a CU that has two.
struct MotionNeighbours {
    const Motion *belowLeft, *left, *aboveRight, *above, *aboveLeft;  // A0, A1, B0, B1, B2
    const CollocatedMotion *bottomRight, *centre;
};

namespace {

// From a reference at one distance to one at another.
inline Mv ScaleMv(Mv mv, s32 from, s32 to) {
    if (from == to || from == 0) return mv;
    const s32 td = Clip3(-128, 127, from), tb = Clip3(-128, 127, to);
    const s32 factor = Clip3(-4096, 4095, (tb * ((16384 + std::abs(td) / 2) / td) + 32) >> 6);
    const auto scale = [factor](s32 value) {
        const s32 product = factor * value;
        return ClipS16((product + 127 + (product < 0)) >> 8);
    };
    return {scale(mv.x), scale(mv.y)};
}

inline CollocatedMotion ToCollocated(const MotionSlice& slice, const Motion& motion) {
    CollocatedMotion result = {};
    for (s32 list = 0; list < 2; ++list) {
        if (!motion.Uses(list)) continue;
        result.mv[list] = motion.mv[list];
        result.distance[list] = slice.distance[list][motion.refIdx[list]];
        result.used[list] = true;
        result.longTerm[list] = slice.longTerm[list][motion.refIdx[list]];
    }
    return result;
}

// Long-term and short-term references do not predict each other, and vectors to long-term ones are never scaled.
inline bool GetColMVP(const MotionSlice& slice, const CollocatedMotion* block, s32 list, s32 refIdx, Mv& mv) {
    if (!block) return false;
    s32 from = slice.noBackwardPrediction ? list : slice.collocatedFromL0;
    if (!block->used[from]) from ^= 1;
    const bool longTerm = slice.longTerm[list][refIdx];
    if (!block->used[from] || block->longTerm[from] != longTerm) return false;
    mv = longTerm ? block->mv[from] : ScaleMv(block->mv[from], block->distance[from], slice.distance[list][refIdx]);
    return true;
}

inline bool TemporalMv(const MotionSlice& slice, const MotionNeighbours& around, s32 list, s32 refIdx, Mv& mv) {
    return GetColMVP(slice, around.bottomRight, list, refIdx, mv) || GetColMVP(slice, around.centre, list, refIdx, mv);
}

// Pairs list 0 of one candidate with list 1 of another; returns the new count.
inline s32 AddCombinedCandidates(const MotionSlice& slice, Motion* candidates, s32 count, s32 wanted) {
    constexpr u8 kPairs[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1},
                                  {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};
    const s32 pairs = count * (count - 1);
    for (s32 i = 0; i < pairs && count < wanted; ++i) {
        const Motion &first = candidates[kPairs[i][0]], &second = candidates[kPairs[i][1]];
        if (!first.Uses(0) || !second.Uses(1)) continue;
        if (slice.distance[0][first.refIdx[0]] == slice.distance[1][second.refIdx[1]] && first.mv[0] == second.mv[1])
            continue;
        candidates[count++] = {{first.mv[0], second.mv[1]}, {first.refIdx[0], second.refIdx[1]}};
    }
    return count;
}

// Fills the first `wanted` candidates, at most the slice's maximum.
inline void GetInterMergeCandidates(const MotionSlice& slice, const MotionNeighbours& around, s32 wanted,
                                    Motion (&candidates)[kMaxMergeCandidates]) {
    s32 count = 0;
    const auto completesList = [&](const Motion* motion, const Motion* unlike, const Motion* alsoUnlike = nullptr) {
        if (!motion || (unlike && *motion == *unlike) || (alsoUnlike && *motion == *alsoUnlike)) return false;
        candidates[count++] = *motion;
        return count == wanted;
    };
    if (completesList(around.left, nullptr) || completesList(around.above, around.left) ||
        completesList(around.aboveRight, around.above) || completesList(around.belowLeft, around.left) ||
        (count < 4 && completesList(around.aboveLeft, around.left, around.above)))
        return;

    const bool twoLists = slice.refCount[1] > 0;
    Motion temporal;
    for (s32 list = 0; list <= twoLists; ++list)
        if (TemporalMv(slice, around, list, 0, temporal.mv[list])) temporal.refIdx[list] = 0;
    if ((temporal.Uses(0) || temporal.Uses(1)) && completesList(&temporal, nullptr)) return;

    if (twoLists) count = AddCombinedCandidates(slice, candidates, count, wanted);
    const s32 references = twoLists ? std::min(slice.refCount[0], slice.refCount[1]) : slice.refCount[0];
    for (s32 i = 0; count < wanted; ++i) {
        const s8 refIdx = static_cast<s8>(i < references ? i : 0);
        candidates[count++] = {{}, {refIdx, twoLists ? refIdx : s8{-1}}};
    }
}

// A neighbour's vector that points into the wanted picture.
inline bool AddMVPCand(const MotionSlice& slice, const Motion* motion, s32 list, s32 refIdx, Mv& mv) {
    if (!motion) return false;
    for (const s32 from : {list, list ^ 1}) {
        if (!motion->Uses(from) || slice.distance[from][motion->refIdx[from]] != slice.distance[list][refIdx]) continue;
        mv = motion->mv[from];
        return true;
    }
    return false;
}

// A neighbour's vector into any picture of the same kind, scaled to the wanted one.
inline bool AddMVPCandOrder(const MotionSlice& slice, const Motion* motion, s32 list, s32 refIdx, Mv& mv) {
    if (!motion) return false;
    const bool longTerm = slice.longTerm[list][refIdx];
    for (const s32 from : {list, list ^ 1}) {
        if (!motion->Uses(from) || slice.longTerm[from][motion->refIdx[from]] != longTerm) continue;
        mv = motion->mv[from];
        if (!longTerm) mv = ScaleMv(mv, slice.distance[from][motion->refIdx[from]], slice.distance[list][refIdx]);
        return true;
    }
    return false;
}

// Fills the first `wanted` predictors, 1 or 2, of a vector into the given reference.
inline void FillMvpCand(const MotionSlice& slice, const MotionNeighbours& around, s32 list, s32 refIdx, s32 wanted,
                        Mv (&predictors)[2]) {
    s32 count = 0;
    const auto same = [&](const Motion* motion) { return AddMVPCand(slice, motion, list, refIdx, predictors[count]); };
    const auto scaled = [&](const Motion* motion) {
        return AddMVPCandOrder(slice, motion, list, refIdx, predictors[count]);
    };
    if (same(around.belowLeft) || same(around.left) || scaled(around.belowLeft) || scaled(around.left)) ++count;
    if (count == wanted) return;
    if (same(around.aboveRight) || same(around.above) || same(around.aboveLeft)) ++count;
    if (count < wanted && !around.belowLeft && !around.left &&
        (scaled(around.aboveRight) || scaled(around.above) || scaled(around.aboveLeft)))
        ++count;
    if (count == 2 && predictors[0] == predictors[1]) count = 1;
    if (count < wanted && TemporalMv(slice, around, list, refIdx, predictors[count])) ++count;
    while (count < wanted)
        predictors[count++] = {};
}

}  // namespace
}  // namespace orv::h265
