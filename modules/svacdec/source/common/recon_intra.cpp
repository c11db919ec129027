// Intra macroblocks. They are predicted from samples that are not deblocked: those of the macroblock itself stand in
// the picture, those of its neighbours in the context's lines and columns.
#include <cstring>

#include "svacdec/include/kernel_forms.h"
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {
namespace {

// Where the neighbours of a block lie; top and left go on into those above right and below left.
struct Sources {
    const u8* top;
    const u8* left;
    // 1 in the context's saved column, the picture's stride inside the macroblock.
    ptrdiff_t leftStep;
    const u8* corner;
};

// A missing second half of an edge repeats the last sample of the first; a missing corner comes from the edges.
template <s32 kSize>
[[gnu::always_inline]] inline SVACDecIntraNb<kSize> SVACDecFillIntraNb(const Sources& from, u32 avail) {
    // The zeros matter: the corner below relies on a missing edge being 0.
    SVACDecIntraNb<kSize> around = {};
    if (avail & kNbTopRight && avail & kNbTop) {
        std::memcpy(around.au8Top, from.top, 2 * kSize);
    } else if (avail & kNbTop) {
        std::memcpy(around.au8Top, from.top, kSize);
        std::memset(around.au8Top + kSize, from.top[kSize - 1], kSize);
    }
    if (avail & kNbLeft) {
        for (s32 i = 0; i < kSize; ++i)
            around.au8Left[i] = from.left[i * from.leftStep];
        // Without below left the index stays at kSize - 1: for kSize 4, entries 4 to 7 all repeat
        // sample 3.
        for (s32 i = kSize; i < 2 * kSize; ++i)
            around.au8Left[i] = from.left[(avail & kNbBelowLeft ? i : kSize - 1) * from.leftStep];
    }
    const s32 top = around.au8Top[0], left = around.au8Left[0];
    // With both edges but no corner, 100 and 103 give 102. With one edge the other operand is 0,
    // so the OR yields the first sample of the edge that exists.
    around.u8Corner = avail & kNbTopLeft                  ? *from.corner
                      : avail & kNbTop && avail & kNbLeft ? static_cast<u8>((top + left + 1) >> 1)
                                                          : static_cast<u8>(top | left);  // a missing edge is 0
    return around;
}

// Two sets of lines alternate by row: row 5 reads set 0, which row 4 saved, and saves its own in
// set 1. With a single set the left macroblock would already have overwritten the corner sample.
const SVACDecTopLines& LinesAbove(const SVACDecSliceContext& context) {
    return context.atTopLines[~context.ptMBInfo->u8MbY & 1];
}

SVACDecIntraNb8 SVACDecGetIntraNbChroma(const SVACDecSliceContext& context, s32 plane) {
    const u8* const top = LinesAbove(context).au8UV[plane] + 8 * context.ptMBInfo->u16MbX;
    // Each chroma plane is predicted as one block, so the availability of the macroblock applies
    // as it is.
    return SVACDecFillIntraNb<8>({top, context.tLeftColumns.au8UV[plane], 1, top - 1}, context.ptMBInfo->u8IntraAvail);
}

// What the luma block at sample (x, y) of the macroblock can see.
constexpr u32 BlockAvailability(u32 mb, s32 x, s32 y, s32 size) {
    // Blocks are decoded quarter by quarter, so their order is that of their interleaved coordinates.
    const auto order = [](s32 column, s32 row) {
        // The result grows by 4 per 4x4 block: (8, 4) gives 16 + 8 = 24, block 6, and (4, 8) gives
        // 32 + 4 = 36, block 9. So the first is there when the second is decoded.
        return (row & 8) * 4 + (column & 8) * 2 + (row & 4) * 2 + (column & 4);
    };
    const auto has = [&](s32 column, s32 row) -> bool {
        if (row < 0) return mb & (column < 0 ? kNbTopLeft : column < 16 ? kNbTop : kNbTopRight);
        // This has to come before the test for the left edge: what lies below left of the bottom
        // blocks belongs to the next macroblock row.
        if (row >= 16 || column >= 16) return false;
        return column < 0 ? mb & kNbLeft : order(column, row) < order(x, y);
    };
    return has(x - 1, y) * kNbLeft | has(x, y - 1) * kNbTop | has(x + size, y - 1) * kNbTopRight |
           has(x - 1, y - 1) * kNbTopLeft | has(x - 1, y + size) * kNbBelowLeft;
}

template <s32 kSize>
[[gnu::always_inline]] inline SVACDecIntraNb<kSize> SVACDecGetIntraNb(const SVACDecSliceContext& context, s32 x,
                                                                      s32 y) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tCurPic.l32YStride;
    const u8* const block = context.pu8MbY + y * stride + x;
    const u8* const top = y > 0 ? block - stride : LinesAbove(context).au8Y + 16 * mb.u16MbX + x;
    const u8* const left = x > 0 ? block - 1 : context.tLeftColumns.au8Y + y;
    // At x = 0 and y > 0, top - 1 would point into the left macroblock in the picture, which may
    // be deblocked by now. The saved column holds that sample unfiltered, at entry y - 1.
    return SVACDecFillIntraNb<kSize>({top, left, x > 0 ? stride : 1, x == 0 && y > 0 ? left - 1 : top - 1},
                                     BlockAvailability(mb.u8IntraAvail, x, y, kSize));
}

void ReconChroma(const SVACDecSliceContext& context) {
    for (s32 plane = 0; plane < 2; ++plane)
        SVACDecDspTable.SVACDecIntraPredChroma(context.ptMBInfo->u8ChromaPredMode,
                                               plane ? context.pu8MbV : context.pu8MbU, context.tCurPic.l32UVStride,
                                               SVACDecGetIntraNbChroma(context, plane));
    AddChromaResidual(context);
}

template <s32 kSize>
void SaveColumn(u8* column, const u8* block, ptrdiff_t stride) {
    for (s32 y = 0; y < kSize; ++y)
        column[y] = block[y * stride + kSize - 1];
}

}  // namespace

void SVACDecReconIntra8x8(SVACDecSliceContext& context) {
    ReconChroma(context);
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tCurPic.l32YStride;
    s32* levels = mb.l32LumaCoeff;
#pragma GCC unroll 4
    // Prediction and residual alternate block by block, because later blocks are predicted from
    // the finished samples of earlier ones.
    for (s32 block = 0; block < 4; ++block) {
        const s32 x = block % 2 * 8, y = block / 2 * 8;
        u8* const dst = context.pu8MbY + y * stride + x;
        // Modes are indexed by 4x4 block and a quarter uses its first: block 2 reads entry 8.
        SVACDecDspTable.SVACDecIntraPred8x8(mb.u8LumaPredMode[4 * block], dst, stride,
                                            SVACDecGetIntraNb<8>(context, x, y));
        if (mb.u8Cbp >> block & 1) AddResidual8x8(levels, mb.u8Qp, false, dst, stride);
    }
}

void SVACDecReconIntra4x4(SVACDecSliceContext& context) {
    ReconChroma(context);
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tCurPic.l32YStride;
    s32* levels = mb.l32LumaCoeff;
#pragma GCC unroll 16
    for (s32 block = 0; block < 16; ++block) {
        // Block 6 lies in quarter 1 and lands at (8, 4). This order has to agree with
        // BlockAvailability and with the order in which the levels were read.
        const s32 quarter = block / 4, x = quarter % 2 * 8 + block % 2 * 4, y = quarter / 2 * 8 + block % 4 / 2 * 4;
        u8* const dst = context.pu8MbY + y * stride + x;
        SVACDecDspTable.SVACDecIntraPred4x4(mb.u8LumaPredMode[block], dst, stride, SVACDecGetIntraNb<4>(context, x, y));
        // No levels are stored for a block that is not coded, so the pointer must stay where it
        // is.
        if (!(mb.u8SubCbp[quarter] >> block % 4 & 1)) continue;
        SVACDecDspTable.SVACDecDequant4x4(levels, mb.u8Qp, false);
        SVACDecDspTable.SVACDecAddiDCT4x4(levels, dst, stride);
        levels += 16;
    }
}

// Has to run after reconstruction and before deblocking, which changes the samples that intra
// prediction needs.
void SVACDecSaveMBNeighbour_c(SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tCurPic.l32YStride, chromaStride = context.tCurPic.l32UVStride;
    SVACDecTopLines& lines = context.atTopLines[mb.u8MbY & 1];
    const s32 column = mb.u16MbX;
    std::memcpy(lines.au8Y + 16 * column, context.pu8MbY + 15 * stride, 16);
    std::memcpy(lines.au8UV[0] + 8 * column, context.pu8MbU + 7 * chromaStride, 8);
    std::memcpy(lines.au8UV[1] + 8 * column, context.pu8MbV + 7 * chromaStride, 8);
    // The lines serve the row below and are stored in any case. The columns serve only the next
    // macroblock, which overwrites them in turn, so they can be left out.
    if (!context.u8IntraFollows) return;
    SaveColumn<16>(context.tLeftColumns.au8Y, context.pu8MbY, stride);
    SaveColumn<8>(context.tLeftColumns.au8UV[0], context.pu8MbU, chromaStride);
    SaveColumn<8>(context.tLeftColumns.au8UV[1], context.pu8MbV, chromaStride);
}

}  // namespace orv::svacdec
