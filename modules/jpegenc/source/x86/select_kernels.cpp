/*
 * Starts with the portable block kernel and changes to the SSE2 form, once per process, where the
 * processor has it.
 */
#include "jpegenc/include/jpeg_block.h"
#include "runtime/include/cpu_features.h"

namespace orv::jpegenc {

JpegEncBlockKernel JpegEncBlockFunc = JpegEncBlock_c;

void JpegEncGlobalInit() {
    static const bool once = [] {
        if (VidCpuDetect() & VID_CPU_SSE2) JpegEncBlockFunc = JpegEncBlock_sse2;
        return true;
    }();
    static_cast<void>(once);
}

}  // namespace orv::jpegenc
