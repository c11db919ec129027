// Chooses the resizer's row kernels for the processor.
#include "imagelib/source/x86/resizer_rows.h"
#include "runtime/include/cpu_features.h"

namespace orv::resizer {

RowKernels RowKernelsFor(u32 features) {
    // Kernels that no processor flag replaces stay portable; with SSE2 alone that includes
    // ScaleRow.
    RowKernels rows = kPortableRows;
    if (features & VID_CPU_SSE2) {
        rows.BlendEighths = BlendEighths_sse2;
        rows.BlendSixtyFourths = BlendSixtyFourths_sse2;
        rows.SplitPairs = SplitPairs_sse2;
        rows.JoinPairs = JoinPairs_sse2;
    }
    if (features & VID_CPU_SSSE3) rows.ScaleRow = ScaleRow_ssse3;
    return rows;
}

bool RoundsWeights() {
    // Tests the same flag that selects ScaleRow_ssse3, so weights and kernel agree.
    static const bool roundsWeights = VidCpuDetect() & VID_CPU_SSSE3;
    return roundsWeights;
}

ImgResizerWork WorkFor(u8* scratch) {
    // Static, because the returned work keeps a pointer to the table.
    static const RowKernels rows = RowKernelsFor(VidCpuDetect());
    return {&rows, scratch, RoundsWeights()};
}

}  // namespace orv::resizer
