// The codec modules that are linked into the library.
#pragma once

#include <span>

#include "runtime/include/codec_module.h"

namespace orv {

// In the order in which they are asked for the names of error codes, between two sentinels with the codec id 0 and no
// operations. The place of a codec that is not linked is null.
std::span<const VidEncoderDesc* const> EncoderRegistry();
std::span<const VidDecoderDesc* const> DecoderRegistry();

// The operations of the codec with that id, or null.
const VidEncoderOps* VideoUnitFindEncoder(u32 codecId);
const VidDecoderOps* VideoUnitFindDecoder(u32 codecId);

}  // namespace orv
