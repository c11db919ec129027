// Finds the vectors of a macroblock from those of its neighbours, and chooses between intra, one vector and four.
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

// With its neighbours at half a sample, every such position lies within the margins of a frame.
using Best = BestPosition<-15, 15>;

// Indexed by the quantiser, so rc.qp must lie within 0 to 31. The weights never fall as the
// quantiser rises.
constexpr u8 kBlockLambda[32] = {0,  1,  1,  2,  2,  3,  4,  4,  5,  5,  6,  7,  7,  8,  8,  9,
                                 10, 10, 11, 11, 12, 13, 13, 14, 14, 15, 16, 16, 17, 17, 18, 19};

// The grid holds the vectors of the macroblock's blocks and of those around them, in rows of four.
constexpr s32 kGridStride = 4;
// From any block's slot, -1 is the block to its left and -kGridStride the one above. The furthest
// look back is five slots, from kBlock0 at 5 to slot 0, so it stays inside the grid.
constexpr s32 kAbove0 = 1, kAbove1 = 2, kAboveRight = 3;
constexpr s32 kLeftOf0 = 4, kBlock0 = 5, kBlock1 = 6;
constexpr s32 kLeftOf2 = 8, kBlock2 = 9, kBlock3 = 10;
constexpr s32 kGridSlots[4] = {kBlock0, kBlock1, kBlock2, kBlock3};

// The predictor of a whole macroblock, which is also that of its first block.
MotionVector MacroblockPredictor(const Mp4EncHandle& encoder, const MacroblockPlace& place) {
    // MP4EncodePFrame leaves the previous macroblock's vectors in lastVectors; [1] is its upper
    // right block. At the start of a row they belong to the end of the row before, hence the test
    // of the column.
    const MotionVector left = place.column > 0 ? encoder.lastVectors[1] : kNoMotion;
    const ColumnEntry* above = encoder.columns + place.column;
    // With both upper neighbours missing, the remaining one predicts alone instead of entering a
    // median with two zeros. A picture one macroblock wide has the mirrored case, where only the
    // upper neighbour exists.
    if (place.row == 0) return left;
    if (encoder.geometry.MbColumns() == 1) return above[0].block2;
    // In the last column above[1] lies one past the picture's columns, so the array needs a spare
    // entry at its end.
    return Median(left, above[0].block2, above[1].block2);
}

// Blocks 1 to 3 are predicted from earlier blocks of the same macroblock, so the grid must already
// hold their final vectors.
MotionVector BlockPredictor(const Mp4EncHandle& encoder, const MacroblockPlace& place, s32 block) {
    const MotionVector* grid = encoder.grid;
    const ColumnEntry* above = encoder.columns + place.column;
    switch (block) {
        case 0:
            return encoder.mb.predictors[0];
        case 1:
            return place.row == 0 ? grid[kBlock0] : Median(grid[kBlock0], above[0].block3, above[1].block2);
        case 2:
            // In the first column the left slot still holds a vector from elsewhere, which the
            // decoder would not use, so zero takes its place.
            return Median(place.column > 0 ? grid[kLeftOf2] : kNoMotion, grid[kBlock0], grid[kBlock1]);
        default:
            return Median(grid[kBlock2], grid[kBlock0], grid[kBlock1]);
    }
}

// Tries the rounded predictor, zero and the neighbours' vectors, then takes a small step around
// the best of them. Only if that step improves the match does it look further out, once, and
// finish with another small step. The cost is therefore bounded, whatever the motion. The first
// kernel call also yields intraCost, which DecideMacroblock needs.
Match PMVSearch(const Mp4EncHandle& encoder, const MacroblockPlace& place, MotionVector predictor, s32& intraCost) {
    const Mp4EncKernels& dsp = Mp4EncDspTable;
    const Samples cur = place.source.y, ref = place.reference.y;
    const auto at = [&](MotionVector whole) { return ref.At(whole.x, whole.y).first; };
    const MotionVector start = WholeOf(predictor);
    Best best(encoder.macroblockCosts, predictor, start,
              dsp.MP4EncSAD16x16Intra(cur.first, cur.stride, at(start), ref.stride, &intraCost));
    const auto offer = [&](MotionVector whole) {
        if (Best::InRange(whole)) best.Offer(whole, dsp.MP4SAD16x16(cur.first, cur.stride, at(whole), ref.stride));
    };
    const auto smallStep = [&] {
        s32 sads[4];
        dsp.MP4SAD16_4Point(cur.first, cur.stride, at(best.Position()), ref.stride, sads);
        return best.OfferNeighbours(sads);
    };

    const MotionVector left = WholeOf(encoder.lastVectors[1]), lowerLeft = WholeOf(encoder.lastVectors[3]);
    const MotionVector above = WholeOf(encoder.columns[place.column].block2);
    const MotionVector aboveRight = WholeOf(encoder.columns[place.column + 1].block2);
    // The start and the zero vector have been measured by then; the further comparisons below
    // spare repeated SADs.
    const auto isNew = [start](MotionVector whole) { return whole != start && whole != kNoMotion; };
    if (start != kNoMotion) offer(kNoMotion);
    if (isNew(left)) offer(left);
    if (isNew(above) && above != left) offer(above);
    if (isNew(lowerLeft) && lowerLeft != left && lowerLeft != above) offer(lowerLeft);
    if (isNew(aboveRight) && aboveRight != above) offer(aboveRight);

    if (const s32 direction = smallStep(); direction >= 0) {
        // Held fixed, because an accepted offer moves best.Position() while the loop still counts
        // from the old centre.
        const MotionVector centre = best.Position();
        // The five points centre on index 2 * direction + 6. Direction 1, for example, gives 6, 7,
        // 0, 1 and 2, leaving out the three points behind.
        for (s32 i = 0; i < 5; ++i)  // the half of the diamond that lies ahead
            offer(centre + kLargeDiamond[(2 * direction + 4 + i) % 8]);
        smallStep();
    }
    return best.Result(ref);
}

// The same search for one block, with cur and ref already moved to its quarter. The slot must
// point into the grid, since the candidates are read at fixed distances before it.
Match PMVSearch8x8(const Samples& cur, const Samples& ref, MotionVector predictor, const VectorCosts& costs,
                   const MotionVector* slot) {
    const auto sadAt = [&](MotionVector whole) {
        return Mp4EncDspTable.MP4SAD8x8(cur.first, cur.stride, ref.At(whole.x, whole.y).first, ref.stride);
    };
    const MotionVector start = WholeOf(predictor);
    Best best(costs, predictor, start, sadAt(start));
    const auto offer = [&](MotionVector whole) {
        if (Best::InRange(whole)) best.Offer(whole, sadAt(whole));
    };
    const auto smallStep = [&] {
        s32 sads[4];
        const Samples centre = ref.At(best.Position().x, best.Position().y);
        Mp4EncDspTable.MP4SAD8_4Point(cur.first, cur.stride, centre.first, centre.stride, sads);
        return best.OfferNeighbours(sads);
    };

    const MotionVector left = WholeOf(slot[-1]), above = WholeOf(slot[-kGridStride]);
    if (start != kNoMotion) offer(kNoMotion);
    if (left != start && left != kNoMotion) offer(left);
    if (above != start && above != kNoMotion && above != left) offer(above);
    for (const s32 distance : {kGridStride + 1, kGridStride - 1, kGridStride - 2}) {  // the rest of the row above
        const MotionVector whole = WholeOf(slot[-distance]);
        if (whole != start && whole != kNoMotion && whole != left && whole != above) offer(whole);
    }

    if (smallStep() >= 0) {
        const MotionVector centre = best.Position();
        // Unlike the search for a whole macroblock, this one tries the full diamond, whichever way
        // the small step went.
        for (const MotionVector offset : kLargeDiamond)
            offer(centre + offset);
        smallStep();
    }
    return best.Result(ref);
}

// Interpolates the half-sample planes beside and above the best whole position in one pass,
// measures four half-sample neighbours and lets Refine settle the match. It reads around
// match.prediction, which must still point into the reference.
void RefineMacroblock(Mp4EncHandle& encoder, const Samples& cur, MotionVector predictor, Match& match) {
    auto& planes = encoder.macroblockPlanes;
    Mp4EncDspTable.MP4EncPixAvgHV(match.prediction.first, match.prediction.stride, planes.horizontal,
                                  planes.kHorizontalStride, planes.vertical, planes.kVerticalStride, encoder.rounding);
    s32 sads[4];
    Mp4EncDspTable.MP4HalfSAD4Point(cur.first, cur.stride, planes.vertical, planes.kVerticalStride, planes.horizontal,
                                    planes.kHorizontalStride, sads);
    planes.Refine(match, sads, encoder.macroblockCosts, predictor);
}

void RefineBlock(Mp4EncHandle& encoder, s32 block, const Samples& cur, MotionVector predictor, Match& match) {
    const Mp4EncKernels& dsp = Mp4EncDspTable;
    // Each block has planes of its own, because the four predictions have to last together until
    // the macroblock is transformed.
    auto& planes = encoder.blockPlanes[block];
    const Samples whole = match.prediction;
    // Starting one sample to the left and making nine columns covers the half positions on both
    // sides of the block; the vertical plane does the same with nine rows.
    dsp.PixAvgH9x8(whole.At(-1, 0).first, whole.stride, planes.horizontal, planes.kHorizontalStride, encoder.rounding);
    dsp.PixAvgV8x9(whole.At(0, -1).first, whole.stride, planes.vertical, planes.kVerticalStride, encoder.rounding);
    s32 sads[4];
    for (s32 step = 0; step < 4; ++step)
        sads[step] =
            static_cast<s32>(dsp.MP4SAD8x8(cur.first, cur.stride, planes.Of(step).first, planes.Of(step).stride));
    planes.Refine(match, sads, encoder.blockCosts, predictor);
}

// Slots outside the picture keep what they held: it serves as a candidate, never as a predictor.
void RefreshGrid(Mp4EncHandle& encoder, const MacroblockPlace& place) {
    const ColumnEntry* above = encoder.columns + place.column;
    if (place.row > 0) {
        encoder.grid[kAbove0] = above[0].block2;
        encoder.grid[kAbove1] = above[0].block3;
        if (place.column + 1 < encoder.geometry.MbColumns()) encoder.grid[kAboveRight] = above[1].block2;
    }
    if (place.column > 0) {
        // Blocks 1 and 3 form the right half of the previous macroblock, the side that touches
        // this one.
        encoder.grid[kLeftOf0] = encoder.lastVectors[1];
        encoder.grid[kLeftOf2] = encoder.lastVectors[3];
    }
}

// Widespread decoders fetch a block from no further out than the picture's announced edge. Where padding lies behind
// that, they would drift away from us.
bool BlocksStartInPicture(const Geometry& geometry, const MacroblockPlace& place, const BlockVectors& vectors) {
    for (s32 block = 0; block < 4; ++block) {
        // Vectors count half samples, so positions are doubled. At a width of 360, block 0 of
        // column 22 starts at 352: 704 + x may reach 720, a vector of at most 16. Block 1 starts
        // at 360 and may not move right at all.
        const s32 x = 16 * place.column + 8 * (block & 1), y = 16 * place.row + 8 * (block >> 1);
        if (geometry.width % 16 != 0 && 2 * x + vectors[block].x > 2 * geometry.width) return false;
        if (geometry.height % 16 != 0 && 2 * y + vectors[block].y > 2 * geometry.height) return false;
    }
    return true;
}

// Answers the cost of the four vectors that it leaves in the macroblock's record.
s32 SearchBlocks(Mp4EncHandle& encoder, const MacroblockPlace& place) {
    RefreshGrid(encoder, place);
    Mp4EncMbInfo& mb = encoder.mb;
    // A handicap for the longer syntax of four vectors. At quantiser 10 it is 120, so the blocks
    // must together beat the single vector by more than that.
    s32 total = 2 * encoder.rc.qp + 100;
    for (s32 block = 0; block < 4; ++block) {
        MotionVector* slot = encoder.grid + kGridSlots[block];
        const Samples cur = place.source.y.Quarter(block);
        const MotionVector predictor = mb.predictors[block] = BlockPredictor(encoder, place, block);
        Match match = PMVSearch8x8(cur, place.reference.y.Quarter(block), predictor, encoder.blockCosts, slot);
        if (encoder.tools & TOOL_HALF_SAMPLE_BLOCKS) RefineBlock(encoder, block, cur, predictor, match);
        total += match.cost;
        *slot = mb.vectors[block] = match.vector;
        mb.predictions[block] = match.prediction;
    }
    // INT32_MAX can never be below whole.cost, so DecideMacroblock falls back to one vector or
    // intra, and the vectors left in the record are overwritten.
    return BlocksStartInPicture(encoder.geometry, place, mb.vectors) ? total : INT32_MAX;
}

}  // namespace

// Has to run once the picture's quantiser is fixed and before its first search.
void InitLambdaValue(Mp4EncHandle& encoder) {
    encoder.macroblockCosts.SetLambda(kMacroblockLambda[encoder.rc.qp]);
    encoder.blockCosts.SetLambda(kBlockLambda[encoder.rc.qp]);
}

void DecideMacroblock(Mp4EncHandle& encoder, const MacroblockPlace& place) {
    Mp4EncMbInfo& mb = encoder.mb;
    // Stored before SearchBlocks runs, because BlockPredictor takes block 0's predictor from the
    // record.
    const MotionVector predictor = mb.predictors[0] = MacroblockPredictor(encoder, place);
    s32 intraCost = 0;
    Match whole = PMVSearch(encoder, place, predictor, intraCost);
    if (encoder.tools & TOOL_HALF_SAMPLE) RefineMacroblock(encoder, place.source.y, predictor, whole);
    // Without the tool both costs are equal, and the strict comparison below then never picks four
    // vectors.
    const s32 blocksCost = encoder.tools & TOOL_FOUR_VECTORS ? SearchBlocks(encoder, place) : whole.cost;

    if (intraCost + kIntraPenalty < std::min(whole.cost, blocksCost)) {
        mb.type = mpeg::MB_INTRA;
    } else if (blocksCost < whole.cost) {
        mb.type = mpeg::MB_INTER4V;
    } else {
        mb.type = mpeg::MB_INTER;
        // Chroma prediction and later neighbours read the vectors block by block, so a single
        // vector is stored four times.
        mb.vectors.fill(whole.vector);
        for (s32 block = 0; block < 4; ++block)
            mb.predictions[block] = whole.prediction.Quarter(block);
    }
}

}  // namespace orv::mpeg4enc
