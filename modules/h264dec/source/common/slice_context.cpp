#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

void H264DecPlanSliceContext(MemoryPlan& plan, H264DecSliceContext* context, s32 maxWidthInMbs) {
    const s64 width = maxWidthInMbs;
    plan.Block(context ? &context->ptMbNbRing : nullptr, width + 2);
    // One macroblock more than the picture has: intra prediction loads 8 samples above right.
    plan.Block(context ? &context->tRecon.pu8TopY : nullptr, 16 * (width + 1));
    plan.Block(context ? &context->tRecon.pu8TopU : nullptr, 8 * (width + 1));
    plan.Block(context ? &context->tRecon.pu8TopV : nullptr, 8 * (width + 1));
}

}  // namespace orv::h264dec
