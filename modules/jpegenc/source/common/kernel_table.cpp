// Chooses the encoder's kernels for the processor.
#include "jpegenc/include/jpeg_block.h"
#include "runtime/include/cpu_features.h"

namespace orv::jpegenc {

JpegEncBlockKernel JpegEncBlockFunc = JpegEncBlock_c;

JpegEncBlockKernel JpegEncKernelFor(u32 features) {
    return features & VID_CPU_SSE2 ? JpegEncBlock_sse2 : JpegEncBlock_c;
}

void JpegEncGlobalInit() {
    [[maybe_unused]] static const bool once = (JpegEncBlockFunc = JpegEncKernelFor(VidCpuDetect()), true);
}

}  // namespace orv::jpegenc
