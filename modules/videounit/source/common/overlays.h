// The banner, the logo and the moving logos that an instance draws over its pictures.
#pragma once

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_logo.h"
#include "videounit/source/common/image_stage.h"

namespace orv {

// The host's part but for the moving logos, whose record is too large to keep.
struct OverlaySettings {
    VidOverlayPicture picture = {};
    bool logoOn = false;
    bool bannerOn = false;
    bool movingLogosOn = false;
    VidLogoPart logo = {};
    VidBannerPart banner = {};
};

OverlaySettings ReadOverlaySettings(const VidOverlayPart& part, const VidOverlayPicture& picture);

class Overlays {
 public:
    // Sets up what is switched on. Remember comes before a change, Restore after one that was refused here or
    // elsewhere: it takes the settings from before.
    u32 Configure(const OverlaySettings& settings, ImgBannerLogoParam& movingLogos, VideoManager* manager);
    void Remember();
    void Restore(const OverlaySettings& settings, VideoManager* manager);

    // Lets the moving logos go on where those of another instance with the same settings are.
    void TakeOver(const Overlays& other);

    u32 Draw(const OverlaySettings& settings, const ImgPicture& picture) const;
    u32 GetStatus(const OverlaySettings& settings, VidOverlayPart& part) const;
    void Close();

 private:
    u32 ConfigureResting(const OverlaySettings& settings, VideoManager* manager);

    ImageStage<ImgLogoOpen, ImgLogoSetParam, ImgLogoClose> logo_;
    ImageStage<ImgBannerOpen, ImgBannerSetParam, ImgBannerClose> banner_;
    ImageStage<ImgBannerLogoOpen, ImgBannerLogoSetParam, ImgBannerLogoClose> movingLogos_;
};

}  // namespace orv
