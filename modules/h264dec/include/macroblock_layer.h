// Parsing of one macroblock, the routines of four slots of H264DecDspTable. The macroblock loop has set ptMBInfo with
// its motion record, the neighbour records and the position before it calls them.
#pragma once

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// 0, or the ERR_VID_H264DEC_ code that ends the slice
u32 H264DecCabacDecodeMB_c(H264DecSliceContext& context);
u32 H264DecCavlcDecodeMB_c(H264DecSliceContext& context);

// Moves to the next macroblock: position, and the left neighbour's record. The same for both codings.
void H264DecMBAdvance_c(H264DecSliceContext& context);

}  // namespace orv::h264dec
