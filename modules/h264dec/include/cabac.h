// The arithmetic decoder of CABAC slices: what it keeps from one syntax element to the next.
#pragma once

#include "common/h264/cabac_contexts.h"

namespace orv::h264dec {

// A context variable with all that a decision looks up for its state.
struct alignas(8) H264DecCabacContext {
    u32 rangesLps;  // four bytes, by bits 6 and 7 of the range: shifting a word is faster than loading a byte
    u8 u8State;     // pStateIdx << 1 | valMPS
    u8 u8NextMps;   // the state after the most
    u8 u8NextLps;   // and after the least probable symbol

    u32 RangeLps(u32 range) const { return rangesLps >> ((range >> 3) & 24) & 0xFF; }
};

struct H264DecCabacEngine {
    size_t value;        // the 9 bits of the offset at the top, the bits fetched ahead below them, then zeros
    u32 u32Range;        // 256..510
    s32 l32BitsLeft;     // bits fetched ahead
    ptrdiff_t position;  // next byte to fetch, counted from pu8End: from 0 on zeros are fetched
    const u8* pu8End;    // of the payload; at least 8 bytes before it are readable
    u8 au8Short[8];      // holds payloads shorter than that
    H264DecCabacContext atContext[h264::kCabacContexts];
};

}  // namespace orv::h264dec
