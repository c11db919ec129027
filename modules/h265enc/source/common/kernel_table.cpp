// Chooses the encoder's kernels for the processor.
#include "h265enc/include/intra_forms.h"
#include "h265enc/include/kernel_forms.h"
#include "runtime/include/cpu_features.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// The angular kernel is assembled from a predictor and a transposition, here both in their
// portable forms.
constexpr auto H265EncIntraPredAng_c = H265EncIntraPredAng<IntraAngular, TransposeBlock>;

// H265EncKernelsFor starts from a copy of this table, so a kernel that no instruction set replaces
// still has a function. Leaving an entry out is legal C++, so a new member needs its line here, in
// the order of declaration. The intra tables have one entry per block size from 4x4 to 64x64; the
// portable functions take the size as an argument, so one fills all five.
constexpr H265EncKernelTable kPortableKernels = {
    .H265EncCalcHADs8x8 = H265EncCalcHADs8x8_c,
    .H265EncCalcHADs4x4 = H265EncCalcHADs4x4_c,
    .H265EncCalcSad = CalcSad_c,
    .H265EncGetSSE = H265EncGetSSE_c,
    .H265EncSaveBuf = H265EncSaveBuf_c,
    .H265EncGetResi = H265EncGetResi_c,
    .H265EncSetMvValue = H265EncSetMvValue_c,
    .H265EncFastForwardDst = FastForwardDst_c,
    .H265EncPartialButterfly4 = PartialButterfly4_c,
    .H265EncPartialButterfly8 = PartialButterfly8_c,
    .H265EncPartialButterfly16 = PartialButterfly16_c,
    .H265EncPartialButterfly32 = PartialButterfly32_c,
    .H265EncQuant = Quant_c,
    .H265EncDeQuant = Dequantise,
    .H265EncFastInverseDst = InverseTransform<4, true>,
    .H265EncPartialButterflyInverse4 = InverseTransform<4>,
    .H265EncPartialButterflyInverse8 = InverseTransform<8>,
    .H265EncPartialButterflyInverse16 = InverseTransform<16>,
    .H265EncPartialButterflyInverse32 = InverseTransform<32>,
    .H265EncFilterYMC = FilterSamples<kLumaTaps>,
    .H265EncFilterCMC = FilterSamples<kChromaTaps>,
    .H265EncFilterYHor = FilterToIntermediate<kLumaTaps>,
    .H265EncFilterCHor = FilterToIntermediate<kChromaTaps>,
    .H265EncFilterYVer = FilterIntermediate<kLumaTaps>,
    .H265EncFilterCVer = FilterIntermediate<kChromaTaps>,
    .H265EncFilterCopyVer = RoundIntermediate,
    .H265EncFrameFilterYMC = H265EncFrameFilterYMC_c,
    .H265EncFrameFilterYHor = H265EncFrameFilterYHor_c,
    .H265EncFrameFilterYVer = H265EncFrameFilterYVer_c,
    .H265EncFrameFilterCopyVer = H265EncFrameFilterCopyVer_c,
    .H265EncIntraPred3tapFilter = SmoothReferences,
    .H265EncIntraPredPlanarTable = {IntraPlanar, IntraPlanar, IntraPlanar, IntraPlanar, IntraPlanar},
    .H265EncIntraPredDCTable = {IntraDc, IntraDc, IntraDc, IntraDc, IntraDc},
    .H265EncIntraPredAngTable = {H265EncIntraPredAng_c, H265EncIntraPredAng_c, H265EncIntraPredAng_c,
                                 H265EncIntraPredAng_c, H265EncIntraPredAng_c},
    .IntraPredAng_NoTranspose = IntraAngular,
    .H265EncPredIntraAngs16 = H265EncPredIntraAngs16_c,
    .H265EncTranspose = TransposeBlock,
    .H265EncEdgeFilterLumaV = FilterLumaEdge<true>,
    .H265EncEdgeFilterLumaH = FilterLumaEdge<false>,
    .H265EncEdgeFilterChromaV = FilterChromaEdge<true>,
    .H265EncEdgeFilterChromaH = FilterChromaEdge<false>,
    .H265EncCalcSAOStatsBlock = H265EncCalcSAOStatsBlock_c,
    .H265EncCalcSaoStatsCUOrg = H265EncCalcSaoStatsCUOrg_c,
    .H265EncSaoBlock = SaoBlock,
    .H265EncRecognizer = AddResidual,
    .H265EncFilterCopyHor = H265DecBiMemCopyStride_c,
};

}  // namespace

// Starts with the portable kernels, so calls made before H265EncGlobalInit still reach a function.
H265EncKernelTable H265EncDspTable = kPortableKernels;

// Works on a copy and leaves H265EncDspTable alone, so a table for fewer features can be built
// beside the active one.
H265EncKernelTable H265EncKernelsFor(u32 features) {
    H265EncKernelTable table = kPortableKernels;
    // The sets are laid over one another from old to new, so where two provide the same kernel the
    // newer one stays. Each bit is tested by itself, and with none of them set the table stays
    // portable.
    if (features & VID_CPU_SSE) H265EncInitSSEFunctions(table);
    if (features & VID_CPU_SSE2) H265EncInitSSE2Functions(table);
    if (features & VID_CPU_SSSE3) H265EncInitSSSE3Functions(table);
    if (features & VID_CPU_SSE41) H265EncInitSSE4Functions(table);
    return table;
}

void H265EncGlobalInit() {
    // The static makes the assignment run once, and other callers wait until it is done. Code that
    // only reads the table does not wait, so this call has to come before the threads that encode.
    [[maybe_unused]] static const bool H265EncGlobalInitFlag =
        (H265EncDspTable = H265EncKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::h265enc
