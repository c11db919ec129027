// Predicts a block from one or two reference pictures.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

constexpr ptrdiff_t kStride = H265DecPredBufferSet::kStride;

// A displaced block in a reference picture, in quarter luma samples: eighths for chroma.
struct Source {
    const H265DecDpbFrame* frame;
    // The place in the picture with the vector already added. Both may be negative or past the far
    // edge, within the limits H265DecClipMv sets.
    s32 x, y;
};

// A block that lies wholly outside the picture, taps included, sees the same samples wherever it lies: it is moved
// into the border. Waits until the reference has the lines.
[[gnu::always_inline]] inline Source H265DecClipMv(const H265DecContext& context, const Block& block,
                                                   const Motion& motion, s32 list) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    // For a block 16 wide in a picture 1920 wide, x stays within -80 to 7696, which is sample -20
    // to 1924. At -20 the block ends at -5 and its taps at -1, so moving it there from further
    // left changes nothing. Just inside the limits the taps reach 23 samples beyond either edge,
    // and the border must be that wide.
    const Source source = {
        context.tLists.atEntry[list][motion.refIdx[list]].ptFrame,
        Clip3(-4 * (block.width + 4), 4 * (geometry.picWidth + 4), 4 * block.x + motion.mv[list].x),
        Clip3(-4 * (block.height + 4), 4 * (geometry.picHeight + 4), 4 * block.y + motion.mv[list].y)};
    source.frame->tProgress.WaitFor(Clip3(1, geometry.picHeight, (source.y >> 2) + block.height + kLumaTaps / 2));
    return source;
}

// One plane of a displaced block.
template <s32 kTaps>
struct SourceBlock {
    // Chroma planes have half the luma resolution, so the same number has one more fraction bit.
    // 13 is luma sample 3 and one quarter, but chroma sample 1 and five eighths.
    static constexpr s32 kFractionBits = kTaps == kLumaTaps ? 2 : 3;

    // The shift rounds down and the mask keeps the rest positive, so negative places work too: -3
    // in luma becomes sample -1 and fraction 1. For chroma the comparison yields 1 and halves the
    // size.
    SourceBlock(const Source& source, s32 plane, const Block& block)
        : samples(source.frame->Sample(plane, source.x >> kFractionBits, source.y >> kFractionBits)),
          stride(source.frame->Stride(plane)),
          width(block.width >> (kTaps == kChromaTaps)),
          height(block.height >> (kTaps == kChromaTaps)),
          fractionX(source.x & ((1 << kFractionBits) - 1)),
          fractionY(source.y & ((1 << kFractionBits) - 1)) {}

    // Interpolate unpacks the members by position, so their order must match the names there.
    const u8* samples;
    ptrdiff_t stride;
    s32 width, height, fractionX, fractionY;
};

// With the kernels for whole positions, for one fraction, and for the two passes of two fractions.
template <s32 kTaps, class Out>
[[gnu::always_inline]] inline void Interpolate(H265DecContext& context, Out* dst, ptrdiff_t dstStride,
                                               const SourceBlock<kTaps>& from, const auto& copy, const auto& oneWay,
                                               const auto& rows, const auto& columns) {
    // Rows the vertical filter needs above the block: 3 for eight taps, 1 for four.
    constexpr s32 kAbove = kTaps / 2 - 1;
    const auto& [src, stride, width, height, fractionX, fractionY] = from;
    if (fractionX && fractionY) {
        // Set 0 is kept for the rows between the passes. Predictions go to sets 1 and 2, so a
        // second source can't overwrite the first.
        s16* const between = context.atPredBuf[0].values;
        // The first pass also filters the rows that the taps of the second reach. An 8x8 luma
        // block takes 15 rows, from 3 above to 4 below, and the second pass starts 3 rows into
        // them.
        rows(between, kStride, src - kAbove * stride, stride, width, height + kTaps - 1, fractionX);
        columns(dst, dstStride, between + kAbove * kStride, kStride, width, height, fractionY);
    } else if (fractionX || fractionY) {
        // One fraction is zero here, so the OR yields the other, and the last argument tells
        // whether it is the vertical one.
        oneWay(dst, dstStride, src, stride, width, height, fractionX | fractionY, fractionY != 0);
    } else {
        copy(dst, dstStride, src, stride, width, height);
    }
}

// These two predict into the picture, the next two into intermediates.
void H265DecPredInterLumaBlk(H265DecContext& context, const Block& block, const Source& source) {
    const H265DecKernelTable& table = H265DecDspTable;
    const H265DecDpbFrame& picture = *context.ptPicture;
    Interpolate<kLumaTaps>(context, picture.Sample(0, block.x, block.y), picture.Stride(0), {source, 0, block},
                           table.H265DecMemCopyStride, table.H265DecFilterYMC, table.H265DecFilterLumaHor,
                           table.H265DecFilterLumaVer);
}

void H265DecPredInterChromaBlk(H265DecContext& context, const Block& block, const Source& source) {
    const H265DecKernelTable& table = H265DecDspTable;
    const H265DecDpbFrame& picture = *context.ptPicture;
    // Both chroma planes are written with the stride of plane 1, so they must share it.
    for (s32 plane = 1; plane < 3; ++plane)
        Interpolate<kChromaTaps>(context, picture.Sample(plane, block.x >> 1, block.y >> 1), picture.Stride(1),
                                 {source, plane, block}, table.H265DecMemCopyStride, table.H265DecFilterCMC,
                                 table.H265DecFilterCHor, table.H265DecFilterCVer);
}

[[gnu::always_inline]] inline void H265DecBiPredInterLumaBlk(H265DecContext& context, const Block& block,
                                                             const Source& source, s16* dst) {
    const H265DecKernelTable& table = H265DecDspTable;
    // These kernels leave 16-bit intermediates, which the combine step turns into samples. A
    // single weighted prediction takes this way too.
    Interpolate<kLumaTaps>(context, dst, kStride, {source, 0, block}, table.H265DecBiMemCopyStride,
                           table.H265DecBiFilterYMC, table.H265DecBiFilterLumaHor, table.H265DecBiFilterLumaVer);
}

[[gnu::always_inline]] inline void H265DecBiPredInterChromaBlk(H265DecContext& context, const Block& block,
                                                               const Source& source, s32 plane, s16* dst) {
    const H265DecKernelTable& table = H265DecDspTable;
    Interpolate<kChromaTaps>(context, dst, kStride, {source, plane, block}, table.H265DecBiMemCopyStride,
                             table.H265DecBiFilterCMC, table.H265DecBiFilterCHor, table.H265DecBiFilterCVer);
}

// Plane by plane, interpolates the sources into buffer sets 1 and 2, and calls combine(plane, samples, stride, width,
// height) for the block in the picture.
template <size_t kCount, class Combine>
[[gnu::always_inline]] inline void PredictAndCombine(H265DecContext& context, const Block& block,
                                                     const Source (&sources)[kCount], Combine combine) {
    const H265DecDpbFrame& picture = *context.ptPicture;
    for (size_t i = 0; i < kCount; ++i)
        H265DecBiPredInterLumaBlk(context, block, sources[i], context.atPredBuf[1 + i].values);
    // Must come before the chroma loop, which reuses the same buffer sets. For the same reason
    // each chroma plane is combined before the next is interpolated.
    combine(0, picture.Sample(0, block.x, block.y), picture.Stride(0), block.width, block.height);
    for (s32 plane = 1; plane < 3; ++plane) {
        for (size_t i = 0; i < kCount; ++i)
            H265DecBiPredInterChromaBlk(context, block, sources[i], plane, context.atPredBuf[1 + i].values);
        combine(plane, picture.Sample(plane, block.x >> 1, block.y >> 1), picture.Stride(1), block.width >> 1,
                block.height >> 1);
    }
}

void H265DecPredInterUni(H265DecContext& context, const Block& block, const Source& source) {
    H265DecPredInterLumaBlk(context, block, source);
    H265DecPredInterChromaBlk(context, block, source);
}

// The plain average of two predictions.
void H265DecPredInter(H265DecContext& context, const Block& block, const Source& a, const Source& b) {
    PredictAndCombine(context, block, {a, b}, [&](s32, u8* dst, ptrdiff_t stride, s32 width, s32 height) {
        H265DecDspTable.H265DecGetWeightedAverage(dst, stride, context.atPredBuf[1].values, context.atPredBuf[2].values,
                                                  kStride, width, height);
    });
}

// The entries of the three planes for the reference in one list.
const H265DecWpEntry* H265DecGetWpScaling(const H265DecSliceHeader& header, const Motion& motion, s32 list) {
    // The list must be one the motion uses, since the reference index of an unused list may be -1.
    return header.weights[list][motion.refIdx[list]];
}

void H265DecWeightedPredUni(H265DecContext& context, const Block& block, const Motion& motion, s32 list) {
    const H265DecWpEntry* const weights = H265DecGetWpScaling(context.tHeader, motion, list);
    // A single source makes kCount 1, so only set 1 is filled and read.
    PredictAndCombine(context, block, {H265DecClipMv(context, block, motion, list)},
                      [&](s32 plane, u8* dst, ptrdiff_t stride, s32 width, s32 height) {
                          H265DecDspTable.H265DecAddWeightUni(dst, stride, context.atPredBuf[1].values, kStride, width,
                                                              height, weights[plane],
                                                              context.tHeader.log2WeightDenominator[plane > 0]);
                      });
}

void H265DecWeightedPredBi(H265DecContext& context, const Block& block, const Motion& motion) {
    const H265DecSliceHeader& header = context.tHeader;
    const H265DecWpEntry* const ofA = H265DecGetWpScaling(header, motion, 0);
    const H265DecWpEntry* const ofB = H265DecGetWpScaling(header, motion, 1);
    // Clipping both first means that both references have their lines before any interpolation
    // starts.
    const Source sources[] = {H265DecClipMv(context, block, motion, 0), H265DecClipMv(context, block, motion, 1)};
    PredictAndCombine(context, block, sources, [&](s32 plane, u8* dst, ptrdiff_t stride, s32 width, s32 height) {
        H265DecDspTable.H265DecAddWeightBi(dst, stride, context.atPredBuf[1].values, context.atPredBuf[2].values,
                                           kStride, width, height, ofA[plane], ofB[plane],
                                           header.log2WeightDenominator[plane > 0]);
    });
}

// Most references of a weighted slice have weights that change nothing.
bool ChangesSamples(const H265DecSliceHeader& header, const Motion& motion, s32 list) {
    const H265DecWpEntry* const weights = H265DecGetWpScaling(header, motion, list);
    // A weight of one is 1 << denominator: with a denominator of 6 that is 64. Luma has its own
    // denominator and the two chroma planes share the second, hence the index plane > 0.
    for (s32 plane = 0; plane < 3; ++plane)
        if (weights[plane].weight != 1 << header.log2WeightDenominator[plane > 0] || weights[plane].offset != 0)
            return true;
    return false;
}

}  // namespace

// Writes all three planes straight into the current picture and may overwrite buffer sets 0 to 2.
// The motion must use at least one list.
void H265DecMotionCompensation(H265DecContext& context, const Block& block, const Motion& motion) {
    const H265DecSliceHeader& header = context.tHeader;
    // List 0 alone gives 0 and 0, list 1 alone 1 and 1, both give 0 and 1. Equal values therefore
    // mean a single reference.
    const s32 firstList = !motion.Uses(0), lastList = motion.Uses(1);
    // Comes before the test for equal sources, because two references to the same block may still
    // carry different weights. One changing weight is enough to send both lists through the
    // weighted path.
    if (header.weighted && (ChangesSamples(header, motion, firstList) || ChangesSamples(header, motion, lastList))) {
        if (firstList == lastList) return H265DecWeightedPredUni(context, block, motion, firstList);
        return H265DecWeightedPredBi(context, block, motion);
    }
    const Source a = H265DecClipMv(context, block, motion, firstList);
    const Source b = firstList == lastList ? a : H265DecClipMv(context, block, motion, lastList);
    // Averaging a prediction with itself gives the same samples, so one interpolation into the
    // picture will do. Comparing after the clip also catches different vectors that were moved to
    // the same place in the border.
    if (a.frame == b.frame && a.x == b.x && a.y == b.y)
        H265DecPredInterUni(context, block, a);
    else
        H265DecPredInter(context, block, a, b);
}

}  // namespace orv::h265dec
