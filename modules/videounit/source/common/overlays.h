// The banner, the logo and the moving logos that an instance draws over its pictures.
#pragma once

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_logo.h"
#include "videounit/source/common/image_stage.h"

namespace orv {

struct OverlaySettings {
    VidOverlayPicture picture = {};
    bool logoOn = false;
    bool bannerOn = false;
    bool bannerLogoOn = false;
    VidLogoPart logo = {};
    VidBannerPart banner = {};
};

class Overlays {
 public:
    // Sets up what the host's part switches on, for pictures of the given kind; after a failure Restore must follow.
    u32 Configure(VidOverlayPart& part, const VidOverlayPicture& picture, VideoManager* manager);

    const OverlaySettings& Settings() const { return settings_; }
    void Restore(const OverlaySettings& settings, VideoManager* manager);

    u32 Draw(const ImgPicture& picture) const;
    u32 GetStatus(VidOverlayPart& part) const;
    void Close();

 private:
    u32 ConfigureSimple(const OverlaySettings& settings, VideoManager* manager);

    OverlaySettings settings_;
    ImageStage<ImgLogoOpen, ImgLogoSetParam, ImgLogoClose> logo_;
    ImageStage<ImgBannerOpen, ImgBannerSetParam, ImgBannerClose> banner_;
    ImageStage<ImgBannerLogoOpen, ImgBannerLogoSetParam, ImgBannerLogoClose> bannerLogo_;
};

}  // namespace orv
