// What the three coders of P slices share: predicted vectors, the bounds and steps of a search, inter prediction.
// Costs are compared strictly, so of equal ones the point tried first stays.
#pragma once

#include <algorithm>
#include <utility>

#include "h264enc/include/instance.h"

namespace orv::h264enc {

// A neighbour's vector; it is (0, 0) unless the neighbour is inter.
struct VectorEntry {
    enum Kind : s32 { kUnavailable = -2, kIntra = -1, kInter = 0 };
    MotionVector mv;
    Kind kind;
};

// A quarter of the macroblock at this distance before the current one, which is the neighbour of that bit.
inline VectorEntry NeighbourEntry(const H264EncMBContext& mb, u32 bit, s32 distance, s32 quarter) {
    if (!(mb.neighbourAvail & bit)) return {{}, VectorEntry::kUnavailable};
    const H264EncMBInfo& record = mb.info[-distance];
    return IsIntra(record.mbType) ? VectorEntry{{}, VectorEntry::kIntra}
                                  : VectorEntry{record.mv[quarter], VectorEntry::kInter};
}

// The predictor from the neighbours left, above, and above right or in its stead above left.
inline MotionVector PredictVector(VectorEntry a, VectorEntry b, VectorEntry c) {
    const s32 inter =
        (a.kind == VectorEntry::kInter) + (b.kind == VectorEntry::kInter) + (c.kind == VectorEntry::kInter);
    return inter <= 1 ? a.mv + b.mv + c.mv : H264EncDspTable.H264EncGetMedian(a.mv, b.mv, c.mv);
}

struct VectorRange {
    s32 left, right, top, bottom;

    bool Contains(MotionVector mv) const {
        return mv.x() >= left && mv.x() <= right && mv.y() >= top && mv.y() <= bottom;
    }
    MotionVector Clamp(MotionVector mv) const {
        return MotionVector(Clip3(left, right, mv.x()), Clip3(top, bottom, mv.y()));
    }
    VectorRange Within(const VectorRange& other) const {
        return {std::max(left, other.left), std::min(right, other.right), std::max(top, other.top),
                std::min(bottom, other.bottom)};
    }
};

// The search for the vector of a whole macroblock.
struct Search {
    Block origin;        // the macroblock's place in the reference picture
    VectorRange window;  // up to 16 samples outside the picture and 255 from the macroblock
    MotionVector predictor;
    MotionVector best;
    s32 cost;

    // The block at the whole-sample part of a vector.
    const u8* At(MotionVector mv) const { return origin.samples + (mv.y() >> 2) * origin.stride + (mv.x() >> 2); }

    bool Offer(MotionVector mv, s32 itsCost) {
        const bool better = itsCost < cost;
        best = better ? mv : best;
        cost = better ? itsCost : cost;
        return better;
    }
};

// Also sets the macroblock's skip vector.
Search StartSearch(H264EncInstance& inst);

// Makes the search's result the macroblock's type, vectors and cost.
inline void Use16x16Vector(H264EncMBContext& mb, const Search& search) {
    mb.mbType = kP16x16;
    mb.cost = search.cost;
    mb.mvd[0] = search.best - search.predictor;
    std::fill_n(mb.info->mv, 4, search.best);
}

// The four neighbours of a point, and the two diagonal points on the side of each.
struct AxisStep {
    MotionVector step, diagonals[2];
};
inline constexpr AxisStep kHalfSteps[4] = {{{2, 0}, {{2, -2}, {2, 2}}},
                                           {{0, 2}, {{2, 2}, {-2, 2}}},
                                           {{-2, 0}, {{-2, 2}, {-2, -2}}},
                                           {{0, -2}, {{-2, -2}, {2, -2}}}};
inline constexpr AxisStep kQuarterSteps[4] = {{{1, 0}, {{1, -1}, {1, 1}}},
                                              {{-1, 0}, {{-1, -1}, {-1, 1}}},
                                              {{0, 1}, {{-1, 1}, {1, 1}}},
                                              {{0, -1}, {{-1, -1}, {1, -1}}}};
constexpr s32 kNoDirection = -1;

// The whole and half samples up to one sample around a whole-sample vector.
class SubSampleGrid {
 public:
    SubSampleGrid(const Search& search, const HalfPlanes& planes)
        : anchor_(search.best), whole_{search.At(search.best), search.origin.stride}, planes_(planes) {}

    // Where the kernels that fill the planes begin.
    const u8* Corner() const { return whole_.samples - whole_.stride - 1; }

    // At a vector with even components.
    Block At(MotionVector mv) const {
        const MotionVector offset = mv - anchor_;
        const s32 column = offset.x() >> 2, row = offset.y() >> 2;
        if (((offset.x() | offset.y()) & 2) == 0) return {whole_.samples + row * whole_.stride + column, whole_.stride};
        const u8* const plane = !(offset.y() & 2) ? planes_.h : !(offset.x() & 2) ? planes_.v : planes_.c;
        return {plane + (row + 1) * HalfPlanes::kStride + column + 1, HalfPlanes::kStride};
    }

    // The two blocks whose average lies at a vector with an odd component.
    std::pair<Block, Block> Around(MotionVector mv) const {
        const MotionVector towards = TowardsNearest(mv);
        return {At(mv + towards), At(mv - towards)};
    }

    // From a quarter sample to one of the two samples that it is the average of: on a diagonal those that are half
    // samples in one direction only.
    static MotionVector TowardsNearest(MotionVector mv) {
        return MotionVector(mv.x() & 1, (mv.y() & 1) * ((mv.x() ^ mv.y()) & 2 ? 1 : -1));
    }

 private:
    MotionVector anchor_;
    Block whole_;
    const HalfPlanes& planes_;
};

// Tries the four neighbours of the best point, then the diagonals beside the last that was better.
template <class Cost>
void RefineAround(Search& search, const AxisStep (&steps)[4], Cost cost) {
    const MotionVector centre = search.best;
    const auto offer = [&](MotionVector step) { return search.Offer(centre + step, cost(centre + step)); };
    const AxisStep* better = nullptr;
    for (const AxisStep& axis : steps)
        if (offer(axis.step)) better = &axis;
    if (better)
        for (const MotionVector diagonal : better->diagonals)
            offer(diagonal);
}

// The whole-sample search of the two small coders: the predictor, the vectors of the macroblocks at these distances,
// then diamonds, the first of which stays within a range of its own.
template <class Sad, class VectorCost>
void DiamondSearch(const H264EncInstance& inst, Search& search, std::initializer_list<s32> candidates,
                   const VectorRange& firstRange, Sad sad, VectorCost vectorCost) {
    static constexpr MotionVector kSmall[4] = {{-4, 0}, {0, -4}, {4, 0}, {0, 4}};
    static constexpr MotionVector kLarge[8] = {{0, 8}, {-4, 4}, {-8, 0}, {-4, -4}, {0, -8}, {4, -4}, {8, 0}, {4, 4}};
    const auto whole = [](MotionVector mv) { return MotionVector(mv.x() / 4 * 4, mv.y() / 4 * 4); };
    const auto offer = [&](MotionVector mv) {
        return search.window.Contains(mv) && search.Offer(mv, sad(mv) + vectorCost(mv));
    };

    const MotionVector start = search.window.Clamp(whole(search.predictor));
    search.Offer(start, sad(start) - 8 * inst.mb.lambda);
    if (start != MotionVector{}) offer({});
    for (const s32 distance : candidates) {
        const H264EncMBInfo* const record = inst.RecordInBand(distance);
        const MotionVector mv = record ? whole(record->mv[0]) : start;
        if (mv != start && mv != MotionVector{} && mv != search.best) offer(mv);
    }

    s32 direction = kNoDirection;
    MotionVector centre = search.best;
    for (s32 i = 0; i < 4; ++i)
        if (firstRange.Contains(centre + kSmall[i]) && offer(centre + kSmall[i])) direction = i;
    if (direction == kNoDirection) return;
    centre = search.best;
    for (s32 i = 0; i < 5; ++i)
        offer(centre + kLarge[(2 * direction + i) % 8]);
    centre = search.best;
    for (const MotionVector step : kSmall)
        offer(centre + step);
}

// The exact prediction of a square of 16 or 8 samples, into rows of 16 bytes. `origin` is its place in the reference.
void PredictLuma(Block origin, MotionVector mv, s32 size, u8* dst);

// Predicts both chroma planes of an inter macroblock from its vectors.
void PredictChroma(H264EncInstance& inst);

// Of the two small coders: tries intra 16x16 when the macroblock varies much less than its inter prediction is off.
bool TryIntraIfPromising(H264EncInstance& inst);

// Of the two small coders: an intra macroblock gets its chroma mode and offers no vector to later searches.
void FinishIntraMacroblock(H264EncInstance& inst);

}  // namespace orv::h264enc
