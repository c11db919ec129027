// What a host asks of the rate controls of H.263 and MPEG-4.
#pragma once

#include "common/mpegenc/frames.h"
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
    bool operator==(const RateLimits&) const = default;
};

// The part of GetStatus that is the same in both.
inline void ReportStatus(VidEncCodecPart& codec, const RateLimits& limits, const Geometry& geometry, s32 keyInterval) {
    codec.l32Width = geometry.CodedWidth();
    codec.l32Height = geometry.CodedHeight();
    codec.l32KeyInterval = keyInterval;
    codec.l32BitRateMin = limits.lowerBitRate;
    codec.l32BitRate = limits.upperBitRate;
    codec.l32FrameRateMin = limits.lowerFrameRate;
    codec.l32FrameRate = limits.upperFrameRate;
    codec.l32QpMin = limits.minQp;
    codec.l32QpMax = limits.maxQp;
}

constexpr bool HasQpRange(const VidEncCodecPart& codec) {
    return codec.l32QpMin >= 1 && codec.l32QpMin <= codec.l32QpMax && codec.l32QpMax <= 31;
}

// A record of SetParam without these leaves the rate control alone.
constexpr bool NamesRates(const VidEncCodecPart& codec) {
    return codec.l32BitRate > 0 && codec.l32FrameRate > 0 && HasQpRange(codec);
}

}  // namespace orv::mpegenc
