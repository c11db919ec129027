// Mixes a sample of a logo or text into a picture.
#pragma once

#include "common/base/types.h"

namespace orv::pixels {

// Alpha 255 keeps the background exactly; 0 leaves 255/256 of the logo.
inline u8 Blend(u8 background, u8 logo, u8 alpha) {
    const u8 mixed = static_cast<u8>(static_cast<u16>(background * alpha + logo * (255 - alpha)) >> 8);
    return alpha == 255 ? background : mixed;
}

}  // namespace orv::pixels
