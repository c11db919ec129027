// Emulation prevention: keeps start codes out of a NAL unit while it is copied into a stream.
#pragma once

#include "common/base/types.h"

namespace orv {

constexpr s64 kNalDoesNotFit = -1;

// Copies a unit (header and payload, no start code; its last byte is not 0) and puts a 3 between two zeros and a byte
// up to 3. Returns the bytes written, or kNalDoesNotFit; nothing is written beyond the capacity, which may be negative.
s64 EscapeNalUnit(const u8* unit, s64 bytes, u8* out, s64 capacity);

}  // namespace orv
