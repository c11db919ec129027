// What a test::Recorder must know of the H.265 encoder.
#pragma once

#include "h265enc/include/encoder.h"
#include "support/recorder.h"

namespace orv::test {

inline constexpr EncoderInsides kH265Insides = {
    &H265_ENC, [](const VidEncCodecPart& codec) -> s64 { return VID_H265_MAX_BYTES(codec.l32Width, codec.l32Height); },
    [](const void* handle) {
        const auto& [y, u, v] = static_cast<const h265enc::H265EncHandle*>(handle)->reference.planes.plane;
        return std::array<PlaneView, 3>{{{y.samples, y.stride}, {u.samples, u.stride}, {v.samples, v.stride}}};
    }};

}  // namespace orv::test
