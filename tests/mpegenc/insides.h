// What a Recorder must know of the MPEG-4, H.263 and MPEG-2 encoders.
#pragma once

#include "h263enc/include/encoder.h"
#include "mpeg2enc/include/encoder.h"
#include "mpeg4enc/include/encoder.h"
#include "support/recorder.h"

namespace orv::test {

template <class Handle>
std::array<PlaneView, 3> ReferenceOf(const void* handle) {
    const auto& [y, u, v] = static_cast<const Handle*>(handle)->frames.reference;
    return {{{y.first, y.stride}, {u.first, u.stride}, {v.first, v.stride}}};
}

inline constexpr VidSwitchItem kRawH263 = {VID_ITEM_ENC_RAW_OUTPUT, 1};

inline constexpr EncoderInsides kMpeg4Insides = {
    &MPEG4_ENC,
    [](const VidEncCodecPart& codec) -> s64 { return VID_MPEG4_MAX_BYTES(codec.l32Width, codec.l32Height); },
    ReferenceOf<mpeg4enc::Mp4EncHandle>};
inline constexpr EncoderInsides kH263Insides = {&H263_ENC,
                                                [](const VidEncCodecPart& codec) -> s64 {
                                                    return VID_H263_MAX_BYTES +
                                                           (codec.ptExtension ? 0 : sizeof(VidH263Packets));
                                                },
                                                ReferenceOf<h263enc::H263EncHandle>};
inline constexpr EncoderInsides kMpeg2Insides = {&MPEG2_ENC,
                                                 [](const VidEncCodecPart&) -> s64 { return VID_MPEG2_MAX_BYTES; },
                                                 ReferenceOf<mpeg2enc::Mpeg2EncHandle>};

}  // namespace orv::test
