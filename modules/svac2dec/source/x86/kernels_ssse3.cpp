// The kernels whose code is shared between the levels, compiled for SSSE3.
#include "common/h265/sao_block_simd.h"
#include "svac2dec/source/x86/alf_simd.h"
#include "svac2dec/source/x86/interpolation_simd.h"
#include "svac2dec/source/x86/intra_predictors_simd.h"
#include "svac2dec/source/x86/transforms_simd.h"

namespace orv::svac2dec {

void SVAC2DecInitSSSE3Functions(SVAC2DecKernelTable& table) {
    table.SVAC2DecSaoOnBlock = h265::SaoBlockSimd;
    table.SVAC2DecFilterCompRegion = SVAC2DecFilterCompRegion_simd;
    InstallTransforms(table);
    InstallInterpolation(table);
    InstallIntraPredictors(table);
}

}  // namespace orv::svac2dec
