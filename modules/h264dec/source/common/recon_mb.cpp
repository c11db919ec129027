#include "h264dec/include/kernels.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

void AddLumaResidual(const H264DecMBInfo& mb, u8* dst, ptrdiff_t stride) {
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        if (!(mb.u16LumaCodedFlags >> 4 * quadrant & 15)) continue;
        u8* const area = dst + 8 * (quadrant & 1) + 8 * (quadrant >> 1) * stride;
        const auto add =
            mb.u8Transform8x8Flag ? H264DecDspTable.H264DecAddiDCT8x8 : H264DecDspTable.H264DecAddiDCT4x4Quad;
        add(mb.as16Coeff + 64 * quadrant, area, stride);
    }
}

void AddChromaResidual(const H264DecMBInfo& mb, const H264DecReconState& recon, ptrdiff_t stride) {
    constexpr u32 kCb = 0x0F01, kCr = 0xF002;
    if (mb.u32ChromaCodedFlags & kCb) H264DecDspTable.H264DecAddiDCT4x4Quad(mb.as16Coeff + 256, recon.pu8MbU, stride);
    if (mb.u32ChromaCodedFlags & kCr) H264DecDspTable.H264DecAddiDCT4x4Quad(mb.as16Coeff + 320, recon.pu8MbV, stride);
}

u32 Predict(H264DecSliceContext& context) {
    const s32 type = context.ptMBInfo->s8MbType;
    if (!IsIntra(type)) return H264DecReconInter(context);
    if (context.tPic.pu8ValidMap)
        ValidMapSetIntra16x16(context.tPic.Validity(), 16 * context.u16MbX, 16 * context.u16MbY);
    if (type == kMbIntra4x4)
        H264DecReconIntra4x4(context);
    else if (type == kMbIntra8x8)
        H264DecReconIntra8x8(context);
    else if (type == kMbIntra16x16)
        H264DecReconIntra16x16(context);
    return 0;  // the samples of I_PCM stand in the picture already
}

// Fetches a share of the cache lines that the macroblocks to the right will write: the picture was last touched some
// pictures ago, and scattered lines defeat the processor's own guesses. Always inlined, or the compiler takes the call
// for one without effect.
[[gnu::always_inline]] inline void PrefetchPicture(const H264DecSliceContext& context) {
    constexpr s32 kLine = 64;  // bytes: four macroblocks of luma, eight of chroma
    const H264DecReconState& recon = context.tRecon;
    const ptrdiff_t strideY = context.tPic.l32YStride, strideUV = context.tPic.l32UVStride;
    const s32 share = context.u16MbX;
    for (s32 y = 4 * (share % 4); y <= 4 * (share % 4) + 3; ++y)
        __builtin_prefetch(recon.pu8MbY + y * strideY + kLine, 1);
    __builtin_prefetch(recon.pu8MbU + share % 8 * strideUV + kLine, 1);
    __builtin_prefetch(recon.pu8MbV + share % 8 * strideUV + kLine, 1);
}

}  // namespace

u32 H264DecReconMB(H264DecSliceContext& context, s32 nextMbType) {
    const H264DecPictureState& picture = context.tPic;
    const H264DecMBInfo& mb = *context.ptMBInfo;
    H264DecReconState& recon = context.tRecon;
    const ptrdiff_t chroma = 8 * context.u16MbX + 8 * context.u16MbY * ptrdiff_t{picture.l32UVStride};
    recon.pu8MbY = picture.pu8PicY + 16 * context.u16MbX + 16 * context.u16MbY * ptrdiff_t{picture.l32YStride};
    recon.pu8MbU = picture.pu8PicU + chroma;
    recon.pu8MbV = picture.pu8PicV + chroma;

    PrefetchPicture(context);
    if (const u32 error = Predict(context)) return error;
    if (mb.s8MbType != kMbIntraPcm) {
        if (mb.u16LumaCodedFlags && mb.s8MbType != kMbIntra4x4 && mb.s8MbType != kMbIntra8x8)
            AddLumaResidual(mb, recon.pu8MbY, picture.l32YStride);
        if (mb.u32ChromaCodedFlags) AddChromaResidual(mb, recon, picture.l32UVStride);
    }
    // Intra prediction of later macroblocks starts from samples that are not deblocked.
    H264DecDspTable.H264DecSaveMBNeighbour(context, nextMbType);
    if (context.tSlice.u8DisableDeblock != 1) H264DecDspTable.H264DecDeblockMB(context);
    if (picture.u8NalRefIdc && context.u16MbX == picture.u16PicWidthInMbs - 1)
        H264DecExtendMBBorder(picture, context.u16MbY);
    return 0;
}

}  // namespace orv::h264dec
