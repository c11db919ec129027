// Chooses the kernels for the processor.
#include "h265dec/include/kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv::h265dec {

H265DecKernelTable H265DecKernelsFor(u32 features) {
    // The portable kernels stand until a step below replaces them. The newest instruction set
    // comes last, so where two fill the same entry its kernel stays.
    H265DecKernelTable table = kPortableKernels;
    if (features & VID_CPU_SSE2) H265DecInitSSE2Functions(table);
    if (features & VID_CPU_SSSE3) H265DecInitSSSE3Functions(table);
    if (features & VID_CPU_SSE41) H265DecInitSSE4Functions(table);
    return table;
}

void H265DecGlobalInit() {
    // The initialiser of a local static runs once, even when threads arrive together, so later
    // calls leave the table alone.
    [[maybe_unused]] static const bool once = (H265DecDspTable = H265DecKernelsFor(VidCpuDetect()), true);
}

}  // namespace orv::h265dec
