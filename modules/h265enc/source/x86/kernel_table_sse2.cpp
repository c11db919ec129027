// The entries of the kernel table that have an SSE or SSE2 form.
#include "common/h265/edge_filters_simd.h"
#include "common/h265/interpolation_simd.h"
#include "common/h265/intra_prediction_simd.h"
#include "common/h265/inverse_transforms_simd.h"
#include "common/h265/sao_block_simd.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

// Blocks of 64x64 keep the portable forms.
template <s32... kLog2Size>
void InstallPlanarAndDc(H265EncKernelTable& table) {
    ((table.H265EncIntraPredPlanarTable[kLog2Size - 2] = h265::PlanarBlockSimd<kLog2Size>), ...);
    ((table.H265EncIntraPredDCTable[kLog2Size - 2] = h265::DcBlockSimd<kLog2Size>), ...);
}

}  // namespace

// With the registers of SSE2, which the whole library needs, in place of those of MMX.
void H265EncInitSSEFunctions(H265EncKernelTable& table) {
    // Replaces this one entry and leaves the others as they were.
    table.H265EncCalcHADs4x4 = CalcHADs4x4_sse;
}

// Assigns only the entries that have a form here, so the table must already hold usable kernels
// for the others. H265EncInitSSSE3Functions sets some of the same entries, among them
// H265EncFilterCHor and H265EncSaoBlock; whichever function runs last decides.
void H265EncInitSSE2Functions(H265EncKernelTable& table) {
    using namespace h265;
    table.H265EncCalcSad = CalcSad_x86;
    table.H265EncGetSSE = GetSSE_sse2;
    table.H265EncSaveBuf = H265EncSaveBuf_sse2;
    table.H265EncGetResi = GetResi_sse2;
    table.H265EncRecognizer = AddResidualSimd;
    table.H265EncSetMvValue = H265EncSetMvValue_sse2;
    // TransformsOf picks a forward kernel and its inverse by the same size, so both must agree on
    // the order of the coefficients: vertical frequencies by row, horizontal ones by column.
    table.H265EncFastForwardDst = FastForwardDst_sse2;
    table.H265EncPartialButterfly4 = PartialButterfly4_sse2;
    table.H265EncPartialButterfly8 = PartialButterfly8_sse2;
    table.H265EncPartialButterfly16 = PartialButterfly16_sse2;
    table.H265EncPartialButterfly32 = PartialButterfly32_sse2;
    // Returns false without touching the levels when none would remain, so callers must test the
    // result before they dequantise.
    table.H265EncQuant = Quant_sse2;
    table.H265EncDeQuant = DequantiseSimd;
    table.H265EncFastInverseDst = InverseTransformSimd<4, true>;
    table.H265EncPartialButterflyInverse4 = InverseTransformSimd<4>;
    table.H265EncPartialButterflyInverse8 = InverseTransformSimd<8>;
    table.H265EncPartialButterflyInverse16 = InverseTransformSimd<16>;
    table.H265EncPartialButterflyInverse32 = InverseTransformSimd<32>;
    table.H265EncFilterCHor = FilterChromaToIntermediateSse2;
    table.H265EncFilterYVer = FilterIntermediateSimd<kLumaTaps>;
    table.H265EncFilterCVer = FilterIntermediateSimd<kChromaTaps>;
    table.H265EncFilterCopyVer = RoundIntermediateSimd;
    table.H265EncFilterCopyHor = H265DecBiMemCopyStride_sse2;
    // Both frame passes from here take 16-bit intermediates, not samples, and therefore run after
    // a horizontal pass such as H265EncFrameFilterYHor.
    table.H265EncFrameFilterYVer = H265EncFrameFilterYVer_sse2;
    table.H265EncFrameFilterCopyVer = H265EncFrameFilterCopyVer_sse2;
    table.H265EncIntraPred3tapFilter = SmoothReferencesSimd;
    // Log2 sizes 2 to 5 fill the indices 0 to 3, so index 4 is not touched.
    InstallPlanarAndDc<2, 3, 4, 5>(table);
    table.H265EncTranspose = TransposeBlockSimd;
    table.H265EncEdgeFilterLumaV = FilterLumaEdgeSimd<true>;
    table.H265EncEdgeFilterLumaH = FilterLumaEdgeSimd<false>;
    table.H265EncEdgeFilterChromaH = FilterChromaEdgeSimd;
    table.H265EncSaoBlock = SaoBlockSimd;
}

}  // namespace orv::h265enc
