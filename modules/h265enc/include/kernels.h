// The table through which the encoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; H265EncGlobalInit replaces slots by the fastest form that the processor runs. Every form gives the same
// result, and none reads beyond the block of a source, which may lie at the end of the host's memory.
#pragma once

#include <cstring>

#include "common/h265/edge_filters.h"
#include "common/h265/interpolation.h"
#include "common/h265/intra_prediction.h"
#include "common/h265/inverse_transforms.h"
#include "common/h265/sao_block.h"
#include "h265enc/include/planes.h"
#include "h265enc/include/quantiser.h"
#include "h265enc/include/sao.h"

namespace orv::h265enc {

using HadamardKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB);
using SadKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 width, s32 height);
using SquaredErrorKernel = u32(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 size);
using ForwardKernel = void(s16* coefficients, ConstPlane source, ConstPlane prediction);
using QuantKernel = bool(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser);
using SaoEdgeStatsKernel = void(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride,
                                s32 width, s32 height, ptrdiff_t neighbour, H265EncSaoClass* categories);

struct H265EncKernelTable {
    // The magnitudes of the Hadamard transform of a - b: a quarter and half of their sum, rounded
    HadamardKernel* H265EncCalcHADs8x8;
    HadamardKernel* H265EncCalcHADs4x4;
    // Sides are multiples of 4
    SadKernel* H265EncCalcSad;
    SquaredErrorKernel* H265EncGetSSE;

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

    h265::IntraKernel *H265EncIntraPredPlanar, *H265EncIntraPredDC;
    h265::IntraAngularKernel* IntraPredAng_NoTranspose;
    h265::TransposeKernel* H265EncTranspose;

    // Of vertical and of horizontal edges
    h265::LumaEdgeKernel *H265EncEdgeFilterLumaV, *H265EncEdgeFilterLumaH;
    h265::ChromaEdgeKernel *H265EncEdgeFilterChromaV, *H265EncEdgeFilterChromaH;

    // Adds a rectangle of up to 64 rows to the four categories of the edge class whose neighbours lie at plus and minus
    // `neighbour`
    SaoEdgeStatsKernel* H265EncCalcSaoEdgeStats;
    h265::SaoBlockKernel* H265EncSaoBlock;
};

extern H265EncKernelTable H265EncDspTable;

// Selects the kernels, once for the process; every Open calls it.
void H265EncGlobalInit();

// The table for a processor with these VidCpuFlags.
H265EncKernelTable H265EncKernelsFor(u32 features);

// Adds a rectangle of up to 64x64 to the 32 bands. It has no faster form.
void H265EncCalcSaoBandStats_c(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride,
                               s32 width, s32 height, H265EncSaoClass* bands);

// Even widths up to 64.
void H265EncMemCopyStride(Plane to, ConstPlane from, s32 width, s32 height);

inline void H265EncSaveBuf(Plane to, ConstPlane from, s32 size) {
    H265EncMemCopyStride(to, from, size, size);
}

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
