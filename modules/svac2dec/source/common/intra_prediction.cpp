// Gathers the samples around an intra transform block and calls its predictor.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

constexpr s32 kLargestSide = 32;
constexpr s32 kHalfOfWideBlock = 64;  // blocks of 128 samples are decoded in areas of this side

// A transform block within its block, in samples of the plane
struct Place {
    s32 x, y, side;
    s32 blockWidth, blockHeight;
    s32 shift;
};

// The side, in units, of the largest square of the superblock's tree that starts at this row or column.
s32 SquareAt(const SVAC2DecContext& context, s32 unit) {
    return 1 << std::countr_zero(static_cast<u32>(unit | context.tSps.SbUnits()));
}

// Whether the samples above and to the right are decoded already.
bool SVAC2DecIsHaveRight(const SVAC2DecContext& context, const Place& place) {
    const SVAC2DecBlockContext& block = context.tBlock;
    const s32 right = place.x + place.side;
    if (right == kHalfOfWideBlock && place.blockWidth == kMaxBlockSide && place.y > 0)
        return place.y == kHalfOfWideBlock;
    if (right < place.blockWidth) return true;
    if (place.y > 0) return false;

    // The square above the block is complete, and so is the one beside that when it shares the parent.
    const s32 square = SquareAt(context, block.l32MiRow), column = block.l32MiCol & (square - 1);
    const s32 squareWidth = std::min(square, context.l32MiCols - (block.l32MiCol - column));
    const s32 limit = (squareWidth - column) * kMiSize >> place.shift;
    if (square == context.tSps.SbUnits())
        return right < limit || block.l32MiCol + block.l32MiWidth < block.tTile.l32MiColEnd;
    return right < limit || (right == limit && (block.l32MiCol & square) == 0);
}

// Whether the samples to the left and below are.
bool SVAC2DecIsHaveLeftDown(const SVAC2DecContext& context, const Place& place) {
    const SVAC2DecBlockContext& block = context.tBlock;
    const s32 bottom = place.y + place.side;
    if (place.x == kHalfOfWideBlock) return bottom % kHalfOfWideBlock != 0;
    if (place.x > 0) return false;
    if (bottom < place.blockHeight) return true;
    const s32 square = SquareAt(context, block.l32MiCol);
    return bottom < (square - (block.l32MiRow & (square - 1))) * kMiSize >> place.shift;
}

// The samples that exist along one side: 0 to 2 * side. The last one stands for the rest.
struct Available {
    s32 above, left;
    bool corner;
};

template <s32 kSide>
void GatherAbove(const u8* row, s32 count, u8* above) {
    if (count == 2 * kSide) {
        std::memcpy(above, row, 2 * kSide);
    } else if (count == kSide) {
        std::memcpy(above, row, kSide);
        std::memset(above + kSide, row[kSide - 1], kSide);
    } else {
        std::memset(above, count > 0 ? row[count - 1] : kGrey, 2 * kSide);
        for (s32 x = 0; x < count; x += 4)
            std::memcpy(above + x, row + x, 4);
    }
}

template <s32 kSide>
void GatherLeft(const u8* column, ptrdiff_t stride, s32 count, u8* left) {
    std::memset(left, count > 0 ? column[(count - 1) * stride] : kGrey, 2 * kSide);
    for (s32 y = 0; y < count; y += 4, column += 4 * stride)
        for (s32 i = 0; i < 4; ++i)
            left[y + i] = column[i * stride];
}

template <s32 kTxSize>
void SVAC2DecBuildIntraPredictors(u8* dst, ptrdiff_t stride, s32 mode, const Available& available) {
    constexpr s32 kSide = 4 << kTxSize, kBeforeAbove = 16;
    alignas(16) u8 aboveRow[kBeforeAbove + 2 * kLargestSide], left[2 * kLargestSide];
    u8* const above = aboveRow + kBeforeAbove;
    GatherAbove<kSide>(dst - stride, available.above, above);
    above[-1] = available.corner ? dst[-stride - 1] : kGrey;
    GatherLeft<kSide>(dst - 1, stride, available.left, left);

    const SVAC2DecKernelTable& kernels = SVAC2DecDspTable;
    switch (mode) {
        case kModeDc:
            return kernels.SVAC2DecIntraPredDC(dst, stride, kTxSize, above, left, available.above > 0,
                                               available.left > 0);
        case kModeTm:
            return kernels.SVAC2DecPredIntraTmTable[kTxSize](dst, stride, kSide, above, left);
        case kModePlane:
            return kernels.SVAC2DecPredIntraPlaneTable[kTxSize](dst, stride, kSide, above, left);
        case kModeVertical:
            return kernels.SVAC2DecPredIntraVertAdi(dst, stride, kSide, above, left);
        case kModeHorizontal:
            return kernels.SVAC2DecPredIntraHorAdi(dst, stride, kSide, above, left);
        default:
            return kernels.SVAC2DecPredIntraAngTable[kTxSize](dst, stride, mode, kSide, above, left);
    }
}

}  // namespace

void SVAC2DecPredictIntraBlock(const SVAC2DecContext& context, const TransformBlock& transform, s32 mode) {
    const SVAC2DecBlockContext& block = context.tBlock;
    const s32 shift = PlaneShift(transform.plane), unit = kMiSize >> shift, side = 4 << transform.txSize;
    const Place place = {4 * transform.column,    4 * transform.row,        side,
                         block.l32MiWidth * unit, block.l32MiHeight * unit, shift};
    const bool haveAbove = place.y > 0 || block.ptAbove, haveLeft = place.x > 0 || block.ptLeft;

    // What the mode does not look at is not gathered. The picture ends with its last whole unit here.
    const bool angular = mode >= kFirstAngularMode;
    Available available = {0, 0, haveAbove && haveLeft};
    if (haveAbove && mode < kModeHorizontal) {
        const bool further = angular && SVAC2DecIsHaveRight(context, place);
        available.above = std::min(side << further, (context.l32MiCols - block.l32MiCol) * unit - place.x);
    }
    if (haveLeft && (!angular || mode > kModeVertical)) {
        const bool further = angular && SVAC2DecIsHaveLeftDown(context, place);
        available.left = std::min(side << further, (context.l32MiRows - block.l32MiRow) * unit - place.y);
    }
    static constexpr void (*kBuild[])(u8*, ptrdiff_t, s32, const Available&) = {
        SVAC2DecBuildIntraPredictors<kTx4x4>, SVAC2DecBuildIntraPredictors<kTx8x8>,
        SVAC2DecBuildIntraPredictors<kTx16x16>, SVAC2DecBuildIntraPredictors<kTx32x32>};
    kBuild[transform.txSize](transform.dst, block.atPlane[transform.plane].stride, mode, available);
}

}  // namespace orv::svac2dec
