// The arithmetic decoder of CABAC slices: what it keeps from one syntax element to the next.
#pragma once

#include "common/h264/cabac_contexts.h"

namespace orv::h264dec {

struct H264DecCabacEngine {
    size_t value;        // the 9 bits of the offset at the top, the bits fetched ahead below them, then zeros
    u32 u32Range;        // 256..510
    s32 l32BitsLeft;     // bits fetched ahead
    ptrdiff_t position;  // next byte to fetch, counted from pu8End: from 0 on zeros are fetched
    const u8* pu8End;    // of the payload; at least 8 bytes before it are readable
    u8 au8Short[8];      // holds payloads shorter than that
    u8 au8CtxState[h264::kCabacContexts];  // pStateIdx << 1 | valMPS
};

}  // namespace orv::h264dec
