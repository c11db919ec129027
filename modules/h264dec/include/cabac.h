// The arithmetic decoder of CABAC slices: its state between two macroblocks. The bin decoders are in cabac_reader.h.
#pragma once

#include "common/h264/cabac_contexts.h"

namespace orv::h264dec {

struct H264DecCabacEngine {
    // The 9 bits of the offset stand at the top of the word, the bits fetched ahead below them, then zeros.
    size_t value;
    u32 u32Range;                    // 256..510
    s32 l32BitsLeft;                 // bits fetched ahead
    const u8* pu8Stream;             // next byte to fetch
    const u8* pu8End;                // from here on zeros are fetched
    u32 u32PastEnd;                  // bytes fetched there
    u8 au8CtxState[h264::kCabacContexts];  // pStateIdx << 1 | valMPS
};

}  // namespace orv::h264dec
