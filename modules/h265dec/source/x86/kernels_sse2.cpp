// The SSE2 kernels.
#include "common/h265/edge_filters_simd.h"
#include "common/h265/intra_prediction_simd.h"
#include "common/h265/inverse_transforms_simd.h"
#include "common/h265/sao_block_simd.h"
#include "h265dec/include/sao_in_place.h"
#include "h265dec/source/x86/bi_prediction_sse2.h"

namespace orv::h265dec {
namespace {

// Holds the SSE2 kernels that need more than a template from the shared headers, and enters them
// all in the kernel table. The inverse transforms choose their amount of work by how far the
// coefficients reach, and they and the edge filters change the picture in place.
// H265DecInitSSE2Functions replaces entries of a table that has been filled before, as it takes
// some of the old ones over.
s32 H265DecClip1_sse2(s32 value) {
    const Vector word = _mm_packs_epi32(_mm_cvtsi32_si128(value), _mm_setzero_si128());
    return _mm_cvtsi128_si32(_mm_packus_epi16(word, word));
}

// Even widths up to 64: one strip for each bit of the width.
void H265DecMemCopyStride_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                               s32 height) {
    const auto strip = [&]<s32 kWidth>() {
        // A width of 24 copies 16 columns, moves both pointers on by 16, and then copies 8. The
        // pointers are captured by reference, so that the next strip starts where this one ended.
        if (!(width & kWidth)) return;
        for (s32 y = 0; y < height; ++y)
            std::memcpy(dst + y * dstStride, src + y * srcStride, kWidth);
        dst += kWidth;
        src += kWidth;
    };
    strip.operator()<64>();
    strip.operator()<32>();
    strip.operator()<16>();
    strip.operator()<8>();
    strip.operator()<4>();
    strip.operator()<2>();
}

template <s32 kLog2Size>
void H265DecDeQuant_sse2(s16* coefficients, const s16* levels, s32 qp) {
    DequantiseSimd(coefficients, levels, kLog2Size, qp);
}

// The last parameter, the extent, is not needed, but gives this the type of the cosine kernels, so
// that a caller can choose between them.
void H265DecFastInverseDst_sse2(u8* dst, ptrdiff_t stride, const s16* coefficients, s32) {
    InverseTransformSimd<4, true>(dst, stride, dst, stride, coefficients);
}

// A block with nothing but its first coefficient has the same residual everywhere.
template <s32 kSize>
void AddFlatResidual(u8* dst, ptrdiff_t stride, s16 coefficient) {
    constexpr s32 kWidth = kSize < 16 ? kSize : 16;
    // Both passes shrink to a factor of 64 and a shift. With the shifts of 7 and 12 that the
    // standard has for eight bits, a coefficient of 128 becomes 8192 >> 7 = 64, then 4096 >> 12 =
    // 1.
    const s32 residual = ScaleToWord(64 * ScaleToWord(64 * coefficient, kColumnPassShift), kRowPassShift);
    // One of the two is zero, so adding and then subtracting with saturation clips the sum to 0 to
    // 255. A residual of -5 gives up = 0 and down = 5.
    const Vector up = Bytes(ClipU8(residual)), down = Bytes(ClipU8(-residual));
    for (s32 y = 0; y < kSize; ++y, dst += stride)
        for (s32 x = 0; x < kSize; x += kWidth)
            StoreRow<kWidth>(dst + x, _mm_subs_epu8(_mm_adds_epu8(LoadRow<kWidth>(dst + x), up), down));
}

// Coefficients at or beyond `extent`, in rows or columns, have to be zero, because the smaller
// corners leave them out. An extent of 1 promises that just the first one is set.
template <s32 kSize>
void H265DecPartialButterflyInverse_sse2(u8* dst, ptrdiff_t stride, const s16* coefficients, s32 extent) {
    if constexpr (kSize == 4) {
        InverseTransformSimd<4>(dst, stride, dst, stride, coefficients);
    } else if (extent == 1) {
        AddFlatResidual<kSize>(dst, stride, coefficients[0]);
    } else if (extent <= 8) {
        InverseOfCorner<kSize, 8>(dst, stride, dst, stride, coefficients);
    } else if (extent <= 16) {
        // An extent of 12 takes the corner of 16. The minimum keeps the corner within the block
        // when this branch is compiled for 8x8.
        InverseOfCorner<kSize, std::min(kSize, 16)>(dst, stride, dst, stride, coefficients);
    } else {
        InverseOfCorner<kSize, kSize>(dst, stride, dst, stride, coefficients);
    }
}

// The new samples next to the edge: eight before it, then eight behind it.
Vector FilterChromaLines(Vector p1, Vector p0, Vector q0, Vector q1, s32 tc0, s32 tc1) {
    const Lines tc = AsLines(_mm_unpacklo_epi64(AsVector(EveryLine(tc0)), AsVector(EveryLine(tc1))));
    // With 100, 100 before the edge, 110, 110 behind it and a tc of 3, (40 - 10 + 4) >> 3 = 4 is
    // limited to 3, and the samples next to the edge become 103 and 107.
    const Lines delta = Limit((4 * (AsLines(q0) - AsLines(p0)) + AsLines(p1) - AsLines(q1) + 4) >> 3, tc);
    return Pack(AsLines(p0) + delta, AsLines(q0) - delta);
}

// `edge` points to the first row behind the edge. Two rows on either side are read, but only the
// nearest on each is written.
template <s32 kWidth>
void H265Dec_EdgeFilterChromaHorIn_sse2(u8* edge, ptrdiff_t stride, s32 tc0, s32 tc1) {
    const auto row = [&](s32 y) { return LowWords(LoadRow<kWidth>(edge + y * stride)); };
    const Vector samples = FilterChromaLines(row(-2), row(-1), row(0), row(1), tc0, tc1);
    StoreRow<kWidth>(edge - stride, samples);
    StoreRow<kWidth>(edge, _mm_srli_si128(samples, 8));
}

void EdgeFilterChromaHor4x4In_sse2(u8* edge, ptrdiff_t stride, s32 tc) {
    H265Dec_EdgeFilterChromaHorIn_sse2<4>(edge, stride, tc, 0);
}

void H265Dec_EdgeFilterChromaVer8x8In_sse2(u8* edge, ptrdiff_t stride, s32 tc0, s32 tc1) {
    // Starts two columns before the edge: rows 0 to 3 go into one vector, rows 4 to 7 into the
    // other.
    Vector before = LoadRows<4>(edge - 2, stride), behind = LoadRows<4>(edge - 2 + 4 * stride, stride);
    // Each step interleaves the two halves of the 32 bytes. The byte of row 5, column 2 moves from
    // 22 to 13, 26 and at last 21, which is 8 * 2 + 5.
    for (s32 step = 0; step < 3; ++step) {  // eight rows of four become four columns of eight
        const Vector low = _mm_unpacklo_epi8(before, behind);
        behind = _mm_unpackhi_epi8(before, behind);
        before = low;
    }
    // After the steps, `before` holds the two columns before the edge and `behind` the two behind
    // it, the order that the filter expects.
    const Vector samples =
        FilterChromaLines(LowWords(before), HighWords(before), LowWords(behind), HighWords(behind), tc0, tc1);
    u8 pairs[16];
    // Pairs the new samples of each row, so that one copy of two bytes writes both sides of the
    // edge.
    Store16(pairs, _mm_unpacklo_epi8(samples, _mm_srli_si128(samples, 8)));
    for (s32 y = 0; y < 8; ++y)
        std::memcpy(edge + y * stride - 1, pairs + 2 * y, 2);
}

}  // namespace

void H265DecInitSSE2Functions(H265DecKernelTable& table) {
    table.H265DecClip1 = H265DecClip1_sse2;
    table.H265DecDeQuant4x4 = H265DecDeQuant_sse2<2>;
    table.H265DecDeQuant8x8 = H265DecDeQuant_sse2<3>;
    table.H265DecDeQuant16x16 = H265DecDeQuant_sse2<4>;
    table.H265DecDeQuant32x32 = H265DecDeQuant_sse2<5>;
    table.H265DecRecognizer = AddResidualSimd;
    table.H265DecFilterCopyVer = RoundIntermediateSimd;
    // One copy serves both entries.
    table.H265DecFilterCopyHor = table.H265DecBiMemCopyStride = H265DecBiMemCopyStride_sse2;
    table.H265DecEdgeFilterLumaVer8x8In = FilterLumaEdgeSimd<true>;
    table.H265DecEdgeFilterLumaHor8x8In = FilterLumaEdgeSimd<false>;
    table.H265DecEdgeFilterChromaVer8x8In = H265Dec_EdgeFilterChromaVer8x8In_sse2;
    table.H265DecEdgeFilterChromaHor8x8In = H265Dec_EdgeFilterChromaHorIn_sse2<8>;
    table.H265DecEdgeFilterChromaHor4x4In = EdgeFilterChromaHor4x4In_sse2;
    // This entry wraps the block kernel for use in place, with the saved line and column; the next
    // one is the bare kernel.
    table.H265DecProcessSAOCUOrg = H265DecProcessSAOCUOrg<SaoBlockSimd>;
    table.H265DecProcessSAOBlock = SaoBlockSimd;
    table.H265DecFastInverseDst = H265DecFastInverseDst_sse2;
    table.H265DecPartialButterflyInverse4 = H265DecPartialButterflyInverse_sse2<4>;
    table.H265DecPartialButterflyInverse8 = H265DecPartialButterflyInverse_sse2<8>;
    table.H265DecPartialButterflyInverse16 = H265DecPartialButterflyInverse_sse2<16>;
    table.H265DecPartialButterflyInverse32 = H265DecPartialButterflyInverse_sse2<32>;
    table.H265DecMemCopyStride = H265DecMemCopyStride_sse2;
    table.H265DecFilterCHor = table.H265DecBiFilterCHor = FilterChromaToIntermediateSse2;
    table.H265DecFilterLumaVer = FilterIntermediateSimd<kLumaTaps>;
    table.H265DecFilterCVer = FilterIntermediateSimd<kChromaTaps>;
    table.H265DecBiFilterLumaVer = H265DecBiFilterLumaVer_sse2;
    table.H265DecBiFilterCVer = H265DecBiFilterCVer_sse2;
    table.H265DecGetWeightedAverage = H265DecGetWeightedAverage_sse2;
    table.H265DecAddWeightUni = H265DecAddWeightUni_sse2;
    table.H265DecAddWeightBi = H265DecAddWeightBi_sse2;
    table.H265DecInitRefLuma = SmoothReferencesSimd;
    // The fifth entry is carried over from the table as it is passed in, so it has to be set
    // before this runs. The same goes for the DC table.
    table.H265DecIntraPredPlanarTable = {PlanarBlockSimd<2>, PlanarBlockSimd<3>, PlanarBlockSimd<4>, PlanarBlockSimd<5>,
                                         table.H265DecIntraPredPlanarTable[4]};
    table.H265DecIntraPredDCTable = {DcBlockSimd<2>, DcBlockSimd<3>, DcBlockSimd<4>, DcBlockSimd<5>,
                                     table.H265DecIntraPredDCTable[4]};
    table.H265DecIntraPredictTranspose = TransposeBlockSimd;
    table.H265DecOutputRecImageFunc = CopyPicture420_sse2;
}

}  // namespace orv::h265dec
