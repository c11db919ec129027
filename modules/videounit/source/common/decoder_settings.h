// What the decoder frame takes from a parameter record.
#pragma once

#include "imagelib/include/img_resizer.h"
#include "videounit/source/common/motion_stage.h"
#include "videounit/source/common/overlays.h"

namespace orv {

// Size and fields of the pictures that the codec delivers.
struct DecodedPicture {
    s32 width = 0;
    s32 height = 0;
    s32 imageType = 0;

    bool operator==(const DecodedPicture&) const = default;
};

struct DecoderSettings {
    VidDecParam param = {};         // without its pointers to the records that are copied below
    VidDecCropParam crop = {};      // u32Type 0: none
    VidDecThreadItem threads = {};  // likewise; the one item that SVAC2 reads when it takes over from SVAC
    MotionSettings motion = {};
    OverlaySettings overlay = {};
    bool direct = false;     // the codec writes into the host's buffer, no module touches the pictures
    s32 filterMode = 0;      // the value of VID_DECMODE_FILTER
    s32 fixedImageType = 0;  // VidImageType of all decoded pictures; 0: the codec tells
};

constexpr s32 kFilterDeblock = 3;

DecoderSettings ReadDecoderSettings(const VidDecParam& param);

// The pictures that the chain expects before the first one has come.
DecodedPicture LargestPicture(const DecoderSettings& settings);
DecodedPicture DeliveredPicture(const DecoderSettings& settings, const VidDecOutput& delivered);

ImgResizerParam ResizerParamOf(const DecoderSettings& settings, const DecodedPicture& source);

s64 DecodeBufferBytes(const DecoderSettings& settings);

// The arena bytes of an instance whose own record and codec take the given bytes.
s64 VideoUnitDecGetMemSize(const DecoderSettings& settings, s64 recordBytes, s64 codecBytes);

}  // namespace orv
