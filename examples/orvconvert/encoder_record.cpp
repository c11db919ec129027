#include "encoder_record.h"

#include <algorithm>
#include <cmath>

namespace {

VidPictureDesc Planar(Size size) {
    return {VID_YUV_420, VID_IMAGE_FRAME, size.width, size.height, size.width, size.width / 2};
}

}  // namespace

EncoderRecord::EncoderRecord(const StreamFormat& format, const Options& options, Size input, double rate) {
    const Size size = options.size ? options.size : input;
    VidEncCodecPart& codec = param_.tCodec;
    codec.u32CodecId = format.codecId;
    codec.l32Width = size.width;
    codec.l32Height = size.height;
    param_.tInput = Planar(input);
    param_.tPicture = Planar(size);
    preProc_.l32Type = size == input ? VID_PREPROC_DIRECT : VID_PREPROC_NOISE;  // whose switch stays off
    param_.ptPreProc = &preProc_;
    if (format.codecId == VID_CODEC_JPEG) {
        codec.l32ToolFlags = options.quality;
        return;
    }
    codec.l32ToolFlags = options.tools;
    codec.l32KeyInterval = options.keyInterval;
    SetRates(format.encoder, options, rate);
    SetItems(options.threads);
}

void EncoderRecord::SetRates(const EncoderLimits& limits, const Options& options, double rate) {
    // A fixed quantiser gets more bits than it can use.
    constexpr double kAmpleBitsPerPixel = 12, kLeastBitRate = 1001, kMostBitRate = 2e9;
    VidEncCodecPart& codec = param_.tCodec;
    const double pixels = static_cast<double>(codec.l32Width) * codec.l32Height;
    const double bitsPerPicture = options.bitRate
                                      ? options.bitRate * 1000.0 / rate
                                      : pixels * (options.qp ? kAmpleBitsPerPixel : limits.goodBitsPerPixel);
    // An encoder that does not know the rate is told the nearest one, with as many bits a picture.
    const int toldRate = std::clamp(static_cast<int>(std::lround(rate)), limits.minRate, limits.maxRate);
    codec.l32FrameRate = codec.l32FrameRateMin = codec.l32CaptureRate = toldRate;
    codec.l32BitRate = codec.l32BitRateMin =
        static_cast<int32_t>(std::clamp(bitsPerPicture * toldRate, kLeastBitRate, kMostBitRate));
    // Finer quantisers than these spend bits on nothing that can be seen, and after a black scene on a picture that
    // takes those of the next seconds.
    const int finestQp = limits.maxQp == 51 ? 20 : 3;
    codec.l32QpMin = options.qp ? options.qp : finestQp;
    codec.l32QpMax = options.qp ? options.qp : limits.maxQp;
}

// By default the encoders prepare their streams for networks; a file needs no packets.
void EncoderRecord::SetItems(int threads) {
    constexpr int32_t kUncutSliceBytes = 1000000, kH264OutputLimit = 1024000;
    VidEncCodecPart& codec = param_.tCodec;
    if (codec.u32CodecId == VID_CODEC_H263) forFiles_ = {VID_ITEM_ENC_RAW_OUTPUT, 1};
    if (codec.u32CodecId == VID_CODEC_H265) forFiles_ = {VID_ITEM_ENC_BS_SIZE, kUncutSliceBytes};
    if (codec.u32CodecId == VID_CODEC_H264 && int64_t{codec.l32Width} * codec.l32Height * 3 / 2 > kH264OutputLimit)
        forFiles_ = {VID_ITEM_ENC_LARGE_OUTPUT, 1};
    threads_ = {VID_ITEM_ENC_THREADS, threads, 0, {}};

    list_ = {VID_PARAM_LIST_MAGIC, 0, items_};
    if (forFiles_.u32Type) items_[list_.l32Count++] = reinterpret_cast<VidParamItem*>(&forFiles_);
    if (threads && codec.u32CodecId != VID_CODEC_H263)
        items_[list_.l32Count++] = reinterpret_cast<VidParamItem*>(&threads_);
    codec.ptExtension = list_.l32Count > 1 ? static_cast<const void*>(&list_) : items_[0];
}

size_t EncoderRecord::StreamBytes() const {
    constexpr int64_t kLargestFixedLimit = 10240000;  // that of H.265
    return static_cast<size_t>(kLargestFixedLimit +
                               VID_JPEG_MAX_BYTES(param_.tCodec.l32Width, param_.tCodec.l32Height));
}
