// Intra prediction of macroblocks. Neighbouring macroblocks are deblocked already, so the samples at their edges come
// from the copies in H264DecReconState.
#include <cstring>

#include "h264dec/include/kernels.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// The column left of the next block in each line; starts with the macroblock to the left.
struct LeftColumn {
    // Indexed by luma line within the macroblock, so rows of blocks don't disturb each other's
    // entries.
    u8 samples[16];

    // Takes over the right column of a block that is finished.
    void Advance(const u8* block, ptrdiff_t stride, s32 y, s32 size) {
        for (s32 i = 0; i < size; ++i)
            samples[y + i] = block[i * stride + size - 1];
    }
};

// The unfiltered sample above left of the block at (x, y).
u8 CornerSample(const H264DecReconState& recon, const u8* top, const u8* block, ptrdiff_t stride, s32 x, s32 y) {
    if (y == 0) return x == 0 ? recon.u8CornerY : top[x - 1];
    // At the left edge LeftColumn can't serve: before block 2 at (0, 4), samples[3] already
    // belongs to block 1, while au8LeftY still holds the neighbour's sample. Further inside, the
    // corner is a finished sample of this macroblock.
    return x == 0 ? recon.au8LeftY[y - 1] : block[-stride - 1];
}

// One mode serves both planes. Each is predicted as a whole, so H264DecReconMB can add the chroma
// residual afterwards.
void PredictChroma(H264DecSliceContext& context) {
    const H264DecReconState& recon = context.tRecon;
    const s32 mode = context.ptMBInfo->ptMotion->tIntra.u8ChromaKernelMode;
    const ptrdiff_t stride = context.tPic.l32UVStride;
    const s32 x = 8 * context.u16MbX;
    H264DecDspTable.H264DecIntraPredChroma(mode, recon.pu8MbU, stride, recon.pu8TopU + x, recon.au8LeftU,
                                           recon.u8CornerU);
    H264DecDspTable.H264DecIntraPredChroma(mode, recon.pu8MbV, stride, recon.pu8TopV + x, recon.au8LeftV,
                                           recon.u8CornerV);
}

}  // namespace

void H264DecReconIntra16x16(H264DecSliceContext& context) {
    const H264DecReconState& recon = context.tRecon;
    PredictChroma(context);
    H264DecDspTable.H264DecIntraPred16x16(context.ptMBInfo->ptMotion->tIntra.u8Intra16x16KernelMode, recon.pu8MbY,
                                          context.tPic.l32YStride, recon.pu8TopY + 16 * context.u16MbX, recon.au8LeftY,
                                          recon.u8CornerY);
}

// Prediction and residual alternate, since a block predicts from the finished samples of those
// before it. The luma residual is complete on return and must not be added again.
void H264DecReconIntra4x4(H264DecSliceContext& context) {
    const H264DecReconState& recon = context.tRecon;
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tPic.l32YStride;
    const u8* const top = recon.pu8TopY + 16 * context.u16MbX;
    PredictChroma(context);

    LeftColumn left;
    std::memcpy(left.samples, recon.au8LeftY, sizeof(left.samples));
    for (s32 block = 0; block < 16; ++block) {
        // Bits 0 and 2 of the index give x, bits 1 and 3 give y: block 6 lands at x = 8, y = 4.
        const s32 x = 8 * (block >> 2 & 1) + 4 * (block & 1), y = 8 * (block >> 3) + 4 * (block >> 1 & 1);
        u8* const dst = recon.pu8MbY + x + y * stride;
        H264DecDspTable.H264DecIntraPred4x4(mb.ptMotion->tIntra.au8IntraKernelMode[block], dst, stride,
                                            y ? dst - stride : top + x, left.samples + y,
                                            CornerSample(recon, top, dst, stride, x, y));
        if (mb.u16LumaCodedFlags >> block & 1)
            H264DecDspTable.H264DecAddiDCT4x4(mb.as16Coeff + 16 * block, dst, stride);
        left.Advance(dst, stride, y, 4);
    }
}

void H264DecReconIntra8x8(H264DecSliceContext& context) {
    const H264DecReconState& recon = context.tRecon;
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t stride = context.tPic.l32YStride;
    const u8* const top = recon.pu8TopY + 16 * context.u16MbX;
    const s32 available = mb.u8NbAvail;
    PredictChroma(context);

    // Which corner neighbours each quadrant has. Above right of quadrant 0 and above left of
    // quadrant 1 lie in the macroblock above, above left of quadrant 2 in the one to the left.
    // Quadrant 2 finds quadrant 1 finished above right; quadrant 3 has nothing decoded there, so
    // it gets no kNbTopRight.
    const s32 flags[4] = {
        (available & kNbTopLeft) | (available & kNbTop ? kNbTopRight : 0),
        (available & kNbTop ? kNbTopLeft : 0) | (available & kNbTopRight),
        (available & kNbLeft ? kNbTopLeft : 0) | kNbTopRight,
        kNbTopLeft,
    };
    LeftColumn left;
    std::memcpy(left.samples, recon.au8LeftY, sizeof(left.samples));
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        const s32 x = 8 * (quadrant & 1), y = 8 * (quadrant >> 1);
        u8* const dst = recon.pu8MbY + x + y * stride;
        H264DecDspTable.H264DecIntraPred8x8(mb.ptMotion->tIntra.au8IntraKernelMode[4 * quadrant], dst, stride,
                                            y ? dst - stride : top + x, left.samples + y,
                                            CornerSample(recon, top, dst, stride, x, y), flags[quadrant]);
        // A bit of any of the four blocks calls for the single 8x8 transform. Quadrant 2 tests
        // bits 8 to 11 and reads from coefficient 128.
        if (mb.u16LumaCodedFlags >> 4 * quadrant & 15)
            H264DecDspTable.H264DecAddiDCT8x8(mb.as16Coeff + 64 * quadrant, dst, stride);
        left.Advance(dst, stride, y, 8);
    }
}

}  // namespace orv::h264dec
