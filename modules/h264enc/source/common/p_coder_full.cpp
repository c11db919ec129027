// The full coder of P slices: one vector a macroblock, priced by its bits, found by a hexagon and refined on exact half
// samples; intra competes by SATD.
#include <cstdlib>

#include "h264enc/include/motion.h"

namespace orv::h264enc {
namespace {

// Prices vectors by their bits throughout. FullSearch goes from starting points through hexagons
// and a square to half and quarter steps, then checks whether the skip vector is nearly as good.
// It leaves the luma prediction in inst.mb.lumaPred and the vector's share of the cost in
// intraCostP; LetIntraCompete adds the SATD of that prediction and lets the intra sizes try to
// beat the sum. Macroblocks in a refresh region go straight to intra. Under constrained prediction
// a chosen intra type is decided again with the permitted neighbours.
constexpr s32 kSkipBonusBits = 8;

// Vectors end a few samples outside the search window, so no two are further apart than this.
constexpr s32 kLongestDifference = 2100;
// Built at compile time with 4201 entries; the entry for a difference of 0 lies in the middle, at
// kLongestDifference.
constexpr auto kDifferenceBits = [] {
    std::array<u8, 2 * kLongestDifference + 1> bits{};
    for (s32 difference = -kLongestDifference; difference <= kLongestDifference; ++difference)
        bits[difference + kLongestDifference] = static_cast<u8>(DifferenceBits(difference));
    return bits;
}();

// Lives for one macroblock. The order of the members matters: search_ must be initialised before
// bitsX_ and bitsY_, which read its predictor.
class FullSearch {
 public:
    // The two pointers are shifted by the predictor, so a vector's component is the index itself
    // and no subtraction is needed for each candidate. With a predictor x of 12, bitsX_[20] reads
    // entry 2100 - 12 + 20, the one for a difference of 8. Negative components are fine as well,
    // as the pointers aim into the middle of the table.
    explicit FullSearch(H264EncInstance& inst)
        : inst_(inst),
          search_(StartSearch(inst)),
          lambda_(inst.mb.lambda),
          bitsX_(kDifferenceBits.data() + kLongestDifference - search_.predictor.x()),
          bitsY_(kDifferenceBits.data() + kLongestDifference - search_.predictor.y()) {}

    // Leaves an inter macroblock with its luma prediction, and in intraCostP what its vector adds to the SATD.
    void InterMotionSearch16x16() {
        H264EncMBContext& mb = inst_.mb;
        IntegerHexSearch16x16();
        const SubSampleGrid grid(search_, inst_.halfPlanes);
        HalfStep(grid);
        QuarterStep(grid);
        // The extra measurement is skipped when the search has already ended on the skip vector.
        // CheckOneSad may change both the best vector and lumaPred, so this comes before the
        // vector is stored.
        const bool skippable =
            search_.window.Contains(mb.skipVector) && (search_.best == mb.skipVector || CheckOneSad());
        // A skippable macroblock gets a bonus instead of a vector price: with lambda 5 it enters
        // the contest with intra at -40 plus its SATD.
        mb.intraCostP = skippable ? -kSkipBonusBits * lambda_ : VectorCost(search_.best);
        Use16x16Vector(mb, search_);
        inst_.motion.horizontal += std::abs(search_.best.x());
        inst_.motion.vertical += std::abs(search_.best.y());
    }

 private:
    s32 VectorCost(MotionVector mv) const { return lambda_ * (bitsX_[mv.x()] + bitsY_[mv.y()]); }
    s32 Sad(Block block) const { return H264EncDspTable.SAD16x16(inst_.source, 16, block.samples, block.stride); }
    s32 SadAt(MotionVector mv) const { return Sad({search_.At(mv), search_.origin.stride}); }
    bool Offer(MotionVector mv, s32 sad) { return search_.Offer(mv, sad + VectorCost(mv)); }

    void IntegerHexSearch16x16() {
        TryStartingPoints();
        // Taken after the starting points, because the range is laid around the best of them and
        // stays there while the hexagons move on.
        const VectorRange range = LocalRange();
        Hexagons(range);
        // The square reaches 4 units, one whole sample, to each side, so the margin keeps its
        // eight points inside the range.
        if (VectorRange{range.left + 4, range.right - 4, range.top + 4, range.bottom - 4}.Contains(search_.best))
            Square();
    }

    // The predictor, no motion, and the vectors around: those from here on are still the last picture's.
    void TryStartingPoints() {
        const MotionVector start = search_.window.Clamp(search_.predictor.Rounded()), zero = {};
        const s32 startSad = SadAt(start);
        Offer(start, startSad);
        // No motion is favoured by 3 lambda, but its cost does not fall below 0: a SAD of 10, a
        // vector price of 10 and lambda 5 give 5. If the start is zero too, its SAD is reused and
        // offered again with the bonus.
        search_.Offer(zero, std::max((start == zero ? startSad : SadAt(zero)) + VectorCost(zero) - 3 * lambda_, 0));

        const s32 width = inst_.picture.mbWidth;
        const s32 distances[] = {-1, -width, -width - 1, -width + 1, 0, 1, width};
        MotionVector fresh[std::size(distances)];
        s32 count = 0;
        // The count advances only past a vector that differs from both points already tried;
        // otherwise the next record overwrites the slot. A missing record yields zero and so drops
        // out the same way.
        for (const s32 distance : distances) {
            const H264EncMBInfo* const record = inst_.RecordInBand(distance);
            fresh[count] = record ? record->mv[0].Rounded() : zero;
            count += fresh[count] != zero && fresh[count] != start;
        }
        // A vector that occurs earlier in the list is not measured a second time.
        for (s32 i = 0; i < count; ++i)
            if (std::find(fresh, fresh + i, fresh[i]) == fresh + i && search_.window.Contains(fresh[i]))
                Offer(fresh[i], SadAt(fresh[i]));
    }

    // How far the steps may lead from the best starting point: what 48 rows of 64 samples around it hold when they
    // begin at a multiple of 8.
    VectorRange LocalRange() const {
        // Vectors are in quarter samples, so x & 28 is four times the whole-sample position modulo
        // 8. For x = 20 the shift is 20 and the horizontal range runs from -44 to 76; for x = -12
        // the shift is again 20 and it runs from -76 to 44, around the multiple -32.
        const s32 x = search_.best.x(), y = search_.best.y(), shift = x & 28;
        const VectorRange range = shift == 0 ? VectorRange{x - 64, x + 64, y - 32, y + 32}
                                             : VectorRange{x - 44 - shift, x + 76 - shift, y - 44, y + 44};
        return range.Within(search_.window);
    }

    // Tries three neighbouring corners of the hexagon, from `first` on; returns the last that was better.
    s32 TryCorners(MotionVector centre, s32 first, const VectorRange* range, s32 direction) {
        // Six corners, with the first two repeated at the end, so that three in a row can be read
        // from any first corner up to 5 without wrapping.
        static constexpr MotionVector kHexagon[8] = {{-8, 0}, {-4, 8},  {4, 8},  {8, 0},
                                                     {4, -8}, {-4, -8}, {-8, 0}, {-4, 8}};
        MotionVector points[3];
        const u8* blocks[3];
        for (s32 i = 0; i < 3; ++i) {
            points[i] = centre + kHexagon[first + i];
            if (range && !range->Contains(points[i])) points[i] = centre;  // which cannot beat itself
            blocks[i] = search_.At(points[i]);
        }
        s32 sads[3];
        H264EncDspTable.SAD16_3Point(inst_.source, blocks, search_.origin.stride, sads);
        // Each offer is compared with the best so far, so the last success is the best of the
        // three. The result can be 6 or 7, the repeated corners 0 and 1.
        for (s32 i = 0; i < 3; ++i)
            direction = Offer(points[i], sads[i]) ? first + i : direction;
        return direction;
    }

    void Hexagons(const VectorRange& range) {
        constexpr s32 kFurtherPasses = 7;
        const MotionVector centre = search_.best;
        // Both halves of the first hexagon are laid around the same centre, though the first half
        // may already have moved search_.best.
        s32 direction = TryCorners(centre, 0, nullptr, kNoDirection);
        direction = TryCorners(centre, 3, nullptr, direction);
        // After a move three corners of the new hexagon are untried: the one in the direction of
        // the move and its two neighbours. Direction 2 leads to first corner 1, and direction 6 to
        // 5, just as corner 0 would. A pass without improvement ends the loop.
        for (s32 pass = 0; pass < kFurtherPasses && direction != kNoDirection; ++pass)
            direction = TryCorners(search_.best, (direction + 5) % 6, &range, kNoDirection);
    }

    void Square() {
        static constexpr MotionVector kSquare[8] = {{-4, -4}, {0, -4}, {4, -4}, {-4, 0},
                                                    {4, 0},   {-4, 4}, {0, 4},  {4, 4}};
        const MotionVector centre = search_.best;
        alignas(16) u16 costs[8];
        // The kernel receives predictor and lambda, so its costs include the vector prices. They
        // therefore go to search_.Offer directly; the class's own Offer would add the price twice.
        // The results are read in the order of kSquare.
        H264EncDspTable.H264SquareSAD8Point(inst_.source, search_.At(centre + kSquare[0]), search_.origin.stride, costs,
                                            search_.predictor, centre, lambda_);
        for (s32 i = 0; i < 8; ++i)
            search_.Offer(centre + kSquare[i], costs[i]);
    }

    s32 OfferAxes(const AxisStep (&steps)[4], const s32 (&sads)[4]) {
        // The steps count from this copy, since a successful offer moves search_.best during the
        // loop.
        const MotionVector centre = search_.best;
        s32 direction = kNoDirection;
        for (s32 i = 0; i < 4; ++i)
            direction = Offer(centre + steps[i].step, sads[i]) ? i : direction;
        return direction;
    }

    // The centre plane is made only when a half sample has been better; no quarter step needs it otherwise.
    void HalfStep(const SubSampleGrid& grid) {
        const H264EncKernelTable& dsp = H264EncDspTable;
        HalfPlanes& planes = inst_.halfPlanes;
        const MotionVector centre = search_.best;
        dsp.Intp6TapHalfPelALL18x18HV(grid.Corner(), search_.origin.stride, planes);
        s32 sads[4];
        dsp.H264HalfSAD4Point(inst_.source, planes.v + 1, planes.h + planes.kStride, planes.kStride, sads);
        const s32 direction = OfferAxes(kHalfSteps, sads);
        if (direction == kNoDirection) return;
        // Works on what the HV kernel left in the planes, so it has to follow it. The diagonals
        // read the centre plane.
        dsp.Intp6TapHalfPelALL18x18CFinal(planes);
        for (const MotionVector diagonal : kHalfSteps[direction].diagonals)
            Offer(centre + diagonal, Sad(grid.At(centre + diagonal)));
    }

    void QuarterStep(const SubSampleGrid& grid) {
        const H264EncKernelTable& dsp = H264EncDspTable;
        const MotionVector centre = search_.best;
        Block& prediction = inst_.mb.lumaPred;
        // Already the right prediction if no quarter step is better.
        prediction = grid.At(centre);
        s32 sads[4];
        // A quarter sample is the average of the centre and a half sample beside it. The half
        // samples below and to the right lie 4 units from those above and to the left, which is
        // one row or column further in the same planes, so two blocks serve four directions.
        dsp.H264QuarterSAD4Point(inst_.source, prediction, grid.At(centre - MotionVector{0, 2}),
                                 grid.At(centre - MotionVector{2, 0}), sads);
        const s32 direction = OfferAxes(kQuarterSteps, sads);
        if (direction == kNoDirection) return;
        for (const MotionVector diagonal : kQuarterSteps[direction].diagonals) {
            const auto [a, b] = grid.Around(centre + diagonal);
            Offer(centre + diagonal, dsp.H264PixelAverageSAD16x16(inst_.source, a, b));
        }
        // The best vector may now be an axis step or a diagonal, so its pair is looked up again.
        // The half samples are six-tap ones, which makes their average the final prediction and
        // spares a second interpolation.
        const auto [a, b] = grid.Around(search_.best);
        dsp.PixAvg16x16(a.samples, a.stride, b.samples, b.stride, inst_.interLuma[0], 16);
        prediction = {inst_.interLuma[0], 16};
    }

    s32 InterMBMCLumaSad(MotionVector mv, Block& prediction) {
        prediction = {search_.At(mv), search_.origin.stride};
        // A fraction in either component needs interpolation: for (8, 5) the result is 13 & 3 = 1.
        // It goes to interLuma[1] because interLuma[0] may hold the prediction of the current best
        // vector, which is still needed if the skip vector loses.
        if ((mv.x() | mv.y()) & 3) {
            PredictLuma(search_.origin, mv, 16, inst_.interLuma[1]);
            prediction = {inst_.interLuma[1], 16};
        }
        return Sad(prediction);
    }

    // Takes the skip vector if it is nearly as good.
    bool CheckOneSad() {
        const MotionVector mv = inst_.mb.skipVector;
        Block prediction;
        // The bonus takes the place of a vector price: with lambda 5, a SAD of 630 is offered as
        // 590. On failure lumaPred is left untouched.
        if (!search_.Offer(mv, InterMBMCLumaSad(mv, prediction) - kSkipBonusBits * lambda_)) return false;
        inst_.mb.lumaPred = prediction;
        return true;
    }

    H264EncInstance& inst_;
    Search search_;
    const s32 lambda_;
    const u8 *const bitsX_, *const bitsY_;  // by component of a vector
};

// Whether the macroblock has to be intra.
bool RefreshIntraDecision(const H264EncInstance& inst) {
    // Both ends of a run belong to it, and without runs the answer is false.
    const IntraRegions& regions = inst.picture.intraRegions;
    return std::any_of(regions.runs, regions.runs + regions.count,
                       [&](auto run) { return inst.mb.address >= run.first && inst.mb.address <= run.last; });
}

s32 InterSatd(const H264EncInstance& inst) {
    return H264EncDspTable.PixelSatd_16x16(inst.source, 16, inst.mb.lumaPred.samples, inst.mb.lumaPred.stride);
}

// After TryIntra16x16PredModeSAD: each allowed size in turn may beat intraCostP.
void TryIntraSizes(H264EncInstance& inst, u32 neighbours, bool with8x8) {
    // The SATD trial of 16x16 runs only where 4x4 is not allowed or has not won. 8x8 comes last
    // and can replace either.
    if (!inst.picture.tools.Has(kToolIntra4x4) || !DecisionIntraMB4x4Luma(inst, neighbours, inst.mb.intraSadCost))
        TryIntra16x16PredModeSATD(inst);
    if (with8x8) DecisionIntraMB8x8Luma(inst, neighbours, inst.mb.intraSadCost);
}

void ChooseIntra(H264EncInstance& inst, u32 neighbours, bool with8x8) {
    // Removes the inter cost from the contest, so that the intra sizes compete among themselves.
    inst.mb.intraCostP = kUnbeatenCost;
    TryIntra16x16PredModeSAD(inst, neighbours);
    TryIntraSizes(inst, neighbours, with8x8);
}

// Intra competes with all its neighbours, also those that constrained prediction will take away from it.
void LetIntraCompete(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    const CodingTools& tools = inst.picture.tools;
    TryIntra16x16PredModeSAD(inst, mb.neighbourAvail);
    // Intra is close while its SAD is below 1.6 times the inter cost: against 1000, 1599 still
    // counts and 1600 does not.
    const bool close = mb.cost < 1 || 5 * mb.intraSadCost < 8 * mb.cost;
    if (!close && !tools.constrainedIntra && !tools.Has(kToolIntra4x4 | kToolTransform8x8)) return;
    const s32 satd = InterSatd(inst);
    // Until now intraCostP held the vector's price or the skip bonus; with the SATD it becomes the
    // full inter cost that TryIntraSizes compares against.
    mb.intraCostP += satd;
    TryIntraSizes(inst, mb.neighbourAvail, tools.Has(kToolTransform8x8));
    // An inter macroblock takes the 8x8 transform when the 8x8 measure of its residual is strictly
    // lower than the 4x4 one.
    if (!IsIntra(mb.mbType) && tools.Has(kToolTransform8x8))
        mb.transform8x8 =
            H264EncDspTable.H264EncSa8d_16x16(inst.source, 16, mb.lumaPred.samples, mb.lumaPred.stride) < satd;
}

void DecideMacroblock(H264EncInstance& inst) {
    constexpr s32 kCostOfForcedIntra = 1024;
    H264EncMBContext& mb = inst.mb;
    const CodingTools& tools = inst.picture.tools;
    if (RefreshIntraDecision(inst)) {
        mb.cost = kCostOfForcedIntra;
        ChooseIntra(inst, mb.neighbourAvail, tools.Has(kToolTransform8x8));
    } else {
        FullSearch(inst).InterMotionSearch16x16();
        LetIntraCompete(inst);
    }
    if (!IsIntra(mb.mbType)) return PredictChroma(inst);
    // The first choice used all available neighbours and settled only that the macroblock is
    // intra. The modes are chosen anew from those in intraAvail, with 8x8 left out where 4x4 is
    // allowed.
    if (tools.constrainedIntra)
        ChooseIntra(inst, mb.intraAvail, tools.Has(kToolTransform8x8) && !tools.Has(kToolIntra4x4));
    DecisionInterMBIntra8x8Chroma(inst);
}

}  // namespace

u32 EncodePSlice(H264EncInstance& inst) {
    return EncodeBand(inst, {DecideMacroblock, true});
}

}  // namespace orv::h264enc
