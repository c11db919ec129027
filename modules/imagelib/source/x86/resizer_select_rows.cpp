// Chooses the resizer's row kernels for the processor.
#include "imagelib/source/x86/resizer_rows.h"
#include "runtime/include/cpu_features.h"

namespace orv::resizer {
namespace {

RowKernels SelectRows(u32 cpu) {
    RowKernels rows = kPortableRows;
    if (cpu & VID_CPU_SSE2) {
        rows.BlendEighths = BlendEighths_sse2;
        rows.BlendSixtyFourths = BlendSixtyFourths_sse2;
        rows.SplitPairs = SplitPairs_sse2;
        rows.JoinPairs = JoinPairs_sse2;
    }
    if (cpu & VID_CPU_SSSE3) rows.ScaleRow = ScaleRow_ssse3;
    return rows;
}

}  // namespace

ImgResizerWork SelectWork(u8* scratch) {
    static const RowKernels rows = SelectRows(VidCpuDetect());
    static const bool roundsWeights = VidCpuDetect() & VID_CPU_SSSE3;
    return {&rows, scratch, roundsWeights};
}

}  // namespace orv::resizer
