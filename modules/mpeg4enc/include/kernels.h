// The encoder's kernels. The transforms of the SSE2 and SSSE3 forms are those of AP-922, so their levels and samples
// differ a little from the portable ones; all other forms give equal results.
#pragma once

#include "common/bits/bit_writer.h"
#include "common/mpegenc/frames.h"
#include "common/mpegenc/pixel_kernels.h"

namespace orv::mpeg4enc {

using namespace mpegenc;

using ResidualWriter = void(const s16* levels, BitWriter& writer);
// The sum of differences, and the deviation of cur.
using SadIntraKernel = u32(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* deviation);
// Both planes of half samples around a macroblock, and the sums at their four positions: left, right, up, down.
using HalfPlanesKernel = void(const u8* ref, ptrdiff_t refStride, u8* hPlane, ptrdiff_t hStride, u8* vPlane,
                              ptrdiff_t vStride, s32 rounding);
using HalfSadKernel = void(const u8* cur, ptrdiff_t curStride, const u8* vPlane, ptrdiff_t vStride, const u8* hPlane,
                           ptrdiff_t hStride, s32* sad);
using ChromaAverageKernel = void(const u8* srcU, const u8* srcV, u8* dstU, u8* dstV, ptrdiff_t srcStride,
                                 ptrdiff_t dstStride, s32 rounding);
// From samples to levels and back to the reconstruction. A dcScaler of 0 codes an inter block; an intra block has no
// prediction. Answers 1 when a level other than an intra DC is left; else the AC levels may hold anything.
// rec may be src.
using TransformKernel = u32(const Samples& src, const Samples& pred, s16* levels, s32 qp, s32 dcScaler,
                            const Samples& rec);
// The same for four luma blocks; block 0 answers in bit 3.
using TransformMultiKernel = u32(const Samples& src, const Samples* pred, s16 (*levels)[64], s32 qp, s32 dcScaler,
                                 const Samples& rec);

// Fills, copies and the frames' margins need no choice of form, and have no slots.
struct Mp4EncKernels {
    ResidualWriter* MP4EncBsWriteIntraBlockResidual;
    ResidualWriter* MP4EncBsWriteInterBlockResidual;
    SadIntraKernel* MP4EncSAD16x16Intra;
    HalfPlanesKernel* MP4EncPixAvgHV;
    HalfSadKernel* MP4HalfSAD4Point;
    AverageKernel* PixAvgC8x8;
    ChromaAverageKernel* PixAvgV8x8UV;
    ChromaAverageKernel* PixAvgH8x8UV;
    AverageKernel* PixAvgV8x9;
    AverageKernel* PixAvgH9x8;
    SadKernel* MP4SAD16x16;
    DeviationKernel* MP4Deviation16x16;
    Sad4PointKernel* MP4SAD16_4Point;
    SadKernel* MP4SAD8x8;
    Sad4PointKernel* MP4SAD8_4Point;
    TransformMultiKernel* Mp4TransformMulti;
    TransformKernel* MP4Transform;

    // Only tests read these.
    AverageKernel *PixAvgV16x17, *PixAvgH17x16;
};

extern Mp4EncKernels Mp4EncDspTable;

Mp4EncKernels Mp4EncKernelsFor(u32 cpuFlags);
// Selects the kernels, once for the process.
void MP4EncGlobalInit();

ResidualWriter MP4EncBsWriteIntraBlockResidual_c, MP4EncBsWriteIntraBlockResidual_sse2;
ResidualWriter MP4EncBsWriteInterBlockResidual_c, MP4EncBsWriteInterBlockResidual_sse2,
    MP4EncBsWriteInterBlockResidual_ssse3;
SadIntraKernel MP4EncSAD16x16Intra_c, MP4EncSAD16x16Intra_ssse3;  // the first goes through the table
HalfPlanesKernel MP4EncPixAvgHV_c, MP4EncPixAvgHV_sse2;
HalfSadKernel MP4HalfSAD4Point_c, MP4HalfSAD4Point_sse2;
ChromaAverageKernel PixAvgV8x8UV_c, PixAvgV8x8UV_sse2, PixAvgH8x8UV_c, PixAvgH8x8UV_sse2;
SadKernel MP4SAD8x8_c, MP4SAD8x8_sse2;
Sad4PointKernel MP4SAD8_4Point_c, MP4SAD8_4Point_sse2;
TransformKernel MP4Transform_c, Mp4Transform_sse2, Mp4Transform_ssse3;
TransformMultiKernel Mp4TransformMulti_c, Mp4TransformMulti_sse2, Mp4TransformMulti_ssse3;

// Every form of Mp4TransformMulti, from the same form of MP4Transform.
template <TransformKernel kTransform>
u32 TransformLumaBlocks(const Samples& src, const Samples* pred, s16 (*levels)[64], s32 qp, s32 dcScaler,
                        const Samples& rec) {
    u32 pattern = 0;
    for (s32 block = 0; block < 4; ++block)
        pattern =
            2 * pattern + kTransform(src.Quarter(block), pred[block], levels[block], qp, dcScaler, rec.Quarter(block));
    return pattern;
}

}  // namespace orv::mpeg4enc
