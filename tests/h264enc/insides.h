// How tests look into the H.264 encoder and into what it writes.
#pragma once

#include "h264enc/include/encoder.h"
#include "support/recorder.h"

namespace orv::h264enc {

using test::Bytes;

inline constexpr test::EncoderInsides kInsides = {
    .module = &H264_ENC,
    .streamBytes = [](const VidEncCodecPart& codec) -> s64 {
        const bool large = ItemValue(codec, VID_ITEM_ENC_LARGE_OUTPUT, 0) == 1;
        return large ? VID_H264_LARGE_MAX_BYTES(codec.l32Width, codec.l32Height)
                     : VID_H264_MAX_BYTES(codec.l32Width, codec.l32Height);
    },
    .reconstruction = [](const void* handle) -> std::array<test::PlaneView, 3> {
        const auto& encoder = *static_cast<const H264EncHandle*>(handle);
        const s32 stride = encoder.layout.LumaStride();
        return {{{encoder.reference.y, stride}, {encoder.reference.u, stride / 2}, {encoder.reference.v, stride / 2}}};
    }};

// The NAL units of a picture, without their start codes.
inline std::vector<Bytes> UnitsOf(const Bytes& picture, bool packets) {
    std::vector<Bytes> units;
    if (packets) {
        // The table of lengths comes first and the units follow it back to back; a length of zero
        // ends the table early.
        auto next = picture.begin() + kPacketTableBytes;
        for (s32 i = 0; i < kPacketTableEntries && VidPacketLength(picture.data(), i); ++i) {
            units.emplace_back(next, next + VidPacketLength(picture.data(), i));
            next += std::ssize(units.back());
        }
        // The lengths must account for every byte of the picture.
        EXPECT_TRUE(next == picture.end());
        return units;
    }
    const Bytes startCode = {0, 0, 0, 1};
    for (auto next = picture.begin(); next != picture.end();) {
        // Each unit is taken to begin with a four-byte start code. The search begins after it;
        // when it finds no other, it returns the end, which closes the last unit and the loop. An
        // empty picture gives no units.
        const auto first = next + 4;
        next = std::search(first, picture.end(), startCode.begin(), startCode.end());
        units.emplace_back(first, next);
    }
    return units;
}

inline bool EndsWithDigest(const Bytes& picture, bool packets) {
    // The picture must hold at least one unit, since back() needs one. The low five bits of a
    // unit's first byte are its type.
    const Bytes last = UnitsOf(picture, packets).back();
    return (last[0] & 31) == kNalSei;
}

}  // namespace orv::h264enc
