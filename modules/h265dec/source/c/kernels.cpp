// The portable kernels.
#include "h265dec/include/kernels.h"

#include "common/base/copy_plane.h"
#include "h265dec/include/sao_in_place.h"
#include "h265dec/source/c/bi_prediction.h"

namespace orv::h265dec {
namespace {

s32 H265DecClip3_c(s32 low, s32 high, s32 value) {
    return Clip3(low, high, value);
}

s32 H265DecClip1_c(s32 value) {
    return ClipU8(value);
}

void H265DecMemCopy_c(u8* dst, const u8* src, s32 count) {
    // The destination must not begin inside the source range, as copy_n runs forwards. A count of
    // 0 or less copies nothing.
    std::copy_n(src, count, dst);
}

void H265DecMemSet_c(u8* dst, s32 value, s32 count) {
    // Only the low eight bits of the value count: 256 fills with 0.
    std::fill_n(dst, count, static_cast<u8>(value));
}

void H265DecMemCopyStride_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height) {
    // The slot names the destination first, CopyPlane the source.
    CopyPlane(src, srcStride, dst, dstStride, width, height);
}

template <s32 kLog2Size>
void H265DecDeQuant(s16* coefficients, const s16* levels, s32 qp) {
    // The template argument ties a slot to its block size, from 2 for 4x4 to 5 for 32x32, as the
    // kernel's signature has no size.
    Dequantise(coefficients, levels, kLog2Size, qp);
}

template <s32 kLog2Size>
void H265DecITransformSkip(u8* dst, ptrdiff_t stride, const s16* coefficients, s32) {
    // The product binds tighter than the shift: 16 values for a log2 size of 2, 1024 for 5.
    s16 residual[1 << 2 * kLog2Size];
    // The unnamed extent is ignored, so all coefficients of the block are read and those outside
    // the extent must really be zero. The scaling amount falls with the size: 5 for 4x4, 2 for
    // 32x32.
    for (s32 i = 0; i < 1 << 2 * kLog2Size; ++i)
        residual[i] = ScaleToWord(coefficients[i], 7 - kLog2Size);
    // This goes through the process-wide table, so even the portable kernel adds its residual with
    // whichever form is installed there. The picture is both prediction and destination, and the
    // residual is packed without gaps between rows.
    H265DecDspTable.H265DecRecognizer(dst, stride, dst, stride, residual, 1 << kLog2Size);
}

void H265DecFastInverseDst_c(u8* dst, ptrdiff_t stride, const s16* coefficients, s32) {
    // The extent only allows a form to save work. This one ignores it and transforms the full
    // block, which gives the same result because the rest is zero.
    InverseTransform<4, true>(dst, stride, dst, stride, coefficients);
}

template <s32 kSize>
void H265DecPartialButterflyInverse_c(u8* dst, ptrdiff_t stride, const s16* coefficients, s32) {
    InverseTransform<kSize>(dst, stride, dst, stride, coefficients);
}

template <bool kVerticalEdge>
void EdgeFilterChroma4x4In_c(u8* edge, ptrdiff_t stride, s32 tc) {
    // Lines follow each other along the edge while the filter works across it. For a vertical edge
    // that means a step of `stride` from line to line and of 1 between the samples of a line; for
    // a horizontal edge the two change places.
    for (s32 line = 0; line < 4; ++line)
        FilterChromaLine(edge + line * (kVerticalEdge ? stride : 1), kVerticalEdge ? 1 : stride, tc);
}

template <bool kVerticalEdge>
void EdgeFilterChroma8x8In_c(u8* edge, ptrdiff_t stride, s32 tc0, s32 tc1) {
    EdgeFilterChroma4x4In_c<kVerticalEdge>(edge, stride, tc0);
    // The second half starts four lines further along the edge: 4 * stride for a vertical edge, 4
    // samples for a horizontal one. Each half has its own tc, so one can stay unchanged while the
    // other is filtered.
    EdgeFilterChroma4x4In_c<kVerticalEdge>(edge + 4 * (kVerticalEdge ? stride : 1), stride, tc1);
}

}  // namespace

// Designated initialisers must keep the order of the struct's members, and a slot left out here
// would be a null pointer. Several slots share one function, such as the two for horizontal luma
// filtering, but they stay separate so that each can be replaced alone. The intra tables repeat
// one function because the portable form serves every size.
constexpr H265DecKernelTable kPortableKernels = {
    .H265DecEdgeFilterLumaVer8x8In = FilterLumaEdge<true>,
    .H265DecEdgeFilterLumaHor8x8In = FilterLumaEdge<false>,
    .H265DecEdgeFilterChromaVer8x8In = EdgeFilterChroma8x8In_c<true>,
    .H265DecEdgeFilterChromaHor8x8In = EdgeFilterChroma8x8In_c<false>,
    .H265DecEdgeFilterChromaVer4x4In = EdgeFilterChroma4x4In_c<true>,
    .H265DecEdgeFilterChromaHor4x4In = EdgeFilterChroma4x4In_c<false>,
    .H265DecProcessSAOCUOrg = H265DecProcessSAOCUOrg<SaoBlock>,
    .H265DecITransformSkip4 = H265DecITransformSkip<2>,
    .H265DecFastInverseDst = H265DecFastInverseDst_c,
    .H265DecPartialButterflyInverse4 = H265DecPartialButterflyInverse_c<4>,
    .H265DecPartialButterflyInverse8 = H265DecPartialButterflyInverse_c<8>,
    .H265DecPartialButterflyInverse16 = H265DecPartialButterflyInverse_c<16>,
    .H265DecPartialButterflyInverse32 = H265DecPartialButterflyInverse_c<32>,
    .H265DecMemCopyStride = H265DecMemCopyStride_c,
    .H265DecFilterYMC = FilterSamples<kLumaTaps>,
    .H265DecFilterCMC = FilterSamples<kChromaTaps>,
    .H265DecFilterLumaHor = FilterToIntermediate<kLumaTaps>,
    .H265DecFilterCHor = FilterToIntermediate<kChromaTaps>,
    .H265DecFilterLumaVer = FilterIntermediate<kLumaTaps>,
    .H265DecFilterCVer = FilterIntermediate<kChromaTaps>,
    .H265DecBiMemCopyStride = H265DecBiMemCopyStride_c,
    .H265DecBiFilterYMC = H265DecBiFilterYMC_c,
    .H265DecBiFilterCMC = H265DecBiFilterCMC_c,
    .H265DecBiFilterLumaHor = FilterToIntermediate<kLumaTaps>,
    .H265DecBiFilterCHor = FilterToIntermediate<kChromaTaps>,
    .H265DecBiFilterLumaVer = H265DecBiFilterLumaVer_c,
    .H265DecBiFilterCVer = H265DecBiFilterCVer_c,
    .H265DecGetWeightedAverage = H265DecGetWeightedAverage_c,
    .H265DecAddWeightUni = H265DecAddWeightUni_c,
    .H265DecAddWeightBi = H265DecAddWeightBi_c,
    .H265DecInitRefLuma = SmoothReferences,
    .H265DecIntraPredPlanarTable = {IntraPlanar, IntraPlanar, IntraPlanar, IntraPlanar, IntraPlanar},
    .H265DecIntraPredDCTable = {IntraDc, IntraDc, IntraDc, IntraDc, IntraDc},
    .H265DecIntraPredAngTable = {IntraAngular, IntraAngular, IntraAngular, IntraAngular, IntraAngular},
    .H265DecIntraPredictTranspose = TransposeBlock,
    .H265DecOutputRecImageFunc = CopyPicture420_c,
    .H265DecClip3 = H265DecClip3_c,
    .H265DecClip1 = H265DecClip1_c,
    .H265DecMemCopy = H265DecMemCopy_c,
    .H265DecMemSet = H265DecMemSet_c,
    .H265DecDeQuant4x4 = H265DecDeQuant<2>,
    .H265DecDeQuant8x8 = H265DecDeQuant<3>,
    .H265DecDeQuant16x16 = H265DecDeQuant<4>,
    .H265DecDeQuant32x32 = H265DecDeQuant<5>,
    .H265DecRecognizer = AddResidual,
    .H265DecFilterCopyVer = RoundIntermediate,
    .H265DecFilterCopyHor = H265DecBiMemCopyStride_c,
    .H265DecProcessSAOBlock = SaoBlock,
    .H265DecITransformSkip8 = H265DecITransformSkip<3>,
    .H265DecITransformSkip16 = H265DecITransformSkip<4>,
    .H265DecITransformSkip32 = H265DecITransformSkip<5>,
};

// A writable copy, so the portable table itself never changes. Its initialiser is a constant
// expression, so the slots are filled before any dynamic initialiser runs. Nothing here
// synchronises access: no slot may be replaced while another thread calls through the table.
H265DecKernelTable H265DecDspTable = kPortableKernels;

}  // namespace orv::h265dec
