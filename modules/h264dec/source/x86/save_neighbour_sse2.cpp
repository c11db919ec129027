// Keeps the edge samples of a macroblock for its neighbours, with SSE2.
#include "common/simd/vectors.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {
namespace {

using simd::Vector;

// The last byte of each of eight rows.
Vector LastColumn8(const u8* rows, ptrdiff_t stride) {
    const auto last4 = [&](s32 y) { return simd::Load4(rows + y * stride - 3); };
    const Vector a = _mm_unpacklo_epi8(last4(0), last4(1)), b = _mm_unpacklo_epi8(last4(2), last4(3));
    const Vector c = _mm_unpacklo_epi8(last4(4), last4(5)), d = _mm_unpacklo_epi8(last4(6), last4(7));
    return _mm_unpackhi_epi32(_mm_unpacklo_epi16(a, b), _mm_unpacklo_epi16(c, d));
}

}  // namespace

void H264DecSaveMBNeighbour_sse2(H264DecSliceContext& context, s32 nextMbType) {
    H264DecReconState& recon = context.tRecon;
    const ptrdiff_t strideY = context.tPic.l32YStride, strideUV = context.tPic.l32UVStride;
    u8* const topY = recon.pu8TopY + 16 * context.u16MbX;
    u8* const topU = recon.pu8TopU + 8 * context.u16MbX;
    u8* const topV = recon.pu8TopV + 8 * context.u16MbX;
    if (IsIntra(nextMbType)) {  // only then the next macroblock looks to the left
        recon.u8CornerY = topY[15];
        recon.u8CornerU = topU[7];
        recon.u8CornerV = topV[7];
        const u8* const lastY = recon.pu8MbY + 15;
        const Vector upper = LastColumn8(lastY, strideY), lower = LastColumn8(lastY + 8 * strideY, strideY);
        simd::Store16(recon.au8LeftY, _mm_unpackhi_epi64(upper, lower));
        simd::StoreHigh8(recon.au8LeftU, LastColumn8(recon.pu8MbU + 7, strideUV));
        simd::StoreHigh8(recon.au8LeftV, LastColumn8(recon.pu8MbV + 7, strideUV));
    }
    // In halves, as the residual has just been written: one load cannot take its bytes from two pending stores.
    simd::Store8(topY, simd::Load8(recon.pu8MbY + 15 * strideY));
    simd::Store8(topY + 8, simd::Load8(recon.pu8MbY + 15 * strideY + 8));
    simd::Store8(topU, simd::Load8(recon.pu8MbU + 7 * strideUV));
    simd::Store8(topV, simd::Load8(recon.pu8MbV + 7 * strideUV));
}

}  // namespace orv::h264dec
