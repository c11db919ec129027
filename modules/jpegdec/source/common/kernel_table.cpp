// Chooses the decoder's kernels for the processor.
#include "jpegdec/include/jpeg_idct.h"
#include "runtime/include/cpu_features.h"

namespace orv::jpegdec {

JpegDecIdctKernel JpegDecIdctFunc = JpegDecIdct_c;

JpegDecIdctKernel JpegDecKernelFor(u32 features) {
    return features & VID_CPU_SSE2 ? JpegDecIdct_sse2 : JpegDecIdct_c;
}

void JpegDecGlobalInit() {
    [[maybe_unused]] static const bool once = (JpegDecIdctFunc = JpegDecKernelFor(VidCpuDetect()), true);
}

}  // namespace orv::jpegdec
