// The partition coder of P slices. It searches for one vector; every point on the way also tells how the halves and
// quarters of the macroblock would fare there, and the split is chosen from those by-products.
#include "h264enc/include/motion.h"

namespace orv::h264enc {
namespace {

// Searches a macroblock once and splits it by what that search saw on its way. Each measured point
// yields four 8x8 SADs, whose sums update the best vector of eight partitions in PartitionBests.
// InterMBDecision then weighs the split costs against the undivided one and writes vectors and
// their differences to inst.mb. Intra 16x16 competes next, and only an inter macroblock gets its
// exact prediction. The vector prices in inst.mvCosts have to be filled for the slice before the
// first macroblock is decided.
enum Partition { kUpper, kLower, kLeftHalf, kRightHalf, kFirstQuarter, kPartitions = kFirstQuarter + 4 };

// Holds a plain SAD without the price of the vector. It starts at kUnbeatenCost so that the first
// measured point replaces it.
struct PartitionBest {
    MotionVector mv = {};
    s32 sad = kUnbeatenCost;
};
using PartitionBests = std::array<PartitionBest, kPartitions>;

// Vector prices depend on the picture's qp alone, so one table serves the whole slice. Entry 0
// belongs to the difference kFirst.
void InitLambdaTable(H264EncMvCostTable& table, s32 qp) {
    for (s32 difference = table.kFirst; difference <= table.kLast; ++difference)
        table.costs[difference - table.kFirst] = static_cast<s16>(H264EncLambdaTable[qp] * DifferenceBits(difference));
}

// A difference beyond the table costs as much as the nearest one in it, which keeps the index
// within the array.
s32 TableCost(const H264EncMvCostTable& table, s32 difference) {
    return table.costs[Clip3(table.kFirst, table.kLast, difference) - table.kFirst];
}

// Returns the SAD of the whole macroblock and updates the partitions on the side, even when the
// search then rejects this point. Quarters of 10, 20, 30 and 40 give 30 and 70 for the rows, 40
// and 60 for the columns, and 100 as the result. On a tie the earlier vector stays.
s32 H264Search16x16SadPartition(const H264EncInstance& inst, Block block, MotionVector mv, PartitionBests& bests) {
    s32 s[4];
    for (s32 i = 0; i < 4; ++i)
        s[i] = H264EncDspTable.SAD8x8(inst.source + 8 * (i / 2 * 16 + i % 2), 16,
                                      block.samples + 8 * (i / 2 * block.stride + i % 2), block.stride);
    const s32 sads[kPartitions] = {s[0] + s[1], s[2] + s[3], s[0] + s[2], s[1] + s[3], s[0], s[1], s[2], s[3]};
    for (s32 i = 0; i < kPartitions; ++i)
        if (sads[i] < bests[i].sad) bests[i] = {mv, sads[i]};
    return sads[kUpper] + sads[kLower];
}

// Takes the first quarter sample that is better, then the first better diagonal beside it.
template <class Cost>
void TakeFirstQuarterStep(Search& search, Cost cost) {
    // A copy, because a successful offer moves search.best while the diagonals are still counted
    // from the old centre. At most six points are measured: four on the axes and two diagonals.
    const MotionVector centre = search.best;
    const auto offer = [&](MotionVector step) { return search.Offer(centre + step, cost(centre + step)); };
    for (const AxisStep& axis : kQuarterSteps) {
        if (!offer(axis.step)) continue;
        if (!offer(axis.diagonals[0])) offer(axis.diagonals[1]);
        return;
    }
}

PartitionBests H264Search16x16_c(H264EncInstance& inst, Search& search) {
    constexpr VectorRange kFirstDiamond = {-60, 60, -60, 60};
    PartitionBests bests;
    const auto measure = [&](Block block, MotionVector mv) {
        return H264Search16x16SadPartition(inst, block, mv, bests);
    };
    const auto vectorCost = [&](MotionVector mv) {
        return TableCost(inst.mvCosts, mv.x() - search.predictor.x()) +
               TableCost(inst.mvCosts, mv.y() - search.predictor.y());
    };
    const s32 width = inst.picture.mbWidth;
    DiamondSearch(
        inst, search, {-1, -width, -width - 1, -width + 1}, kFirstDiamond,
        [&](MotionVector mv) {
            return measure({search.At(mv), search.origin.stride}, mv);
        },
        vectorCost);

    const SubSampleGrid grid(search, inst.halfPlanes);
    H264EncDspTable.Intp2TapHalfPelALL18x18(grid.Corner(), search.origin.stride, inst.halfPlanes);
    // From here on a point is priced by its SAD alone; the vector price applies to the
    // whole-sample search.
    RefineAround(search, kHalfSteps, [&](MotionVector mv) { return measure(grid.At(mv), mv); });
    TakeFirstQuarterStep(search, [&](MotionVector mv) {
        const auto [a, b] = grid.Around(mv);
        // The average is written out, rather than measured by a combined kernel, because the
        // partitions need the SAD of each quarter. The buffer is scratch here; PredictPartitions
        // later overwrites it with the final prediction.
        H264EncDspTable.PixAvg16x16(a.samples, a.stride, b.samples, b.stride, inst.interLuma[0], 16);
        return measure({inst.interLuma[0], 16}, mv);
    });
    return bests;
}

// The 8x8 quarter at (x, y) from the macroblock's first one: of a neighbour, or its own. Right of the macroblock only
// the row above is decoded already.
VectorEntry QuarterAt(const H264EncInstance& inst, s32 x, s32 y) {
    const H264EncMBContext& mb = inst.mb;
    const s32 width = inst.picture.mbWidth;
    if (y < 0)
        return x < 0   ? NeighbourEntry(mb, kTopLeft, width + 1, 3)
               : x < 2 ? NeighbourEntry(mb, kTop, width, 2 + x)
                       : NeighbourEntry(mb, kTopRight, width - 1, 2);
    if (x < 0) return NeighbourEntry(mb, kLeft, 1, 2 * y + 1);
    // The macroblock's own vectors must already be in mb.info when this is read. A place to the
    // right of it inside its own rows is not decoded yet and counts as unavailable.
    return x < 2 ? VectorEntry{mb.info->mv[2 * y + x], VectorEntry::kInter}
                 : VectorEntry{{}, VectorEntry::kUnavailable};
}

// The predictor of the partition that begins at a quarter. Halves prefer the neighbour on their own side.
MotionVector SetMotionVectorPredictor(const H264EncInstance& inst, MbType type, s32 quarter) {
    const s32 x = quarter % 2, y = quarter / 2;
    const VectorEntry a = QuarterAt(inst, x - 1, y), b = QuarterAt(inst, x, y - 1);
    VectorEntry c = QuarterAt(inst, x + (type == kP16x8 ? 2 : 1), y - 1);
    // For quarter 3 of an 8x8 split, c would lie at (2, 0), right of the macroblock, so the
    // quarter at (0, 0) takes its place.
    if (c.kind == VectorEntry::kUnavailable) c = QuarterAt(inst, x - 1, y - 1);
    // The upper half prefers the block above and the lower one the block to the left; the left
    // half prefers a and the right one c. If that neighbour is not inter, or the split is 8x8,
    // PredictVector decides from the three.
    const VectorEntry preferred = type == kP16x8 ? (y ? a : b) : x ? c : a;
    return type != kP8x8 && preferred.kind == VectorEntry::kInter ? preferred.mv : PredictVector(a, b, c);
}

// Gives each quarter the vector of the partition named for it.
void UsePartitions(H264EncInstance& inst, MbType type, s32 cost, const PartitionBests& bests,
                   std::array<s32, 4> partitions) {
    H264EncMBContext& mb = inst.mb;
    mb.mbType = type;
    mb.cost = cost;
    // All four vectors are stored before the first difference is taken, since the predictor of a
    // later partition reads those of earlier ones through QuarterAt.
    for (s32 quarter = 0; quarter < 4; ++quarter)
        mb.info->mv[quarter] = bests[partitions[quarter]].mv;
    // Only the quarter at which a partition begins gets a difference; for two rows these are
    // quarters 0 and 2.
    for (s32 quarter = 0; quarter < 4; ++quarter)
        if (PartitionStarts(type) >> quarter & 1)
            mb.mvd[quarter] = mb.info->mv[quarter] - SetMotionVectorPredictor(inst, type, quarter);
}

void InterMBDecision(H264EncInstance& inst, Search& search) {
    constexpr s32 kHalvesHandicap = 100, kQuartersHandicap = 200, kQ = kFirstQuarter;
    const PartitionBests bests = H264Search16x16_c(inst, search);
    // Sums the best SADs, which may come from four different points. The handicap stands for the
    // extra vectors: quarters with a sum of 700 count as 900 and beat an undivided cost of 1000,
    // but rows with 780 count as 880 and would beat both. On a tie the undivided macroblock wins
    // over a split, quarters win over halves, and rows over columns.
    const s32 quarters = bests[kQ].sad + bests[kQ + 1].sad + bests[kQ + 2].sad + bests[kQ + 3].sad + kQuartersHandicap;
    const s32 rows = bests[kUpper].sad + bests[kLower].sad + kHalvesHandicap;
    const s32 columns = bests[kLeftHalf].sad + bests[kRightHalf].sad + kHalvesHandicap;
    if (quarters < search.cost && quarters <= rows && quarters <= columns)
        UsePartitions(inst, kP8x8, quarters, bests, {kQ, kQ + 1, kQ + 2, kQ + 3});
    else if (rows < search.cost && rows <= columns)
        UsePartitions(inst, kP16x8, rows, bests, {kUpper, kUpper, kLower, kLower});
    else if (columns < search.cost)
        UsePartitions(inst, kP8x16, columns, bests, {kLeftHalf, kRightHalf, kLeftHalf, kRightHalf});
    else
        Use16x16Vector(inst.mb, search);
}

void PredictPartitions(H264EncInstance& inst, Block origin) {
    H264EncMBContext& mb = inst.mb;
    u8* const dst = inst.interLuma[0];
    mb.lumaPred = {dst, 16};
    if (mb.mbType == kP16x16) return PredictLuma(origin, mb.info->mv[0], 16, dst);
    // Quarters of one half carry the same vector, so predicting them separately gives the same
    // samples as predicting the half at once.
    for (s32 quarter = 0; quarter < 4; ++quarter) {
        const s32 x = quarter % 2 * 8, y = quarter / 2 * 8;
        PredictLuma({origin.samples + y * origin.stride + x, origin.stride}, mb.info->mv[quarter], 8, dst + 16 * y + x);
    }
}

// This coder never predicts from the corner, so it has no plane prediction.
Search LoadInterMBContextStageL0(H264EncInstance& inst) {
    inst.mb.intraAvail &= ~u32{kTopLeft};
    return StartSearch(inst);
}

void DecideMacroblock(H264EncInstance& inst) {
    constexpr s32 kWorstInterCost = 2560;  // above it any intra prediction is preferred
    H264EncMBContext& mb = inst.mb;
    Search search = LoadInterMBContextStageL0(inst);
    InterMBDecision(inst, search);
    // 2560 is an average of 10 for each of the 256 luma samples. Raising the cost before intra is
    // tried removes the inter result as a serious rival, though its vectors stay in place.
    if (mb.cost > kWorstInterCost) mb.cost = kUnbeatenCost;
    if (TryIntraIfPromising(inst)) AcceptIntra16x16(inst);
    if (IsIntra(mb.mbType)) return FinishIntraMacroblock(inst);
    // Needs the final vectors in mb.info and replaces the averaged samples of the search by exact
    // ones.
    PredictPartitions(inst, search.origin);
    PredictChroma(inst);
}

}  // namespace

u32 EncodePSlice_8x8(H264EncInstance& inst) {
    InitLambdaTable(inst.mvCosts, inst.picture.qp);
    return EncodeBand(inst, {DecideMacroblock, false});
}

}  // namespace orv::h264enc
