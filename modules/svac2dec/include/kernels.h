// The table through which the decoder reaches its pixel kernels.
#pragma once

#include "common/h265/sao_block.h"
#include "common/picture/copy_picture.h"
#include "svac2dec/include/block_types.h"
#include "svac2dec/include/interpolation_filters.h"

namespace orv::svac2dec {

// ---- Overlays

struct SVAC2DecOverlayPicture {
    u8 *pu8Y, *pu8Cb, *pu8Cr;
    s32 l32YStride, l32ChromaStride;
};

struct SVAC2DecOverlay {
    const u8* pu8Samples;  // planar 4:2:0 without gaps
    const u8* pu8Alpha;    // a luma plane and one for both chroma planes: the weight that the picture keeps
    s32 l32Width, l32Height;
    s32 l32Top, l32Left;  // of the first sample that is not cropped; may lie outside the picture
    s32 l32CropTop, l32CropBottom, l32CropLeft, l32CropRight;
    s32 l32DstWidth, l32DstHeight;
};

using OverlayKernel = void(const SVAC2DecOverlayPicture& picture, const SVAC2DecOverlay& overlay);

// ---- In-loop filters

// The adaptive filter reaches kAlfRows up and down and kAlfColumns to both sides. Each of its weights but the last, the
// centre's, is shared by the two samples at plus and minus its place. Widths are multiples of 16.
constexpr s32 kAlfRows = 3;
constexpr s32 kAlfColumns = 4;
constexpr s32 kAlfPairs = 9;
constexpr s32 kAlfBits = 6;
struct AlfPlace {
    s32 row, column;
};
inline constexpr AlfPlace kAlfPlaces[kAlfPairs] = {{3, 0}, {2, 0}, {1, 1}, {1, 0}, {1, -1},
                                                   {0, 3}, {0, 2}, {0, 1}, {0, 4}};
using AlfWeights = s16[kAlfPairs + 1];
using AlfKernel = void(const s16* weights, const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width,
                       s32 height);

// The limits of one deblocking level, each repeated to fill a vector
struct alignas(16) SVAC2DecLoopFilterThresh {
    u8 u8EdgeLimit[16];
    u8 u8InnerLimit[16];
    u8 u8HevThresh[16];  // "high edge variance": above it the short filter leaves the outer samples alone
};

// `s` is the first sample below or right of an edge of 8 lines, or of two such segments in a row. The wide filter
// takes one level for its one or two segments.
using EdgeKernel = void(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits);
using DualEdgeKernel = void(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& first,
                            const SVAC2DecLoopFilterThresh& second);
using WideEdgeKernel = void(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits, s32 segments);

// ---- Residual: coefficients lie row by row and are aligned to 16 bytes

using TransformKernel = void(const s16* coefs, u8* dst, ptrdiff_t stride);
using HybridKernel = void(const s16* coefs, u8* dst, ptrdiff_t stride, SVAC2DecTxType type);
using DequantKernel = void(s16* coefs, const s16* dcAndAc, s32 shift);

// ---- Inter prediction: widths are 4, 8 or multiples of 16 up to 128, heights multiples of 4

// One direction of an interpolation. Those in a single direction have a phase other than 0.
struct ConvolveAxis {
    const InterpFilter* filter;
    s32 phase;
    s32 step;  // kPhases, unless the reference is scaled
};

using ConvolveKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& axis,
                            s32 width, s32 height);
using Convolve2dKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& x,
                              const ConvolveAxis& y, s32 width, s32 height);
using CopyKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width, s32 height);

// ---- Intra prediction: `above` and `left` hold 2 * side samples each, and above[-1] is the corner

using IntraKernel = void(u8* dst, ptrdiff_t stride, s32 side, const u8* above, const u8* left);
using AngularKernel = void(u8* dst, ptrdiff_t stride, s32 mode, s32 side, const u8* above, const u8* left);
using DcKernel = void(u8* dst, ptrdiff_t stride, s32 txSize, const u8* above, const u8* left, bool haveAbove,
                      bool haveLeft);

struct SVAC2DecKernelTable {
    OverlayKernel* SVAC2DecAddLogo420Frame;
    CopyPicture420Kernel* SVAC2DecOutputRecImage;
    h265::SaoBlockKernel* SVAC2DecSaoOnBlock;
    AlfKernel* SVAC2DecFilterCompRegion;

    // By the direction of the edge
    DualEdgeKernel *SVAC2DecLPFHorizontal8Dual, *SVAC2DecLPFHorizontal4Dual;
    WideEdgeKernel* SVAC2DecLPFHorizontal16;
    EdgeKernel *SVAC2DecLPFHorizontal8, *SVAC2DecLPFHorizontal4;
    DualEdgeKernel *SVAC2DecLPFVertical8Dual, *SVAC2DecLPFVertical4Dual;
    EdgeKernel *SVAC2DecLPFVertical16Dual, *SVAC2DecLPFVertical16;
    EdgeKernel *SVAC2DecLPFVertical8, *SVAC2DecLPFVertical4;

    // The size is followed by the number of scan positions that may hold coefficients.
    TransformKernel *SVAC2DecIDct32x321024Add, *SVAC2DecIDct32x3234Add, *SVAC2DecIDct32x321Add;
    HybridKernel* SVAC2DecIHt16x16256Add;
    TransformKernel *SVAC2DecIDct16x16256Add, *SVAC2DecIDct16x1610Add, *SVAC2DecIDct16x161Add;
    HybridKernel* SVAC2DecIHt8x864Add;
    TransformKernel *SVAC2DecIDct8x864Add, *SVAC2DecIDct8x812Add, *SVAC2DecIDct8x81Add;
    HybridKernel* SVAC2DecIHt4x416Add;
    TransformKernel *SVAC2DecIDct4x416Add, *SVAC2DecIDct4x41Add;
    DequantKernel *SVAC2DecDeQuant32x32, *SVAC2DecDeQuant16x16, *SVAC2DecDeQuant8x8, *SVAC2DecDeQuant4x4;

    // "Avg" averages the prediction into the destination.
    Convolve2dKernel *SVAC2DecConvolve8Avg, *SVAC2DecConvolve8;
    ConvolveKernel *SVAC2DecConvolve8AvgHoriz, *SVAC2DecConvolve8Horiz;
    ConvolveKernel *SVAC2DecConvolve8AvgVert, *SVAC2DecConvolve8Vert;
    CopyKernel *SVAC2DecConvolveAvg, *SVAC2DecConvolveCopy;

    IntraKernel *SVAC2DecPredIntraHorAdi, *SVAC2DecPredIntraVertAdi;
    DcKernel* SVAC2DecIntraPredDC;
    AngularKernel* SVAC2DecPredIntraAngTable[kTxSizes];
    IntraKernel* SVAC2DecPredIntraPlaneTable[kTxSizes];
    IntraKernel* SVAC2DecPredIntraTmTable[kTxSizes];
};

extern SVAC2DecKernelTable SVAC2DecDspTable;

// The kernels for a processor with these VidCpuFlags.
SVAC2DecKernelTable SVAC2DecKernelsFor(u32 features);

// Fills the table for this processor, once for the process.
void SVAC2DecGlobalInit();

}  // namespace orv::svac2dec
