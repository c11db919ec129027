// The table through which the encoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; H265EncGlobalInit replaces slots by the fastest form that the processor runs. Every form gives the same
// result, and none reads beyond the block of a source, which may lie at the end of the host's memory.
#pragma once

#include "common/h265/edge_filters.h"
#include "common/h265/interpolation.h"
#include "common/h265/intra_prediction.h"
#include "common/h265/inverse_transforms.h"
#include "common/h265/sao_block.h"
#include "h265enc/include/coding_unit.h"
#include "h265enc/include/planes.h"
#include "h265enc/include/quantiser.h"
#include "h265enc/include/sao.h"

namespace orv::h265enc {

using HadamardKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB);
using SadKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 width, s32 height);
using SquaredErrorKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 size);
using ForwardKernel = void(s16* coefficients, ConstPlane source, ConstPlane prediction);
using QuantKernel = bool(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser);
using ResidualKernel = void(s16* residual, ConstPlane source, ConstPlane prediction, s32 size);
using SaveKernel = void(Plane to, ConstPlane from, s32 size);
using FillKernel = void(PlaneOf<H265EncPartition> partitions, s32 columns, s32 rows, H265EncPartition value);

constexpr s32 kHalfSample = 2;  // in quarters
template <class Out, class In>
using PlaneKernel = void(Out* dst, const In* src, ptrdiff_t stride, s32 rows);

struct H265EncLumaReferences {
    h265::IntraReferences plain, smoothed;
};
using SmoothKernel = void(h265::IntraReferences& out, const h265::IntraReferences& in, s32 log2Size, bool strong);
using SevenAnglesKernel = void(u8* blocks, const H265EncLumaReferences& references);

using SaoBlockStatsKernel = H265EncSaoStats(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open);
using SaoCtuStatsKernel = H265EncSaoStats(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open,
                                          bool chroma);

constexpr s32 kIntraSizes = 5;  // 4x4 to 64x64
inline constexpr u8 H265EncAngs16Modes[7] = {6, 10, 14, 18, 22, 26, 30};

struct H265EncKernelTable {
    // The magnitudes of the Hadamard transform of a - b: a quarter and half of their sum, rounded
    HadamardKernel* H265EncCalcHADs8x8;
    HadamardKernel* H265EncCalcHADs4x4;
    // Sides are multiples of 4
    SadKernel* H265EncCalcSad;
    SquaredErrorKernel* H265EncGetSSE;

    // Squares of 4 to 32: a copy; and source - prediction, row after row, a step that the transforms' fast forms take
    // themselves
    SaveKernel* H265EncSaveBuf;
    ResidualKernel* H265EncGetResi;
    // One value for a rectangle of the map
    FillKernel* H265EncSetMvValue;

    // The transform of source - prediction, row after row
    ForwardKernel* H265EncFastForwardDst;
    ForwardKernel* H265EncPartialButterfly4;
    ForwardKernel* H265EncPartialButterfly8;
    ForwardKernel* H265EncPartialButterfly16;
    ForwardKernel* H265EncPartialButterfly32;
    // Tells whether a level is not 0; if none is, the levels need not be written
    QuantKernel* H265EncQuant;
    h265::DequantiseKernel* H265EncDeQuant;
    h265::InverseTransformKernel* H265EncFastInverseDst;
    h265::InverseTransformKernel* H265EncPartialButterflyInverse4;
    h265::InverseTransformKernel* H265EncPartialButterflyInverse8;
    h265::InverseTransformKernel* H265EncPartialButterflyInverse16;
    h265::InverseTransformKernel* H265EncPartialButterflyInverse32;

    // Luma and chroma interpolation: in one pass; the first and the second of two; no second
    h265::FilterSamplesKernel *H265EncFilterYMC, *H265EncFilterCMC;
    h265::FilterToIntermediateKernel *H265EncFilterYHor, *H265EncFilterCHor;
    h265::FilterIntermediateKernel *H265EncFilterYVer, *H265EncFilterCVer;
    h265::RoundIntermediateKernel* H265EncFilterCopyVer;
    // The same at half a sample, for whole rows of planes with one stride, a multiple of 16; the single pass is
    // vertical
    PlaneKernel<u8, u8>* H265EncFrameFilterYMC;
    PlaneKernel<s16, u8>* H265EncFrameFilterYHor;
    PlaneKernel<u8, s16>*H265EncFrameFilterYVer, *H265EncFrameFilterCopyVer;

    SmoothKernel* H265EncIntraPred3tapFilter;
    // By log2 of the side less 2. The angular modes come out upright here
    h265::IntraKernel *H265EncIntraPredPlanarTable[kIntraSizes], *H265EncIntraPredDCTable[kIntraSizes];
    h265::IntraAngularKernel* H265EncIntraPredAngTable[kIntraSizes];
    h265::IntraAngularKernel* IntraPredAng_NoTranspose;
    // The H265EncAngs16Modes of a 16x16 block, one block behind the other; the first three are transposed
    SevenAnglesKernel* H265EncPredIntraAngs16;
    h265::TransposeKernel* H265EncTranspose;

    // Of vertical and of horizontal edges
    h265::LumaEdgeKernel *H265EncEdgeFilterLumaV, *H265EncEdgeFilterLumaH;
    h265::ChromaEdgeKernel *H265EncEdgeFilterChromaV, *H265EncEdgeFilterChromaH;

    // Of a square block: all samples that SAO may change, or all but a margin at the right and the bottom
    SaoBlockStatsKernel* H265EncCalcSAOStatsBlock;
    SaoCtuStatsKernel* H265EncCalcSaoStatsCUOrg;
    h265::SaoBlockKernel* H265EncSaoBlock;

    // Only tests read these.
    h265::AddResidualKernel* H265EncRecognizer;      // prediction + residual
    h265::ScaleSamplesKernel* H265EncFilterCopyHor;  // interpolation without a first pass
};

extern H265EncKernelTable H265EncDspTable;

// Selects the kernels, once for the process; every Open calls it.
void H265EncGlobalInit();

// The table for a processor with these VidCpuFlags.
H265EncKernelTable H265EncKernelsFor(u32 features);

// Even widths up to 64.
void H265EncMemCopyStride(Plane to, ConstPlane from, s32 width, s32 height);

inline u32 CalcSad(ConstPlane a, ConstPlane b, s32 width, s32 height) {
    return H265EncDspTable.H265EncCalcSad(a.samples, a.stride, b.samples, b.stride, width, height);
}

// In tiles of 8x8 where those fit, else of 4x4.
inline u32 CalcSatd(ConstPlane a, ConstPlane b, s32 width, s32 height) {
    const s32 tile = (width | height) & 4 ? 4 : 8;
    HadamardKernel* const kernel = tile == 8 ? H265EncDspTable.H265EncCalcHADs8x8 : H265EncDspTable.H265EncCalcHADs4x4;
    u32 sum = 0;
    for (s32 y = 0; y < height; y += tile)
        for (s32 x = 0; x < width; x += tile)
            sum += kernel(a.At(x, y).samples, a.stride, b.At(x, y).samples, b.stride);
    return sum;
}

}  // namespace orv::h265enc
