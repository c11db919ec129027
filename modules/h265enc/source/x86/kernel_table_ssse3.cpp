#include "common/h265/interpolation_simd.h"
#include "common/h265/intra_prediction_simd.h"
#include "common/h265/sao_block_simd.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

void H265EncInitSSSE3Functions(H265EncKernelTable& table) {
    using namespace h265;
    table.H265EncCalcHADs8x8 = CalcHADs8x8_x86;
    table.H265EncFilterYMC = FilterSamplesSimd<kLumaTaps>;
    table.H265EncFilterCMC = FilterSamplesSimd<kChromaTaps>;
    table.H265EncFilterYHor = FilterToIntermediateSimd<kLumaTaps>;
    table.H265EncFilterCHor = FilterToIntermediateSimd<kChromaTaps>;
    table.IntraPredAng_NoTranspose = IntraAngularSimd;
    table.H265EncCalcSaoEdgeStats = CalcSaoEdgeStats_x86;
    table.H265EncSaoBlock = SaoBlockSimd;
}

}  // namespace orv::h265enc
