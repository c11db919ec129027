#include "common/h265/intra_prediction_simd.h"
#include "common/h265/sao_block_simd.h"
#include "common/h265/weighted_prediction_simd.h"
#include "h265dec/include/sao_in_place.h"

namespace orv::h265dec {

void H265DecInitSSSE3Functions(H265DecKernelTable& table) {
    using namespace h265;
    table.H265DecProcessSAOCUOrg = ProcessSaoInPlace<SaoBlockSimd>;
    table.H265DecProcessSAOBlock = SaoBlockSimd;
    table.H265DecFilterYMC = FilterSamplesSimd<kLumaTaps>;
    table.H265DecFilterCMC = FilterSamplesSimd<kChromaTaps>;
    table.H265DecFilterLumaHor = table.H265DecBiFilterLumaHor = FilterToIntermediateSimd<kLumaTaps>;
    table.H265DecFilterCHor = table.H265DecBiFilterCHor = FilterToIntermediateSimd<kChromaTaps>;
    table.H265DecBiFilterYMC = FilterPreciselySimd<kLumaTaps>;
    table.H265DecBiFilterCMC = FilterPreciselySimd<kChromaTaps>;
    table.H265DecIntraPredAng = IntraAngularSimd;
}

}  // namespace orv::h265dec
