// Chooses the kernels for the processor.
#include "h265dec/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::h265dec {

void H265DecSelectKernels(u32 features) {
    H265DecInitPortableFunctions(H265DecDspTable);
    if (features & VID_CPU_SSE2) H265DecInitSSE2Functions(H265DecDspTable);
    if (features & VID_CPU_SSSE3) H265DecInitSSSE3Functions(H265DecDspTable);
    if (features & VID_CPU_SSE41) H265DecInitSSE4Functions(H265DecDspTable);
}

void H265DecGlobalInit() {
    [[maybe_unused]] static const bool once = (H265DecSelectKernels(VidCpuDetect()), true);
}

}  // namespace orv::h265dec
