// Starts and reads the arithmetic code of a slice.
#pragma once

#include "h264dec/include/cabac.h"

namespace orv::h264dec {

class CabacReader : public BasicCabacReader<H264DecCabacEngine> {
 public:
    using BasicCabacReader::BasicCabacReader;

    [[gnu::always_inline]] u32 H264DecCabacDecodeDecision(u32 context) { return Decision(context); }
    [[gnu::always_inline]] u32 H264DecCabacDecodeDecision(CabacContext* context) { return Decision(context); }
    [[gnu::always_inline]] u32 H264DecCabacDecodeBypass() { return Bypass(); }
    [[gnu::always_inline]] u32 H264DecCabacDecodeTerminate() { return Terminate(); }
};

// Starts the engine on the bytes from data to end.
void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end);

// Context variables at the start of a slice; the type is an H264DecSliceType.
void H264DecCabacCtxInit(H264DecCabacEngine& engine, u8 sliceType, s32 qp, u8 cabacInitIdc);

}  // namespace orv::h264dec
