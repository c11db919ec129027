#include "runtime/include/dec_deinterlace.h"

#include "runtime/include/cpu_features.h"
#include "runtime/include/dec_color_convert.h"

namespace orv {

DecDeinterlaceKernel* DecDeinterlaceTable[DEC_DEINTERLACE_MODES] = {
    DecDeinterlaceMedian_c, DecDeinterlaceLineDouble_c, DecDeinterlaceMotionAdaptive_c, DecDeinterlaceMotionEdge_c};

namespace {

void DecPostProcInit(u32 cpu) {
    if (cpu & VID_CPU_SSE2) {
        DecDeinterlaceTable[DEC_DEINTERLACE_MEDIAN] = DecDeinterlaceMedian_sse2;
        DecDeinterlaceTable[DEC_DEINTERLACE_MOTION_ADAPTIVE] = DecDeinterlaceMotionAdaptive_sse2;
        DecDeinterlaceTable[DEC_DEINTERLACE_MOTION_EDGE] = DecDeinterlaceMotionEdge_sse2;
        DecColorConvTable.DecI420ToBGR24 = DecI420ToBGR24_sse2;
        DecColorConvTable.DecCombRepair8 = DecCombRepairPlane_sse2;
    }
}

}  // namespace

void DecPostProcInitOnce() {
    [[maybe_unused]] static const bool once = (DecPostProcInit(VidCpuDetect()), true);
}

}  // namespace orv
