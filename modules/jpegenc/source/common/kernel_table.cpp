// Chooses the encoder's kernels for the processor.
#include "jpegenc/include/jpeg_block.h"
#include "runtime/include/cpu_features.h"

namespace orv::jpegenc {

JpegEncBlockKernel JpegEncBlockFunc = JpegEncBlock_c;

namespace {

void JpegEncInitSSE2Functions() {
    JpegEncBlockFunc = JpegEncBlock_sse2;
}

}  // namespace

void JpegEncGlobalInit() {
    static const bool once = [] {
        if (VidCpuDetect() & VID_CPU_SSE2) JpegEncInitSSE2Functions();
        return true;
    }();
    static_cast<void>(once);
}

}  // namespace orv::jpegenc
