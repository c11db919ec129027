// Drives the H.264 decoder through its operations and collects its pictures.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/base/types.h"
#include "common/md5/md5.h"
#include "videounit/include/codec_module.h"
#include "videounit/include/video_manager.h"

namespace orv {

using Bytes = std::vector<u8>;

// Cuts a byte stream into access units: each input that a decoder is given.
std::vector<Bytes> SplitAccessUnits(const Bytes& stream);

struct DecodedPicture {
    s32 width;
    s32 height;
    Bytes samples;  // planar 4:2:0
    VidDecOutput output;
};

class H264Decoder {
 public:
    struct Options {
        s32 width = 1920, height = 1088;
        s32 threads = 2;
        const void* items = nullptr;  // in place of the thread count
    };

    explicit H264Decoder(const Options& options);
    ~H264Decoder();
    H264Decoder(const H264Decoder&) = delete;
    H264Decoder& operator=(const H264Decoder&) = delete;

    u32 Decode(const Bytes& accessUnit, u32 flags = 0);
    void Flush();  // until nothing is left

    VidDecInput input = {};
    VidDecOutput output = {};
    std::vector<DecodedPicture> pictures;

 private:
    u32 Process();

    VideoManager* manager_ = nullptr;
    void* handle_ = nullptr;
    Bytes buffer_;
};

std::string PictureSum(const DecodedPicture& picture);

}  // namespace orv
