// Starts the arithmetic decoder and its contexts for a slice.
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end) {
    CabacReader::Start(engine, data, end);
}

void H264DecCabacCtxInit(H264DecCabacEngine& engine, u8 sliceType, s32 qp, u8 cabacInitIdc) {
    const h264::CabacContextInit* init = h264::kCabacContextInit[sliceType == kSliceI ? 3 : cabacInitIdc];
    for (s32 i = 0; i < h264::kCabacContexts; ++i)
        engine.atContext[i] = CabacContextAtStart(init[i].m, init[i].n, qp);
}

}  // namespace orv::h264dec
