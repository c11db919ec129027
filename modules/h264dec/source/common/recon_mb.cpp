// Reconstructs a macroblock from its prediction and its residual.
#include <array>
#include <bit>

#include "h264dec/include/kernels.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// Depends on the macroblock position in the context. H264DecReconMB and H264DecFinishMB both call
// it, so neither relies on pointers the other has set.
void PointAtMacroblock(H264DecSliceContext& context) {
    const H264DecPictureState& picture = context.tPic;
    H264DecReconState& recon = context.tRecon;
    const ptrdiff_t chroma = 8 * context.u16MbX + 8 * context.u16MbY * ptrdiff_t{picture.l32UVStride};
    recon.pu8MbY = picture.pu8PicY + 16 * context.u16MbX + 16 * context.u16MbY * ptrdiff_t{picture.l32YStride};
    recon.pu8MbU = picture.pu8PicU + chroma;
    recon.pu8MbV = picture.pu8PicV + chroma;
}

void AddLumaResidual(const H264DecMBInfo& mb, u8* dst, ptrdiff_t stride) {
    constexpr u32 kQuadrantBlocks = 15;
    for (u32 blocks = mb.u16LumaCodedFlags; blocks != 0;) {
        // Each pass handles the quadrant of the lowest set bit and drops all four of its bits.
        // With flags 0x0120, bit 5 selects quadrant 1 and 0x0100 remains; bit 8 then selects
        // quadrant 2, at x = 0, y = 8.
        const s32 quadrant = std::countr_zero(blocks) / 4;
        blocks &= ~(kQuadrantBlocks << 4 * quadrant);
        u8* const area = dst + 8 * (quadrant & 1) + 8 * (quadrant >> 1) * stride;
        const auto add =
            mb.u8Transform8x8Flag ? H264DecDspTable.H264DecAddiDCT8x8 : H264DecDspTable.H264DecAddiDCT4x4Quad;
        add(mb.as16Coeff + 64 * quadrant, area, stride);
    }
}

void AddChromaResidual(const H264DecMBInfo& mb, const H264DecReconState& recon, ptrdiff_t stride) {
    // The masks share no bits. One set bit is enough to transform all four blocks of its plane;
    // the coefficients of Cb follow the 256 of luma, those of Cr come 64 later.
    constexpr u32 kCb = 0x0F01, kCr = 0xF002;
    if (mb.u32ChromaCodedFlags & kCb) H264DecDspTable.H264DecAddiDCT4x4Quad(mb.as16Coeff + 256, recon.pu8MbU, stride);
    if (mb.u32ChromaCodedFlags & kCr) H264DecDspTable.H264DecAddiDCT4x4Quad(mb.as16Coeff + 320, recon.pu8MbV, stride);
}

bool HasStrengths(const H264DecMBInfo& mb) {
    // Tests 16 strengths per direction without a loop; the cast compiles only while the arrays are
    // 16 bytes long.
    const auto vertical = std::bit_cast<std::array<u64, 2>>(mb.au8BsVer);
    const auto horizontal = std::bit_cast<std::array<u64, 2>>(mb.au8BsHor);
    return (vertical[0] | vertical[1] | horizontal[0] | horizontal[1]) != 0;
}

// An intra macroblock is as sound as the samples to its left and above it, where it may predict from these. Those above
// right don't count: a gradual refresh goes from left to right, and does without them at its edge.
void MarkIntraValid(const H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const ValidMap map = context.tPic.Validity();
    const s32 x = 16 * context.u16MbX, y = 16 * context.u16MbY;
    // I_PCM predicts from nothing, so damaged neighbours can't keep it from being marked.
    const u8 used = mb.s8MbType == kMbIntraPcm ? u8{0} : mb.u8NbAvail;
    if ((used & kNbLeft && !ValidMapIsLeftValid(map, x, y)) || (used & kNbTop && !ValidMapIsTopValid(map, x, y)))
        return;
    ValidMapSetIntra16x16(map, x, y);
}

// Returns the error of inter prediction, or 0. The 4x4 and 8x8 intra paths add their luma residual
// as well, the others leave it to the caller.
u32 Predict(H264DecSliceContext& context) {
    const s32 type = context.ptMBInfo->s8MbType;
    if (!IsIntra(type)) return H264DecReconInter(context);
    if (context.tPic.pu8ValidMap) MarkIntraValid(context);
    if (type == kMbIntra4x4)
        H264DecReconIntra4x4(context);
    else if (type == kMbIntra8x8)
        H264DecReconIntra8x8(context);
    else if (type == kMbIntra16x16)
        H264DecReconIntra16x16(context);
    return 0;  // the samples of I_PCM stand in the picture already
}

}  // namespace

u32 H264DecReconMB(H264DecSliceContext& context, s32 nextMbType) {
    const H264DecPictureState& picture = context.tPic;
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecReconState& recon = context.tRecon;
    PointAtMacroblock(context);
    PrefetchAhead(recon.pu8MbY, recon.pu8MbU, recon.pu8MbV, picture.l32YStride, picture.l32UVStride, context.u16MbX);
    // On an error the residual is not added and the neighbour samples are not saved.
    if (const u32 error = Predict(context)) return error;
    if (mb.s8MbType != kMbIntraPcm) {
        // Intra 4x4 and 8x8 have added luma block by block; a second pass would add it twice.
        // Their chroma residual is still due below.
        if (mb.u16LumaCodedFlags && mb.s8MbType != kMbIntra4x4 && mb.s8MbType != kMbIntra8x8)
            AddLumaResidual(mb, recon.pu8MbY, picture.l32YStride);
        if (mb.u32ChromaCodedFlags) AddChromaResidual(mb, recon, picture.l32UVStride);
    }
    // Intra prediction of later macroblocks starts from samples that are not deblocked.
    H264DecDspTable.H264DecSaveMBNeighbour(context, nextMbType);
    return 0;
}

// Call it after H264DecReconMB, which saves the unfiltered samples that later intra prediction
// needs, and once the strengths are filled in.
void H264DecFinishMB(H264DecSliceContext& context) {
    const H264DecPictureState& picture = context.tPic;
    // Only the value 1 turns the filter off for the whole slice. Without any strength above 0
    // there is nothing to filter.
    if (context.tSlice.u8DisableDeblock != 1 && HasStrengths(*context.ptMBInfo)) {
        PointAtMacroblock(context);
        H264DecDspTable.H264DecDeblockMB(context);
    }
    // Extends the borders once per row, after its last macroblock has been through the filter
    // above, and only in pictures that may serve as references.
    if (picture.u8NalRefIdc && context.u16MbX == picture.u16PicWidthInMbs - 1)
        H264DecExtendMBBorder(picture, context.u16MbY);
}

}  // namespace orv::h264dec
