// The CUs of a P picture. A cascade that stops as soon as a cost is low by the measure of the neighbouring CTUs: merge,
// then searched vectors, then intra, then the split.
#include <algorithm>
#include <optional>

#include "h265enc/include/inter.h"
#include "h265enc/include/intra.h"
#include "h265enc/include/kernels.h"
#include "h265enc/include/stages.h"
#include "h265enc/include/transform_units.h"

namespace orv::h265enc {
namespace {

struct Costs {
    u32 cost, distortion;
};

// Chooses among the candidates by SAD, and costs the winner by SATD. Its luma is kept.
void InterPreMerge2Nx2N(H265EncContext& context, H265EncCU& cu, const H265EncInterNeighbours& neighbours,
                        MeasuredVectors& measured) {
    const H265EncMergeList list = H265EncGetInterMergeCandidates(neighbours);
    const MvWindow window(context, cu.square);
    const H265EncPuDesc pu = AreaOf(cu.square);
    const ConstPlane source = context.ctu.source.At(kLuma, pu.x, pu.y);
    ConstPlane best = {};
    u32 bestCost = kNoCost;
    TrialBuffers trials(context);
    for (s32 i = 0; i < kMergeCandidates; ++i) {
        if (std::find(list.begin(), list.begin() + i, list[i]) != list.begin() + i) continue;
        const H265EncMv mv = window.Clip(list[i]);
        const ConstPlane prediction = H265EncPredInterLumaBlk(context, pu, mv, trials.Temporary());
        const u32 sad = CalcSad(source, prediction, pu.width, pu.height);
        measured.mv[measured.count] = mv;
        measured.sad[measured.count++] = sad;
        if (sad + context.rates.merge[i] >= bestCost) continue;
        bestCost = sad + context.rates.merge[i];
        best = prediction;
        trials.CopyTempPredDataToBest();
        cu.mergeIndex = static_cast<u8>(i);
        cu.distortion = sad;
    }
    cu.merge = true;
    cu.mv[0] = list[cu.mergeIndex];
    cu.indexRate = context.rates.merge[cu.mergeIndex];
    const u32 rate = cu.indexRate + (cu.square.depth > 0 ? context.rates.split : 0);
    cu.cost = Discounted(rate + CalcSatd(source, best, pu.width, pu.height), static_cast<u32>(context.qp));
    KeepLumaPrediction(context, pu, best);
}

// Tells whether one of them has won.
bool TryOtherPartSizes(H265EncContext& context, H265EncCU& best) {
    const H265EncConfig& config = context.config;
    const bool smallest = best.square.depth == config.splitDepth;
    bool won = false;
    if (config.rectangular) {
        if (smallest && best.square.Size() > 8) won |= MotionEstimation(context, best, kNxN);
        won |= MotionEstimation(context, best, kNx2N);
        won |= MotionEstimation(context, best, k2NxN);
    }
    if (config.amp && !smallest)
        for (const PartSize partSize : {k2NxnU, k2NxnD, knLx2N, knRx2N})
            won |= MotionEstimation(context, best, partSize);
    return won;
}

// Completes the CU's share of the CTU's prediction, and below the CTU's size transforms its luma as one block.
void LumaAndChromaRecon(H265EncContext& context, H265EncCU& cu, bool lumaKept) {
    for (s32 i = 0; i < PuCount(cu.partSize); ++i) {
        const H265EncPuDesc pu = H265EncGetPartIndexAndSize(cu, i);
        const H265EncMv mv = cu.merge ? MvWindow(context, cu.square).Clip(cu.mv[i]) : cu.mv[i];
        if (!lumaKept) KeepLumaPrediction(context, pu, H265EncPredInterLumaBlk(context, pu, mv, context.Trial(0)));
        H265EncPredInterChromaBlk(context, pu, mv);
    }
    if (cu.square.depth == 0) return;
    const H265EncSquare& square = cu.square;
    const bool coded = CodeBlock(context, kLuma, square, context.Prediction().At(kLuma, square.x, square.y), kDct);
    cu.known = coded ? KnownResidual::kLuma : KnownResidual::kNoLuma;
}

// Chroma is asked only when luma has nothing.
bool LeavesResidual(H265EncContext& context, H265EncCU& cu) {
    if (cu.known != KnownResidual::kNoLuma) return true;
    const H265EncSquare& square = cu.square;
    for (const s32 component : {kCb, kCr})
        if (TransformAndQuant(context, component, square, context.Prediction().At(component, square.x, square.y), kDct,
                              context.scratch.trialLevels))
            return true;
    cu.known = KnownResidual::kNone;
    return false;
}

// The best that the CU can do without a split. Tells whether the picture holds its rough reconstruction.
bool DecideUnsplit(H265EncContext& context, H265EncCU& best, u32 threshold) {
    const H265EncConfig& config = context.config;
    const u32 qp = static_cast<u32>(context.qp);
    const H265EncInterNeighbours neighbours = GetTotalCands(context, best, 0);
    MeasuredVectors measured;
    InterPreMerge2Nx2N(context, best, neighbours, measured);
    bool lumaKept = true;
    if (best.cost >= threshold + (config.only16x16 ? qp : 0)) {
        InterPredict2Nx2N(context, best, neighbours, measured);
        lumaKept = !TryOtherPartSizes(context, best);
    }
    LumaAndChromaRecon(context, best, lumaKept);

    best.cost = Discounted(best.cost, best.indexRate);
    if (best.cost < threshold + (config.only16x16 ? 8 : 4) * qp || !LeavesResidual(context, best)) return true;
    const bool replaced = IntraPredict(context, best, k2Nx2N);
    if (config.intraNxN && best.square.depth == config.splitDepth) return IntraPredict(context, best, kNxN);
    return !replaced;
}

// A CTU touches more rows than the processor follows by itself, so each CU of 16x16 fetches four rows of the columns to
// the right. Inlined, because the compiler drops calls of a function that only prefetches.
[[gnu::always_inline]] inline void PrefetchNextColumns(const H265EncCtuWindow& ctu, const H265EncSquare& square) {
    constexpr s32 kEnd = 2 * kMaxCtuSize - 1, kMiddle = kEnd - kMaxCtuSize / 2;  // planes of words take two cache lines
    const s32 first = square.partition / 4;
    const ConstPlane luma[] = {ctu.source.plane[kLuma], ctu.reconstruction.plane[kLuma],
                               ctu.halfPel[0][0],       ctu.halfPel[0][1],
                               ctu.halfPel[1][0],       ctu.halfPel[1][1]};
    for (s32 y = first; y < first + 4; ++y) {
        for (const ConstPlane& plane : luma)
            __builtin_prefetch(plane.At(kEnd, y).samples);
        __builtin_prefetch(ctu.intermediate.At(kMiddle, y).samples);
        __builtin_prefetch(ctu.intermediate.At(kEnd, y).samples);
    }
    for (s32 y = first; y < first + 4; y += 2)
        for (const s32 component : {kCb, kCr}) {
            __builtin_prefetch(ctu.source.At(component, kEnd, y).samples);
            __builtin_prefetch(ctu.reference.At(component, kEnd, y).samples);
            __builtin_prefetch(ctu.reconstruction.At(component, kEnd, y).samples);
        }
    __builtin_prefetch(&ctu.PartitionAt(kMiddle, first));
    __builtin_prefetch(&ctu.PartitionAt(kEnd, first));
}

Costs DecideCU(H265EncContext& context, const H265EncSquare& square, s32 firstDepth);

// The cost is kNoCost when the split is given up.
Costs DecideQuadrants(H265EncContext& context, const H265EncSquare& square, s32 firstDepth, u32 unsplitCost) {
    Costs sum = {};
    for (s32 q = 0; q < 4; ++q) {
        const Costs quadrant = DecideCU(context, square.Quadrant(q), firstDepth);
        sum.cost += quadrant.cost;
        sum.distortion += quadrant.distortion;
        if (sum.cost >= SplitLimit(unsplitCost, q)) return {kNoCost, 0};
    }
    return sum;
}

// The costs of the split if it beats the CU; else its CUs are taken off the CTU's list again.
std::optional<Costs> CheckPreBestMode(H265EncContext& context, const H265EncCU& unsplit, s32 firstDepth) {
    const s32 cusBefore = context.ctu.record->cuCount;
    const Costs split = DecideQuadrants(context, unsplit.square, firstDepth, unsplit.cost);
    if (split.cost < unsplit.cost) return split;
    context.ctu.record->cuCount = cusBefore;
    return std::nullopt;
}

// CUs above firstDepth are always split.
Costs DecideCU(H265EncContext& context, const H265EncSquare& square, s32 firstDepth) {
    if (square.depth < firstDepth) return DecideQuadrants(context, square, firstDepth, kNoCost);

    if (square.Size() == 16) PrefetchNextColumns(context.ctu, square);
    H265EncCU best = InitSubCU(square);
    const u32 threshold = context.skipThreshold >> 2 * square.depth;
    bool reconstructed = DecideUnsplit(context, best, threshold);
    if (square.depth < context.config.splitDepth && best.cost >= threshold) {
        if (const auto split = CheckPreBestMode(context, best, firstDepth)) return *split;
        reconstructed = false;
    }
    if (!reconstructed && best.intra) RoughIntraRecon(context, best);
    if (!reconstructed && !best.intra) LumaAndChromaRecon(context, best, false);
    CommitCU(context, best);
    return {best.cost, best.distortion};
}

void DecideCTU(H265EncContext& context, s32 firstDepth) {
    const Costs costs = DecideCU(context, CtuSquare(context.config), firstDepth);
    context.ctu.record->cost = costs.cost;
    context.ctu.record->distortion = costs.distortion;
}

}  // namespace

void PredictInterCU(H265EncContext& context) {
    DecideCTU(context, 0);
}

void PredictInterCU1(H265EncContext& context) {
    DecideCTU(context, 1);
}

void PredictInterCU2(H265EncContext& context) {
    DecideCTU(context, 2);
}

// What the later stages find otherwise, they correct: most CUs have neither levels nor a QP of their own.
void CommitCU(H265EncContext& context, const H265EncCU& cu) {
    H265EncCTU& ctu = *context.ctu.record;
    ctu.cus[ctu.cuCount++] = cu;
    for (s32 pu = 0; pu < PuCount(cu.partSize); ++pu) {
        const u8 mode = cu.intra ? cu.lumaMode[pu] : cu.merge ? kSkip : kInter;
        MapPU(context.ctu, H265EncGetPartIndexAndSize(cu, pu),
              {cu.mv[pu], mode, static_cast<u8>(cu.square.depth), static_cast<u8>(context.qp),
               static_cast<u8>(cu.square.log2Size)});
    }
}

}  // namespace orv::h265enc
