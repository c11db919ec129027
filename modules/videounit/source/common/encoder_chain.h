// The image modules in front of the codec of an encoder.
#pragma once

#include "videounit/source/common/encoder_settings.h"
#include "videounit/source/common/overlays.h"

namespace orv {

class EncoderChain {
 public:
    // SetParam may ask for pictures up to that size.
    void Open(VideoManager* manager, s32 maxWidth, s32 maxHeight);

    // Opens and changes the modules as the settings want it. Automatic deinterlacing that can't be had is switched off
    // in the settings.
    u32 Configure(EncoderSettings& settings, ImgBannerLogoParam& movingLogos);

    // Brings the modules back to the former settings after a change that was refused, here or by the codec.
    void Restore(EncoderSettings& settings);

    // Takes the memory of motion detection, so that SetParam can switch it on.
    u32 ReserveMotion(const EncoderSettings& settings);

    // Points the codec's input to the finished picture. Without a conversion that is the host's own, changed in place.
    u32 Process(const EncoderSettings& settings, VidEncInput& coded);

    u32 GetStatus(const EncoderSettings& settings, VidEncParam& param) const;
    u32 Debug(const EncoderSettings& settings, const char* command, u32 refusal) const;
    u32 VideoUnitEncCloseChain();  // the first failure of those that matter

 private:
    u32 VideoUnitEncOpenResizer(const ImgResizerParam& param);
    u32 VideoUnitEncSetResizer(const EncoderSettings& settings);
    u32 ConfigureFilters(EncoderSettings& settings);
    u32 ConfigureMotion(const EncoderSettings& settings);
    u32 ConfigureNoiseFilter(const EncoderSettings& settings);
    u32 ConfigureDeinterlacer(EncoderSettings& settings);

    u32 Convert(const EncoderSettings& settings, VidEncInput& coded);
    u32 FilterNoise(const EncoderSettings& settings, const ImgPicture& picture) const;
    u32 Deinterlace(const EncoderSettings& settings, const ImgPicture& picture) const;
    u32 VideoUnitEncGetResizerStatus(const EncoderSettings& settings, VidEncParam& param) const;

    VideoManager* manager_ = nullptr;
    s32 maxWidth_ = 0;
    s32 maxHeight_ = 0;
    u8* converted_ = nullptr;  // the picture that the converter writes
    s32 noiseFilterBytes_ = 0;
    ImageStage<ImgResizerOpen, ImgResizerSetParam, ImgResizerClose> converter_;
    ImageStage<ImgTemporalFilterOpen, ImgTemporalFilterSetParam, ImgTemporalFilterClose> noiseFilter_;
    ImageStage<ImgDeinterlaceOpen, ImgDeinterlaceSetParam, ImgDeinterlaceClose> deinterlacer_;
    MotionStage motion_;
    Overlays overlays_;
};

}  // namespace orv
