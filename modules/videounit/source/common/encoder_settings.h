// What the encoder frame takes from a parameter record.
#pragma once

#include "imagelib/include/img_deinterlace.h"
#include "imagelib/include/img_resizer.h"
#include "imagelib/include/img_temporalfilter.h"
#include "videounit/source/common/motion_stage.h"
#include "videounit/source/common/overlays.h"

namespace orv {

struct EncoderSettings {
    u32 codecId = 0;
    VidPictureDesc input = {};    // the host's pictures
    VidPictureDesc given = {};    // the codec's picture as the host described it
    VidPictureDesc picture = {};  // the codec's picture as it is: planar 4:2:0 without gaps
    bool direct = false;          // the host's pictures go to the codec as they are
    bool convert = false;
    bool noiseFilter = false;
    bool deinterlace = false;
    bool deinterlaceAsked = false;  // else the frame itself found that it would help
    ImgDeinterlaceParam deinterlacer = {};
    MotionSettings motion = {};
    OverlaySettings overlay = {};
};

// The noise filter is on by default for small pictures. Once an instance is open, it keeps what it has.
bool WantsNoiseFilter(const VidEncParam& param);

EncoderSettings ReadEncoderSettings(const VidEncParam& param, bool noiseFilter);

ImgResizerParam ResizerParamOf(const EncoderSettings& settings);
ImgTemporalFilterParam NoiseFilterParamOf(const EncoderSettings& settings);

// The arena bytes of an instance whose own record and codec take the given bytes.
s64 VideoUnitEncGetMemSize(const EncoderSettings& settings, s64 recordBytes, s64 codecBytes);

// The picture between the converter and the codec.
s64 EncoderPictureBytes(s32 width, s32 height);

}  // namespace orv
