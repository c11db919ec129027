// The entries of the kernel table that have an SSE2 form.
#include "h264enc/source/x86/install_simd.h"

namespace orv::h264enc {

void H264EncInitSSE2Functions(H264EncKernels& kernels) {
    InstallVectorKernels(kernels);
}

}  // namespace orv::h264enc
