// The arithmetic decoder of CABAC slices: what it keeps from one syntax element to the next.
#pragma once

#include "common/cabac/cabac_decoder.h"
#include "common/h264/cabac_contexts.h"

namespace orv::h264dec {

using H264DecCabacContext = CabacContext;
using H264DecCabacEngine = CabacEngine<h264::kCabacContexts>;

}  // namespace orv::h264dec
