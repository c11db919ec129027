// The tables through which the decoder reaches its kernels: one set for the whole process. They start out with the
// portable kernels; H265DecGlobalInit replaces slots by the fastest form that the processor runs. Every form gives the
// same result. Strides count elements. Predictions are written into the picture, and residuals are added to them there.
#pragma once

#include "common/h265/edge_filters.h"
#include "common/h265/interpolation.h"
#include "common/h265/intra_prediction.h"
#include "common/h265/inverse_transforms.h"
#include "common/h265/sao_block.h"
#include "common/picture/copy_picture.h"
#include "h265dec/include/slice_header.h"

namespace orv::h265dec {

// Which of the areas around a block SAO may compare with.
struct H265DecSaoBorders {
    bool left, right, top, bottom, topLeft, topRight, bottomLeft, bottomRight;
};

// A block of up to 64x64 that gets its offsets in place, and the neighbours as they were before they got theirs.
struct H265DecSaoBlock {
    u8* samples;
    ptrdiff_t stride;
    s32 width, height;
    H265DecSaoBorders borders;
    const u8* above;  // from [-1] to [width]
    const u8* left;   // a column; null when the picture still has it
};

// One plane: eight lines in two halves, or four lines. A tc of 0 changes nothing.
using ChromaEdgeKernel = void(u8* edge, ptrdiff_t stride, s32 tc0, s32 tc1);
using ShortChromaEdgeKernel = void(u8* edge, ptrdiff_t stride, s32 tc);
using SaoInPlaceKernel = void(const h265::SaoOffsets& sao, const H265DecSaoBlock& block);
// Coefficients outside the first `extent` rows and columns are zero.
using ResidualKernel = void(u8* dst, ptrdiff_t stride, const s16* coefficients, s32 extent);
using DeQuantKernel = void(s16* coefficients, const s16* levels, s32 qp);
using CopyBlockKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height);
using SmoothKernel = void(h265::IntraReferences& out, const h265::IntraReferences& in, s32 log2Size, bool strong);

// Into intermediates: one fraction, the vertical pass of two fractions
using FilterPreciselyKernel = void(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                   s32 height, s32 fraction, bool vertical);
using RefilterKernel = void(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                            s32 fraction);
// From intermediates into samples
using AverageKernel = void(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                           s32 height);
using WeighOneKernel = void(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                            H265DecWpEntry entry, s32 log2Denominator);
using WeighTwoKernel = void(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                            s32 height, H265DecWpEntry ofA, H265DecWpEntry ofB, s32 log2Denominator);

struct H265DecKernelTable {
    h265::LumaEdgeKernel *H265DecEdgeFilterLumaVer8x8In, *H265DecEdgeFilterLumaHor8x8In;
    ChromaEdgeKernel *H265DecEdgeFilterChromaVer8x8In, *H265DecEdgeFilterChromaHor8x8In;
    ShortChromaEdgeKernel *H265DecEdgeFilterChromaVer4x4In, *H265DecEdgeFilterChromaHor4x4In;
    SaoInPlaceKernel* H265DecProcessSAOCUOrg;

    ResidualKernel *H265DecITransformSkip4, *H265DecFastInverseDst;
    ResidualKernel *H265DecPartialButterflyInverse4, *H265DecPartialButterflyInverse8,
        *H265DecPartialButterflyInverse16, *H265DecPartialButterflyInverse32;

    // Into samples: whole positions, one fraction, and the two passes of two fractions
    CopyBlockKernel* H265DecMemCopyStride;
    h265::FilterSamplesKernel *H265DecFilterYMC, *H265DecFilterCMC;
    h265::FilterToIntermediateKernel *H265DecFilterLumaHor, *H265DecFilterCHor;
    h265::FilterIntermediateKernel *H265DecFilterLumaVer, *H265DecFilterCVer;
    // The same into intermediates, which are then averaged or weighted
    h265::ScaleSamplesKernel* H265DecBiMemCopyStride;
    FilterPreciselyKernel *H265DecBiFilterYMC, *H265DecBiFilterCMC;
    h265::FilterToIntermediateKernel *H265DecBiFilterLumaHor, *H265DecBiFilterCHor;
    RefilterKernel *H265DecBiFilterLumaVer, *H265DecBiFilterCVer;
    AverageKernel* H265DecGetWeightedAverage;
    WeighOneKernel* H265DecAddWeightUni;
    WeighTwoKernel* H265DecAddWeightBi;

    SmoothKernel* H265DecInitRefLuma;
    // For blocks of 4 << i samples. No stream has those of 64, whose entries stay portable.
    std::array<h265::IntraKernel*, 5> H265DecIntraPredPlanarTable, H265DecIntraPredDCTable;
    std::array<h265::IntraAngularKernel*, 5> H265DecIntraPredAngTable;  // horizontal modes come out transposed
    h265::TransposeKernel* H265DecIntraPredictTranspose;

    CopyPicture420Kernel* H265DecOutputRecImageFunc;

    // Only tests read these. The decoder clips, fills and scales levels inline, by the same rules, and streams skip the
    // transform of 4x4 blocks alone.
    s32 (*H265DecClip3)(s32 low, s32 high, s32 value);
    s32 (*H265DecClip1)(s32 value);
    void (*H265DecMemCopy)(u8* dst, const u8* src, s32 count);
    void (*H265DecMemSet)(u8* dst, s32 value, s32 count);
    DeQuantKernel *H265DecDeQuant4x4, *H265DecDeQuant8x8, *H265DecDeQuant16x16, *H265DecDeQuant32x32;
    h265::AddResidualKernel* H265DecRecognizer;
    h265::RoundIntermediateKernel* H265DecFilterCopyVer;
    h265::ScaleSamplesKernel* H265DecFilterCopyHor;
    h265::SaoBlockKernel* H265DecProcessSAOBlock;
    ResidualKernel *H265DecITransformSkip8, *H265DecITransformSkip16, *H265DecITransformSkip32;
};

extern H265DecKernelTable H265DecDspTable;

void H265DecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
H265DecKernelTable H265DecKernelsFor(u32 features);

extern const H265DecKernelTable kPortableKernels;
void H265DecInitSSE2Functions(H265DecKernelTable& table);
void H265DecInitSSSE3Functions(H265DecKernelTable& table);
void H265DecInitSSE4Functions(H265DecKernelTable& table);

}  // namespace orv::h265dec
