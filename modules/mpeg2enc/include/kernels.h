// The encoder's kernels; all forms give equal results.
#pragma once

#include "common/mpeg/quantiser_tables.h"
#include "common/mpegenc/frames.h"
#include "common/mpegenc/pixel_kernels.h"

namespace orv::mpeg2enc {

using namespace mpegenc;

// From samples to levels and back to the reconstruction. An inter block answers whether a level is left; if not, its
// levels may hold anything.
using IntraBlockKernel = void(const Samples& src, s16* levels, s32 qp, const Samples& rec);
using InterBlockKernel = bool(const Samples& src, const Samples& pred, s16* levels, s32 qp, const Samples& rec);
using ScanMaskKernel = u64(const s16* levels);

struct Mpeg2EncKernels {
    IntraBlockKernel* CodeIntraBlock;
    InterBlockKernel* CodeInterBlock;
    ScanMaskKernel* ScanMask;
    SadKernel* Mpeg2EncSAD16;
    Sad4PointKernel* MP4SAD16_4Point;
    DeviationKernel* MP4Deviation16x16;
    AverageKernel* PixAvgH17x16;
    AverageKernel* PixAvgV16x17;
    AverageKernel* Mpeg2EncPixAvgH;
    AverageKernel* Mpeg2EncPixAvgV;
    AverageKernel* Mpeg2EncPixAvgC;
};

extern Mpeg2EncKernels Mpeg2EncDspTable;

Mpeg2EncKernels Mpeg2EncKernelsFor(u32 cpuFlags);
// Selects the kernels, once for the process.
void Mpeg2EncGlobalInit();

IntraBlockKernel Mpeg2EncCodeIntraBlock_c, Mpeg2EncCodeIntraBlock_sse2;
InterBlockKernel Mpeg2EncCodeInterBlock_c, Mpeg2EncCodeInterBlock_sse2;
ScanMaskKernel Mpeg2EncScanMask_c, Mpeg2EncScanMask_sse2;

// The forward transform's cosines in 13 bits: even outputs weigh the sums of mirrored inputs, odd ones their
// differences. -3133 stands for -3134.
inline constexpr s16 kForwardFactors[8][4] = {
    {5792, 5792, 5792, 5792},   {8034, 6811, 4551, 1598},  {7568, 3134, -3133, -7568}, {6811, -1598, -8034, -4551},
    {5792, -5792, -5792, 5792}, {4551, -8034, 1598, 6811}, {3134, -7568, 7568, -3133}, {1598, -4551, 6811, -8034}};
constexpr s32 kForwardRowShift = 11, kForwardColumnShift = 15;

// Intra blocks are coded as differences from grey, with a DC of nine bits.
inline constexpr u8 kGreyRow[8] = {128, 128, 128, 128, 128, 128, 128, 128};
constexpr s32 kDcStep = 4;

// Intra levels are rounded up from five eighths of a step on.
constexpr s32 IntraRounding(s32 qp) {
    return (3 * qp + 2) >> 2;
}

}  // namespace orv::mpeg2enc
