// The order of the steps that turn a parsed macroblock into final samples.
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {
namespace {

constexpr u32 kPartitionedTypes = 1 << kMb16x8 | 1 << kMb8x16 | 1 << kMbP8x8;

// Fetches a share of the cache lines that the macroblocks to the right will need at this place of a picture: it was
// last touched long ago or by another processor. Always inlined, or the compiler takes the call for one without effect.
[[gnu::always_inline]] inline void Prefetch(const SVACDecRefPicEntry& picture, s32 x, s32 y, s32 share) {
    constexpr s32 kLine = 64;  // bytes: four macroblocks of luma, eight of chroma
    const ptrdiff_t stride = picture.l32YStride;
    const u8* const luma = picture.pu8Y + (y + share % 4 * 4) * stride + x + 2 * kLine;
    for (s32 line = 0; line < 4; ++line)
        __builtin_prefetch(luma + line * stride);
    const ptrdiff_t chroma = (y / 2 + share % 8) * ptrdiff_t{picture.l32UVStride} + x / 2 + kLine + kLine / 2;
    __builtin_prefetch(picture.pu8U + chroma);
    __builtin_prefetch(picture.pu8V + chroma);
}

// A row is finished by its last macroblock, unless there is a gap before it.
void SVACDecExtendBorderMB(SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    if (mb.u8MbY * context.l32WidthInMbs + mb.u16MbX != context.l32LeadingMbs) return;
    ++context.l32LeadingMbs;
    if (mb.u16MbX + 1 < context.l32WidthInMbs || !context.u8Referenced) return;
    SVACDecDspTable.SVACDecExtendBorderRow(context);
    SVACDecPublishRowProgress(context);
}

}  // namespace

void SVACDecReconMBRoi(SVACDecSliceContext& context) {
    const SVACDecRefPicEntry& picture = context.tCurPic;
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const ptrdiff_t chroma = 8 * (mb.u16MbX + mb.u8MbY * ptrdiff_t{picture.l32UVStride});
    context.pu8MbY = picture.pu8Y + 16 * (mb.u16MbX + mb.u8MbY * ptrdiff_t{picture.l32YStride});
    context.pu8MbU = picture.pu8U + chroma;
    context.pu8MbV = picture.pu8V + chroma;
    const s32 x = 16 * mb.u16MbX, y = 16 * mb.u8MbY;
    Prefetch(picture, x, y, mb.u16MbX);
    if (context.tSliceState.u8SliceType != kSliceI) {
        // Interpolation reaches into the row below, and the row above has brought the first lines.
        constexpr s32 kLinesBelow = 4;
        Prefetch(context.atRefList[0].atEntry[0], x, y + kLinesBelow, mb.u16MbX);
    }

    // The types that only B slices have are not predicted.
    if (mb.s8MbType <= kMb16x16) {
        SVACDecReconInter16x16(context);
    } else if (IsIntra(mb.s8MbType)) {
        (mb.s8MbType == kMbIntra4x4 ? SVACDecReconIntra4x4 : SVACDecReconIntra8x8)(context);
        ValidMapSetIntra16x16(picture.tValidMap, x, y);
    } else if (kPartitionedTypes >> mb.s8MbType & 1) {
        SVACDecReconInter8x8(context);
    }
    SVACDecDspTable.SVACDecSaveMBNeighbour(context);
    if (!context.tSliceState.u8DeblockDisable) SVACDecDspTable.SVACDecDeblockMB(context);
}

void SVACDecReconMB(SVACDecSliceContext& context) {
    SVACDecReconMBRoi(context);
    SVACDecExtendBorderMB(context);
}

}  // namespace orv::svacdec
