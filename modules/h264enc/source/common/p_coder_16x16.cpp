// The small coder of P slices: one vector a macroblock, found by plain SAD and refined on averaged half samples.
#include <cstdlib>

#include "h264enc/include/motion.h"

namespace orv::h264enc {
namespace {

// Decides a P macroblock by a diamond search over whole samples, half and quarter steps on cheaply
// averaged samples, and a contest with intra. An inter winner gets its real luma prediction last,
// and that step may still return to the whole-sample vector. Search carries vector and cost from
// step to step, while inst.mb holds what the decision leaves behind.
s32 H264Search16x16Sad(const H264EncInstance& inst, Block block) {
    return H264EncDspTable.SAD16x16(inst.source, 16, block.samples, block.stride);
}

// Refines the search and returns it as it stood at whole samples.
Search PartitionMotionSearch16x16(H264EncInstance& inst, Search& search) {
    const s32 width = inst.picture.mbWidth;
    DiamondSearch(
        inst, search, {-1, -width, -width - 1, -width + 1, 0}, search.window,
        [&](MotionVector mv) {
            return H264Search16x16Sad(inst, {search.At(mv), search.origin.stride});
        },
        [](MotionVector) { return 0; });
    // The search above prices vectors at 0, so the cost kept here is a plain SAD, which
    // PredictExactly can compare with another plain SAD.
    const Search whole = search;

    const SubSampleGrid grid(search, inst.halfPlanes);
    H264EncDspTable.Intp2TapHalfPelALL18x18(grid.Corner(), search.origin.stride, inst.halfPlanes);
    // With lambda 4 and a difference of (3, -2) quarter samples this gives 2 * 4 * 5 = 40.
    const auto vectorCost = [&](MotionVector mv) {
        const MotionVector difference = mv - search.predictor;
        return 2 * inst.mb.lambda * (std::abs(difference.x()) + std::abs(difference.y()));
    };
    RefineAround(search, kHalfSteps,
                 [&](MotionVector mv) { return H264Search16x16Sad(inst, grid.At(mv)) + vectorCost(mv); });
    RefineAround(search, kQuarterSteps, [&](MotionVector mv) {
        const auto [a, b] = grid.Around(mv);
        return H264EncDspTable.H264PixelAverageSAD16x16(inst.source, a, b) + vectorCost(mv);
    });
    return whole;
}

void TryIntra(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    const bool tried16x16 = TryIntraIfPromising(inst);
    if (inst.picture.tools.Has(kToolIntra4x4)) {
        // The cost that the intra sizes have to beat, so it is set before they are tried.
        mb.intraCostP = mb.cost;
        if (!DecisionIntraMB4x4Luma(inst, mb.intraAvail, mb.cost) && tried16x16) TryIntra16x16PredModeSATD(inst);
    } else if (tried16x16) {
        AcceptIntra16x16(inst);
    }
}

// The search has only estimated the samples between whole ones; where the real ones are worse, it steps back.
void PredictExactly(H264EncInstance& inst, const Search& search, const Search& whole) {
    H264EncMBContext& mb = inst.mb;
    mb.lumaPred = {search.At(whole.best), search.origin.stride};
    if (search.best == whole.best) return;
    const Block exact = {inst.interLuma[0], 16};
    PredictLuma(search.origin, search.best, 16, inst.interLuma[0]);
    const s32 sad = H264Search16x16Sad(inst, exact);
    // With a whole-sample SAD of 900 and an exact one of 950 the macroblock returns to the
    // whole-sample vector, and lumaPred goes on pointing straight into the reference picture.
    if (whole.cost >= 0 && sad > whole.cost) {
        Use16x16Vector(mb, whole);
        mb.cost = sad;
    } else {
        mb.lumaPred = exact;
    }
}

void DecideMacroblock(H264EncInstance& inst) {
    Search search = StartSearch(inst);
    const Search whole = PartitionMotionSearch16x16(inst, search);
    Use16x16Vector(inst.mb, search);
    TryIntra(inst);
    // An intra macroblock leaves here, before any exact interpolation is spent on it. Chroma has
    // to follow PredictExactly, which may still change the vector.
    if (IsIntra(inst.mb.mbType)) return FinishIntraMacroblock(inst);
    PredictExactly(inst, search, whole);
    PredictChroma(inst);
}

}  // namespace

u32 EncodePSlice_16x16(H264EncInstance& inst) {
    return EncodeBand(inst, {DecideMacroblock, true});
}

}  // namespace orv::h264enc
