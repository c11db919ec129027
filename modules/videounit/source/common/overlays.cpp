/*
 * Sets up and draws three overlays: a logo, a banner and moving logos. Configure opens a module
 * when its overlay is first switched on, and an overlay that is switched off keeps its module
 * open. For the logo and the banner, the settings passed to Draw decide what appears, so these
 * must be the ones last configured.
 */
#include "videounit/source/common/overlays.h"

namespace orv {

OverlaySettings ReadOverlaySettings(const VidOverlayPart& part, const VidOverlayPicture& picture) {
    return {picture, part.l32LogoOn == 1, part.l32BannerOn == 1, part.l32BannerLogoOn == 1, part.tLogo, part.tBanner};
}

u32 Overlays::Configure(const OverlaySettings& settings, ImgBannerLogoParam& movingLogos, VideoManager* manager) {
    // The moving logos come last, so a failure of the logo or banner leaves them untouched.
    if (const u32 error = ConfigureResting(settings, manager)) return error;
    if (!settings.movingLogosOn) {
        if (movingLogos_.Get()) ImgBannerLogoSwitchOff(movingLogos_.Get());
        return 0;
    }
    // The picture is written into the caller's record, replacing what stood there.
    movingLogos.tPicture = settings.picture;
    return movingLogos_.Configure(&movingLogos, manager);
}

void Overlays::Remember() {
    if (movingLogos_.Get()) ImgBannerLogoRemember(movingLogos_.Get());
}

void Overlays::Restore(const OverlaySettings& settings, VideoManager* manager) {
    ConfigureResting(settings, manager);
    // The settings hold no record of the moving logos, so their module has to bring back its own
    // state.
    if (movingLogos_.Get()) ImgBannerLogoRestore(movingLogos_.Get());
}

void Overlays::TakeOver(const Overlays& other) {
    if (movingLogos_.Get()) ImgBannerLogoTakeOver(movingLogos_.Get(), other.movingLogos_.Get());
}

// The logo and the banner.
u32 Overlays::ConfigureResting(const OverlaySettings& settings, VideoManager* manager) {
    if (settings.logoOn) {
        const ImgLogoParam logo = {settings.logo, settings.picture};
        if (const u32 error = logo_.Configure(&logo, manager)) return error;
    }
    if (!settings.bannerOn) return 0;
    const ImgBannerParam banner = {settings.banner, settings.picture};
    return banner_.Configure(&banner, manager);
}

u32 Overlays::Draw(const OverlaySettings& settings, const ImgPicture& picture) const {
    u32 error = 0;
    // The order decides what lies on top: the logo covers the banner, and moving logos cover both.
    // The first error ends the drawing.
    if (settings.bannerOn) error = ImgBannerProcessPrivate(banner_.Get(), &picture);
    if (!error && settings.logoOn) error = ImgLogoProcessPrivate(logo_.Get(), &picture);
    if (!error && settings.movingLogosOn) error = ImgBannerLogoProcessPrivate(movingLogos_.Get(), &picture);
    return error;
}

u32 Overlays::GetStatus(const OverlaySettings& settings, VidOverlayPart& part) const {
    part.l32LogoOn = settings.logoOn;
    // A module that was never opened leaves the host's fields as they were; one that is open but
    // switched off still reports its contents.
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
