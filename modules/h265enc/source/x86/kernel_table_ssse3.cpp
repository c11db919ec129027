// The entries of the kernel table that have an SSSE3 form.
#include "common/h265/edge_filters_simd.h"
#include "common/h265/interpolation_simd.h"
#include "common/h265/intra_prediction_simd.h"
#include "common/h265/sao_block_simd.h"
#include "h265enc/include/intra_forms.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

// The index is log2Size - 2, as in the planar and DC tables. Each size gets its own block kernel,
// while the transposing kernel is common to them.
template <s32... kLog2Size>
void InstallAngular(H265EncKernelTable& table) {
    ((table.H265EncIntraPredAngTable[kLog2Size - 2] =
          H265EncIntraPredAng<h265::AngularBlockSimd<kLog2Size>, h265::TransposeBlockSimd>),
     ...);
}

}  // namespace

void H265EncInitSSSE3Functions(H265EncKernelTable& table) {
    using namespace h265;
    // The result is already halved and rounded, on the scale the 4x4 form reaches without a
    // division.
    table.H265EncCalcHADs8x8 = CalcHADs8x8_x86;
    table.H265EncFilterYMC = FilterSamplesSimd<kLumaTaps>;
    table.H265EncFilterCMC = FilterSamplesSimd<kChromaTaps>;
    table.H265EncFilterYHor = FilterToIntermediateSimd<kLumaTaps>;
    table.H265EncFilterCHor = FilterToIntermediateSimd<kChromaTaps>;
    // This kernel uses _mm_mulhrs_epi16, an SSSE3 instruction, so it belongs here despite the
    // ending of its name.
    table.H265EncFrameFilterYMC = H265EncFrameFilterYMC_sse3;
    table.H265EncFrameFilterYHor = H265EncFrameFilterYHor_sse3;
    // Size 6 is included, so 64x64 blocks get a vector form at index 4, unlike in
    // InstallPlanarAndDc.
    InstallAngular<2, 3, 4, 5, 6>(table);
    table.IntraPredAng_NoTranspose = IntraAngularSimd;
    table.H265EncEdgeFilterLumaV = FilterLumaEdgeSimd<true>;
    table.H265EncEdgeFilterLumaH = FilterLumaEdgeSimd<false>;
    table.H265EncCalcSAOStatsBlock = CalcSAOStatsBlock_x86;
    table.H265EncCalcSaoStatsCUOrg = CalcSaoStatsCUOrg_x86;
    table.H265EncSaoBlock = SaoBlockSimd;
}

}  // namespace orv::h265enc
