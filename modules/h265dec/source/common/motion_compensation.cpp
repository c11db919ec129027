// Predicts a block from one or two reference pictures.
#include <tuple>

#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

constexpr ptrdiff_t kStride = H265DecPredBufferSet::kStride;

// A displaced block in a reference picture, in quarter luma samples: eighths for chroma.
struct Source {
    const H265DecDpbFrame* frame;
    s32 x, y;
};

// A block that lies wholly outside the picture, taps included, sees the same samples wherever it lies: it is moved
// into the border. Waits until the reference has the lines.
Source H265DecClipMv(const H265DecContext& context, const Block& block, const Motion& motion, s32 list) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const Source source = {
        context.tLists.atEntry[list][motion.refIdx[list]].ptFrame,
        Clip3(-4 * (block.width + 4), 4 * (geometry.picWidth + 4), 4 * block.x + motion.mv[list].x),
        Clip3(-4 * (block.height + 4), 4 * (geometry.picHeight + 4), 4 * block.y + motion.mv[list].y)};
    source.frame->tProgress.WaitFor(Clip3(1, geometry.picHeight, (source.y >> 2) + block.height + kLumaTaps / 2));
    return source;
}

// Into samples of the picture, or into intermediates.
template <bool kLuma, class Out>
[[gnu::always_inline]] inline void H265DecPredInterBlk(H265DecContext& context, Out* dst, ptrdiff_t dstStride,
                                                       const Source& source, s32 plane, s32 width, s32 height) {
    constexpr s32 kShift = kLuma ? 2 : 3, kTaps = kLuma ? kLumaTaps : kChromaTaps, kAbove = kTaps / 2 - 1;
    const H265DecKernelTable& table = H265DecDspTable;
    const auto [copy, oneWay, rows, columns] = [&] {
        if constexpr (sizeof(Out) == 1 && kLuma)
            return std::tie(table.H265DecMemCopyStride, table.H265DecFilterYMC, table.H265DecFilterLumaHor,
                            table.H265DecFilterLumaVer);
        else if constexpr (sizeof(Out) == 1)
            return std::tie(table.H265DecMemCopyStride, table.H265DecFilterCMC, table.H265DecFilterCHor,
                            table.H265DecFilterCVer);
        else if constexpr (kLuma)
            return std::tie(table.H265DecBiMemCopyStride, table.H265DecBiFilterYMC, table.H265DecBiFilterLumaHor,
                            table.H265DecBiFilterLumaVer);
        else
            return std::tie(table.H265DecBiMemCopyStride, table.H265DecBiFilterCMC, table.H265DecBiFilterCHor,
                            table.H265DecBiFilterCVer);
    }();
    const ptrdiff_t stride = source.frame->Stride(plane);
    const u8* const src = source.frame->Sample(plane, source.x >> kShift, source.y >> kShift);
    const s32 fractionX = source.x & ((1 << kShift) - 1), fractionY = source.y & ((1 << kShift) - 1);
    if (fractionX && fractionY) {
        s16* const between = context.atPredBuf[0].values;
        rows(between, kStride, src - kAbove * stride, stride, width, height + kTaps - 1, fractionX);
        columns(dst, dstStride, between + kAbove * kStride, kStride, width, height, fractionY);
    } else if (fractionX || fractionY) {
        oneWay(dst, dstStride, src, stride, width, height, fractionX | fractionY, fractionY != 0);
    } else {
        copy(dst, dstStride, src, stride, width, height);
    }
}

// Calls predict(isLuma, plane, samples, stride, width, height) for the block in each plane of the picture.
template <class Predict>
[[gnu::always_inline]] inline void ForEachPlane(const H265DecDpbFrame& picture, const Block& block, Predict predict) {
    predict(std::true_type(), 0, picture.Sample(0, block.x, block.y), picture.Stride(0), block.width, block.height);
    for (s32 plane = 1; plane < 3; ++plane)
        predict(std::false_type(), plane, picture.Sample(plane, block.x >> 1, block.y >> 1), picture.Stride(1),
                block.width >> 1, block.height >> 1);
}

void H265DecPredInterUni(H265DecContext& context, const Block& block, const Source& source) {
    ForEachPlane(*context.ptPicture, block,
                 [&](auto luma, s32 plane, u8* dst, ptrdiff_t stride, s32 width, s32 height) {
                     H265DecPredInterBlk<luma>(context, dst, stride, source, plane, width, height);
                 });
}

// The weights are those of the three planes, or null for the average. One source may stand for both.
void H265DecPredInter(H265DecContext& context, const Block& block, const Source& a, const Source& b,
                      const Weight* weightsA, const Weight* weightsB) {
    s16* const first = context.atPredBuf[1].values;
    s16* const second = &a == &b ? first : context.atPredBuf[2].values;
    ForEachPlane(
        *context.ptPicture, block, [&](auto luma, s32 plane, u8* dst, ptrdiff_t stride, s32 width, s32 height) {
            H265DecPredInterBlk<luma>(context, first, kStride, a, plane, width, height);
            if (second != first) H265DecPredInterBlk<luma>(context, second, kStride, b, plane, width, height);
            if (weightsA)
                H265DecDspTable.H265DecAddWeightBi(dst, stride, first, second, kStride, width, height, weightsA[plane],
                                                   weightsB[plane], context.tHeader.log2WeightDenominator[!luma]);
            else
                H265DecDspTable.H265DecGetWeightedAverage(dst, stride, first, second, kStride, width, height);
        });
}

// Most references of a weighted slice have weights that change nothing.
bool ChangesSamples(const H265DecSliceHeader& header, const Weight* weights) {
    for (s32 plane = 0; header.weighted && plane < 3; ++plane)
        if (weights[plane].weight != 1 << header.log2WeightDenominator[plane > 0] || weights[plane].offset != 0)
            return true;
    return false;
}

}  // namespace

void H265DecMotionCompensation(H265DecContext& context, const Block& block, const Motion& motion) {
    const H265DecSliceHeader& header = context.tHeader;
    const s32 firstList = !motion.Uses(0), lastList = motion.Uses(1);
    const Weight* const weightsA = header.weights[firstList][motion.refIdx[firstList]];
    const Weight* const weightsB = header.weights[lastList][motion.refIdx[lastList]];
    const bool weighted = ChangesSamples(header, weightsA) || ChangesSamples(header, weightsB);
    const Source a = H265DecClipMv(context, block, motion, firstList);
    const Source b = firstList == lastList ? a : H265DecClipMv(context, block, motion, lastList);
    const bool same = a.frame == b.frame && a.x == b.x && a.y == b.y;
    if (same && !weighted)
        H265DecPredInterUni(context, block, a);
    else
        H265DecPredInter(context, block, a, same ? a : b, weighted ? weightsA : nullptr, weightsB);
}

}  // namespace orv::h265dec
