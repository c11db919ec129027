// Chooses the decoder's kernels for the processor.
#include "jpegdec/include/jpeg_idct.h"
#include "runtime/include/cpu_features.h"

namespace orv::jpegdec {

JpegDecIdctKernel JpegDecIdctFunc = JpegDecIdct_c;

namespace {

void JpegDecInitSSE2Functions() {
    JpegDecIdctFunc = JpegDecIdct_sse2;
}

}  // namespace

void JpegDecGlobalInit() {
    static const bool once = [] {
        if (VidCpuDetect() & VID_CPU_SSE2) JpegDecInitSSE2Functions();
        return true;
    }();
    static_cast<void>(once);
}

}  // namespace orv::jpegdec
