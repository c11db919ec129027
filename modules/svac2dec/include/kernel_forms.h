// The forms of the kernels. Each file in source/x86 enters its own into a table.
#pragma once

#include "svac2dec/include/kernels.h"

namespace orv::svac2dec {

OverlayKernel SVAC2DecAddLogo420Frame_c;
h265::SaoBlockKernel SVAC2DecSaoOnBlock_c, SVAC2DecSaoOnBlock_sse4;
AlfKernel SVAC2DecFilterCompRegion_c;

DualEdgeKernel SVAC2DecLPFHorizontal8Dual_c, SVAC2DecLPFHorizontal4Dual_c;
DualEdgeKernel SVAC2DecLPFVertical8Dual_c, SVAC2DecLPFVertical4Dual_c;
WideEdgeKernel SVAC2DecLPFHorizontal16_c;
EdgeKernel SVAC2DecLPFHorizontal8_c, SVAC2DecLPFHorizontal4_c, SVAC2DecLPFVertical8_c, SVAC2DecLPFVertical4_c;
EdgeKernel SVAC2DecLPFVertical16Dual_c, SVAC2DecLPFVertical16_c;

TransformKernel SVAC2DecIDct32x321024Add_c, SVAC2DecIDct32x3234Add_c, SVAC2DecIDct32x321Add_c;
TransformKernel SVAC2DecIDct16x16256Add_c, SVAC2DecIDct16x1610Add_c, SVAC2DecIDct16x161Add_c;
TransformKernel SVAC2DecIDct8x864Add_c, SVAC2DecIDct8x812Add_c, SVAC2DecIDct8x81Add_c;
TransformKernel SVAC2DecIDct4x416Add_c, SVAC2DecIDct4x41Add_c;
HybridKernel SVAC2DecIHt16x16256Add_c, SVAC2DecIHt8x864Add_c, SVAC2DecIHt4x416Add_c;
DequantKernel SVAC2DecDeQuant32x32_c, SVAC2DecDeQuant16x16_c, SVAC2DecDeQuant8x8_c, SVAC2DecDeQuant4x4_c;

Convolve2dKernel SVAC2DecConvolve8Avg_c, SVAC2DecConvolve8_c;
ConvolveKernel SVAC2DecConvolve8AvgHoriz_c, SVAC2DecConvolve8Horiz_c, SVAC2DecConvolve8AvgVert_c,
    SVAC2DecConvolve8Vert_c;
CopyKernel SVAC2DecConvolveAvg_c, SVAC2DecConvolveCopy_c;

IntraKernel SVAC2DecPredIntraHorAdi_c, SVAC2DecPredIntraVertAdi_c, SVAC2DecPredIntraPlaneAdi_c,
    SVAC2DecPredIntraTmAdi_c;
DcKernel SVAC2DecIntraPredDC_c;
AngularKernel SVAC2DecPredIntraAngAdi_c;

// Every form of the DC kernel chooses among sixteen predictors.
struct DcPredictors {
    void (*of[2][2][kTxSizes])(u8* dst, ptrdiff_t stride, const u8* above, const u8* left);  // [left][above][size]
};

// `predictorOf<side, haveLeft, haveAbove>()` names each of them.
template <class PredictorOf>
consteval DcPredictors SVAC2DecInitIntraPredictorsInternal(PredictorOf predictorOf) {
    DcPredictors table = {};
    const auto enter = [&]<s32 kTxSize> {
        constexpr s32 kSide = 4 << kTxSize;
        table.of[0][0][kTxSize] = predictorOf.template operator()<kSide, false, false>();
        table.of[0][1][kTxSize] = predictorOf.template operator()<kSide, false, true>();
        table.of[1][0][kTxSize] = predictorOf.template operator()<kSide, true, false>();
        table.of[1][1][kTxSize] = predictorOf.template operator()<kSide, true, true>();
    };
    enter.template operator()<kTx4x4>();
    enter.template operator()<kTx8x8>();
    enter.template operator()<kTx16x16>();
    enter.template operator()<kTx32x32>();
    return table;
}

void SVAC2DecInitSSE2Functions(SVAC2DecKernelTable& table);
void SVAC2DecInitSSSE3Functions(SVAC2DecKernelTable& table);
void InstallEdgeFiltersSse2(SVAC2DecKernelTable& table);
void InstallDequantisersSse2(SVAC2DecKernelTable& table);

}  // namespace orv::svac2dec
