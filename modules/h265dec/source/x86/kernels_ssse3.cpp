// The kernels that gain from the byte products and shuffles of SSSE3.
#include "common/h265/edge_filters_simd.h"
#include "common/h265/interpolation_simd.h"
#include "common/h265/intra_prediction_simd.h"
#include "h265dec/include/kernels.h"

namespace orv::h265dec {
namespace {

using namespace h265;

// Filters in one direction per call and leaves 16-bit intermediates in dst; kTaps sets the filter
// length, so one body serves luma and chroma.
template <s32 kTaps>
void H265DecBiFilterMC_sse3(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                            s32 fraction, bool vertical) {
    if (!vertical) return FilterToIntermediateSimd<kTaps>(dst, dstStride, src, srcStride, width, height, fraction);
    // The column filter hands its sums to the callback, which takes them through LessOffset before
    // they are stored.
    FilterByteColumns<kTaps>(dst, dstStride, src, srcStride, width, height, fraction,
                             [](Vector sums) { return LessOffset(sums); });
}

}  // namespace

// Overwrites just the entries named here, so the others keep what the table held before the call.
void H265DecInitSSSE3Functions(H265DecKernelTable& table) {
    table.H265DecEdgeFilterLumaVer8x8In = FilterLumaEdgeSimd<true>;
    table.H265DecEdgeFilterLumaHor8x8In = FilterLumaEdgeSimd<false>;
    table.H265DecFilterYMC = FilterSamplesSimd<kLumaTaps>;
    table.H265DecFilterCMC = FilterSamplesSimd<kChromaTaps>;
    // One horizontal kernel fills both entries, since either use wants the same intermediates.
    table.H265DecFilterLumaHor = table.H265DecBiFilterLumaHor = FilterToIntermediateSimd<kLumaTaps>;
    table.H265DecFilterCHor = table.H265DecBiFilterCHor = FilterToIntermediateSimd<kChromaTaps>;
    table.H265DecBiFilterYMC = H265DecBiFilterMC_sse3<kLumaTaps>;
    table.H265DecBiFilterCMC = H265DecBiFilterMC_sse3<kChromaTaps>;
    // The whole table is assigned at once, with entry i taking the instance for i + 2. Entry 4 is
    // read back first and so survives; it must be set before this call, and leaving it out of the
    // list would reset it.
    table.H265DecIntraPredAngTable = {AngularBlockSimd<2>, AngularBlockSimd<3>, AngularBlockSimd<4>,
                                      AngularBlockSimd<5>, table.H265DecIntraPredAngTable[4]};
}

}  // namespace orv::h265dec
