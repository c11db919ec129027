// Finds the vector of a macroblock from those of its neighbours.
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {
namespace {

using Best = BestPosition<-15, 14>;

// Searches in whole samples. The rounded predictor is the first candidate, then no motion and the
// neighbours' vectors compete with it, and the winner is improved by a small step, part of a large
// diamond and another small step.
Match PMVSearch(const H263EncHandle& encoder, const MacroblockPlace& place, MotionVector predictor) {
    const H263EncKernels& dsp = H263EncDspTable;
    const Samples cur = place.source.y, ref = place.reference.y;
    const auto at = [&](MotionVector whole) { return ref.At(whole.x, whole.y).first; };
    const auto sadAt = [&](MotionVector whole) { return dsp.H263SAD16(cur.first, cur.stride, at(whole), ref.stride); };
    const MotionVector start = WholeOf(predictor);
    Best best(encoder.costs, predictor, start, sadAt(start));
    const auto offer = [&](MotionVector whole) {
        // The range is tested before the SAD, so a candidate too far out costs no reading of
        // samples.
        if (Best::InRange(whole)) best.Offer(whole, sadAt(whole));
    };
    const auto smallStep = [&] {
        s32 sads[4];
        dsp.H263SAD16_4Point(cur.first, cur.stride, at(best.Position()), ref.stride, sads);
        return best.OfferNeighbours(sads);
    };

    // Entries from this column on still hold the row above, as each macroblock stores its vector
    // only after it is coded. The last column reads one entry beyond itself.
    const MotionVector* above = encoder.vectors.columns + place.column;
    MotionVector previous = kNoMotion;
    if (start != kNoMotion) offer(kNoMotion);
    for (const MotionVector neighbour : {encoder.vectors.last, above[0], above[1]}) {
        const MotionVector whole = WholeOf(neighbour);
        // Skips positions already measured. A neighbour is compared with just the one before it,
        // so the first and third may both be offered.
        if (whole != start && whole != kNoMotion && whole != previous) offer(whole);
        previous = whole;
    }

    // A negative direction means that no neighbour was better, and the search ends.
    if (const s32 direction = smallStep(); direction >= 0) {
        // A copy is needed, because the best position can move while the five points are offered.
        const MotionVector centre = best.Position();
        // Direction 0 takes entries 3 to 7 and direction 1 entries 0 to 4, so the table needs
        // eight.
        for (s32 i = 0; i < 5; ++i)  // these windows are not centred on the move
            offer(centre + kLargeDiamond[(direction + 3) % 4 + i]);
        smallStep();
    }
    return best.Result(ref);
}

void RefineToHalfSamples(H263EncHandle& encoder, const Samples& cur, MotionVector predictor, Match& match) {
    const H263EncKernels& dsp = H263EncDspTable;
    auto& planes = encoder.planes;
    const Samples whole = match.prediction;
    // One extra column, begun a sample to the left, puts the half positions on both sides into one
    // plane; the extra row below does the same for above and below. Nothing is averaged both ways,
    // so diagonal positions are not tried.
    dsp.H263PixAvgH17x16(whole.At(-1, 0).first, whole.stride, planes.horizontal, planes.kHorizontalStride, 0);
    dsp.H263PixAvgV16x17(whole.At(0, -1).first, whole.stride, planes.vertical, planes.kVerticalStride, 0);
    s32 sads[4];
    for (s32 step = 0; step < 4; ++step)
        sads[step] =
            static_cast<s32>(dsp.H263SAD16(cur.first, cur.stride, planes.Of(step).first, planes.Of(step).stride));
    planes.Refine(match, sads, encoder.costs, predictor);
}

// The search may leave the picture, a vector may not. The cost stays that of the search.
void KeepInPicture(const Geometry& geometry, const MacroblockPlace& place, Match& match) {
    // Only macroblocks at the border are tested, since a vector of up to 16 samples cannot carry
    // one further in out of the picture.
    const auto inside = [](s32 component, s32 position, s32 count) {
        const bool leaves = (component < 0 && position == 0) || (component > 0 && position == count - 1);
        return leaves ? 0 : component;
    };
    const MotionVector allowed = mpeg::VectorOf(inside(match.vector.x, place.column, geometry.MbColumns()),
                                                inside(match.vector.y, place.row, geometry.MbRows()));
    if (allowed == match.vector) return;
    // Vectors count half samples, so the whole position is doubled. In column 0, (-5, 4) becomes
    // (0, 4) and the prediction is taken at (0, 2). Vector and prediction must change together, or
    // the decoder would predict from other samples.
    const MotionVector whole = WholeOf(allowed);
    match.vector = whole + whole;
    match.prediction = place.reference.y.At(whole.x, whole.y);
}

}  // namespace

Match SearchMacroblock(H263EncHandle& encoder, const MacroblockPlace& place) {
    const MotionVector* above = encoder.vectors.columns + place.column;
    // At the start of a row the last vector belongs to the end of the row above, so it does not
    // count as a left neighbour. The mask below requires gobRows to be a power of two.
    const MotionVector left = place.column > 0 ? encoder.vectors.last : kNoMotion;
    const MotionVector median = Median(left, above[0], above[1]);
    // The stream predicts within a GOB; the search looks across its border.
    encoder.mb.predictor = (place.row & (encoder.gobRows - 1)) == 0 ? left : median;
    // In row 0 the column vectors are not from this picture. With a single column, two of the
    // three neighbours lie outside, so the one above is the better guess.
    const MotionVector guess = place.row == 0 ? left : encoder.geometry.MbColumns() == 1 ? above[0] : median;

    Match match = PMVSearch(encoder, place, guess);
    if (encoder.tools & TOOL_HALF_SAMPLE) RefineToHalfSamples(encoder, place.source.y, guess, match);
    // Comes last, because the half sample step can itself lead out of the picture.
    KeepInPicture(encoder.geometry, place, match);
    return match;
}

}  // namespace orv::h263enc
