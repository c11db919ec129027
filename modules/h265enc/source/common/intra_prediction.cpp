// Gathers the reference samples of a block and predicts from them.
#include "h265enc/include/intra.h"
#include "h265enc/include/intra_forms.h"
#include "h265enc/include/neighbours.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// Blocks are aligned to their size, so each side is there as a whole or not at all.
struct AvailableSides {
    bool belowLeft, left, aboveLeft, above, aboveRight;
};

AvailableSides SidesOf(const H265EncContext& context, const H265EncSquare& block) {
    const Neighbours around(context, AreaOf(block), block.partition);
    // Filled by position: the calls must keep the order of the fields, since swapped bools would
    // still compile.
    return {around.H265EncIsBelowLeftAvail(), around.H265EncIsLeftAvail(), around.H265EncIsAboveLeftAvail(),
            around.H265EncIsAboveAvail(), around.H265EncIsAboveRightAvail()};
}

// Going up the left and along the top, a missing side repeats the sample before it; the first ones repeat the first
// sample that there is.
template <s32 kSize>
void FillSides(IntraReferences& references, ConstPlane block, const AvailableSides& sides) {
    const auto sample = [&](s32 x, s32 y) { return *block.At(x, y).samples; };
    // The value to repeat if the side below left is missing: the nearest sample on the way up and
    // along the top. With only the row above present, both left columns and the corner become
    // sample (0, -1); with no side present, all of them become 128.
    u8 last = sides.left         ? sample(-1, kSize - 1)
              : sides.aboveLeft  ? sample(-1, -1)
              : sides.above      ? sample(0, -1)
              : sides.aboveRight ? sample(kSize, -1)
                                 : u8{128};
    // Index 0 of left is the corner, so row y lies at 1 + y. The column is passed upwards, which
    // makes its top sample the one to carry on.
    const auto column = [&](bool available, s32 top) {
        if (!available) {
            std::memset(references.left + 1 + top, last, kSize);
            return;
        }
        for (s32 y = top; y < top + kSize; ++y)
            references.left[1 + y] = sample(-1, y);
        last = sample(-1, top);
    };
    const auto row = [&](bool available, s32 left) {
        if (!available) {
            std::memset(references.above + 1 + left, last, kSize);
            return;
        }
        std::memcpy(references.above + 1 + left, block.At(left, -1).samples, kSize);
        last = sample(left + kSize - 1, -1);
    };
    // The order of these calls matters, as each leaves in last what a missing next side repeats.
    // For a 4x4 block without its side above right, above[5] to above[8] repeat sample (3, -1).
    column(sides.belowLeft, kSize);
    column(sides.left, 0);
    if (sides.aboveLeft) last = sample(-1, -1);
    references.above[0] = references.left[0] = last;
    row(sides.above, 0);
    row(sides.aboveRight, kSize);
    references.above[1 + 2 * kSize] = references.left[1 + 2 * kSize] = 0;  // read, but with the weight 0
}

void H265EncFillRefSamples(IntraReferences& references, ConstPlane block, s32 log2Size, const AvailableSides& sides) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() { FillSides<1 << kLog2Size>(references, block, sides); });
}

// Of Cb and Cr, which are never smoothed.
void H265EncInitRefChroma(IntraReferences (&references)[2], const H265EncContext& context, const H265EncSquare& block) {
    const AvailableSides sides = SidesOf(context, block);
    for (const s32 component : {kCb, kCr})
        H265EncFillRefSamples(references[component - kCb], context.ctu.reconstruction.At(component, block.x, block.y),
                              block.log2Size - 1, sides);
}

void Predict(Plane dst, const IntraReferences& references, s32 mode, s32 log2Size, bool edgeFilters) {
    const H265EncKernelTable& kernels = H265EncDspTable;
    // The tables start at 4x4: log2 sizes 2 to 6 give entries 0 to 4.
    const s32 entry = log2Size - 2;
    if (mode > kIntraDc)
        return kernels.H265EncIntraPredAngTable[entry](dst.samples, dst.stride, references, log2Size, mode,
                                                       edgeFilters);
    if (mode == kIntraPlanar)
        return kernels.H265EncIntraPredPlanarTable[entry](dst.samples, dst.stride, references, log2Size);
    kernels.H265EncIntraPredDCTable[entry](dst.samples, dst.stride, references, log2Size);
    // Changes the block that the DC kernel has just filled, so it has to come second. Angular
    // kernels get the flag as an argument instead, and planar ignores it.
    if (edgeFilters) FilterDcEdges(dst.samples, dst.stride, references, log2Size);
}

}  // namespace

void H265EncInitRefLuma(H265EncLumaReferences& references, const H265EncContext& context, const H265EncSquare& block) {
    H265EncFillRefSamples(references.plain, context.ctu.reconstruction.At(kLuma, block.x, block.y), block.log2Size,
                          SidesOf(context, block));
    // When this is false, references.smoothed stays unwritten and H265EncGetRealRefPtr must choose
    // the plain samples.
    if (UsesSmoothedReferences(kIntraPlanar, block.log2Size))  // if any mode does
        H265EncDspTable.H265EncIntraPred3tapFilter(references.smoothed, references.plain, block.log2Size, true);
}

// The references are only read, so ModeSearch gathers them once for all the modes it tries. Edge
// filters apply below 32x32.
void H265EncIntraPredLuma(Plane dst, const H265EncLumaReferences& references, s32 mode, s32 log2Size) {
    Predict(dst, H265EncGetRealRefPtr(references, mode, log2Size), mode, log2Size, log2Size < 5);
}

// The result is a view of trial buffer 0 and lasts until that buffer is used again.
ConstPlane PredictIntraLuma(H265EncContext& context, const H265EncSquare& block, s32 mode) {
    H265EncLumaReferences references;
    H265EncInitRefLuma(references, context, block);
    H265EncIntraPredLuma(context.Trial(0), references, mode, block.log2Size);
    return context.Trial(0);
}

H265EncBlockBuf H265EncIntraPredChroma(H265EncContext& context, const H265EncSquare& block, s32 mode) {
    IntraReferences references[2];
    H265EncInitRefChroma(references, context, block);
    for (s32 i = 0; i < 2; ++i)
        Predict(context.Trial(i), references[i], mode, block.log2Size - 1, false);
    // The empty first entry stands in the place of luma. Trial buffer 0 now holds Cb, so a luma
    // prediction left there is gone.
    return {{{}, context.Trial(0), context.Trial(1)}};
}

std::array<u8, 4> H265EncGetAllowedChromaDir(s32 lumaMode) {
    constexpr u8 kSubstitute = 34;
    std::array<u8, 4> modes = {kIntraPlanar, kIntraVertical, kIntraHorizontal, kIntraDc};
    // H.265 can signal the luma mode itself as a separate choice, so its double in the list gives
    // way to 34. Luma mode 26 gives 0, 34, 10, 1, while luma mode 18 leaves the list as it is.
    std::ranges::replace(modes, lumaMode, kSubstitute);
    return modes;
}

}  // namespace orv::h265enc
