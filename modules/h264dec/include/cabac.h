// The arithmetic decoder of CABAC slices.
#pragma once

#include "common/cabac/cabac_decoder.h"
#include "common/h264/cabac_contexts.h"

namespace orv::h264dec {

using H264DecCabacEngine = CabacEngine<h264::kCabacContexts>;
using CabacReader = BasicCabacReader<H264DecCabacEngine>;

// Starts the engine on the bytes from data to end.
void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end);

// Context variables at the start of a slice; the type is an H264DecSliceType.
void H264DecCabacCtxInit(H264DecCabacEngine& engine, u8 sliceType, s32 qp, u8 cabacInitIdc);

}  // namespace orv::h264dec
