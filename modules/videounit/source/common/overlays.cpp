#include "videounit/source/common/overlays.h"

#include <cstring>

namespace orv {

OverlaySettings ReadOverlaySettings(const VidOverlayPart& part, const VidOverlayPicture& picture) {
    return {picture, part.l32LogoOn == 1, part.l32BannerOn == 1, part.l32BannerLogoOn == 1, part.tLogo, part.tBanner};
}

u32 Overlays::Configure(const OverlaySettings& settings, ImgBannerLogoParam* movingLogos, VideoManager* manager) {
    if (settings.logoOn) {
        const ImgLogoParam logo = {settings.logo, settings.picture};
        if (const u32 error = logo_.Configure(&logo, manager)) return error;
    }
    if (settings.bannerOn) {
        const ImgBannerParam banner = {settings.banner, settings.picture};
        if (const u32 error = banner_.Configure(&banner, manager)) return error;
    }
    if (!settings.movingLogosOn || !movingLogos) return 0;
    movingLogosPicture_ = settings.picture;
    movingLogos->tPicture = settings.picture;
    return movingLogos_.Configure(movingLogos, manager);
}

u32 Overlays::Draw(const OverlaySettings& settings, const ImgPicture& picture) const {
    u32 error = 0;
    if (settings.bannerOn) error = ImgBannerProcessPrivate(banner_.Get(), &picture);
    if (!error && settings.logoOn) error = ImgLogoProcessPrivate(logo_.Get(), &picture);
    // A refused change may have left the moving logos set up for other pictures: they stay away until the next one.
    const bool suit = std::memcmp(&movingLogosPicture_, &settings.picture, sizeof(VidOverlayPicture)) == 0;
    if (!error && settings.movingLogosOn && suit) error = ImgBannerLogoProcessPrivate(movingLogos_.Get(), &picture);
    return error;
}

u32 Overlays::GetStatus(const OverlaySettings& settings, VidOverlayPart& part) const {
    part.l32LogoOn = settings.logoOn;
    if (logo_.Get()) {
        ImgLogoParam logo = {};
        if (const u32 error = ImgLogoGetStatus(logo_.Get(), &logo)) return error;
        part.tLogo = logo.tLogo;
    }
    part.l32BannerOn = settings.bannerOn;
    if (banner_.Get()) {
        ImgBannerParam banner = {};
        if (const u32 error = ImgBannerGetStatus(banner_.Get(), &banner)) return error;
        part.tBanner = banner.tBanner;
    }
    part.l32BannerLogoOn = settings.movingLogosOn;
    return movingLogos_.Get() ? ImgBannerLogoGetStatus(movingLogos_.Get(), &part.tBannerLogo) : 0;
}

void Overlays::Close() {
    logo_.Close();
    banner_.Close();
    movingLogos_.Close();
}

}  // namespace orv
