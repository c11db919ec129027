// The table of portable kernels, and the choice of faster ones for the processor.
#include "runtime/include/cpu_features.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

// Holds the function pointers through which the decoder calls its sample kernels, and chooses them
// for the processor. SVAC2DecKernelsFor starts from the portable table and lets the instruction
// set steps replace entries, so whatever has no faster form keeps its portable one.
// SVAC2DecGlobalInit puts the result into the shared SVAC2DecDspTable, which the intra predictor
// builder reads when it calls a kernel. The three predictor arrays are indexed by transform size;
// their portable entries can repeat one function because the side is passed as an argument.
constexpr SVAC2DecKernelTable kPortableKernels = {
    .SVAC2DecAddLogo420Frame = SVAC2DecAddLogo420Frame_c,
    .SVAC2DecOutputRecImage = CopyPicture420_c,
    .SVAC2DecSaoOnBlock = SVAC2DecSaoOnBlock_c,
    .SVAC2DecFilterCompRegion = SVAC2DecFilterCompRegion_c,
    .SVAC2DecLPFHorizontal8Dual = SVAC2DecLPFHorizontal8Dual_c,
    .SVAC2DecLPFHorizontal4Dual = SVAC2DecLPFHorizontal4Dual_c,
    .SVAC2DecLPFHorizontal16 = SVAC2DecLPFHorizontal16_c,
    .SVAC2DecLPFHorizontal8 = SVAC2DecLPFHorizontal8_c,
    .SVAC2DecLPFHorizontal4 = SVAC2DecLPFHorizontal4_c,
    .SVAC2DecLPFVertical8Dual = SVAC2DecLPFVertical8Dual_c,
    .SVAC2DecLPFVertical4Dual = SVAC2DecLPFVertical4Dual_c,
    .SVAC2DecLPFVertical16Dual = SVAC2DecLPFVertical16Dual_c,
    .SVAC2DecLPFVertical16 = SVAC2DecLPFVertical16_c,
    .SVAC2DecLPFVertical8 = SVAC2DecLPFVertical8_c,
    .SVAC2DecLPFVertical4 = SVAC2DecLPFVertical4_c,
    .SVAC2DecIDct32x321024Add = SVAC2DecIDct32x321024Add_c,
    .SVAC2DecIDct32x3234Add = SVAC2DecIDct32x3234Add_c,
    .SVAC2DecIDct32x321Add = SVAC2DecIDct32x321Add_c,
    .SVAC2DecIHt16x16256Add = SVAC2DecIHt16x16256Add_c,
    .SVAC2DecIDct16x16256Add = SVAC2DecIDct16x16256Add_c,
    .SVAC2DecIDct16x1610Add = SVAC2DecIDct16x1610Add_c,
    .SVAC2DecIDct16x161Add = SVAC2DecIDct16x161Add_c,
    .SVAC2DecIHt8x864Add = SVAC2DecIHt8x864Add_c,
    .SVAC2DecIDct8x864Add = SVAC2DecIDct8x864Add_c,
    .SVAC2DecIDct8x812Add = SVAC2DecIDct8x812Add_c,
    .SVAC2DecIDct8x81Add = SVAC2DecIDct8x81Add_c,
    .SVAC2DecIHt4x416Add = SVAC2DecIHt4x416Add_c,
    .SVAC2DecIDct4x416Add = SVAC2DecIDct4x416Add_c,
    .SVAC2DecIDct4x41Add = SVAC2DecIDct4x41Add_c,
    .SVAC2DecDeQuant32x32 = SVAC2DecDeQuant32x32_c,
    .SVAC2DecDeQuant16x16 = SVAC2DecDeQuant16x16_c,
    .SVAC2DecDeQuant8x8 = SVAC2DecDeQuant8x8_c,
    .SVAC2DecDeQuant4x4 = SVAC2DecDeQuant4x4_c,
    .SVAC2DecConvolve8Avg = SVAC2DecConvolve8Avg_c,
    .SVAC2DecConvolve8 = SVAC2DecConvolve8_c,
    .SVAC2DecConvolve8AvgHoriz = SVAC2DecConvolve8AvgHoriz_c,
    .SVAC2DecConvolve8Horiz = SVAC2DecConvolve8Horiz_c,
    .SVAC2DecConvolve8AvgVert = SVAC2DecConvolve8AvgVert_c,
    .SVAC2DecConvolve8Vert = SVAC2DecConvolve8Vert_c,
    .SVAC2DecConvolveAvg = SVAC2DecConvolveAvg_c,
    .SVAC2DecConvolveCopy = SVAC2DecConvolveCopy_c,
    .SVAC2DecPredIntraHorAdi = SVAC2DecPredIntraHorAdi_c,
    .SVAC2DecPredIntraVertAdi = SVAC2DecPredIntraVertAdi_c,
    .SVAC2DecIntraPredDC = SVAC2DecIntraPredDC_c,
    .SVAC2DecPredIntraAngTable = {SVAC2DecPredIntraAngAdi_c, SVAC2DecPredIntraAngAdi_c, SVAC2DecPredIntraAngAdi_c,
                                  SVAC2DecPredIntraAngAdi_c},
    .SVAC2DecPredIntraPlaneTable = {SVAC2DecPredIntraPlaneAdi_c, SVAC2DecPredIntraPlaneAdi_c,
                                    SVAC2DecPredIntraPlaneAdi_c, SVAC2DecPredIntraPlaneAdi_c},
    .SVAC2DecPredIntraTmTable = {SVAC2DecPredIntraTmAdi_c, SVAC2DecPredIntraTmAdi_c, SVAC2DecPredIntraTmAdi_c,
                                 SVAC2DecPredIntraTmAdi_c},
};

}  // namespace

// Filled with the portable kernels from the start, so a call made before SVAC2DecGlobalInit still
// finds a kernel here.
SVAC2DecKernelTable SVAC2DecDspTable = kPortableKernels;

// Returns a table without installing it. With features of 0 the result is exactly the portable
// table.
SVAC2DecKernelTable SVAC2DecKernelsFor(u32 features) {
    SVAC2DecKernelTable table = kPortableKernels;
    // The order matters: where a later step sets the same entry as an earlier one, the later one
    // wins.
    if (features & VID_CPU_SSE2) SVAC2DecInitSSE2Functions(table);
    if (features & VID_CPU_SSSE3) SVAC2DecInitSSSE3Functions(table);
    if (features & VID_CPU_SSE41) table.SVAC2DecSaoOnBlock = SVAC2DecSaoOnBlock_sse4;
    return table;
}

void SVAC2DecGlobalInit() {
    // A local static is initialised once, even when several threads arrive together, and the comma
    // expression lets the assignment serve as its initialiser. Later calls leave the table alone.
    // Threads that use the kernels should start after this has returned, as their reads of the
    // table take no lock.
    [[maybe_unused]] static const bool SVAC2DecGlobalInitFlag =
        (SVAC2DecDspTable = SVAC2DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::svac2dec
