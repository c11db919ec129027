// The motion search: a few starting points, a walk of hexagons and a ring at whole samples, then a cross and two
// diagonals at half and at quarter samples, all by SAD. Bits count only when the result is compared with others.
#include <algorithm>
#include <bit>

#include "h265enc/include/inter.h"
#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {

struct Step {
    s32 x, y;
};

// Entries 1 to 6 are the points; the outer two repeat them, so that any three neighbours follow each other.
constexpr Step kHexagon[8] = {{-1, -2}, {-2, 0}, {-1, 2}, {1, 2}, {2, 0}, {1, -2}, {-1, -2}, {-2, 0}};
constexpr s32 kNextHexagonStart[8] = {5, 0, 1, 2, 3, 4, 5, 0};
constexpr s32 kMaxHexagonMoves = 7;
constexpr Step kRing[8] = {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}};

// The four arms of a cross, each followed by the diagonals beside it.
constexpr Step kRefinement[4][3] = {
    {{0, -1}, {-1, -1}, {1, -1}}, {{0, 1}, {-1, 1}, {1, 1}}, {{-1, 0}, {-1, -1}, {-1, 1}}, {{1, 0}, {1, 1}, {1, -1}}};

using StartVectors = std::array<H265EncMv, 4>;

H265EncMv MakeMv(s32 x, s32 y) {
    return {static_cast<s16>(x), static_cast<s16>(y)};
}

// Of the signed Exp-Golomb code.
u32 GetComponentBits(s32 value) {
    const u32 code = static_cast<u32>(value > 0 ? 2 * value : 1 - 2 * value);
    return 2 * static_cast<u32>(std::bit_width(code)) - 1;
}

u32 DifferenceBits(H265EncMv mv, H265EncMv predictor) {
    return GetComponentBits(mv.x - predictor.x) + GetComponentBits(mv.y - predictor.y);
}

// An entry whose neighbour has no vector stays as it is.
void GetInterCandidates(const H265EncInterNeighbours& neighbours, StartVectors& starts) {
    const H265EncMv* const vectors[] = {neighbours.left, neighbours.above, neighbours.aboveRight, neighbours.aboveLeft};
    for (size_t i = 0; i < starts.size(); ++i)
        if (vectors[i]) starts[i] = *vectors[i];
}

class PuSearch {
 public:
    PuSearch(H265EncContext& context, const H265EncCU& cu, s32 pu)
        : context_(context),
          window_(context, cu.square),
          pu_(H265EncGetPartIndexAndSize(cu, pu)),
          source_(context.ctu.source.At(kLuma, pu_.x, pu_.y)),
          reference_(context.ctu.halfPel[0][0].At(pu_.x, pu_.y)),
          goodEnough_((context.quarterThreshold >> 2 * cu.square.depth) +
                      (context.config.only16x16 ? 2 * static_cast<u32>(context.qp) : 0)) {}

    // The index of the predictor with the better prediction.
    s32 EstimateMvPredAMVP(const H265EncMvpList& predictors, const MeasuredVectors& measured) {
        if (predictors[0] == predictors[1]) return 0;
        const auto sadOf = [&](H265EncMv predictor) {
            const H265EncMv mv = window_.Clip(predictor);
            for (s32 i = 0; i < measured.count; ++i)
                if (measured.mv[i] == mv) return measured.sad[i];
            return Sad(H265EncPredInterLumaBlk(context_, pu_, mv, context_.Trial(0)));
        };
        return sadOf(predictors[1]) < sadOf(predictors[0]);
    }

    // The prediction of the result lasts until the context's trial buffers are used again.
    const Match& QuarterPelMVSearch(H265EncMv predictor, const StartVectors& starts) {
        PelMVSearch(predictor, starts);
        HalfPatternRefine();
        if (best_.sad >= goodEnough_) QuarterPatternRefine();
        return best_;
    }

    const H265EncPuDesc& Area() const { return pu_; }
    u32 Satd() const { return CalcSatd(source_, best_.prediction, pu_.width, pu_.height); }

 private:
    u32 Sad(ConstPlane prediction) const { return CalcSad(source_, prediction, pu_.width, pu_.height); }

    bool Try(s32 x, s32 y, ConstPlane prediction) {
        const u32 sad = Sad(prediction);
        if (sad >= best_.sad) return false;
        best_ = {MakeMv(x, y), sad, prediction};
        return true;
    }

    bool TryWhole(s32 x, s32 y) { return window_.Holds(x, y) && Try(x, y, reference_.At(x >> 2, y >> 2)); }

    void TryStarts(H265EncMv predictor, StartVectors starts) {
        const H265EncMv clipped = window_.Clip(predictor), zero = {};
        const H265EncMv rounded = MakeMv((clipped.x + 2) & ~3, (clipped.y + 2) & ~3);
        TryWhole(rounded.x, rounded.y);
        if (rounded != zero) TryWhole(0, 0);
        for (H265EncMv& start : starts)
            start = MakeMv(start.x / 4 * 4, start.y / 4 * 4);
        for (auto start = starts.begin(); start != starts.end(); ++start)
            if (*start != rounded && *start != zero && std::find(start + 1, starts.end(), *start) == starts.end())
                TryWhole(start->x, start->y);
    }

    // The best of these entries around the best vector, or -1 when none is better than that.
    s32 TryHexagon(s32 first, s32 count) {
        const H265EncMv centre = best_.mv;
        s32 winner = -1;
        for (s32 i = first; i < first + count; ++i)
            if (TryWhole(centre.x + 4 * kHexagon[i].x, centre.y + 4 * kHexagon[i].y)) winner = i;
        return winner;
    }

    void PelMVSearch(H265EncMv predictor, const StartVectors& starts) {
        TryStarts(predictor, starts);
        s32 winner = TryHexagon(1, 6);
        for (s32 move = 0; move < kMaxHexagonMoves && winner >= 0; ++move)
            winner = TryHexagon(kNextHexagonStart[winner], 3);

        const Match centre = best_;
        if (!window_.Holds(centre.mv.x - 4, centre.mv.y - 4) || !window_.Holds(centre.mv.x + 4, centre.mv.y + 4))
            return;
        for (const Step& step : kRing)
            Try(centre.mv.x + 4 * step.x, centre.mv.y + 4 * step.y, centre.prediction.At(step.x, step.y));
    }

    template <class TryStep>
    static void Refine(TryStep tryStep) {
        const Step* arm = nullptr;
        for (const auto& steps : kRefinement)
            if (tryStep(steps[0])) arm = steps;
        if (!arm) return;
        tryStep(arm[1]);
        tryStep(arm[2]);
    }

    void HalfPatternRefine() {
        const H265EncMv centre = best_.mv;
        Refine([&](Step step) {
            const s32 x = centre.x + 2 * step.x, y = centre.y + 2 * step.y;
            return Try(x, y, context_.ctu.halfPel[step.y & 1][step.x & 1].At(pu_.x + (x >> 2), pu_.y + (y >> 2)));
        });
    }

    // The columns left and right of the centre are filtered horizontally once, for all their three vectors.
    void QuarterPatternRefine() {
        const H265EncMv centre = best_.mv;
        const s32 top = ((centre.y - 1) >> 2) - 3, rows = pu_.height + 7 + (centre.y % 4 == 0);
        const ptrdiff_t stride = AlignUp(pu_.width, 16);
        for (s32 side = 0; side < 2; ++side) {
            const s32 x = centre.x - 1 + 2 * side;
            H265EncDspTable.H265EncFilterYHor(context_.scratch.filtered[side], stride,
                                              reference_.At(x >> 2, top).samples, reference_.stride, pu_.width, rows,
                                              x & 3);
        }
        TrialBuffers trials(context_);
        Refine([&](Step step) {
            const s32 x = centre.x + step.x, y = centre.y + step.y;
            const Plane room = trials.Temporary();
            if (step.x == 0)
                H265EncPredInterLumaBlk(context_, pu_, MakeMv(x, y), room);
            else
                FinishColumn({context_.scratch.filtered[step.x > 0] + ((y >> 2) - top) * stride, stride}, y & 3, room);
            const bool better = Try(x, y, room);
            if (better) trials.CopyTempPredDataToBest();
            return better;
        });
    }

    void FinishColumn(PlaneOf<const s16> filtered, s32 phase, Plane room) const {
        if (phase == 0)
            H265EncDspTable.H265EncFilterCopyVer(room.samples, room.stride, filtered.samples, filtered.stride,
                                                 pu_.width, pu_.height);
        else
            H265EncDspTable.H265EncFilterYVer(room.samples, room.stride, filtered.samples, filtered.stride, pu_.width,
                                              pu_.height, phase);
    }

    H265EncContext& context_;
    const MvWindow window_;
    const H265EncPuDesc pu_;
    const ConstPlane source_, reference_;
    const u32 goodEnough_;  // a SAD below it is not refined to quarter samples
    Match best_ = {{}, kNoCost, {}};
};

// Finds the motion of a PU and adds its bits and its SAD to the CU. The predictor that led the search yields to the
// other when that leaves a shorter difference.
const Match& SearchPU(H265EncContext& context, PuSearch& search, H265EncCU& cu, s32 pu,
                      const H265EncInterNeighbours& neighbours, StartVectors& starts, const MeasuredVectors& measured) {
    const H265EncMvpList predictors = GetMvpCand(neighbours);
    s32 index = search.EstimateMvPredAMVP(predictors, measured);
    GetInterCandidates(neighbours, starts);
    const Match& match = search.QuarterPelMVSearch(predictors[index], starts);

    const u32 bits[] = {DifferenceBits(match.mv, predictors[0]), DifferenceBits(match.mv, predictors[1])};
    if (bits[1 - index] < bits[index]) index = 1 - index;
    cu.mv[pu] = match.mv;
    cu.mvd[pu] = MakeMv(match.mv.x - predictors[index].x, match.mv.y - predictors[index].y);
    cu.mvpIndex[pu] = static_cast<u8>(index);
    cu.indexRate += context.rates.mvp[index];
    cu.cost += context.rates.mvp[index] + (context.rates.mvFactor * bits[index] >> 16);
    cu.distortion += match.sad;
    return match;
}

H265EncCU NewCandidate(const H265EncSquare& square, PartSize partSize) {
    H265EncCU cu = InitSubCU(square);
    cu.partSize = partSize;
    cu.cost = 0;
    return cu;
}

}  // namespace

void InterPredict2Nx2N(H265EncContext& context, H265EncCU& best, const H265EncInterNeighbours& neighbours,
                       const MeasuredVectors& measured) {
    H265EncCU cu = NewCandidate(best.square, k2Nx2N);
    StartVectors starts = {};
    PuSearch search(context, cu, 0);
    const Match& match = SearchPU(context, search, cu, 0, neighbours, starts, measured);
    if (match.mv == best.mv[0]) return;
    cu.cost += search.Satd();
    if (cu.cost >= best.cost) return;
    best = cu;
    KeepLumaPrediction(context, search.Area(), match.prediction);
}

bool MotionEstimation(H265EncContext& context, H265EncCU& best, PartSize partSize) {
    H265EncCU cu = NewCandidate(best.square, partSize);
    StartVectors starts = {};
    for (s32 pu = 0; pu < PuCount(partSize); ++pu) {
        PuSearch search(context, cu, pu);
        SearchPU(context, search, cu, pu, GetTotalCands(context, cu, pu), starts, {});
        cu.cost += search.Satd();
        if (cu.cost >= best.cost) return false;
        // For the next PU, whose neighbour this one is
        MapPU(context.ctu, search.Area(), {.mv = cu.mv[pu], .mode = kInter});
    }
    best = cu;
    return true;
}

}  // namespace orv::h265enc
