// Drives an encoder through its operations and keeps what it wrote beside what it reconstructed.
#pragma once

#include <array>

#include "common/base/copy_plane.h"
#include "support/codec_instance.h"
#include "support/scenes.h"

namespace orv::test {

struct PlaneView {
    const u8* samples;
    ptrdiff_t stride;
};

// What a recorder must know of an encoder.
struct EncoderInsides {
    const VidEncoderDesc* module;
    s64 (*streamBytes)(const VidEncCodecPart& codec);                // what the public header asks of a host's buffer
    std::array<PlaneView, 3> (*reconstruction)(const void* handle);  // of the picture delivered last
};

class Recorder {
 public:
    // `codec.opened` tells whether the record was accepted.
    Recorder(const EncoderInsides& insides, const VidEncParam& record)
        : param(record), codec(*insides.module, record), insides_(insides) {
        if (codec.opened == 0)
            buffer_.assign(static_cast<size_t>(insides.streamBytes(record.tCodec)) + kGuardBytes, kGuard);
    }

    // The scene's next picture, into a buffer of exactly the documented size.
    u32 Encode(Scene scene, bool forceKey = false) {
        Bytes samples = MakePicture(scene, param.tCodec.l32Width, param.tCodec.l32Height, time++);
        const VidEncInput input = {samples.data(), forceKey, 0};
        output = {buffer_.data(), -1, -1};
        const u32 result = codec.Process(input, output);
        EXPECT_EQ(Bytes(buffer_.end() - kGuardBytes, buffer_.end()), Bytes(kGuardBytes, kGuard));
        EXPECT_TRUE(result == 0 ? (output.l32Bytes > 0) == (output.l32PictureType != VID_PICTURE_NONE)
                                : output.l32Bytes == 0)
            << "answer " << result << ", type " << output.l32PictureType << ", bytes " << output.l32Bytes;
        if (output.l32Bytes > 0) {
            pictures.emplace_back(buffer_.begin(), buffer_.begin() + output.l32Bytes);
            reconstructions.push_back(Reconstruction());
        }
        return result;
    }

    void EncodeMany(Scene scene, s32 count) {
        for (s32 i = 0; i < count; ++i)
            ASSERT_EQ(Encode(scene), 0u) << "picture " << time - 1;
    }

    u32 SetParam(const VidEncParam& record) { return codec.operations.SetParam(codec.handle, &record); }

    const VidEncParam param;  // of Open
    CodecInstance<VidEncoderOps> codec;
    VidEncOutput output = {};
    s32 time = 0;
    std::vector<Bytes> pictures, reconstructions;  // of those delivered

 private:
    static constexpr size_t kGuardBytes = 64;
    static constexpr u8 kGuard = 0xA5;

    Bytes Reconstruction() const {
        const s32 width = param.tCodec.l32Width, height = param.tCodec.l32Height;
        Bytes samples(static_cast<size_t>(width * height * 3 / 2));
        const auto [y, u, v] = insides_.reconstruction(codec.handle);
        CopyPlane(y.samples, y.stride, samples.data(), width, width, height);
        CopyPlane(u.samples, u.stride, samples.data() + width * height, width / 2, width / 2, height / 2);
        CopyPlane(v.samples, v.stride, samples.data() + width * height * 5 / 4, width / 2, width / 2, height / 2);
        return samples;
    }

    EncoderInsides insides_;
    Bytes buffer_;
};

}  // namespace orv::test
