#include "runtime/include/dec_deinterlace.h"

#include "runtime/include/cpu_features.h"
#include "runtime/include/dec_color_convert.h"

namespace orv {

DecDeinterlaceKernel* DecDeinterlaceTable[DEC_DEINTERLACE_MODES] = {
    DecDeinterlaceMedian_c, DecDeinterlaceLineDouble_c, DecDeinterlaceMotionAdaptive_c, DecDeinterlaceMotionEdge_c};

namespace {

void DecPostProcInit(u32 cpu) {
    if (cpu & VID_CPU_SSE2) {
        DecDeinterlaceTable[DecDeinterlaceMedian] = DecDeinterlaceMedian_sse2;
        DecDeinterlaceTable[DecDeinterlaceMotionAdaptive] = DecDeinterlaceMotionAdaptive_sse2;
        DecDeinterlaceTable[DecDeinterlaceMotionEdge] = DecDeinterlaceMotionEdge_sse2;
        DecColorConvTable = {DecI420ToBGR24_sse2, DecI420ToUYVY_sse2, DecBGR24ToI420_sse2, DecUYVYToI420_sse2,
                             DecCombRepair8_sse2};
    }
    if (cpu & VID_CPU_SSSE3) DecDeinterlaceTable[DecDeinterlaceMotionEdge] = DecDeinterlaceMotionEdge_ssse3;
}

}  // namespace

void DecPostProcInitOnce() {
    [[maybe_unused]] static const bool once = (DecPostProcInit(VidCpuDetect()), true);
}

}  // namespace orv
