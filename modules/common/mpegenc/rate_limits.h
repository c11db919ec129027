// What a host asks of the rate controls of H.263 and MPEG-4.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv::mpegenc {

struct RateLimits {
    s32 lowerBitRate, upperBitRate;
    s32 lowerFrameRate, upperFrameRate;
    s32 minQp, maxQp;

    static RateLimits Of(const VidEncCodecPart& codec) {
        return {codec.l32BitRateMin, codec.l32BitRate, codec.l32FrameRateMin,
                codec.l32FrameRate,  codec.l32QpMin,   codec.l32QpMax};
    }
    void Report(VidEncCodecPart& codec) const {
        codec.l32BitRateMin = lowerBitRate;
        codec.l32BitRate = upperBitRate;
        codec.l32FrameRateMin = lowerFrameRate;
        codec.l32FrameRate = upperFrameRate;
        codec.l32QpMin = minQp;
        codec.l32QpMax = maxQp;
    }
    bool operator==(const RateLimits&) const = default;
};

constexpr bool HasQpRange(const VidEncCodecPart& codec) {
    return codec.l32QpMin >= 1 && codec.l32QpMin <= codec.l32QpMax && codec.l32QpMax <= 31;
}

// A record of SetParam without these leaves the rate control alone.
constexpr bool NamesRates(const VidEncCodecPart& codec) {
    return codec.l32BitRate > 0 && codec.l32FrameRate > 0 && HasQpRange(codec);
}

}  // namespace orv::mpegenc
