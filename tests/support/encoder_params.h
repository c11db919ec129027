// Parameter records for the encoders.
#pragma once

#include <memory>
#include <vector>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv::test {

// Frames at a constant rate that is ample for the size, 25 a second, with a key picture every 100.
inline VidEncParam EncoderParam(u32 codecId, s32 width, s32 height, s32 minQp, s32 maxQp) {
    VidEncParam param = {};
    VidEncCodecPart& codec = param.tCodec;
    codec.u32CodecId = codecId;
    codec.l32Width = width;
    codec.l32Height = height;
    codec.l32FrameRate = codec.l32FrameRateMin = codec.l32CaptureRate = 25;
    codec.l32BitRate = codec.l32BitRateMin = 2000 + width * height * 20;
    codec.l32QpMin = minQp;
    codec.l32QpMax = maxQp;
    codec.l32KeyInterval = 100;
    return param;
}

inline VidEncParam WithQp(VidEncParam param, s32 qp) {
    param.tCodec.l32QpMin = param.tCodec.l32QpMax = qp;
    return param;
}

inline VidEncParam WithFields(VidEncParam param) {
    param.tCodec.l32Interlaced = 1;
    param.tCodec.l32InterlaceType = VID_IMAGE_FIELD;
    return param;
}

// Holds extension items for as long as records point at them.
class Items {
 public:
    Items() = default;
    // Items with one value, and the number of threads unless that is 0.
    Items(std::initializer_list<VidSwitchItem> switches, s32 threads = 0) {
        for (const VidSwitchItem& item : switches)
            Add(item);
        if (threads) Add(VidEncThreadItem{VID_ITEM_ENC_THREADS, threads, 0, {}});
    }
    Items(const Items&) = delete;

    // Returns the copy, which can also stand alone.
    template <class Item>
    const void* Add(const Item& item) {
        const auto copy = std::make_shared<Item>(item);
        copies_.push_back(copy);
        pointers_.push_back(reinterpret_cast<VidParamItem*>(copy.get()));
        list_ = {VID_PARAM_LIST_MAGIC, static_cast<s32>(pointers_.size()), pointers_.data()};
        return copy.get();
    }

    const void* List() const { return &list_; }

 private:
    std::vector<std::shared_ptr<const void>> copies_;
    std::vector<VidParamItem*> pointers_;
    VidParamList list_ = {VID_PARAM_LIST_MAGIC, 0, nullptr};
};

}  // namespace orv::test
