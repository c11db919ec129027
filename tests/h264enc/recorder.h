// Drives the H.264 encoder through its operations and keeps what it wrote beside what it reconstructed.
#pragma once

#include <random>
#include <vector>

#include "h264enc/include/encoder.h"
#include "support/codec_instance.h"

namespace orv::h264enc {

using Bytes = std::vector<u8>;

// Frames at a constant rate that is ample for the size, 25 a second, with a key picture every 100.
VidEncParam Record(s32 width, s32 height, u32 flags = 0, const void* items = nullptr);
VidEncParam WithQp(VidEncParam param, s32 qp);
VidEncParam WithFields(VidEncParam param);

// Items with one value, and the number of bands, as a list.
class Items {
 public:
    Items(std::initializer_list<VidSwitchItem> switches, s32 bands = 0);
    Items(const Items&) = delete;
    const void* List() const { return &list_; }

 private:
    std::vector<VidSwitchItem> switches_;
    VidEncThreadItem threads_;
    std::vector<const VidParamItem*> pointers_;
    VidParamList list_;
};

enum class Scene {
    kMoving,  // a textured ground that pans, with patches that move otherwise or flicker
    kRacing,  // the same, too fast for the search to follow inside the picture
    kStill,
    kNoise,
    kCard  // black and white macroblocks that swap
};
Bytes MakePicture(Scene scene, s32 width, s32 height, s32 time);

// A NAL unit without its start code.
std::vector<Bytes> UnitsOf(const Bytes& picture, bool packets);

class Recorder {
 public:
    explicit Recorder(const VidEncParam& record);

    // The output's buffer has exactly the documented size.
    u32 Encode(Scene scene, bool forceKey = false);
    void EncodeMany(Scene scene, s32 count);
    u32 SetParam(const VidEncParam& record) { return codec.operations.SetParam(codec.handle, &record); }
    H264EncHandle& Handle() const { return *static_cast<H264EncHandle*>(codec.handle); }

    // Our decoder must give the reconstructions and accept the digests.
    void ExpectDecodes() const;

    VidEncParam param;
    test::CodecInstance<VidEncoderOps> codec;
    VidEncOutput output = {};
    s32 time = 0;
    std::vector<Bytes> pictures, reconstructions;  // of those delivered

 private:
    Bytes buffer_;
};

}  // namespace orv::h264enc
